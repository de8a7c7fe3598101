#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/base/Random.h"

// Small geometry and chance for systems that run on all cores. Generators are taken as copies: the caller's own does
// not go on, so that two calls with the same generator draw the same.
namespace city::BriselMathematicsExtension {

using engine::Flat;
using engine::GetRandomGen;
using engine::GetRandomValue;
using engine::GetSeed;

inline float GetRandomValue(Vec2 range, float timeStamp, int entityIndex, int entityInQueryIndex = 0) {
    return GetRandomValue(range.x, range.y, timeStamp, entityIndex, entityInQueryIndex);
}

inline bool ChanceDropped(float chance, RandomGenerator random) { return random.NextFloat() < chance; }
Vec3 RandomPointInBox(const Vec3& center, const Vec3& size, RandomGenerator random);
// Flat, `width` along x and `height` along z before it is turned.
Vec3 GetRandomPointInRectangle(RandomGenerator random, const Vec3& center, const Quat& rotation, float width, float height);

// c lies on a's side towards b and no farther from a than b. Heights count.
constexpr bool IsBetween3DSpace(const Vec3& a, const Vec3& b, const Vec3& c) {
    return Dot(b - a, c - a) > 0 && DistanceSquared(a, b) >= DistanceSquared(a, c);
}
// The precision is compared with the squared distance.
constexpr bool IsEqual(const Vec3& a, const Vec3& b, float precision = 0.0001f) { return DistanceSquared(a, b) < precision; }
inline Vec3 RotatePointRelative(const Vec3& center, const Vec3& point, const Quat& rotation) {
    return center + rotation * (point - center);
}
// On the endless line through two points; the first one when they are the same.
Vec3 NearestPointOnLine(const Vec3& startLinePoint, const Vec3& endLinePoint, const Vec3& sourcePoint);
constexpr Vec3 ProjectOnPlane(const Vec3& srcVector, const Vec3& planeNormal) {
    return srcVector - planeNormal * Dot(srcVector, planeNormal);
}
constexpr Vec2 To2DSpace(const Vec3& vector) { return {vector.x, vector.z}; }
constexpr Vec3 To3DSpace(Vec2 vector) { return {vector.x, 0, vector.y}; }

}  // namespace city::BriselMathematicsExtension
