#include "city/ground/Region.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(Region, IsCutWhereItHasHoles) {
    const Region ring = Region::Rectangle({0, 0}, {10, 10}).Without(Region::Rectangle({2, 2}, {4, 4}));
    const Vec2 inHole(3.1f, 3);
    EXPECT_EQ(ring.Rings().size(), 2u);
    EXPECT_FALSE(IsInside(ring.Rings(), inHole));
    for (const Ring& piece : ring.Pieces()) {
        EXPECT_EQ(Region::Of(piece).Rings().size(), 1u);
        EXPECT_FALSE(IsInside(piece, inHole));
    }
    EXPECT_TRUE(IsInside(ring.Filled().Rings(), inHole));
    EXPECT_TRUE(IsInside(ring.Holes().at(0), inHole));
    EXPECT_TRUE(IsInside(ring.Closed(3).Rings(), inHole)) << "a gap of 2 m";
}

}  // namespace
}  // namespace city
