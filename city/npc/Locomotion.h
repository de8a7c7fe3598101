#pragma once

#include "city/npc/Components.h"

#include <optional>

namespace city {

// How characters walk, whether bodies of entities or scene objects: they face their aim and go any way, backwards more slowly.
struct LocomotionRequest {
    Vec3 Aim{0, 0, 0};      // zero: they face the way that they go
    Vec3 Way{0, 0, 0};      // on the ground, at most 1 long
    Vec3 Facing{0, 0, 0};   // now
    Vec3 Place{0, 0, 0};    // now
    float SpeedFactor = 1;  // less than 1 slows down, as a heavy weapon does while it aims
    float Seconds = 0;
};
struct LocomotionStep {
    std::optional<Quat> Rotation;  // none: as it is
    Vec3 Velocity{0, 0, 0};
};
// What its legs show: as CurrentForwardLerp, but they stand against a wall.
float GaitShown(const AnimatorMovementComponent& gait);
// Towards what it shoots, and faces meanwhile. Zero: it does not.
Vec3 ShotOf(const InputComponent& input);
// How much faster its clips run than they were made for: they run at 4 m/s.
float StrideRate(const AnimatorMovementComponent& gait);
// Also moves the gait on. The velocity follows from the gait before, so a start takes some steps.
LocomotionStep Walk(const LocomotionRequest& request, AnimatorMovementComponent& gait);

// Whether somebody who wants to go on should stand for a while, since he hasn't got anywhere. The longer he is held, the
// calmer.
bool RestsFromTrying(HeadwayComponent& headway, const Vec3& place, bool wantsToGo, float seconds);
// Past a post or a person: after a rest he tries one side, and then the other.
Vec3 AnotherWay(const HeadwayComponent& headway, const Vec3& way);

}  // namespace city
