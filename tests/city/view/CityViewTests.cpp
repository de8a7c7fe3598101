/*
 * Checks a small generated city for things on the street, the region arithmetic beneath it, and
 * the even motion of cars. The city test lays roads of one or three lanes, takes the ground from
 * them, fills each block with houses and trees and looks for any that stand on asphalt. The region
 * test cuts and fills a square with a hole. The car test moves a car in fixed steps and looks at
 * it at three picture rates.
 */
#include "city/view/CityView.h"

#include "city/road/CityRoads.h"
#include "city/view/Blocks.h"
#include "city/view/CityGround.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// Tests a square 2 cm wide around the point, so a point just outside an edge counts as inside,
// too.
bool IsIn(const Region& region, Vec2 at) { return !region.And(Region::Rectangle(at - 0.01f, at + 0.01f)).IsEmpty(); }

class CityGroundTests : public testing::TestWithParam<int> {};

TEST_P(CityGroundTests, EverythingHasItsPlace) {
    Stage stage(StageMode::Editing);
    BuildCityRoads(stage, {.Columns = 3, .Rows = 3, .Lanes = GetParam()});
    const CityGround ground = CityGround::Of(stage);
    ASSERT_EQ(ground.Blocks.size(), 4u);
    EXPECT_TRUE(ground.Asphalt.And(ground.Pavement).IsEmpty());

    const Region street = ground.Asphalt.Grown(1);  // and a strip to walk on
    uint32_t seed = 0;
    for (const Region& block : ground.Blocks) {
        const BuiltBlock built = BuildBlock(block, 1, ++seed);
        EXPECT_FALSE(built.Houses.Triangles.empty());
        for (const MeshVertex& corner : built.Houses.Vertices)
            ASSERT_FALSE(IsIn(street, {corner.Position.x, corner.Position.z})) << "a house stands on the street";
        for (const Thing& tree : built.Trees) ASSERT_FALSE(IsIn(street, {tree.At.Position.x, tree.At.Position.z}));
    }
}
INSTANTIATE_TEST_SUITE_P(Lanes, CityGroundTests, testing::Values(1, 3));

TEST(Region, IsCutWhereItHasHoles) {
    // Outline and hole are a ring each. Pieces() must cut so that every piece gets by with one
    // ring and still leaves out the hole.
    const Region ring = Region::Rectangle({0, 0}, {10, 10}).Without(Region::Rectangle({2, 2}, {4, 4}));
    EXPECT_EQ(ring.Rings().size(), 2u);
    EXPECT_FALSE(IsIn(ring, {3, 3}));
    for (const Ring& piece : ring.Pieces()) {
        const Region cut = Region::Of({&piece, 1});
        EXPECT_EQ(cut.Rings().size(), 1u);
        EXPECT_FALSE(IsIn(cut, {3, 3}));
    }
    EXPECT_TRUE(IsIn(ring.Filled(), {3, 3}));
    EXPECT_TRUE(IsIn(ring.Holes(), {3, 3}));
    EXPECT_TRUE(IsIn(ring.Closed(3), {3, 3})) << "a gap of 2 m";
}

// Steps come 50 times a second, pictures 60 or 144 times.
TEST(SmoothMotion, CarsGoAsFarInEachPicture) {
    constexpr float Step = 0.02f, Speed = 15;
    for (const double rate : {30.0, 60.0, 144.0}) {
        SmoothMotion motion;
        FixedSteps steps;
        Vec3 car(0), last(0);
        for (int frame = 1; frame < 200; ++frame) {
            const double now = frame / rate;
            while (steps.Next(now, Step)) car.z += Speed * Step;
            if (frame < 10) continue;  // nobody looks yet
            motion.BeginFrame(now, Step);
            const Vec3 seen = motion.At({1, 1}, {car, Identity}).Position;
            const double moved = static_cast<double>(seen.z - last.z);
            // A step moves the car 0.3 m, yet at 60 pictures a second each must show 15 / 60 =
            // 0.25 m. Early frames are spared, as the first one seen is measured from 0.
            ASSERT_TRUE(frame < 20 || std::abs(moved - Speed / rate) < 0.003)
                << moved << " in frame " << frame << " at " << rate;
            last = seen;
        }
        EXPECT_EQ(motion.At({1, 2}, {Zero, Identity}).Position, Zero) << "another car at the same index";
    }
}

}  // namespace
}  // namespace city
