#include "game/character/MovingPlatform.h"

#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/NetworkInfo.h"

#include <limits>

namespace game {

COMPONENT(MovingPlatform) {
    field("stops", &MovingPlatform::stops).Unit("m").Help("From where it lies at first, which is the first stop");
    field("speed", &MovingPlatform::speed).Range(0.01, 100).Unit("m/s");
    field("pause", &MovingPlatform::pause).Range(0, 3600).Unit("s").Help("At each stop");
}

void MovingPlatform::OnCreate() { origin_ = seenAt_ = Owner().Position(); }

std::vector<MovingPlatform::Leg> MovingPlatform::Round() const {
    std::vector<Leg> round;
    const auto go = [&](const Vec3& from, const Vec3& to) { round.push_back({from, to, pause + Distance(from, to) / speed}); };
    for (size_t i = 0; i < stops.size(); ++i) go(i == 0 ? Zero : stops[i - 1], stops[i]);
    for (size_t i = stops.size(); i-- > 0;) go(stops[i], i == 0 ? Zero : stops[i - 1]);
    return round;
}

// Each place lies on the way there and on the way back.
void MovingPlatform::FindOnRound(const std::vector<Leg>& round) {
    const Vec3 place = Owner().Position() - origin_;
    float nearest = std::numeric_limits<float>::max();
    for (size_t i = 0; i < round.size(); ++i) {
        const Vec3 way = round[i].To - round[i].From;
        if (Dot(way, seenWay_) < 0) continue;
        const float length = LengthSquared(way);
        const float share = length > 0 ? std::clamp(Dot(place - round[i].From, way) / length, 0.0f, 1.0f) : 0;
        const float distance = DistanceSquared(place, round[i].From + way * share);
        if (distance >= nearest) continue;
        nearest = distance;
        leg_ = i;
        seconds_ = pause + share * (round[i].Seconds - pause);
    }
}

void MovingPlatform::OnStep() {
    const std::vector<Leg> round = Round();
    RigidBody* body = Owner().Get<RigidBody>();
    if (!body || round.empty()) return;
    if (!NetworkInfo::IsServer(Owner())) {
        const Vec3 place = Owner().Position(), way = place - std::exchange(seenAt_, place);
        if (Length(way) > 1e-4f) seenWay_ = way;
        isMoving_ = false;
        return;
    }
    if (!std::exchange(isMoving_, true)) FindOnRound(round);

    seconds_ += GetStage().Time.FixedStep;
    leg_ %= round.size();
    if (seconds_ >= round[leg_].Seconds) seconds_ = 0, leg_ = (leg_ + 1) % round.size();
    const Leg& leg = round[leg_];
    const float moving = std::max(0.0f, seconds_ - pause), needed = leg.Seconds - pause;
    body->MovePosition(origin_ + Lerp(leg.From, leg.To, needed > 0 ? std::min(1.0f, moving / needed) : 1));
}

}  // namespace game
