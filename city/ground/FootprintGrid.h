#pragma once

#include "city/ground/Outline.h"

#include <cstdint>
#include <unordered_map>

namespace city {

// Footprints in a spatial hash, numbered in the order in which they were added. Several threads may read it.
class FootprintGrid {
public:
    void Add(const Footprint& footprint);
    const Footprint& operator[](size_t number) const { return all_[number]; }

    std::vector<size_t> Near(const Extent& extent) const;  // those whose bounds touch it, in rising order
    std::vector<Footprint> Touching(const Extent& extent) const;
    bool Overlaps(const Footprint& footprint) const;
    const Extent& Bounds() const { return bounds_; }

private:
    template <typename Visit>
    void EachNear(const Extent& extent, const Visit& visit) const;

    std::vector<Footprint> all_;
    std::unordered_map<uint64_t, std::vector<uint32_t>> cells_;
    std::vector<uint32_t> large_;  // these would fill too many cells, so every search looks at them
    Extent bounds_;
};

}  // namespace city
