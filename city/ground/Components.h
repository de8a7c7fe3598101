#pragma once

#include "city/City.h"
#include "engine/entities/RecordRef.h"

namespace city {

struct CityLayout;

// The singleton of a world that has a flat city. A system reads it as `Setting<CityLayoutReference> layout_;`.
struct CityLayoutReference {
    RecordRef<CityLayout> Layout;
};

// A block of the city, while it is loaded. Its entity stands in the middle of the block.
struct CityBlockComponent {
    int Index = 0;  // into CityLayout::Blocks
};

}  // namespace city
