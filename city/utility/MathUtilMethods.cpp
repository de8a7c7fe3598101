/*
 * Snaps floats and vectors to multiples of a step by dividing, rounding or flooring, and
 * multiplying back. The vector forms apply the scalar ones to each axis and change their argument
 * in place.
 */
#include "city/utility/MathUtilMethods.h"

#include "engine/base/Random.h"

namespace city::MathUtilMethods {

Quat LookRotationSafe(const Vec3& dir, const Vec3& upwards) { return LookRotation(Normalized(dir), upwards); }

uint32_t GetRandomSeed() { return SharedRandom().NextUInt(); }

void CustomRoundValue(float& sourceValue, float roundValue) {
    // A value of 7.4 with step 5 becomes 1.48, then 1, then 5. The test keeps a step of 0 out of
    // the division.
    if (roundValue != 0) sourceValue = engine::Round(sourceValue / roundValue) * roundValue;
}
void CustomRoundVectorValue(Vec3& sourceVector, float roundValue) {
    if (roundValue <= 0) return;
    for (int i = 0; i < 3; ++i) CustomRoundValue(sourceVector[i], roundValue);
}
void CustomRoundOffsetVectorValue(Vec3& sourceVector, Vec3 offset, float roundValue, bool includeYAxis) {
    const float height = offset.y;
    CustomRoundVectorValue(offset, roundValue);
    // The offset is a copy, so its unrounded height can be put back before it is added.
    if (!includeYAxis) offset.y = height;
    sourceVector += offset;
}
void CustomFloorValue(float& sourceValue, float roundValue) {
    // Goes down, not towards zero: -3 with step 5 gives -5.
    if (roundValue != 0) sourceValue = std::floor(sourceValue / roundValue) * roundValue;
}
void CustomFloorVectorValue(Vec3& sourceVector, float roundValue) {
    if (roundValue <= 0) return;
    for (int i = 0; i < 3; ++i) CustomFloorValue(sourceVector[i], roundValue);
}

float Round(float value, int decimals) {
    const double scale = std::pow(10.0, decimals);
    return static_cast<float>(std::nearbyint(value * scale) / scale);
}

}  // namespace city::MathUtilMethods
