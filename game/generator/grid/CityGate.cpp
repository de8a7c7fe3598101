/*
 * Slides a leaf open while a player or a vehicle is near, and back once neither is. OnFrame()
 * looks at most every 0.15 s, and a tween starts only when the answer of IsWanted() changes.
 */
#include "game/generator/CityGate.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "game/generator/Audience.h"

namespace game {

COMPONENT(CityGate) {
    field("leaf", &CityGate::leaf).Help("What moves");
    field("opensBy", &CityGate::opensBy).Unit("m");
    field("size", &CityGate::size).Unit("m").Help("Of the ground on both sides from which it opens");
}

void CityGate::OnCreate() {
    // Both ends of the movement are reckoned from this place, so repeated opening cannot make the
    // leaf drift.
    if (leaf) shutAt_ = leaf->LocalPosition();
}

// Its city is compared with those of others first.
void CityGate::OnStart() {
    constexpr double Shut = 1;  // s
    nextLook_ = GetStage().Time.Now().Elapsed + Shut;
}

bool CityGate::IsWanted() const {
    // The box stands on the ground: with a height of 4 its centre is 2 up, and it reaches from 0
    // to 4.
    const QueryBox before{Owner().ToWorld(Up * (size.y / 2)), size / 2.0f, Owner().Rotation()};
    const QueryFilter guests{.Layers = Layers::MaskOf({"Player", "Car"}), .Triggers = false, .WorldOf = &Owner()};
    return std::ranges::any_of(OverlapBox(before, guests), [](const Collider* each) {
        return each->Owner().Tag() == "Player" || each->Owner().Tag() == "Vehicle";  // the traffic drives past it
    });
}

void CityGate::OnFrame() {
    constexpr double Pause = 0.15;  // s
    constexpr float Time = 0.6f;    // s
    const double now = GetStage().Time.Now().Elapsed;
    if (!leaf || now < nextLook_ || !HasAudience(Owner())) return;
    // Set only after the audience test, so a gate that had no audience looks again in the first
    // frame it has one.
    nextLook_ = now + Pause;
    const bool isWanted = IsWanted();
    if (std::exchange(isOpen_, isWanted) == isWanted) return;
    StopTweens(*leaf);
    TweenLocalPosition(*leaf, isWanted ? shutAt_ + opensBy : shutAt_, {.Seconds = Time, .Easing = Ease::InOutQuad});
}

}  // namespace game
