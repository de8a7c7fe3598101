#pragma once

#include "city/vehicles/Components.h"
#include "engine/entities/EntityManager.h"

namespace city::CarComponents {

struct Kind {
    BoundsComponent Bounds;
    city::CarType CarType = CarType::None;
    city::FactionType FactionType{};
};
// Gives an entity what every car has, whoever drives it.
void Add(EntityManager& entities, Entity car, const Kind& kind);

}  // namespace city::CarComponents
