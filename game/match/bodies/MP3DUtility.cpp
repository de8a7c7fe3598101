#include "game/match/MP3DUtility.h"

#include "engine/base/Random.h"
#include "engine/physics/Queries.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/SceneObject.h"

namespace game::MP3DUtility {

namespace {

Vec3 Without(const Vec3& part, const Vec3& direction) {
    const float length = LengthSquared(part);
    return length > 0 ? direction - part * (Dot(direction, part) / length) : direction;
}

}  // namespace

Vec3 RandomHorizontalDirection() { return AngleAxis(SharedRandom().NextFloat(0, 360), Up) * Forward; }

std::optional<Vec3> OnScreen(const SceneCamera* camera, const Vec3& worldPosition) {
    if (!camera) return std::nullopt;
    const Vec3 pixel = camera->ToScreen(worldPosition);
    return pixel.z >= 0 ? std::optional(pixel) : std::nullopt;
}

bool InLineOfSight(const Vec3& from, const SceneObject& target, const Vec3& targetOffset, uint32_t layers) {
    const std::optional<Hit> hit =
        CastLine(from, target.Position() + targetOffset, {.Layers = layers, .Triggers = false, .WorldOf = &target});
    return !hit || hit->Object == &target || hit->Object->IsBelow(target);
}

float DistanceToRay(const Vec3& origin, const Vec3& direction, const Vec3& point) {
    return Length(Cross(direction, point - origin));
}

float Angle(const Vec3& a, const Vec3& b) {
    const float lengths = std::sqrt(LengthSquared(a) * LengthSquared(b));
    return lengths < 1e-15f ? 0 : std::acos(std::clamp(Dot(a, b) / lengths, -1.0f, 1.0f)) * RadiansToDegrees;
}

float LookAtAngle(const Vec3& fromPosition, const Vec3& fromForward, const Vec3& toPosition) {
    const Vec3 way = Normalized(toPosition - fromPosition);
    const float angle = Angle(fromForward, way);
    return fromForward.z * way.x - fromForward.x * way.z < 0 ? -angle : angle;
}

float LookAtAngleHorizontal(const Vec3& fromPosition, const Vec3& fromForward, const Vec3& toPosition) {
    return LookAtAngle(Flat(fromPosition), Flat(fromForward), Flat(toPosition));
}

float AngleAroundAxis(const Vec3& from, const Vec3& to, const Vec3& axis) {
    const Vec3 a = Without(axis, from), b = Without(axis, to);
    return Dot(axis, Cross(a, b)) < 0 ? -Angle(a, b) : Angle(a, b);
}

Quat GetBoneLookRotationInWorldSpace(const BoneLook& look) {
    const Vec3 goal = Conjugate(look.ParentRotation) * Normalized(look.WorldDirection);
    const Vec3 &ahead = look.ReferenceDirection, &up = look.ReferenceUp;
    const float turn = AngleAroundAxis(ahead, goal, up);
    const float tilt = AngleAroundAxis(Without(up, goal), goal, Cross(up, goal));
    const Vec3 direction = AngleAxis(turn, up) * AngleAxis(tilt, Cross(up, ahead)) * ahead;
    const Quat towards = look.ParentRotation * LookRotation(direction, up);
    const Quat delta = towards * Conjugate(look.ParentRotation * LookRotation(ahead, up));
    return Slerp(Identity, delta, std::clamp(look.Amount, 0.0f, 1.0f)) * look.OriginalRotation * look.Difference;
}

}  // namespace game::MP3DUtility
