#include "city/core/PlaceGrid.h"

#include <bit>

namespace city {

void PlaceCells::Fit(size_t things) {
    constexpr int Least = 32, Most = 512;
    side_ = std::clamp(static_cast<int>(std::bit_ceil(static_cast<uint32_t>(std::sqrt(2.0 * static_cast<double>(things))))),
                       Least, Most);
}

// A counting sort. Each thread sorts the things in its own rows of cells, so no two of them write to the same cache line: that
// would take longer than a single thread does.
void PlaceCells::Arrange(std::span<const uint32_t> cells) {
    constexpr size_t WorthSharing = 16384;
    Workers& workers = Workers::Shared();
    bands_.resize(cells.size() < WorthSharing ? 1 : std::min(workers.Count(), side_));
    const int bands = static_cast<int>(bands_.size());
    starts_.resize(side_ * side_ + 1);
    order_.resize(cells.size());

    workers.Run(bands, [&](int at) {
        Band& band = bands_[at];
        band.First = side_ * at / bands * side_;
        band.Size = side_ * (at + 1) / bands * side_ - band.First;
        band.Things.resize(std::max(band.Things.size(), cells.size()));
        uint32_t count = 0;  // without a branch, which no processor could foresee
        for (uint32_t i = 0; i < cells.size(); ++i) {
            band.Things[count] = i;
            count += cells[i] - band.First < band.Size;
        }
        band.Count = count;
    });
    for (int at = 1; at < bands; ++at) bands_[at].Begin = bands_[at - 1].Begin + bands_[at - 1].Count;
    workers.Run(bands, [&](int at) {
        const Band& band = bands_[at];
        const std::span things(band.Things.data(), band.Count);
        const std::span starts(&starts_[band.First], band.Size);
        std::ranges::fill(starts, 0);
        for (const uint32_t thing : things) ++starts[cells[thing] - band.First];
        // Each start moves to its cell's end, and back again with each thing that comes in, the last one first.
        uint32_t end = band.Begin;
        for (uint32_t& start : starts) start = end += start;
        for (size_t i = things.size(); i-- > 0;) order_[--starts[cells[things[i]] - band.First]] = things[i];
    });
    starts_.back() = static_cast<uint32_t>(cells.size());
}

}  // namespace city
