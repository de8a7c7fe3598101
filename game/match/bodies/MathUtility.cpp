#include "game/match/MathUtility.h"

#include "engine/base/Random.h"
#include "engine/scene/Stage.h"

#include <limits>

namespace game::MathUtility {

float NaNSafeFloat(float value, float previous) { return std::isnan(value) ? previous : value; }

Vec2 NaNSafeVector2(const Vec2& value, const Vec2& previous) {
    return {NaNSafeFloat(value.x, previous.x), NaNSafeFloat(value.y, previous.y)};
}

Vec3 NaNSafeVector3(const Vec3& value, const Vec3& previous) {
    return {NaNSafeFloat(value.x, previous.x), NaNSafeFloat(value.y, previous.y), NaNSafeFloat(value.z, previous.z)};
}

Quat NaNSafeQuaternion(const Quat& value, const Quat& previous) {
    return {NaNSafeFloat(value.w, previous.w), NaNSafeFloat(value.x, previous.x), NaNSafeFloat(value.y, previous.y),
            NaNSafeFloat(value.z, previous.z)};
}

float SnapToZero(float value, float epsilon) { return std::abs(value) < epsilon ? 0 : value; }

Vec3 SnapToZero(const Vec3& value, float epsilon) {
    return {SnapToZero(value.x, epsilon), SnapToZero(value.y, epsilon), SnapToZero(value.z, epsilon)};
}

float ReduceDecimals(float value, float factor) { return Round(value * factor) / factor; }

bool IsUniform(const Vec3& scale, float epsilon) {
    const float xy = std::abs(scale.x - scale.y), yz = std::abs(scale.y - scale.z);
    return epsilon > 0 ? xy < epsilon && yz < epsilon : xy == 0 && yz == 0;
}

float Sinus(float rate, float amplitude, float offset) {
    const auto now = static_cast<float>(Stage::Current().Time.Now().Elapsed);
    return amplitude * std::cos((now + offset) * rate);
}

void SetSeed(int32_t seed) {
    const auto positive = static_cast<uint32_t>(std::abs(static_cast<int64_t>(seed)));
    SharedRandom() = RandomGenerator(positive);
}

int32_t SetSeed(const Vec3& place) {
    constexpr auto Lowest = std::numeric_limits<int32_t>::min();
    const double sum = static_cast<double>(place.x) + 22.0 * place.y + 333.0 * place.z;
    const int32_t seed = std::abs(sum) < 2147483648.0 ? static_cast<int32_t>(sum) : Lowest;
    SetSeed(seed);
    return seed;
}

}  // namespace game::MathUtility
