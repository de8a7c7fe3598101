#pragma once

#include "city/vehicles/CarHashMap.h"

#include <span>

namespace city {

// The nearest car of one of these models that somebody at that place can reach. Null: none.
Entity FindNearestCar(const CarGrid& cars, const Vec3& position, std::span<const int> models);

}  // namespace city
