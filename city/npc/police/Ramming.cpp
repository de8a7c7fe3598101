#include "city/npc/Ramming.h"

#include <algorithm>

namespace city {

namespace {

// How far a car reaches from its middle in a direction.
float Reach(const MovingCar& car, const Vec3& way) {
    const float along = std::abs(Dot(way, car.Forward));
    return (along * car.Size.z + std::sqrt(std::max(1 - along * along, 0.0f)) * car.Size.x) / 2;
}

// How fast the two may meet. A car that drives at a good pace can take a push; a slower one would only be shoved away.
float Nudge(const MovingCar& followed, const MovingCar& car) {
    constexpr float GoodPace = 6, Hard = 3;  // m/s
    return Dot(followed.Velocity, car.Forward) > GoodPace ? Hard : 0;
}

}  // namespace

bool MustBrakeFor(const MovingCar& followed, const MovingCar& car) {
    constexpr float Braking = 6;      // m/s²; the tyres hold 10
    constexpr float Apart = 1;        // metres at which it stops
    constexpr float Creeping = 0.3f;  // m/s
    const Vec3 apart = Flat(followed.Position - car.Position), way = NormalizedSafe(apart);
    const float closing = Dot(car.Velocity - followed.Velocity, way), nudge = Nudge(followed, car);
    const float gap = Length(apart) - Reach(car, way) - Reach(followed, way) - (nudge > 0 ? 0 : Apart);
    return closing > Creeping && closing * closing > nudge * nudge + 2 * Braking * std::max(gap, 0.0f);
}

}  // namespace city
