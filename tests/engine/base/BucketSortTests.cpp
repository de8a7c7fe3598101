#include "engine/base/BucketSort.h"

#include "engine/base/Random.h"
#include "engine/base/Workers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

namespace engine {
namespace {

TEST(BucketSort, KeepsTheOrderWithinABucketWithAnyThreads) {
    constexpr uint32_t Buckets = 1001;
    const int before = Workers::Shared().Count();
    BucketSort sort;
    for (const int threads : {1, 3, 8}) {
        Workers::Shared().SetCount(threads);
        for (const size_t count : {40'000, 20'000, 7, 0}) {
            RandomGenerator random = RandomGenerator::FromIndex(threads);
            std::vector<uint32_t> buckets(count), order(count);
            for (uint32_t& bucket : buckets) bucket = static_cast<uint32_t>(random.NextInt(0, Buckets));
            std::iota(order.begin(), order.end(), 0);
            const auto bucketOf = [&](size_t thing) { return buckets[thing]; };
            std::ranges::stable_sort(order, {}, bucketOf);

            sort.Arrange(count, Buckets, bucketOf);
            ASSERT_EQ(sort.Order(), order);
            ASSERT_EQ(sort.Starts().size(), Buckets + 1);
            for (uint32_t bucket = 0; bucket <= Buckets; ++bucket)
                ASSERT_EQ(sort.Starts()[bucket], std::ranges::lower_bound(order, bucket, {}, bucketOf) - order.begin());
        }
    }
    Workers::Shared().SetCount(before);
}

}  // namespace
}  // namespace engine
