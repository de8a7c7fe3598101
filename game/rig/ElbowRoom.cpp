#include "game/rig/ElbowRoom.h"

#include "engine/base/Random.h"
#include "engine/physics/WalkingCapsule.h"
#include "game/rig/ThirdPersonController.h"

namespace game {

Vec3 ElbowRoom::Yield(const WalkingCapsule& self, const Vec3& wanted, uint32_t layers, float seconds) {
    constexpr float Patience = 0.8f, Pressing = 0.5f;             // s; the cosine of the way to him
    constexpr float Overlap = 0.06f, Spring = 4, Hardest = 1.5f;  // metres that nobody minds; 1/s; m/s
    const SceneObject& owner = self.Owner();
    const Vec3 place = owner.Position();
    const float reach = 2 * self.Radius() + Length(Flat(wanted)) * seconds;
    Vec3 velocity = wanted;
    bool isPressing = false, isPassing = false;
    push_ = Zero;
    std::vector<const SceneObject*> seen;
    for (const Collider* each : OverlapSphere(place + Up * (self.Height() / 2), reach + self.Height() / 2,
                                              {.Layers = layers, .Triggers = false, .WorldOf = &owner})) {
        const auto* other = each->Owner().GetInParents<ThirdPersonController>();
        const WalkingCapsule* body = other ? other->Owner().Get<WalkingCapsule>() : nullptr;
        if (!body || body == &self || !body->IsActiveAndEnabled() || std::ranges::find(seen, &other->Owner()) != seen.end())
            continue;
        seen.push_back(&other->Owner());
        const Vec3 apart = place - other->Owner().Position();
        const float touching = self.Radius() + body->Radius(), distance = Length(Flat(apart));
        if (std::abs(apart.y) > self.Height() || distance > reach) continue;
        // Those who stand on the very same spot would else wait for each other.
        const Vec3 away =
            distance > 0.001f ? Flat(apart) / distance : AngleAxis(SharedRandom().NextFloat(0, 360), Up) * Forward;
        const float approach = -Dot(velocity, away), room = std::max(0.0f, distance - touching) / std::max(seconds, 0.001f);
        if (passed_ == &other->Owner()) {
            isPassing = distance < touching && Flat(wanted) != Zero;
            if (isPassing) continue;
        }
        if (distance < touching - Overlap) push_ += away * std::min(Hardest, (touching - distance) * Spring);
        if (approach <= room) continue;
        if (approach > Pressing * Length(Flat(velocity))) {
            isPressing = true;
            if (secondsPressed_ > Patience) {
                passed_ = &other->Owner();
                isPassing = true;
                continue;
            }
        }
        velocity += away * (approach - room);
    }
    secondsPressed_ = isPressing ? secondsPressed_ + seconds : 0;
    if (!isPassing) passed_ = nullptr;
    return velocity;
}

}  // namespace game
