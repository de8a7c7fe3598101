#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <cmath>
#include <cstdint>

// Snapping of values and directions. A step of 0 leaves everything as it is.
namespace city::MathUtilMethods {

// The identity for a zero direction.
Quat LookRotationSafe(const Vec3& dir, const Vec3& upwards = Up);

uint32_t GetRandomSeed();  // never 0
constexpr uint32_t ModifySeed(uint32_t sourceSeed, int index) { return sourceSeed + static_cast<uint32_t>(index) * 1337u; }

// To the nearest multiple, halves to the even one.
void CustomRoundValue(float& sourceValue, float roundValue);
void CustomRoundVectorValue(Vec3& sourceVector, float roundValue);
// Adds the rounded offset.
void CustomRoundOffsetVectorValue(Vec3& sourceVector, Vec3 offset, float roundValue, bool includeYAxis = true);
void CustomFloorValue(float& sourceValue, float roundValue);
void CustomFloorVectorValue(Vec3& sourceVector, float roundValue);
float Round(float value, int decimals);

inline bool IsEqual(float a, float b, float precision) { return std::abs(a - b) < precision; }

}  // namespace city::MathUtilMethods
