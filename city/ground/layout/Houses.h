#pragma once

#include "city/ground/CityLayout.h"
#include "engine/base/Random.h"

namespace city {

// A house that fills a lot of the land, with its door in a wall at the land's edge. None when the lot is too small or has no
// such wall. `central` is 1 in the middle of the city, where houses are high, and 0 at its border.
std::optional<House> PlanHouse(const Ring& lot, const Land& land, float central, RandomGenerator random);

void AddBoxes(const House& house, std::vector<HouseBox>& boxes);
Solid SolidOf(const HouseBox& box);

}  // namespace city
