#pragma once

// Comes before every other header of Bullet. The room links its build with doubles: a ray that meets 4 km of ground must still
// tell millimetres apart.
#define BT_USE_DOUBLE_PRECISION

#include "engine/physics/Solid.h"

#include <LinearMath/btTransform.h>

#include <glm/ext/vector_double3.hpp>

namespace engine::physics {

inline btVector3 ToBullet(const Vec3& v) { return {v.x, v.y, v.z}; }
inline btVector3 ToBullet(const glm::dvec3& v) { return {v.x, v.y, v.z}; }
// Rotations need not have length 1; one without any length is no turn.
inline btQuaternion ToBullet(const Quat& q) {
    return Dot(q, q) == 0 ? btQuaternion::getIdentity() : btQuaternion(q.x, q.y, q.z, q.w).normalized();
}
inline btTransform ToBullet(const RigidTransform& t) { return btTransform(ToBullet(t.Rotation), ToBullet(t.Position)); }

inline glm::dvec3 ExactFromBullet(const btVector3& v) { return {v.x(), v.y(), v.z()}; }
inline Vec3 FromBullet(const btVector3& v) { return Vec3(ExactFromBullet(v)); }
inline Quat FromBullet(const btQuaternion& q) { return Quat(glm::qua<double>(q.w(), q.x(), q.y(), q.z())); }
inline RigidTransform FromBullet(const btTransform& t) { return {FromBullet(t.getOrigin()), FromBullet(t.getRotation())}; }

inline btVector3 AllAxes(double value) { return {value, value, value}; }

}  // namespace engine::physics
