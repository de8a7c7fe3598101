/*
 * Checks the set operations on regions that the layout of a city builds on: cutting out, filling,
 * closing gaps, growing, and finding holes. A small square with a hole shows each result by hand,
 * and a grid of streets shows that a large input loses no block.
 */
#include "city/ground/Region.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(Region, IsCutWhereItHasHoles) {
    const Region ring = Region::Rectangle({0, 0}, {10, 10}).Without(Region::Rectangle({2, 2}, {4, 4}));
    const Vec2 inHole(3.1f, 3);
    // One ring is the outline and the other the hole. Pieces() below has to give the same ground
    // as rings without holes.
    EXPECT_EQ(ring.Rings().size(), 2u);
    EXPECT_FALSE(IsInside(ring.Rings(), inHole));
    for (const Ring& piece : ring.Pieces()) {
        EXPECT_EQ(Region::Of(piece).Rings().size(), 1u);
        EXPECT_FALSE(IsInside(piece, inHole));
    }
    EXPECT_TRUE(IsInside(ring.Filled().Rings(), inHole));
    EXPECT_TRUE(IsInside(ring.Holes().at(0), inHole));
    // Closing by 3 m fills the hole, as it is narrower than that.
    EXPECT_TRUE(IsInside(ring.Closed(3).Rings(), inHole)) << "a gap of 2 m";
}

// A large one is united and grown in parts, on all cores.
TEST(Region, HasEveryBlockOfALargeCity) {
    constexpr int Blocks = 40;
    constexpr float Spacing = 50, Street = 6, Pavement = 2;
    std::vector<Ring> streets;
    const auto addStreet = [&](Vec2 from, Vec2 to) {
        streets.push_back(Footprint::Around(Edge{from, to}, Street / 2).Corners());
    };
    // Runs to 40 inclusive, since 40 blocks in a row need 41 crossings. The checks below stop the
    // last ones from sending streets out of the grid.
    for (int x = 0; x <= Blocks; ++x) {
        for (int y = 0; y <= Blocks; ++y) {
            const Vec2 crossing = Vec2(x, y) * Spacing;
            if (x < Blocks) addStreet(crossing, crossing + Vec2(Spacing, 0));
            if (y < Blocks) addStreet(crossing, crossing + Vec2(0, Spacing));
        }
    }
    // The middle of one block, at (1525, 1025). The square added there lies apart from the streets
    // and becomes an island within the block's hole.
    const Vec2 inYard(30.5f * Spacing, 20.5f * Spacing);
    streets.push_back(Footprint{.Center = inYard, .Half = {5, 5}}.Corners());

    const std::vector<Land> blocks = Region::Of(streets).Closed(Street).Grown(Pavement).Holes();
    ASSERT_EQ(blocks.size(), Blocks * Blocks);
    int yards = 0;
    for (const Land& block : blocks) {
        // A side is the spacing less a street and two pavements: 50 - 6 - 2 * 2 = 40 m. The front
        // ring is the outer one, so the block with the yard measures the same.
        EXPECT_NEAR(AreaOf(block.front()), 40 * 40, 5);
        // Counts blocks with a second ring that surrounds the yard: the point is inside the outer
        // ring but not inside the land as a whole.
        yards += block.size() == 2 && IsInside(block.front(), inYard) && !IsInside(block, inYard);
    }
    EXPECT_EQ(yards, 1);
}

}  // namespace
}  // namespace city
