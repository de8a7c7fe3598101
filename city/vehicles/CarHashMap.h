#pragma once

#include "city/core/PlaceGrid.h"
#include "city/vehicles/Components.h"

namespace city {

using CarGrid = PlaceGrid<CarHashEntityComponent>;

// All cars by place: a single component.
//
//     entities.Single<CarHashMap>().Cars->Near(position, 10, [&](const CarHashEntityComponent& car) { ... return false; });
struct CarHashMap : Unhashed {
    const CarGrid* Cars = nullptr;
};

}  // namespace city
