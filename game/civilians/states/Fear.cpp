#include "game/civilians/states/Fear.h"

#include "engine/base/Random.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/scene/Stage.h"
#include "game/civilians/StateHandler.h"

namespace game {

void FleeingState::Notice(const Vec3& danger, float reach, double now) {
    constexpr double SecondsOfFear = 15, LongestStart = 0.4;
    if (now >= calmAt_) {
        flight_.Forget();
        beginsAt_ = now + SharedRandom().NextFloat(0, LongestStart);
        handsDownAt_ = 0;
    }
    calmAt_ = now + SecondsOfFear;
    if (flight_.Notice(danger, reach)) knowsWay_ = false;
}

void FleeingState::PutHandsUp(const Vec3& threat, double now) {
    constexpr double SecondsOfHandsUp = 3;
    threat_ = threat;
    if (now >= calmAt_) Notice(threat, 0, now), handsDownAt_ = now + SecondsOfHandsUp;
}

BaseState& FleeingState::Tick(StateHandler& civilian, float seconds) {
    constexpr float Speed = 5, There = 2;                   // m/s; metres
    constexpr double LongestWay = 8, PauseInACorner = 1.5;  // s
    const double now = civilian.GetStage().Time.Now().Elapsed;
    if (now < beginsAt_) return *this;
    if (now < handsDownAt_) {
        civilian.Stop();
        civilian.PlayIdle();
        civilian.PlayArms("HandsUp");
        civilian.Face(threat_, seconds);
        return *this;
    }
    handsDownAt_ = 0;
    if (now >= calmAt_) {
        civilian.CalmDown();
        return civilian.States.InitialPathfinder;
    }
    const Vec3 place = civilian.Owner().Position();
    NavMeshAgent& agent = civilian.Agent();
    const bool isThere = !agent.Destination() || Distance(*agent.Destination(), place) < There;
    if (!std::exchange(knowsWay_, true) || (now >= looksAgainAt_ && (isThere || now >= looksAgainAt_ + LongestWay))) {
        looksAgainAt_ = now + PauseInACorner;
        civilian.WalkTo(flight_.FindWayOut(civilian.Owner()));
    }
    agent.speed = Speed;
    civilian.Play("Running");
    civilian.PlayArms("Cower");
    return *this;
}

}  // namespace game
