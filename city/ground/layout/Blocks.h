#pragma once

#include "city/ground/BlockPlans.h"
#include "city/ground/FootprintGrid.h"
#include "engine/base/Random.h"

namespace city {

// Without solids and bounds. Nothing stands on what is kept free. `central` is 1 in the middle of the city and 0 at its border.
PlannedBlock PlanBlock(const Land& land, BlockKind kind, const FootprintGrid& keptFree, float central, RandomGenerator random);

}  // namespace city
