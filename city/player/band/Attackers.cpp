/*
 * Both searches go through their queries once and keep the closest position under a limit that
 * shrinks with each find. The result is empty when nobody is within reach.
 */
#include "city/player/band/Attackers.h"

namespace city {

std::optional<Vec3> FindAttacker(Attackers& attackers, const Vec3& from) {
    std::optional<Vec3> found;
    float nearest = 5;  // metres
    attackers.Each([&](const LocalToWorld& at) {
        const float distance = Distance(at.Position, from);
        // At exactly 5 m nobody counts, and of two equally near the first stays.
        if (distance < nearest) nearest = distance, found = at.Position;
    });
    return found;
}

std::optional<Vec3> FindShooter(Shooters& shooters, const Vec3& from) {
    std::optional<Vec3> found;
    float nearest = 15;  // metres
    const auto look = [&](const LocalToWorld& at) {
        const float distance = Distance(at.Position, from);
        if (distance < nearest) nearest = distance, found = at.Position;
    };
    shooters.OnFoot.Each([&](const LocalToWorld& at, const InputComponent& input) {
        if (input.ShootDirection != Zero) look(at);
    });
    // `nearest` carries over from those on foot, so a car is chosen only if it is nearer still.
    shooters.InCars.Each(look);
    return found;
}

}  // namespace city
