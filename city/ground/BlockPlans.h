#pragma once

#include "city/ground/CityLayout.h"

namespace city {

// All that the plan of a block follows from.
struct BlockSite {
    city::Land Land;
    bool IsLawn = false;
    bool HasTrack = false;
    std::vector<Footprint> KeptFree;  // in and right beside it

    bool operator==(const BlockSite&) const = default;
};

struct PlannedBlock {
    BlockLayout Block;
    std::vector<GroundArea> Areas;
};

// The blocks of a layout, so that the next one plans only those that have changed.
struct BlockPlans {
    std::vector<BlockSite> Sites;
    std::vector<PlannedBlock> Blocks;  // one for each
};

}  // namespace city
