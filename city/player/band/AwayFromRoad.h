#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

// Where characters stand who have nothing to do: traffic would wait for them.
namespace city {

bool IsOnRoad(const Vec3& place);
// Also at the kerb, where cars would stop that overtake something in their lane.
bool IsInWayOfCars(const Vec3& place);

// The nearest place where nobody stands in the way of cars, a step from the kerb. Where none is near, the place itself.
Vec3 AwayFromRoad(const Vec3& place);

}  // namespace city
