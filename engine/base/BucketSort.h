#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

namespace engine {

// Groups things by small numbers, such as the cell or the path that they are on: a counting sort on all cores. Things in one
// bucket keep their order, whatever the number of threads.
class BucketSort {
public:
    // `bucketOf(i)` gives the bucket of thing i, on any core.
    template <typename F>
    void Arrange(size_t things, uint32_t buckets, const F& bucketOf) {
        bucketOf_.resize(things);
        Arrange(buckets, [&](size_t first, size_t last) {
            for (size_t i = first; i < last; ++i) bucketOf_[i] = bucketOf(i);
        });
    }

    const std::vector<uint32_t>& Starts() const { return starts_; }  // of each bucket, and the end
    const std::vector<uint32_t>& Order() const { return order_; }    // the index of the thing at each place

private:
    void Arrange(uint32_t buckets, const std::function<void(size_t first, size_t last)>& findBuckets);

    struct Thing {
        uint32_t Index, Bucket;
    };
    // What one thread has found in some neighbouring buckets. Another one then sorts all that lies in these.
    struct Band {
        uint32_t First = 0, Size = 0;   // of its buckets
        uint32_t Begin = 0, Count = 0;  // of its things
        std::vector<Thing> Things;      // in their order, and then leftovers
    };

    std::vector<uint32_t> bucketOf_;  // by thing
    std::vector<uint32_t> starts_ = {0};
    std::vector<uint32_t> order_;
    std::vector<Band> bands_;
};

}  // namespace engine
