/*
 * Lays out cities from roads on an editing stage and checks the ground, houses and solids that
 * result. A group of helpers states what holds for a sound layout, and tests run them over grids,
 * turned cities and cities with something added. Other tests lay the same streets twice, with a
 * change in between, and look for each old block among the new ones by its content rather than by
 * its position in the list. A layout is computed anew on each request, so it shows the stage as it
 * was at that time.
 */
#include "LaidCity.h"
#include "city/ground/KeepFree.h"
#include "city/ground/River.h"
#include "city/ground/Walkways.h"
#include "city/ground/layout/Houses.h"
#include "city/road/CityEditorBookmarks.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/render/Triangulate.h"
#include "tests/city/road/TestCities.h"

#include <gtest/gtest.h>

#include <set>

namespace city {
namespace {

testing::Message At(Vec2 point) { return testing::Message() << "at " << point.x << ", " << point.y; }

// Turns each edge of the kerbs into a footprint without width, so that the grid can find the edges
// near a place. DistanceToKerb reads the edge back from the two ends of the footprint's x axis.
FootprintGrid KerbsOf(const CityLayout& layout) {
    FootprintGrid kerbs;
    for (const Ring& ring : layout.Kerbs) {
        for (size_t i = 0; i < ring.size(); ++i) kerbs.Add(Footprint::Around(EdgeOf(ring, i), 0));
    }
    return kerbs;
}

float DistanceToKerb(const FootprintGrid& kerbs, Vec2 point) {
    // Also the farthest distance that is looked for: with no kerb within 10 m the result is 10.
    // Callers may therefore compare it with smaller limits only.
    float nearest = 10;
    for (const Footprint& kerb : kerbs.Touching(Extent{point, point}.Grown(nearest)))
        nearest = std::min(nearest, Edge{kerb.At(-kerb.Half.x, 0), kerb.At(kerb.Half.x, 0)}.DistanceTo(point));
    return nearest;
}

void ExpectAreasToCoverThePlane(const CityLayout& layout) {
    // A float near 40 million moves in steps of 4, so adding up small areas in one would lose
    // them.
    double sum = 0;
    for (const GroundTile& tile : layout.Tiles) {
        for (const GroundArea& area : tile.Areas) sum += AreaOf(area.Outline);
    }
    // The bounds of the last tile are taken for those of the whole plane, so that tile has to span
    // it.
    const Vec2 size = layout.Tiles.back().Bounds.High - layout.Tiles.back().Bounds.Low;
    EXPECT_NEAR(sum, static_cast<double>(size.x) * size.y, 60) << "square metres, of 40 million";
}

// Triangles cover an outline once where they add up to its area. Rounding may double a sliver that is a millimetre wide.
void ExpectAreasToBeDrawnWhole(const CityLayout& layout) {
    constexpr float Rounding = 0.001f;
    for (const GroundTile& tile : layout.Tiles) {
        for (const GroundArea& area : tile.Areas) {
            const Ring& outline = area.Outline;
            float drawn = 0, around = 0;
            const std::vector<uint32_t> corners = Triangulate(outline);
            for (size_t i = 0; i < corners.size(); i += 3)
                drawn += AreaOf({outline[corners[i]], outline[corners[i + 1]], outline[corners[i + 2]]});
            for (size_t i = 0; i < outline.size(); ++i) around += EdgeOf(outline, i).Length();
            // The tolerance grows with the outline: a square with sides of 100 m is 400 m around
            // and may be off by 0.4 square metres.
            ASSERT_NEAR(drawn, AreaOf(outline), around * Rounding) << At(outline.front());
        }
    }
}

void ExpectStreetsToBeClear(LaidCity& city, const CityLayout& layout) {
    const FootprintGrid kerbs = KerbsOf(layout), solids = SolidsOf(layout);
    for (const BlockLayout& block : layout.Blocks) {
        for (const Solid& solid : SolidsOf(block)) {
            const Footprint foot = FootprintOf(solid);
            // Two checks are needed. Overlaps finds a solid that crosses a kerb, while one that
            // lies wholly on the asphalt touches none and is found by its centre.
            ASSERT_TRUE(!kerbs.Overlaps(foot) && !IsInside(layout.Kerbs, foot.Center)) << "on the asphalt " << At(foot.Center);
        }
    }
    // The second argument is half the width, so a strip of 1.9 m along the walkway has to be
    // clear.
    for (const Walkway& walkway : FindWalkways(city.Roots()))
        ASSERT_FALSE(solids.Overlaps(Footprint::Around(walkway.Line(), 0.95f))) << "on a walkway " << At(walkway.Line().From);
}

void ExpectSolidsToHugHouses(const CityLayout& layout) {
    const FootprintGrid solids = SolidsOf(layout);
    for (const BlockLayout& block : layout.Blocks) {
        for (const House& house : block.Houses) {
            // A point 0.4 m in front of the door. The square around it below reaches from 0.2 to
            // 0.6 m, which leaves out the wall itself.
            const Vec2 step = FromAbove(house.Door.Position + house.Door.Outward * 0.4f);
            ASSERT_EQ(AreaAt(layout, step), AreaKind::Pavement) << "a door " << At(step);
            ASSERT_FALSE(solids.Overlaps({.Center = step, .Half = {0.2f, 0.2f}})) << "before a door " << At(step);
            // Moved 10 cm into the house, so that the middle of each edge lies within the wall,
            // where a solid must stop whoever walks against it.
            const Ring inside = Shifted(house.Outline, 0.1f);
            for (size_t i = 0; i < inside.size(); ++i) {
                const Vec2 wall = (EdgeOf(inside, i).From + EdgeOf(inside, i).To) * 0.5f;
                ASSERT_TRUE(solids.Overlaps({.Center = wall, .Half = {0.01f, 0.01f}})) << "a wall is open " << At(wall);
            }
        }
        for (const Solid& box : SolidsOf(block)) {
            // Round solids may stand outside houses. What follows is about boxes.
            if (box.Radius > 0) continue;
            // A box may stick out by up to 6 cm. What is left of it must have its four corners in
            // one and the same house, so a box that spans two neighbours fails.
            const auto holdsIt = [corners = FootprintOf(box).Grown(-0.06f).Corners()](const House& house) {
                return std::ranges::all_of(corners, [&](Vec2 corner) { return IsInside(house.Outline, corner); });
            };
            ASSERT_TRUE(std::ranges::any_of(block.Houses, holdsIt)) << "a box sticks out " << At(FromAbove(box.Center));
        }
    }
}

void ExpectRoomToWalk(LaidCity& city, const CityLayout& layout) {
    const FootprintGrid kerbs = KerbsOf(layout);
    for (const PedestrianNode* node : city.Stage.FindAll<PedestrianNode>()) {
        // The width is used as half a side: people may head for a place that far from the node
        // along either axis, so the corners are the outermost places to check.
        const Footprint aims{.Center = FromAbove(node->Owner().Position()), .Half = Vec2(node->maxPathWidth)};
        for (const Vec2 corner : aims.Corners()) {
            ASSERT_EQ(AreaAt(layout, corner), AreaKind::Pavement) << At(corner);
            ASSERT_GE(DistanceToKerb(kerbs, corner), 1) << At(corner);
        }
    }
}

void ExpectEverythingInItsPlace(LaidCity& city) {
    // Computed once and shared by the checks, which is both quicker and makes them speak of the
    // same layout. An ASSERT that fails ends its own helper, and the next ones still run.
    const CityLayout layout = city.Layout();
    ExpectAreasToCoverThePlane(layout);
    ExpectAreasToBeDrawnWhole(layout);
    ExpectStreetsToBeClear(city, layout);
    ExpectSolidsToHugHouses(layout);
    ExpectRoomToWalk(city, layout);
}

class CityLayoutTests : public testing::TestWithParam<CityRoadsPlan> {};

TEST_P(CityLayoutTests, EverythingHasItsPlace) {
    LaidCity city(GetParam());
    ExpectEverythingInItsPlace(city);
}
INSTANTIATE_TEST_SUITE_P(Cities, CityLayoutTests, testing::ValuesIn(TestCities));

TEST(CityLayout, FollowsStreetsOfAnyDirectionAndLength) {
    for (const auto& [degrees, street] : {std::pair(30.0f, 100.0f), std::pair(45.0f, 20.0f), std::pair(-3.0f, 333.0f)}) {
        SCOPED_TRACE(degrees);
        LaidCity city({.Columns = 3, .Rows = 3, .StreetLength = street});
        // Moves the parent of the finished roads, so the streets keep their shape and the layout
        // has to cope with an odd angle and place.
        city.Roads.Owner().SetPositionAndRotation({1500, 0, -700}, AngleAxis(degrees, Up));
        ExpectEverythingInItsPlace(city);
    }
}

TEST(CityLayout, AVillageInsideARingRoadKeepsItsStreets) {
    LaidCity city({.Columns = 2, .Rows = 2, .StreetLength = 500});
    city.Roads.Owner().SetPosition({0, 0, 2000});  // out of sight while the village is connected
    BuildCityRoads(city.Stage, {.Columns = 2, .Rows = 2});
    city.Roads.Owner().SetPosition(Zero);
    ExpectEverythingInItsPlace(city);
}

TEST(CityLayout, EveryGardenHasTrees) {
    for (const float degrees : {0.0f, 30.0f}) {
        LaidCity city({.Columns = 6, .Rows = 6});
        // Turned as well as straight, since trees have to find room in gardens that don't run
        // along the axes.
        city.Roads.Owner().SetRotation(AngleAxis(degrees, Up));
        const CityLayout layout = city.Layout();
        for (const BlockLayout& block : layout.Blocks) EXPECT_FALSE(block.Things.empty()) << At(block.Bounds.Middle());
    }
}

// Doors and things may differ by up to 10 cm, as kerbs shift a little through rounding. Heights
// and walls must be the same, because another choice for a house would show there. Houses and
// things are compared in order, so one more or one less makes the blocks differ.
bool AreAlike(const BlockLayout& a, const BlockLayout& b) {
    const auto areNear = [](const Vec3& one, const Vec3& other) { return Distance(one, other) < 0.1f; };
    const auto lookAlike = [&](const House& one, const House& other) {
        return areNear(one.Door.Position, other.Door.Position) && one.Height == other.Height &&
               one.Look.Walls == other.Look.Walls;
    };
    return a.Kind == b.Kind && std::ranges::equal(a.Houses, b.Houses, lookAlike) &&
           std::ranges::equal(a.Things, b.Things, areNear, &Thing::Position, &Thing::Position);
}

TEST(CityLayout, AStreetThatIsDrawnChangesNothingElsewhere) {
    const std::pair<Vec3, Vec3> streets[] = {
        {{62, 0, 0}, {62, 0, 124}},      // through a block
        {{-62, 0, 0}, {-62, 0, 60}},     // into one
        {{248, 0, 62}, {420, 0, 62}},    // out of the city
        {{-248, 0, -62}, {-320, 0, 0}},  // the same, in the west
    };
    for (const auto& [from, to] : streets) {
        SCOPED_TRACE(At(FromAbove(to)));
        LaidCity city({.Columns = 5, .Rows = 5});
        const CityLayout before = city.Layout();
        const SceneObject* street = Assets::LoadTemplate(CityEditorBookmarks::ROAD_SEGMENT_PREFAB_PATH);
        const Vec3 line[] = {from, to};
        // Copied below the roads' parent, so that Roots() leads to the new street as well.
        city.Stage.Copy(*street->Get<RoadSegmentCreator>(), &city.Roads.Owner()).drawnStreet.SetCustomPath(line);
        const CityLayout after = city.Layout();

        const Extent drawn = ExtentOf({FromAbove(from), FromAbove(to)});
        size_t compared = 0;
        for (const BlockLayout& block : before.Blocks) {
            constexpr float ShoreMoves = 400;
            // Blocks near the new street may change and are skipped. The margin is 5 m, but 400 m
            // for squares, as the shore beside them moves with the city's outline.
            if (drawn.Grown(block.Kind == BlockKind::Square ? ShoreMoves : 5).Touches(block.Bounds)) continue;
            ++compared;
            EXPECT_TRUE(std::ranges::any_of(after.Blocks, [&](const BlockLayout& other) { return AreAlike(block, other); }))
                << "another block " << At(block.Bounds.Middle());
        }
        // Guards against a test that passes because nearly everything was skipped: at least 15
        // blocks must have been compared.
        EXPECT_GT(compared, 14);
    }
}

using Streets = std::vector<std::vector<Vec3>>;

// Builds the streets on a stage of its own, without a common parent. That stage is gone on return,
// so calls don't influence each other. It throws if the streets have no layout.
CityLayout LayoutOf(const Streets& streets) {
    LogCapture log;
    Stage stage(StageMode::Editing);
    const SceneObject* piece = Assets::LoadTemplate(CityEditorBookmarks::ROAD_SEGMENT_PREFAB_PATH);
    for (const std::vector<Vec3>& street : streets)
        stage.Copy(*piece->Get<RoadSegmentCreator>()).drawnStreet.SetCustomPath(street);
    return CityLayout::Of(stage.ActiveScene().Roots()).value();
}

// A town of square blocks, whose eastern border lies at x = 50.
Streets TownOf(int columns, int rows) {
    constexpr float Block = 100, East = 50;
    // The town grows to the west and north from a fixed eastern border. Two columns and one row
    // give streets at x = -150, -50 and 50 and at z = 0 and 100. These steps are exact in a float,
    // so the loops below do reach their last street.
    const float west = East - Block * static_cast<float>(columns), north = Block * static_cast<float>(rows);
    Streets streets;
    for (float x = west; x <= East; x += Block) streets.push_back({{x, 0, 0}, {x, 0, north}});
    for (float z = 0; z <= north; z += Block) streets.push_back({{west, 0, z}, {East, 0, z}});
    return streets;
}

TEST(CityLayout, ATownKeepsItsHousesWhateverChangesBesideIt) {
    // Starts and ends on the town's border at x = 50 and is open there, as the town's own street
    // closes the block.
    const Streets block{{{50, 0, 0}, {110, 0, 0}, {110, 0, 100}, {50, 0, 100}}};
    const struct {
        const char* What;
        Streets Before, After;
    } changes[] = {
        {"a new block", {}, block},
        {"a street that is dragged", block, {{{50, 0, 0}, {150, 0, 0}, {130, 0, 100}, {50, 0, 100}}}},
        {"a corner that becomes a junction", {}, {{{50, 0, 0}, {50, 0, -70}}, {{50, 0, 0}, {120, 0, 0}}}},
        {"a suburb", {}, {{{50, 0, 0}, {900, 0, 0}, {900, 0, -600}, {400, 0, -600}, {400, 0, 0}}}},
    };
    for (const auto& [columns, rows] : {std::pair(1, 1), std::pair(2, 1), std::pair(2, 2), std::pair(4, 3), std::pair(6, 5)}) {
        for (const auto& [what, before, after] : changes) {
            SCOPED_TRACE(testing::Message() << what << " beside " << columns * rows << " blocks");
            const auto layWith = [&](const Streets& more) {
                Streets streets = TownOf(columns, rows);
                streets.insert(streets.end(), more.begin(), more.end());
                return LayoutOf(streets);
            };
            const CityLayout old = layWith(before), changed = layWith(after);
            int compared = 0;
            for (const BlockLayout& townBlock : old.Blocks) {
                // Leaves the blocks of the town, which end before x = 50. What was added beside it
                // may change.
                if (townBlock.Kind == BlockKind::Square || townBlock.Bounds.High.x > 50) continue;
                ++compared;
                const auto isAlike = [&](const BlockLayout& other) { return AreAlike(townBlock, other); };
                EXPECT_TRUE(std::ranges::any_of(changed.Blocks, isAlike)) << At(townBlock.Bounds.Middle());
            }
            // Each cell of the town has to give one block, as 6 by 5 give 30. Without this a block
            // that is missing from the old layout would go unnoticed.
            EXPECT_EQ(compared, columns * rows);
        }
    }
}

TEST(CityLayout, ALongBlockStaysWhatItIsWhenItsKerbMovesALittle) {
    std::set<BlockKind> kinds;
    // Six layouts, in which the south-western corner of the block goes from x = -419 to -414 in
    // steps of 1 m.
    for (float moved = 0; moved <= 5; ++moved) {
        const CityLayout layout =
            LayoutOf({{{-407, 0, -260}, {-325, 0, -260}, {-325, 0, 0}, {-419 + moved, 0, 0}, {-407, 0, -260}}});
        for (const BlockLayout& block : layout.Blocks)
            if (!block.Land.empty()) kinds.insert(block.Kind);
    }
    // One kind across the six layouts. An empty set would fail too, so there must have been land.
    EXPECT_EQ(kinds.size(), 1);
}

TEST(CityLayout, BlocksThatOnlyTouchAtACornerArePlannedApart) {
    Streets streets = TownOf(1, 1);
    // Leads around the east and the south of the town's block. The two parts meet between the
    // town's corner at (50, 0) and the bend at (68, -18), a neck of 18 m along each axis, which
    // the streets and pavements use up.
    streets.push_back({{50, 0, 100}, {120, 0, 100}, {120, 0, -18}, {68, 0, -18}, {68, 0, -80}, {-50, 0, -80}, {-50, 0, 0}});
    const CityLayout layout = LayoutOf(streets);
    // The town's block and the parts to its east and south. Blocks without land don't count.
    EXPECT_EQ(std::ranges::count_if(layout.Blocks, [](const BlockLayout& block) { return !block.Land.empty(); }), 3);
    ExpectAreasToCoverThePlane(layout);
}

TEST(CityLayout, NoPathOfAParkLeadsAcrossARailway) {
    LaidCity city({.Columns = 7, .Rows = 7});
    const auto findPark = [](const CityLayout& layout) {
        // Returned by value, because the layout that is passed in may be a temporary. The city has
        // to be large enough to have a park, as the result of the search is not checked.
        return *std::ranges::find(layout.Blocks, BlockKind::Park, &BlockLayout::Kind);
    };
    const Extent park = findPark(city.Layout()).Bounds;
    const Vec2 middle = park.Middle();
    auto& railway = city.Stage.Copy(*Assets::LoadTemplate(CityEditorBookmarks::ROAD_SEGMENT_PREFAB_PATH), &city.Roads.Owner());
    auto& street = railway.Get<RoadSegmentCreator>()->drawnStreet;
    street.oneWay = true;
    street.SetCustomPath(std::array{Vec3(middle.x - 20, 0, middle.y), Vec3(middle.x + 20, 0, middle.y)});
    // Done after the path is set, so that the lanes which belong to it are there to be marked.
    // Rails that admit trams alone make the street a railway.
    for (Path* lane : railway.GetAllInChildren<Path>()) {
        lane->rail = true;
        lane->trafficGroupMask = {.TrafficMaskGroup = TrafficGroupMask::MaskType::Allowed,
                                  .TrafficGroupAllowed = TrafficGroupType::Tram};
    }
    // A path through the middle of the park would cover this place, 6 m beside the track. Lawn
    // shows that it was left out.
    EXPECT_EQ(AreaAt(city.Layout(), middle + Vec2(0, 6)), AreaKind::Lawn);
}

TEST(CityLayout, ThereIsNoneForRoadsWithSlopes) {
    LaidCity city({});
    city.Roads.Owner().SetRotation(AngleAxis(3, Right));
    // Asked directly, since Layout() would throw where there is none. A tilt of 3 degrees is
    // enough, and a scene without roads has no layout either.
    EXPECT_FALSE(CityLayout::Of(city.Roots()));
    EXPECT_FALSE(CityLayout::Of({}));
}

// Refers into the layout. With a temporary one the result may be used within the same expression,
// as the callers do that copy an extent out of it. There must be a block with houses.
const BlockLayout& FirstWithHouses(const CityLayout& layout) {
    return *std::ranges::find(layout.Blocks, BlockKind::Houses, &BlockLayout::Kind);
}

TEST(KeepFree, LeavesAGapInTheFrontOfABlockAndNoMore) {
    LaidCity city({});
    const CityLayout before = city.Layout();
    const Extent land = ExtentOf(FirstWithHouses(before).Land.front());
    KeepFree& free = city.Stage.Create("Car park").Add<KeepFree>();
    free.size = {12, 90};
    // With its middle 40 m into the land, the 90 m long area begins 5 m before the front and so
    // cuts right through it.
    free.Owner().SetPosition({land.Middle().x, 0, land.Low.y + 40});
    // Makes sure that something stood there before, or the gap would prove nothing.
    ASSERT_TRUE(SolidsOf(before).Overlaps(free.Area()));

    ExpectEverythingInItsPlace(city);
    const CityLayout after = city.Layout();
    const FootprintGrid solids = SolidsOf(after);
    EXPECT_FALSE(solids.Overlaps(free.Area()));
    for (const float side : {-1.0f, 1.0f}) {
        // The area ends 6 m from the middle and this square covers 12 to 14 m, so a neighbour must
        // stand at most 8 m beside the gap.
        EXPECT_TRUE(solids.Overlaps({.Center = {land.Middle().x + side * 13, land.Low.y + 1}, .Half = {1, 1}}))
            << "a neighbour";
    }
    for (const House& house : FirstWithHouses(before).Houses) {
        const auto isSame = [&](const House& other) { return other.Outline == house.Outline && other.Height == house.Height; };
        // NE works as an exclusive or: a house is either still there unchanged or was in the way
        // of the area, never both and never neither.
        EXPECT_NE(std::ranges::any_of(FirstWithHouses(after).Houses, isSame), free.Area().Overlaps(house.Outline));
    }
}

TEST(Houses, NoneIsBuiltWithAStubOfAWallThatNoSolidCanFill) {
    // Each lot has one very short edge: about 35 cm between the last two corners of the first, and
    // 5 cm on the left of the second.
    const Ring lots[] = {{{0, 0}, {10.18f, 3.83f}, {7.65f, 10.53f}, {-17.4f, 14.05f}, {-17.27f, 13.72f}},
                         {{0, 0}, {-15.68f, 0}, {-15.68f, -0.05f}, {0, -16.56f}}};
    RandomGenerator random = RandomGenerator::FromIndex(1);
    for (const Ring& lot : lots) EXPECT_FALSE(PlanHouse(lot, {lot}, 0, random));
}

TEST(River, EndsAtTheStreets) {
    LaidCity city({});
    const Extent land = ExtentOf(FirstWithHouses(city.Layout()).Land.front());
    River& river = city.Stage.Create("River").Add<River>();
    river.Owner().SetPosition(AtHeight(land.Middle()));
    river.size = {20, 400};
    const CityLayout layout = city.Layout();
    ExpectStreetsToBeClear(city, layout);
    // Collects what lies at a place across the tiles, where AreaAt stops at the first find. An
    // area that is drawn over the water would show up as a second entry.
    const auto kindsAt = [&](Vec2 place) {
        std::vector<AreaKind> kinds;
        for (const GroundTile& tile : layout.Tiles) {
            for (const GroundArea& area : tile.Areas)
                if (IsInside(area.Outline, place)) kinds.push_back(area.Kind);
        }
        return kinds;
    };
    EXPECT_EQ(kindsAt(land.Middle()), std::vector{AreaKind::Water});
    // 6 m before the land, which is on the street. Something has to lie there, and it must not be
    // water.
    const std::vector<AreaKind> onStreet = kindsAt({land.Middle().x, land.Low.y - 6});
    EXPECT_FALSE(onStreet.empty() || std::ranges::count(onStreet, AreaKind::Water));
}

PedestrianNode& FootpathAt(LaidCity& city, Vec2 place) {
    SceneObject& object = city.Stage.Create("Footpath");
    object.SetPosition(AtHeight(place));
    return object.Add<PedestrianNode>();
}

TEST(CityLayout, HousesLeaveRoomWherePeopleCutASharpCorner) {
    LaidCity city({});
    const Extent land = ExtentOf(FirstWithHouses(city.Layout()).Land.front());
    // The paths from this corner lead west and north, at a right angle, and end at the edges of
    // the land.
    const Vec2 corner(land.Middle().x, land.Low.y + 30), end(corner.x, land.High.y);
    PedestrianNode& node = FootpathAt(city, corner);
    node.AddConnection(&FootpathAt(city, {land.Low.x, corner.y}));
    node.AddConnection(&FootpathAt(city, end));
    float nearest = INFINITY;
    // The loop binds to a member of the temporary layout, which keeps the whole layout alive until
    // the loop ends.
    for (const BlockLayout& block : city.Layout().Blocks) {
        for (const House& house : block.Houses)
            for (const Vec2 point : house.Outline) nearest = std::min(nearest, Edge{corner, end}.DistanceTo(point));
    }
    // Checked from both sides: houses keep 1 m more than the path's width from its line, and the
    // nearest comes that close, so no room is wasted. Without houses the distance stays infinite
    // and the test fails.
    EXPECT_NEAR(nearest, node.maxPathWidth + 1, 0.1f);
}

TEST(CityLayout, AFootpathThroughABlockStaysOpenAndSoDoesThePlaceAtItsEnd) {
    LaidCity city({});
    const Extent land = ExtentOf(FirstWithHouses(city.Layout()).Land.front()).Grown(2);
    PedestrianNode& place = FootpathAt(city, {land.High.x - 20, land.High.y - 40});
    place.pedestrianNodeType = PedestrianNodeType::TalkArea;
    FootpathAt(city, {land.Low.x, land.Low.y + 30}).AddConnection(&place);
    const CityLayout layout = city.Layout();
    ExpectStreetsToBeClear(city, layout);
    // A square of 11 m around the place where people stand and talk, much wider than a path, in
    // which no house may have a part.
    const Footprint crowd{.Center = FromAbove(place.Owner().Position()), .Half = Vec2(5.5f)};
    for (const BlockLayout& block : layout.Blocks)
        for (const House& house : block.Houses) EXPECT_FALSE(crowd.Overlaps(house.Outline));
    ExpectSolidsToHugHouses(layout);
}

}  // namespace
}  // namespace city
