#pragma once

#include "city/view/CityGround.h"

namespace city {

// What stands beside the streets.
struct BuiltBlock {
    Mesh Houses;  // with the ground between them
    std::vector<Thing> Trees;
};

// Houses along the border and gardens inside, or a park. `central` is 1 in the middle of the city, where houses are high,
// and 0 at its border. The same seed gives the same block.
BuiltBlock BuildBlock(const Region& block, float central, uint32_t seed);

// Trees in the country near the city.
std::vector<Thing> PlantCountry(const Region& city, uint32_t seed);

}  // namespace city
