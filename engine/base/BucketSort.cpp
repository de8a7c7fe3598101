#include "engine/base/BucketSort.h"

#include "engine/base/Workers.h"

#include <algorithm>
#include <array>
#include <span>

namespace engine {

// Each thread deals its share of the things out to bands of neighbouring buckets, and then sorts one band. So no two threads
// write to the same cache line: that would take longer than a single one does.
void BucketSort::Arrange(uint32_t buckets, const std::function<void(size_t first, size_t last)>& findBuckets) {
    constexpr size_t WorthSharing = 16384;
    constexpr int MostThreads = 64;
    Workers& workers = Workers::Shared();
    const int threads = bucketOf_.size() < WorthSharing ? 1 : std::min(workers.Count(), MostThreads);
    // A bucket's band is found by a multiplication with this fraction, which has 32 binary places.
    const uint64_t bandsPerBucket = (static_cast<uint64_t>(threads) << 32) / buckets;
    const auto firstOf = [&](int band) {
        const uint64_t first = ((static_cast<uint64_t>(band) << 32) + bandsPerBucket - 1) / bandsPerBucket;
        return band == threads ? buckets : static_cast<uint32_t>(first);
    };
    bands_.resize(static_cast<size_t>(threads * threads));  // those of the first thread, of the second ...
    starts_.resize(buckets + 1);
    order_.resize(bucketOf_.size());

    workers.Run(threads, [&](int thread) {
        const size_t first = bucketOf_.size() * thread / threads, last = bucketOf_.size() * (thread + 1) / threads;
        std::array<Thing*, MostThreads> next;
        for (int at = 0; at < threads; ++at) {
            Band& band = bands_[thread * threads + at];
            band.First = firstOf(at);
            band.Size = firstOf(at + 1) - band.First;
            band.Things.resize(std::max(band.Things.size(), last - first));
            next[at] = band.Things.data();
        }
        findBuckets(first, last);
        for (size_t i = first; i < last; ++i)
            *next[bucketOf_[i] * bandsPerBucket >> 32]++ = {static_cast<uint32_t>(i), bucketOf_[i]};
        for (int at = 0; at < threads; ++at) {
            Band& band = bands_[thread * threads + at];
            band.Count = static_cast<uint32_t>(next[at] - band.Things.data());
        }
    });
    uint32_t begin = 0;
    for (int at = 0; at < threads; ++at) {
        for (int thread = 0; thread < threads; ++thread) {
            Band& band = bands_[thread * threads + at];
            band.Begin = begin;
            begin += band.Count;
        }
    }
    workers.Run(threads, [&](int at) {
        const uint32_t first = bands_[at].First;
        const std::span starts(starts_.data() + first, bands_[at].Size);
        const auto thingsOf = [&](int thread) {
            const Band& band = bands_[thread * threads + at];
            return std::span(band.Things.data(), band.Count);
        };
        std::ranges::fill(starts, 0);
        for (int thread = 0; thread < threads; ++thread)
            for (const Thing& thing : thingsOf(thread)) ++starts[thing.Bucket - first];
        // Each start moves to its bucket's end, and back again with each thing that comes in, the last one first.
        uint32_t end = bands_[at].Begin;
        for (uint32_t& start : starts) start = end += start;
        for (int thread = threads; thread-- > 0;) {
            const std::span things = thingsOf(thread);
            for (size_t i = things.size(); i-- > 0;) order_[--starts[things[i].Bucket - first]] = things[i].Index;
        }
    });
    starts_.back() = static_cast<uint32_t>(bucketOf_.size());
}

}  // namespace engine
