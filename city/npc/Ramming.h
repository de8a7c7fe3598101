#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

namespace city {

// On the ground, seen from above.
struct MovingCar {
    Vec3 Position{0, 0, 0};
    Vec3 Forward{0, 0, 1};
    Vec3 Size{0, 0, 0};
    Vec3 Velocity{0, 0, 0};
};

// A car that follows another one pushes it from behind or from the side, but brakes for one that stands or comes towards it.
// True: it has to brake now.
bool MustBrakeFor(const MovingCar& followed, const MovingCar& car);

}  // namespace city
