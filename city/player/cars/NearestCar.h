#pragma once

#include "city/vehicles/CarDamage.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

#include <functional>

namespace city {

// The nearest wanted car that somebody at that place can reach. Null: none.
Entity FindNearestCar(const CarGrid& cars, const Vec3& position,
                      const std::function<bool(const CarHashEntityComponent&)>& isWanted);

// Whether a car is about to burst that would hurt somebody at that place.
using CarsWithFuse = Query<On<CarFuseComponent, LocalToWorld>>;
bool IsBesideFuse(const EntityManager& entities, CarsWithFuse& cars, const Vec3& place);

}  // namespace city
