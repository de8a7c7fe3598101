#include "engine/base/Workers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <numeric>
#include <stdexcept>
#include <vector>

namespace engine {
namespace {

TEST(Workers, EveryPartRunsOnceHoweverManyThreadsThereAre) {
    Workers workers(1);
    for (const int threads : {1, 3, 8, 40}) {
        workers.SetCount(threads);
        EXPECT_EQ(workers.Count(), threads);
        for (int round = 0; round < 2000; ++round) {
            const int parts = round % 37;
            std::vector<int> runs(parts);
            workers.Run(parts, [&](int part) { ++runs[part]; });
            ASSERT_EQ(runs, std::vector<int>(parts, 1)) << threads << " threads, round " << round;
        }
    }
}

TEST(Workers, WorkInsideWorkIsDoneOnTheSpot) {
    Workers workers(4);
    std::atomic<int> sum = 0;
    workers.Run(8, [&](int outer) { workers.Run(8, [&](int inner) { sum += outer * inner; }); });
    EXPECT_EQ(sum, 28 * 28);
}

TEST(Workers, TheFirstFailureReachesTheCallerAndTheRestIsDone) {
    for (const int threads : {1, 4}) {
        Workers workers(threads);
        std::atomic<int> done = 0;
        try {
            workers.Run(100, [&](int part) {
                ++done;
                if (part % 40 == 39) throw std::runtime_error(std::to_string(part));
            });
            FAIL();
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), "39");
        }
        EXPECT_EQ(done, 100);
        workers.Run(100, [&](int) { ++done; });
        EXPECT_EQ(done, 200);
    }
}

}  // namespace
}  // namespace engine
