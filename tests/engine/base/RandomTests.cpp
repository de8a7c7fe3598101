#include "engine/base/Cells.h"
#include "engine/base/Random.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

TEST(Random, DrawsPerEntityAreExact) {
    EXPECT_NEAR(GetRandomValue(10, 20, 12.7f, 5), 10.33965f, 1e-5f);
    EXPECT_NEAR(GetRandomValue(0.15f, 0.3f, 12.7f, 5), 0.155095f, 1e-6f);
    EXPECT_NEAR(GetRandomValue(0.15f, 0.3f, 12.7f, 6), 0.195816f, 1e-6f);
    EXPECT_NEAR(GetRandomValue(0.15f, 0.3f, 13.0f, 5), 0.255750f, 1e-6f);
}

TEST(Random, NoSeedGetsStuck) {
    RandomGenerator generator(0);
    EXPECT_NE(generator.NextUInt(), generator.NextUInt());
    for (int i = 0; i < 1000; ++i) {
        const int drawn = generator.NextInt(-2, 3);
        EXPECT_TRUE(drawn >= -2 && drawn < 3);
    }
}

TEST(Cells, KeysAreExact) {
    EXPECT_EQ(CellKey({0, 0, 0}), -769849019);
    EXPECT_EQ(CellKey({1, 0, 0}), 513570582);
    EXPECT_EQ(CellKey({-1, 0, 0}), -2053268620);
    EXPECT_EQ(CellKey({0, 0, 1}), 2095106978);
    EXPECT_EQ(CellOf({-0.5f, 10, 0}, 10), Int3(-1, 1, 0));
}

}  // namespace
}  // namespace engine
