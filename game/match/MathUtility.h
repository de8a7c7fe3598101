#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

namespace game::MathUtility {

// What is not a number becomes the value before.
float NaNSafeFloat(float value, float previous);
Vec2 NaNSafeVector2(const Vec2& value, const Vec2& previous);
Vec3 NaNSafeVector3(const Vec3& value, const Vec3& previous);
Quat NaNSafeQuaternion(const Quat& value, const Quat& previous);

float SnapToZero(float value, float epsilon);
Vec3 SnapToZero(const Vec3& value, float epsilon);  // each axis by itself
float ReduceDecimals(float value, float factor);    // a factor of 1000 keeps three; halves go to the even neighbour
constexpr bool IsOdd(int32_t value) { return (value & 1) != 0; }
bool IsUniform(const Vec3& scale, float epsilon = 0);
float Sinus(float rate, float amplitude, float offset);  // of the game's time

// Of the current peer's SharedRandom.
void SetSeed(int32_t seed);
int32_t SetSeed(const Vec3& place);  // gives the seed

}  // namespace game::MathUtility
