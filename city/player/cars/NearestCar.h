#pragma once

#include "city/vehicles/CarHashMap.h"

#include <functional>

namespace city {

// The nearest wanted car that somebody at that place can reach. Null: none.
Entity FindNearestCar(const CarGrid& cars, const Vec3& position,
                      const std::function<bool(const CarHashEntityComponent&)>& isWanted);

}  // namespace city
