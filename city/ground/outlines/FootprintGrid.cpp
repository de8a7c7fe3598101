/*
 * Finds footprints near a place without looking at all of them. Add files each one under the
 * square cells that its bounds cover, or in a list of large ones if there are too many. Queries
 * gather candidates by bounds in EachNear, and Near, Touching and Overlaps refine them. The
 * numbers kept in the cells are indices into all_, so its order must not change.
 */
#include "city/ground/FootprintGrid.h"

#include <glm/common.hpp>

namespace city {

namespace {

constexpr float CellSize = 32;

double CountCells(const Extent& extent) {
    // Floor also holds below 0: from -10 to 40 are cells -1 to 1, so 3. The product is a double,
    // as a huge extent would overflow an int.
    const Vec2 cells = glm::floor(extent.High / CellSize) - glm::floor(extent.Low / CellSize) + 1.0f;
    return static_cast<double>(cells.x) * cells.y;
}

template <typename Visit>
void EachCell(const Extent& extent, const Visit& visit) {
    const Int2 low(glm::floor(extent.Low / CellSize)), high(glm::floor(extent.High / CellSize));
    for (int x = low.x; x <= high.x; ++x) {
        // Without the cast to 32 bits a negative y would spill into the half that holds x.
        for (int y = low.y; y <= high.y; ++y) visit(uint64_t{static_cast<uint32_t>(x)} << 32 | static_cast<uint32_t>(y));
    }
}

}  // namespace

void FootprintGrid::Add(const Footprint& footprint) {
    constexpr double MostCells = 1024;
    const auto number = static_cast<uint32_t>(all_.size());
    const Extent bounds = all_.emplace_back(footprint).Bounds();
    bounds_.Include(bounds);
    if (CountCells(bounds) <= MostCells) EachCell(bounds, [&](uint64_t cell) { cells_[cell].push_back(number); });
    else large_.push_back(number);
}

// Some of them several times.
template <typename Visit>
void FootprintGrid::EachNear(const Extent& extent, const Visit& visit) const {
    if (!extent.Touches(bounds_)) return;
    const auto look = [&](const std::vector<uint32_t>& numbers) {
        for (const uint32_t number : numbers) {
            if (all_[number].Bounds().Touches(extent)) visit(number);
        }
    };
    look(large_);
    // Walks whichever is fewer, the cells of the extent or those in use, so a huge extent costs no
    // more than the whole map.
    if (CountCells(extent) < static_cast<double>(cells_.size())) {
        EachCell(extent, [&](uint64_t cell) {
            if (const auto found = cells_.find(cell); found != cells_.end()) look(found->second);
        });
    } else {
        for (const auto& [cell, numbers] : cells_) look(numbers);
    }
}

std::vector<size_t> FootprintGrid::Near(const Extent& extent) const {
    std::vector<size_t> near;
    EachNear(extent, [&](size_t number) { near.push_back(number); });
    // A footprint that covers several cells was reported once for each; unique needs equal numbers
    // side by side.
    std::ranges::sort(near);
    near.erase(std::ranges::unique(near).begin(), near.end());
    return near;
}

std::vector<Footprint> FootprintGrid::Touching(const Extent& extent) const {
    std::vector<Footprint> touching;
    for (const size_t number : Near(extent)) touching.push_back(all_[number]);
    return touching;
}

bool FootprintGrid::Overlaps(const Footprint& footprint) const {
    bool overlaps = false;
    EachNear(footprint.Bounds(), [&](size_t number) { overlaps = overlaps || all_[number].Overlaps(footprint); });
    return overlaps;
}

}  // namespace city
