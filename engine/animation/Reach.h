#pragma once

#include "engine/scene/SceneObject.h"

#include <optional>

// Two-bone inverse kinematics. A limb hangs along -y of its bones, and its middle joint is a hinge about x.
namespace engine {

// Each is also the name of the bone at the limb's end.
enum class Limb : uint8_t { LeftFoot, RightFoot, LeftHand, RightHand };

// Where a foot or a hand goes after the clips, until something else is said.
struct LimbGoal {
    float Weight = 0;
    Ref<SceneObject> Target;       // is followed; it may hang on the other hand
    std::optional<Vec3> Position;  // in the world, while there is no target
    bool TurnsLikeTarget = false;  // else the foot or hand stays turned as the clips have it
};

// The degrees about x at which the middle joint brings a limb's ends so far apart, or as near to that as it can. A knee
// sends the foot back, an elbow the hand forward.
float HingeAngle(Limb limb, float upperLength, float lowerLength, float distance);

// Turns the two bones above `end`. Knee or elbow keep pointing about where they did.
void Reach(Limb limb, SceneObject& end, const LimbGoal& goal);

}  // namespace engine
