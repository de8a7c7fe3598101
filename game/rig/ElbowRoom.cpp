#include "game/rig/ElbowRoom.h"

#include "engine/base/Random.h"
#include "engine/physics/WalkingCapsule.h"
#include "game/rig/ThirdPersonController.h"

namespace game {

namespace {

std::vector<const WalkingCapsule*> FindOthers(const WalkingCapsule& self, float reach, uint32_t layers) {
    const QueryFilter people{.Layers = layers, .Triggers = false, .WorldOf = &self.Owner()};
    std::vector<const WalkingCapsule*> found;
    for (const Collider* each : OverlapSphere(self.Owner().Position() + Up * (self.Height() / 2), reach, people)) {
        const auto* other = each->Owner().GetInParents<ThirdPersonController>();
        const WalkingCapsule* body = other ? other->Owner().Get<WalkingCapsule>() : nullptr;
        const bool isNew = std::ranges::find(found, body) == found.end();
        if (body && body != &self && body->IsActiveAndEnabled() && isNew) found.push_back(body);
    }
    return found;
}

// Round him, on the side on which he leaves more room.
Vec3 Sidestep(const Vec3& way, const Vec3& away, float approach) {
    constexpr float Slower = 0.7f;
    const Vec3 side = Cross(Up, away);
    return side * ((Dot(way, side) < 0 ? -Slower : Slower) * approach);
}

}  // namespace

Vec3 ElbowRoom::Yield(const WalkingCapsule& self, const Vec3& wanted, uint32_t layers, float seconds) {
    constexpr float Patience = 1, Crawl = 0.4f;      // s; m/s
    constexpr float Near = 0.1f, Overlap = 0.06f;    // metres between two; metres that nobody minds
    constexpr float Spring = 4, HardestPush = 1.5f;  // 1/s; m/s
    const float speed = Length(wanted), reach = 2 * self.Radius() + Near + speed * seconds;
    const bool isStuck = speed > 0 && Dot(self.Velocity(), wanted) < Crawl * speed;  // it gets nowhere
    Vec3 velocity = wanted;
    bool isHeldUp = false, isPassing = false;
    push_ = Zero;
    for (const WalkingCapsule* other : FindOthers(self, reach, layers)) {
        const Vec3 apart = Flat(self.Owner().Position() - other->Owner().Position());
        const float touching = self.Radius() + other->Radius(), distance = Length(apart);
        if (distance > reach) continue;
        if (passed_ == &other->Owner() && distance < touching && speed > 0) {
            isPassing = true;
            continue;
        }
        // Those who stand on the very same spot would else wait for each other.
        const Vec3 away = distance > 0.001f ? apart / distance : AngleAxis(SharedRandom().NextFloat(0, 360), Up) * Forward;
        if (distance < touching - Overlap) push_ += away * std::min(HardestPush, (touching - distance) * Spring);
        const float approach = -Dot(velocity, away), room = std::max(0.0f, distance - touching) / std::max(seconds, 0.001f);
        isHeldUp |= approach > 0;
        if (approach <= room) continue;
        if (secondsStuck_ > Patience) {
            passed_ = &other->Owner();
            isPassing = true;
            continue;
        }
        velocity += away * (approach - room) + Sidestep(wanted, away, approach);
    }
    secondsStuck_ = isHeldUp && isStuck ? secondsStuck_ + seconds : 0;
    if (!isPassing) passed_ = nullptr;
    return velocity;
}

}  // namespace game
