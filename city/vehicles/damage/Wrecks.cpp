#include "city/vehicles/CarDamage.h"

#include "engine/render/SceneCamera.h"

namespace city {

bool MayWreckGo(const Vec3& place, double secondsBurntOut) {
    constexpr float Radius = 4;
    constexpr double Longest = 3000;  // seconds times metres: it is not in the way for ever, and farther off it is missed less
    const std::optional<float> distance = SceneCamera::DistanceIfLookedAt(place, Radius);
    return !distance || *distance * secondsBurntOut > Longest;
}

}  // namespace city
