#include "engine/base/BucketSort.h"

#include "engine/base/Workers.h"

#include <algorithm>

namespace engine {

// Each thread sorts the things in its own buckets, so no two of them write to the same cache line: that would take longer than
// a single thread does.
void BucketSort::Arrange(std::span<const uint32_t> buckets, uint32_t count) {
    constexpr size_t WorthSharing = 16384;
    Workers& workers = Workers::Shared();
    const int bands = buckets.size() < WorthSharing ? 1 : workers.Count();
    bands_.resize(bands);
    starts_.resize(count + 1);
    order_.resize(buckets.size());

    workers.Run(bands, [&](int at) {
        Band& band = bands_[at];
        const auto firstOf = [&](int of) { return static_cast<uint32_t>(uint64_t{count} * of / bands); };
        band.First = firstOf(at);
        band.Size = firstOf(at + 1) - band.First;
        band.Things.resize(std::max(band.Things.size(), buckets.size()));
        uint32_t found = 0;  // without a branch, which no processor could foresee
        for (uint32_t i = 0; i < buckets.size(); ++i) {
            band.Things[found] = i;
            found += buckets[i] - band.First < band.Size;
        }
        band.Count = found;
    });
    for (int at = 1; at < bands; ++at) bands_[at].Begin = bands_[at - 1].Begin + bands_[at - 1].Count;
    workers.Run(bands, [&](int at) {
        const Band& band = bands_[at];
        const std::span things(band.Things.data(), band.Count);
        const std::span starts(starts_.data() + band.First, band.Size);
        std::ranges::fill(starts, 0);
        for (const uint32_t thing : things) ++starts[buckets[thing] - band.First];
        // Each start moves to its bucket's end, and back again with each thing that comes in, the last one first.
        uint32_t end = band.Begin;
        for (uint32_t& start : starts) start = end += start;
        for (size_t i = things.size(); i-- > 0;) order_[--starts[buckets[things[i]] - band.First]] = things[i];
    });
    starts_.back() = static_cast<uint32_t>(buckets.size());
}

}  // namespace engine
