#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace engine {

// Groups things by small numbers, such as the cell or the path that they are on: a counting sort on all cores. Things in one
// bucket keep their order, whatever the number of threads.
class BucketSort {
public:
    // The bucket of each thing, below a count.
    void Arrange(std::span<const uint32_t> buckets, uint32_t count);

    const std::vector<uint32_t>& Starts() const { return starts_; }  // of each bucket, and the end
    const std::vector<uint32_t>& Order() const { return order_; }    // the index of the thing at each place

private:
    // What one thread has found in some neighbouring buckets. Another one then sorts all that lies in these.
    struct Band {
        uint32_t First = 0, Size = 0;   // of its buckets
        uint32_t Begin = 0, Count = 0;  // of its things
        std::vector<uint32_t> Things;   // by index, in their order, and then leftovers
    };

    std::vector<uint32_t> starts_ = {0};
    std::vector<uint32_t> order_;
    std::vector<Band> bands_;
};

}  // namespace engine
