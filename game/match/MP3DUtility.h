#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

#include <optional>

namespace engine {
class SceneCamera;
class SceneObject;
}  // namespace engine

// Questions about places and directions that several parts of a match ask. Angles are degrees.
namespace game::MP3DUtility {

Vec3 RandomHorizontalDirection();

// The pixel on which the camera shows a point, with its depth as z. None without a camera, and for what lies behind it.
std::optional<Vec3> OnScreen(const SceneCamera* camera, const Vec3& worldPosition);
// Nothing on the layers lies between, other than the target itself.
bool InLineOfSight(const Vec3& from, const SceneObject& target, const Vec3& targetOffset, uint32_t layers);
float DistanceToRay(const Vec3& origin, const Vec3& direction, const Vec3& point);

float Angle(const Vec3& a, const Vec3& b);  // without a sign; 0 for the zero vector
float LookAtAngle(const Vec3& fromPosition, const Vec3& fromForward, const Vec3& toPosition);
float LookAtAngleHorizontal(const Vec3& fromPosition, const Vec3& fromForward, const Vec3& toPosition);
float AngleAroundAxis(const Vec3& from, const Vec3& to, const Vec3& axis);

struct BoneLook {
    Quat OriginalRotation = Identity, ParentRotation = Identity;
    Vec3 WorldDirection = Forward;                        // where it is to look
    float Amount = 1;                                     // 0: as before
    Vec3 ReferenceDirection = Forward, ReferenceUp = Up;  // of the bone, seen from its parent
    Quat Difference = Identity;                           // in the world, applied first
};
Quat GetBoneLookRotationInWorldSpace(const BoneLook& look);

}  // namespace game::MP3DUtility
