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

MovingPlatform::Leg MovingPlatform::LegAt(size_t index) const {
    const auto place = [&](size_t legsDone) {
        const size_t stop = std::min(legsDone, RoundLength() - legsDone);
        return stop == 0 ? Zero : stops[stop - 1];
    };
    const Vec3 from = place(index), to = place(index + 1);
    return {from, to, pause + Distance(from, to) / speed};
}

// Each place lies on the way there and on the way back.
void MovingPlatform::FindOnRound() {
    const Vec3 place = Owner().Position() - origin_;
    float nearest = std::numeric_limits<float>::max();
    for (size_t i = 0; i < RoundLength(); ++i) {
        const Leg leg = LegAt(i);
        const Vec3 way = leg.To - leg.From;
        if (Dot(way, seenWay_) < 0) continue;
        const float length = LengthSquared(way);
        const float share = length > 0 ? std::clamp(Dot(place - leg.From, way) / length, 0.0f, 1.0f) : 0;
        const float distance = DistanceSquared(place, leg.From + way * share);
        if (distance >= nearest) continue;
        nearest = distance;
        leg_ = i;
        seconds_ = pause + share * (leg.Seconds - pause);
    }
}

void MovingPlatform::OnStep() {
    RigidBody* body = Owner().Get<RigidBody>();
    if (!body || stops.empty()) return;
    if (!NetworkInfo::IsServer(Owner())) {
        const Vec3 place = Owner().Position(), way = place - std::exchange(seenAt_, place);
        if (Length(way) > 1e-4f) seenWay_ = way;
        isMoving_ = false;
        return;
    }
    if (!std::exchange(isMoving_, true)) FindOnRound();

    seconds_ += GetStage().Time.FixedStep;
    leg_ %= RoundLength();
    if (seconds_ >= LegAt(leg_).Seconds) seconds_ = 0, leg_ = (leg_ + 1) % RoundLength();
    const Leg leg = LegAt(leg_);
    const float moving = std::max(0.0f, seconds_ - pause), needed = leg.Seconds - pause;
    body->MovePosition(origin_ + Lerp(leg.From, leg.To, needed > 0 ? std::min(1.0f, moving / needed) : 1));
}

}  // namespace game
