#include "game/civilians/states/Fear.h"

#include "engine/base/Random.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/scene/Stage.h"
#include "game/civilians/StateHandler.h"

namespace game {

// Shots come from about the same spot, and are one danger. A bullet's impact doesn't drive anybody back to the gun.
void FleeingState::Notice(const Vec3& danger, float reach, double now) {
    constexpr double SecondsOfFear = 15, LongestStart = 0.4;
    constexpr float SamePlace = 5;  // metres
    constexpr size_t Most = 4;
    if (now >= calmAt_) {
        dangers_.clear();
        beginsAt_ = now + SharedRandom().NextFloat(0, LongestStart);
        handsDownAt_ = 0;
    }
    calmAt_ = now + SecondsOfFear;
    const auto isKnown = [&](const Danger& each) { return reach < each.Reach || Distance(each.Place, danger) < SamePlace; };
    if (std::ranges::any_of(dangers_, isKnown)) return;
    std::erase_if(dangers_, [&](const Danger& each) { return each.Reach < reach; });
    if (dangers_.size() == Most) dangers_.erase(dangers_.begin());
    dangers_.push_back({danger, reach});
    knowsWay_ = false;
}

void FleeingState::PutHandsUp(const Vec3& threat, double now) {
    constexpr double SecondsOfHandsUp = 3;
    threat_ = threat;
    if (now >= calmAt_) Notice(threat, 0, now), handsDownAt_ = now + SecondsOfHandsUp;
}

float FleeingState::ClearanceOf(const Vec3& from, const Vec3& to) const {
    const Vec3 way = to - from;
    float least = INFINITY;
    for (const Danger& danger : dangers_) {
        const float share = Dot(danger.Place - from, way) / std::max(LengthSquared(way), 0.01f);
        least = std::min(least, Distance(danger.Place, from + way * std::clamp(share, 0.0f, 1.0f)));
    }
    return least;
}

// Straight away from the danger, or as near to that as one gets without coming nearer to it round a house.
Vec3 FleeingState::FindWayOut(const StateHandler& civilian) const {
    constexpr float Run = 25, Reach = 6, Nearer = 1;  // metres
    const Vec3 place = civilian.Owner().Position();
    const Vec3 away = Normalized(Flat(place - dangers_.back().Place));
    const Vec3 ahead = away == Zero ? civilian.Owner().Forward() : away;
    const float clearance = ClearanceOf(place, place);
    Vec3 best = place;
    float furthest = clearance;
    for (const float turn : {0.0f, 35.0f, -35.0f, 70.0f, -70.0f, 105.0f, -105.0f}) {
        const auto end =
            Navigation::NearestPoint(place + AngleAxis(turn, Up) * ahead * Run, Reach, {.WorldOf = &civilian.Owner()});
        if (!end) continue;
        const NavPath path = Navigation::Plan(place, *end, {.WorldOf = &civilian.Owner()});
        Vec3 corner = place;
        float least = INFINITY;
        for (const Vec3& next : path.Corners) least = std::min(least, ClearanceOf(std::exchange(corner, next), next));
        const float there = ClearanceOf(corner, corner);
        if (path.Corners.empty() || least < clearance - Nearer || there <= furthest) continue;
        best = corner;
        furthest = there;
        if (path.Status == NavPathStatus::Complete && there > clearance + Run / 2) break;
    }
    return best;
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
        civilian.WalkTo(FindWayOut(civilian));
    }
    agent.speed = Speed;
    civilian.Play("Running");
    civilian.PlayArms("Cower");
    return *this;
}

}  // namespace game
