/*
 * Generates cities from many seeds and layouts and checks what must hold in them: streets and
 * footpaths join up, the same place gives the same city, nobody gets out, and content that is
 * missing is logged. Tests of the streets use StreetCity, which generates when Generate is called.
 * Those of the full city use OpenCity, which generates in the stage's next frame, so a test
 * changes its settings before the first Frame. The navigation mesh is waited for separately, by
 * running frames until navMeshCreated is true.
 */
#include "city/road/PedestrianNode.h"
#include "engine/base/Log.h"
#include "engine/navigation/Navigation.h"
#include "engine/net/NetworkPlace.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/ScenePhysics.h"
#include "engine/scene/Injection.h"
#include "game/generator/BuildingMarkers.h"
#include "game/generator/District.h"
#include "game/generator/StreetMeasures.h"
#include "game/generator/streets/RoadPiece.h"

#include "tests/game/generator/OpenCity.h"
#include "tests/game/generator/streets/StreetCity.h"

#include <gtest/gtest.h>

#include <map>

namespace game {
namespace {

// All that can be reached from one, by `next(from, visit)`.
template <typename T>
std::set<const T*> ReachedFrom(const T& first, const auto& next) {
    // A search with its own stack. Something goes onto the stack only when it is new in `reached`,
    // so each is expanded once and the search ends even where the links form rings.
    std::set<const T*> reached{&first};
    std::vector<const T*> rest{&first};
    while (!rest.empty()) {
        const T& from = *rest.back();
        rest.pop_back();
        next(from, [&](const T& to) {
            if (reached.insert(&to).second) rest.push_back(&to);
        });
    }
    return reached;
}

// Roads lead out of a piece exactly where streets come, and all cars can go on.
void ExpectWholeStreets(const StreetCity& city) {
    // A failed ASSERT_EQ below leaves only this function, and the test that called it goes on. It
    // also guards the lines after it, which use the point's road and so need hasRoad to be true.
    for (const Ref<BlockBorderPoint>& point : city.Gen.listOfBorderPoints) {
        const bool hasStreet =
            std::ranges::any_of(point->streets, [](const auto& street) { return static_cast<bool>(street); });
        ASSERT_EQ(point->hasRoad, hasStreet);
        if (!hasStreet) continue;
        RoadPiece& piece = *Ref(point->road->Get<RoadPiece>());
        for (const Side side : AllSides) {
            // Streets are indexed by side. A corner with streets to the north and east must have
            // inlets and outlets on those two sides and none on the other two.
            const bool leadsThere = point->streets[static_cast<size_t>(side)].Get();
            EXPECT_EQ(!piece.InletOf(side).empty(), leadsThere) << point->road->Name();
            EXPECT_EQ(!piece.OutletOf(side).empty(), leadsThere) << point->road->Name();
        }
    }
    // A route without a follow-on would be a dead end for the cars on it.
    for (const WaypointRoute* route : city.All<WaypointRoute>()) EXPECT_FALSE(route->followOns.empty()) << route->Name();
}

// Walkers get to every piece that streets lead to.
void ExpectWholeFootpaths(const StreetCity& city) {
    // Points with a road whose group hasn't been checked yet. The streets needn't all hang
    // together, so each pass of the loop takes one group that does and checks it by itself.
    std::set<const BlockBorderPoint*> left;
    for (const Ref<BlockBorderPoint>& point : city.Gen.listOfBorderPoints) {
        if (point->hasRoad) left.insert(point.Get());
    }
    while (!left.empty()) {
        const auto joined = ReachedFrom<BlockBorderPoint>(**left.begin(), [](const BlockBorderPoint& from, const auto& visit) {
            for (const Ref<BlockBorderPoint>& to : from.streets) {
                if (to) visit(*to);
            }
        });
        // Any node will do as the start, since all nodes of the group should be reachable from
        // each other.
        const city::PedestrianNode& first = *Ref((*joined.begin())->road->GetInChildren<city::PedestrianNode>());
        const auto walked = ReachedFrom<city::PedestrianNode>(first, [](const city::PedestrianNode& from, const auto& visit) {
            from.IterateConnectedNodes([&](const city::PedestrianNode& to) { visit(to); });
        });
        // Counts the nodes of the group's own pieces that the walk reached. It is compared with
        // two totals below, and both are needed to show that the walk covers this group exactly.
        size_t nodes = 0;
        for (const BlockBorderPoint* point : joined) {
            for (const auto* node : point->road->GetAllInChildren<city::PedestrianNode>()) nodes += walked.contains(node);
            // The group includes the point it was started from, so `left` shrinks in each pass and
            // the loop ends.
            left.erase(point);
        }
        // Fails when the walk got to nodes outside the group's pieces.
        EXPECT_EQ(nodes, walked.size());
        size_t all = 0;
        for (const BlockBorderPoint* point : joined) all += point->road->GetAllInChildren<city::PedestrianNode>().size();
        // Fails when a node of these pieces was not reached. With 24 nodes in the pieces and 20 of
        // them walked, the check above still passes with 20 and 20, but this one compares 20 with
        // 24.
        EXPECT_EQ(nodes, all);
    }
}

}  // namespace

TEST(GeneratedCity, StreetsLeadSomewhereInAnyLayout) {
    // A fixed start, so seed 17 has the same layout in each run. The layouts are drawn one after
    // another, so a seed can't be tried alone without the draws before it. The loop stops after
    // the first seed that fails.
    RandomGenerator random(1);
    for (int seed = 1; seed <= 300 && !testing::Test::HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        StreetCity city;
        CityGen& gen = city.Gen;
        gen.seed = seed;
        gen.gridX = random.NextInt(2, 8), gen.gridZ = random.NextInt(2, 7);
        gen.hasBeach = gen.hasPier = random.NextInt(0, 2) == 1;
        gen.AddRiver = gen.RiverPositionRandom = random.NextInt(0, 2) == 1;
        const Ref<SceneObject> known = city.Stage.CreateTemplate("Known block");
        for (int column = 0; column < gen.gridX; ++column) {  // up to one in each
            // The row is drawn from three times the range that counts, so about one column in
            // three gets an override. With gridZ 4 only rows 0 to 3 do, out of a range up to 12.
            // Going through the columns upwards also keeps the overrides in order, which the
            // generator needs, as NamesOverridesThatAreOutOfOrder shows.
            const int row = random.NextInt(0, 3 * gen.gridZ);
            if (row < gen.gridZ) gen.Overrides.push_back({column, row, Identity, known});
        }
        city.Generate();
        ExpectWholeStreets(city);
        ExpectWholeFootpaths(city);
    }
}

TEST(GeneratedCity, IsTheSameForAllWhoAreAtTheSamePlace) {
    const auto fingerprintAt = [](const Vec3& position, uint32_t otherDraws) {
        Stage stage;
        // The shared generator starts differently for each call. The first two fingerprints can
        // only agree if the city's layout doesn't depend on what else has been drawn from it.
        SharedRandom() = RandomGenerator(otherDraws);
        const OpenCity city(stage, position);
        for (int frame = 0; frame < 3; ++frame) stage.Frame();
        return city.Manager.fingerprint;
    };
    // The first comparison changes just the other draws, the second just the place.
    const uint64_t first = fingerprintAt(Zero, 1);
    EXPECT_EQ(fingerprintAt(Zero, 2), first);
    EXPECT_NE(fingerprintAt({0, 0, 1500}, 1), first);
}

// A world gets whatever place is free when it opens.
TEST(GeneratedCity, FollowsFromTheNameOfItsWorldWhereverThatLies) {
    using Piece = std::pair<std::string, Vec3>;  // what it is, and where in the world
    const auto piecesOf = [](const std::string& world, const Vec3& origin) {
        Stage stage;
        Scene& scene = stage.CreateScene(world);
        // The scene gets its own physics world and its NetworkPlace before the city is moved into
        // it. All of this comes before the first frame, in which the city is made.
        ScenePhysics::GiveOwnWorld(scene, origin);
        SceneObject& root = stage.Create(world);
        root.SetPosition(origin);
        stage.MoveToScene(root, scene);
        scene.GetServices().Bind<NetworkPlace>(Ref(root.Add<NetworkPlace>()));
        const OpenCity city(stage, origin);
        stage.MoveToScene(city.Gen.Owner(), scene);
        for (int frame = 0; frame < 3; ++frame) stage.Frame();
        std::vector<Piece> pieces;
        // Positions are taken relative to the origin, so that worlds in different places can be
        // compared piece by piece.
        for (const MeshRenderer* piece : city.Gen.Owner().GetAllInChildren<MeshRenderer>())
            pieces.emplace_back(piece->Name() + piece->mesh, piece->Owner().Position() - origin);
        return pieces;
    };
    // At 46,500 metres neighbouring float values are about 0.004 apart, so positions can't be
    // expected to match exactly.
    const auto isSame = [](const Piece& a, const Piece& b) {
        return a.first == b.first && Distance(a.second, b.second) < 0.05f;
    };
    const std::vector<Piece> first = piecesOf("Alpha", Zero);
    // Compares the pieces in order and their number too, so the same pieces made in another order
    // would also fail.
    EXPECT_TRUE(std::ranges::equal(piecesOf("Alpha", Forward * 46'500.0f), first, isSame));
    EXPECT_FALSE(std::ranges::equal(piecesOf("Beta", Zero), first, isSame));
}

// Flood-fills the city from its square, around all that walls and rails stand on.
TEST(GeneratedCity, HasNoWayOut) {
    constexpr float Cell = 0.5f, Shoulders = 0.28f;
    constexpr int Count = 2000;  // cells along a side
    // Turns metres into a cell index with 0 in the middle: -200 gives -400 + 1000 = 600. The grid
    // spans -500 to 500 metres, and what lies beyond is put into the outermost cells. Rounding
    // down, not towards zero, keeps -0.2 and 0.2 in different cells.
    const auto cellAt = [](float metres) {
        return std::clamp(static_cast<int>(std::floor(metres / Cell)) + Count / 2, 0, Count - 1);
    };
    for (int seed = 1; seed <= 12; ++seed) {
        SCOPED_TRACE(seed);
        Stage stage;
        const OpenCity city(stage);
        CityGen& gen = city.Gen;
        gen.seed = seed;
        gen.gridX = 3 + seed % 5, gen.gridZ = 3 + seed % 3;
        gen.hasBeach = gen.hasPier = seed % 2 == 0;
        // Has to be taken before the overrides are cleared, as it is used again below.
        const Ref<SceneObject> square = gen.Overrides.at(1).Block;
        gen.Overrides.clear();
        gen.AddRiver = seed % 3 > 0;
        // Keeps the river off the outer columns: the result lies between 1 and gridX - 2. Seed 7
        // has gridX 5, so the river is in column 1 + 7 % 3 = 2. As gridX is at least 3, the
        // divisor is never 0.
        gen.RiverPositionX = 1 + seed % (gen.gridX - 2);
        if (seed % 3 == 2)
            gen.Overrides = {{gen.RiverPositionX, gen.gridZ - 1, Identity, square}};  // in place of the river's end
        gen.vehicle_lst.clear();
        stage.Frame();

        std::vector<char> isTaken(static_cast<size_t>(Count) * Count);
        for (const BoxCollider* box : gen.Owner().GetAllInChildren<BoxCollider>()) {
            const SolidBounds bounds = box->Bounds();
            if (box->IsTrigger() || bounds.Max.y < 1) continue;  // water, and pavements
            // Each box is widened by half a person, so the fill can treat the walker as a point. A
            // gap of 0.5 between two boxes is closed this way, since 2 * 0.28 = 0.56.
            for (int x = cellAt(bounds.Min.x - Shoulders); x <= cellAt(bounds.Max.x + Shoulders); ++x) {
                for (int z = cellAt(bounds.Min.z - Shoulders); z <= cellAt(bounds.Max.z + Shoulders); ++z)
                    isTaken.at(static_cast<size_t>(x * Count + z)) = true;
            }
        }
        // The middle of the first street.
        const Vec3 start = gen.gridOrigin - Vec3(40, 0, 40);
        std::vector<int> rest{cellAt(start.x) * Count + cellAt(start.z)};
        // If the start were taken, the fill would end at once and the test would pass without
        // having looked at anything.
        ASSERT_FALSE(isTaken[static_cast<size_t>(rest[0])]);
        while (!rest.empty()) {
            const int cell = rest.back();
            rest.pop_back();
            // Walls and cells already visited share one flag. A cell can be on the stack several
            // times, but only the first time does it go on from here.
            if (std::exchange(isTaken[static_cast<size_t>(cell)], true)) continue;
            const int x = cell / Count, z = cell % Count;
            // Leaving here at the border also keeps the indices below in range, since a cell that
            // isn't on the border has all four neighbours inside the grid.
            if (x == 0 || z == 0 || x == Count - 1 || z == Count - 1) {
                ADD_FAILURE() << "somebody gets out";
                break;
            }
            for (const int next : {cell - Count, cell + Count, cell - 1, cell + 1}) rest.push_back(next);
        }
    }
}

TEST(GeneratedCity, HousesKeepOffTheStreets) {
    for (int seed = 1; seed <= 5; ++seed) {
        SCOPED_TRACE(seed);
        Stage stage;
        const OpenCity city(stage);
        city.Gen.seed = seed;
        stage.Frame();
        std::vector<SolidBounds> streets;
        for (const Ref<BlockBorderPoint>& point : city.Gen.listOfBorderPoints) {
            // Two sides are enough, as a street to the south or west is the north or east one of
            // its other end. It also makes this point the lower corner of the box and the next one
            // the upper corner.
            for (const Side side : {Side::North, Side::East}) {
                const auto& next = point->streets[static_cast<size_t>(side)];
                constexpr Vec3 Room(StreetMeasures::HalfWidth + 2, 0, StreetMeasures::HalfWidth + 2);
                if (next) streets.push_back({point->Owner().Position() - Room, next->Owner().Position() + Room});
            }
        }
        const std::vector<BoxCollider*> houses = city.Gen.GeneratedBuildings->GetAllInChildren<BoxCollider>();
        // Makes sure there are houses to check, or the loop below could pass with nothing in it.
        ASSERT_GT(houses.size(), 100);
        for (const BoxCollider* house : houses) {
            const SolidBounds walls = house->Bounds();
            EXPECT_GT(walls.Max.y, 1.5f);
            for (const SolidBounds& street : streets) EXPECT_FALSE(street.Touches(walls)) << house->Name();
        }
    }
}

TEST(GeneratedCity, HousesAreStackedFromTheStoreysOfTheirRecipe) {
    Stage stage;
    const OpenCity city(stage);
    stage.Frame();
    std::set<size_t> heights;
    for (const SceneObject* house : city.Gen.GeneratedBuildings->Children()) {
        if (!house->Name().starts_with("OldTown Small - No:")) continue;
        heights.insert(house->Children().size());
        // The height at which the next storey must stand, which is the sum of those below it.
        // Storeys 4, 3 and 3 high belong at 0, 4 and 7.
        float top = 0;
        for (const SceneObject* storey : house->Children()) {
            const MeshRenderer& look = *Ref(storey->Get<MeshRenderer>());
            EXPECT_FLOAT_EQ(storey->Position().y, top);
            EXPECT_EQ(look.tint, house->Child(0)->Get<MeshRenderer>()->tint);
            // A storey may be mirrored, with -1, but not stretched.
            EXPECT_EQ(std::abs(storey->Scale().x), 1);
            top += look.Bounds().Size.y;
        }
    }
    // All three heights have to occur and no others, so this also fails when no house has the name
    // looked for.
    EXPECT_EQ(heights, (std::set<size_t>{4, 5, 6}));
}

TEST(GeneratedCity, CanBeWalked) {
    Stage stage;
    const OpenCity city(stage);
    city.Gen.gridX = city.Gen.gridZ = 3;
    city.Gen.hasBeach = city.Gen.AddRiver = false;
    city.Gen.Overrides.pop_back();  // the bridge
    while (!city.Manager.navMeshCreated()) stage.Frame();
    const Vec3 square = Zero, firstStreet(-200, 0, -180);
    EXPECT_EQ(Navigation::Plan(square, firstStreet).Status, NavPathStatus::Complete);
    // Looks within half a metre and only in the given area, so a place can be shown to be in one
    // area and not in another.
    const auto isOn = [](const Vec3& place, NavArea area) {
        return Navigation::NearestPoint(place, 0.5f, {.Areas = MaskOf(area)}).has_value();
    };
    EXPECT_TRUE(isOn(firstStreet, NavArea::Road));
    EXPECT_FALSE(isOn(firstStreet, NavArea::Pedestrians));
    EXPECT_TRUE(isOn(firstStreet + Right * 5.5f, NavArea::Pedestrians));
}

TEST(GeneratedCity, HasNoHoleWhereOneRowIsTooShortForARiver) {
    StreetCity city;
    city.Gen.gridX = 3, city.Gen.gridZ = 1;
    city.Gen.AddRiver = true, city.Gen.RiverPositionX = 1;
    city.Generate();
    // One block for each of the 3 * 1 cells, the river's column included.
    EXPECT_EQ(city.Gen.listOfBlocks.size(), 3);
}

TEST(GeneratedCity, HasEachStreetOnceWhoeverMakesIt) {
    const auto streetsOf = [](bool makesItselfToo) {
        Stage stage;
        const OpenCity city(stage);
        // The city is switched off while the flag is changed, so that switching it on again acts
        // on the new value. The frame after it gives the manager its turn. If both made streets
        // that stayed, the counts would differ.
        city.Gen.Owner().SetActive(false);
        city.Gen.generateOnEnable = makesItselfToo;
        city.Gen.Owner().SetActive(true);
        stage.Frame();
        return std::pair(city.Gen.intersection_parent->ChildCount(), city.Gen.routes_parent->ChildCount());
    };
    EXPECT_EQ(streetsOf(true), streetsOf(false));
}

TEST(GeneratedCity, NamesOverridesThatAreOutOfOrder) {
    StreetCity city;
    const Ref<SceneObject> known = city.Stage.CreateTemplate("Known block");
    city.Gen.Overrides = {{2, 1, Identity, known}, {1, 1, Identity, known}};
    // Listens only from here on, so the one line expected below comes from Generate.
    const LogCapture log;
    city.Generate();
    // One fewer than the 25 that this layout has otherwise: the override that comes too late is
    // named in the log, and one cell stays without a block.
    EXPECT_EQ(city.Gen.listOfBlocks.size(), 24);
    ASSERT_EQ(log.Lines().size(), 1);
    EXPECT_NE(log.Lines()[0].Text.find("column 1, row 1"), std::string::npos);
}

TEST(GeneratedCity, MayHaveAnotherOneBesideIt) {
    Stage stage;
    const OpenCity first(stage), second(stage, {0, 0, 1500});
    for (const OpenCity* city : {&first, &second}) {
        city->Gen.gridX = city->Gen.gridZ = 2;
        city->Gen.AddRiver = false;
        city->Gen.Overrides.clear();
    }
    while (!first.Manager.navMeshCreated() || !second.Manager.navMeshCreated()) stage.Frame();
    for (const OpenCity* city : {&first, &second}) {
        EXPECT_EQ(city->Gen.listOfBlocks.size(), 4);
        // Each house under this city's parent must be in one of this city's own lists, so a house
        // that ended up with the other city would upset the count.
        EXPECT_EQ(city->Gen.GeneratedBuildings->ChildCount(),
                  city->Gen.listOfBuildings.size() + city->Gen.listOfLargeBuildings.size() + city->Gen.listOfPOIs.size());
        for (const Ref<BlockBorderPoint>& point : city->Gen.listOfBorderPoints) EXPECT_EQ(point->myCity.Get(), &city->Gen);
    }
}

TEST(GeneratedCity, StandsEvenIfTemplatesAreMissing) {
    StreetCity city;
    city.Gen.cityPerimeterPrefabs.prefabCorner = {};
    city.Gen.cityPerimeterPrefabs.prefabEdgeGap.clear();
    // An empty region beside the good one, so there are still blocks to choose from and all 25 get
    // made.
    city.Gen._regions.push_back({});
    city.Gen.TurnRoad_prefab = {};
    const LogCapture log;
    city.Generate();
    EXPECT_EQ(city.Gen.listOfBlocks.size(), 25);
    // Four things are missing but three lines are expected, as both pieces of the perimeter are
    // told in one. The order of the lines is checked too.
    ASSERT_EQ(log.Lines().size(), 3);
    EXPECT_NE(log.Lines()[0].Text.find("regions"), std::string::npos);
    EXPECT_NE(log.Lines()[1].Text.find("pieces are missing"), std::string::npos);
    EXPECT_NE(log.Lines()[2].Text.find("TurnRoad_prefab"), std::string::npos);
}

TEST(GeneratedCity, SaysWhatItsContentLacks) {
    StreetCity city;
    const LogCapture log;
    // A building with nothing set on it, placed where GenerateBuildings looks. That call gives the
    // first line, and Generate without regions gives the second.
    city.Stage.Create("House", &*city.Gen.GeneratedBlocks).Add<_building>();
    city.Gen.GenerateBuildings();
    city.Gen._regions.clear();
    city.Generate();
    ASSERT_EQ(log.Lines().size(), 2);
    EXPECT_NE(log.Lines()[0].Text.find("House: no house can be built"), std::string::npos);
    EXPECT_NE(log.Lines()[1].Text.find("there is no city"), std::string::npos);
}

TEST(Districts, ShareTheirPeopleAmongFourGroups) {
    Stage stage;
    District& district = stage.Create("District").Add<District>();
    DistrictData& data = Assets::Create<DistrictData>("Data");
    data.volume = 3;
    RandomGenerator random(1);
    for (int i = 0; i < 100; ++i) {
        // The same district is set up again each time, so the shares must be replaced and not
        // added to, or their sum would move away from 1.
        district.init_district({data}, i, random);
        float sum = 0;
        for (const float share : district.race_lst) {
            EXPECT_GE(share, 0);
            sum += share;
        }
        EXPECT_NEAR(sum, 1, 1e-5f);
        EXPECT_GE(district.race_lst[static_cast<size_t>(district.predominant_race)], 0.5f);
    }
    EXPECT_TRUE(district.if_change_predominant_race());
    // One person in the predominant group is enough to turn the answer from true to false.
    district.all_people_lst[static_cast<size_t>(district.predominant_race)].resize(1);
    EXPECT_FALSE(district.if_change_predominant_race());
}

}  // namespace game
