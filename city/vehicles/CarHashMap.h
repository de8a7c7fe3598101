#pragma once

#include "city/core/PlaceGrid.h"
#include "city/vehicles/Components.h"

namespace city {

using CarGrid = PlaceGrid<CarHashEntityComponent>;

// The grid knows only where the middle of a car is. Whoever looks for all that touch a place looks half of this farther.
inline constexpr float LongestCar = 20;  // metres

// All cars by place: a single component.
//
//     entities.Single<CarHashMap>().Cars->Near(position, 10, [&](const CarHashEntityComponent& car) { ... return false; });
struct CarHashMap : Unhashed {
    const CarGrid* Cars = nullptr;
};

}  // namespace city
