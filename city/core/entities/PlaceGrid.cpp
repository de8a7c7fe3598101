/*
 * Sizes a square grid of cells by the number of things.
 */
#include "city/core/PlaceGrid.h"

#include <bit>

namespace city {

// For 1000 things the root of 2000 is cut to 44 and rounded up to 64.
void PlaceCells::Fit(size_t things) {
    constexpr int Least = 32, Most = 512;
    side_ = std::clamp(static_cast<int>(std::bit_ceil(static_cast<uint32_t>(std::sqrt(2.0 * static_cast<double>(things))))),
                       Least, Most);
}

}  // namespace city
