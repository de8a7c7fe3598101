#pragma once

#include "city/City.h"
#include "engine/entities/EntityManager.h"
#include "engine/things/CarPaint.h"

namespace city {

// The colour in which a car is shown, with or without a hull.
Color PaintOf(const EntityManager& entities, Entity car);

}  // namespace city
