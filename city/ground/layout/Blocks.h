#pragma once

#include "city/ground/CityLayout.h"
#include "city/ground/FootprintGrid.h"

namespace city {

struct PlannedBlock {
    BlockLayout Block;  // without its solids
    std::vector<GroundArea> Areas;
};

// Houses along the border and gardens inside, or a park; nothing stands on what is kept free. `central` is 1 in the middle of
// the city and 0 at its border. The same seed gives the same block.
PlannedBlock PlanBlock(const Land& land, const FootprintGrid& keptFree, float central, uint32_t seed);
PlannedBlock PlanLawn(const Land& land, const FootprintGrid& keptFree, uint32_t seed);  // with trees

}  // namespace city
