/*
 * Checks how parts find free spots in a generated city and join pedestrian nodes to its walkways.
 * Two parts are registered for the whole test program and call the functions that the running test
 * has set: `changeRoads` with the roads, then `furnish` with the laid city. Both run while
 * `CityRun` is constructed, so a test must set them first, and many expectations sit inside them.
 * What remains to be checked, such as overlaps and reachable nodes, is read from the finished
 * city.
 */
#include "city/ground/KeepFree.h"
#include "city/ground/Walkways.h"
#include "city/road/TrafficLightObject.h"
#include "city/run/CityRun.h"
#include "tests/city/ground/LaidCity.h"

#include <gtest/gtest.h>

#include <set>

namespace city {
namespace {

// What the parts of this file do in the running test.
std::function<void(CityBuilder&)> changeRoads, furnish;
// Registered parts run for other tests' cities too, so this does nothing while no function is set.
CITY_ROADS_PART(TestRoads, 500) {
    if (changeRoads) changeRoads(city);
}
CITY_PART(TestFurniture, 500) {
    if (furnish) furnish(city);
}

struct Furnishing : testing::Test {
    // The functions capture local variables of their test by reference. If they stayed set, the
    // next city would call them with variables that no longer exist.
    ~Furnishing() override { changeRoads = furnish = nullptr; }

    static PedestrianNode& JoinNodeAt(CityBuilder& city, const Vec3& place,
                                      PedestrianNodeType type = PedestrianNodeType::Default) {
        // Place and type are set before joining, because both decide how the node is linked: the
        // place where it meets the walkway, the type whether people may walk on through it.
        SceneObject& object = city.Stage().Create("Bench", &city.SubScene());
        object.SetPosition(place);
        PedestrianNode& node = object.Add<PedestrianNode>();
        node.ChangeNodeType(type);
        EXPECT_TRUE(city.JoinToWalkway(node));
        return node;
    }

    // The two ends of one that is still to be joined, 20 m apart and far from all streets.
    static std::pair<Ref<PedestrianNode>, Ref<PedestrianNode>> LayFootpath(CityBuilder& city) {
        const auto endAt = [&](float x) {
            SceneObject& object = city.Stage().Create("Footpath", &city.SubScene());
            object.SetPosition({x, 0, 0});
            return Ref<PedestrianNode>(object.Add<PedestrianNode>());
        };
        const Ref<PedestrianNode> from = endAt(500);
        return {from, endAt(520)};
    }

    // Walks through the links from the first node and compares the number of nodes reached with
    // the number there are. There must be at least one node, since `front` is called without a
    // check.
    static void ExpectAllNodesReachable(engine::Stage& stage) {
        const std::vector<PedestrianNode*> all = stage.FindAll<PedestrianNode>();
        std::set<PedestrianNode*> reached{all.front()};
        for (std::vector open{all.front()}; !open.empty();) {
            PedestrianNode* node = open.back();
            open.pop_back();
            EXPECT_NE(node->uniqueId, 0);
            node->IterateConnectedNodes([&](PedestrianNode& next) {
                // `insert` reports whether the node is new. Nodes seen before are not opened
                // again, so the walk ends even where ways form a circle.
                if (node->CheckConnection(next) && reached.insert(&next).second) open.push_back(&next);
            });
        }
        EXPECT_EQ(reached.size(), all.size());
    }
};

TEST_F(Furnishing, SpotsAreFreeAndTheirNodesCanBeReached) {
    const SpotRequest kinds[] = {{SpotKind::AtKerb, {0.5f, 0.5f}},
                                 {SpotKind::AtKerb, {8, 2}},
                                 {SpotKind::AtWall, {2, 0.8f}},
                                 {SpotKind::InPark, {2, 1}},
                                 {SpotKind::InPark, {11.6f, 11.6f}}};
    // The requests take turns, which makes 40 of each kind. In the second round they all ask for
    // the same crossing, so later ones have to move further away.
    for (const bool isCrowded : {false, true}) {
        std::vector<Spot> spots;
        furnish = [&](CityBuilder& city) {
            for (size_t i = 0; i < 200; ++i) {
                SpotRequest request = kinds[i % std::size(kinds)];
                if (isCrowded) request.Near = city.Sights().Crossing;
                // `value` throws if no spot is found, so the test cannot go on with fewer spots
                // than it asked for.
                JoinNodeAt(city, spots.emplace_back(city.TakeSpot(request).value()).Position);
            }
        };
        CityRun city;
        const CityLayout& layout = *city.Builder()->Layout();
        const FootprintGrid solids = SolidsOf(layout);
        FootprintGrid taken;
        for (size_t i = 0; i < spots.size(); ++i) {
            const SpotKind kind = kinds[i % std::size(kinds)].Where;
            const Footprint area = spots[i].Area();
            SCOPED_TRACE(testing::Message() << "spot " << i << " at " << area.Center.x << ", " << area.Center.y);
            // Checked before the area is added, as it would otherwise overlap itself.
            EXPECT_FALSE(taken.Overlaps(area) || solids.Overlaps(area));
            taken.Add(area);
            for (const Vec2 corner : area.Corners())
                EXPECT_EQ(AreaAt(layout, corner), kind == SpotKind::InPark ? AreaKind::Lawn : AreaKind::Pavement);
            // Indexed by the kind of spot, so the order must be that of `SpotKind`: a kerb faces
            // the asphalt, a wall the pavement and a park spot the path.
            constexpr AreaKind Faced[] = {AreaKind::Asphalt, AreaKind::Pavement, AreaKind::ParkPath};
            // A point 0.6 m before the front edge. For a spot 2 m deep it lies 1 + 0.6 = 1.6 m
            // from the middle.
            const Vec3 before = spots[i].Position + spots[i].Rotation * Forward * (spots[i].Size.y / 2 + 0.6f);
            EXPECT_EQ(AreaAt(layout, FromAbove(before)), Faced[static_cast<size_t>(kind)]);
        }
        ExpectAllNodesReachable(city.Stage());
        for (const Walkway& walkway : FindWalkways(city.Stage().ActiveScene().Roots()))
            EXPECT_FALSE(solids.Overlaps(Footprint::Around(walkway.Line(), 0.2f))) << "a way leads through a solid";
    }
}

TEST_F(Furnishing, EveryDoorJoinsTheWalkwayBeforeIt) {
    furnish = [](CityBuilder& city) {
        for (const BlockLayout& block : city.Layout()->Blocks) {
            for (const House& house : block.Houses) {
                const PedestrianNode& door = JoinNodeAt(city, house.Door.Position);
                EXPECT_LT(Distance(door.TryToGetConnectedNode(0, true)->Owner().Position(), house.Door.Position), 2.5f);
                // From 0.2 m before the door there is a way. From 2 m behind it, inside the house,
                // there must be none, although the walkway is still near.
                EXPECT_TRUE(city.CanReachWalkway(house.Door.Position + house.Door.Outward * 0.2f));
                EXPECT_FALSE(city.CanReachWalkway(house.Door.Position - house.Door.Outward * 2.0f)) << "through the wall";
            }
        }
    };
    CityRun city({.Roads = {.Columns = 3, .Rows = 3}});
    ExpectAllNodesReachable(city.Stage());
}

TEST_F(Furnishing, ASplitWalkwayKeepsItsDirection) {
    Ref<PedestrianNode> from, to;
    changeRoads = [&](CityBuilder& city) {
        std::tie(from, to) = LayFootpath(city);
        // The direction is kept in separate data beside the link, so both have to be made for a
        // one-way path.
        from->AddNode(to.Get());
        from->AddConnectionData(to.Get())->Oneway = true;
    };
    furnish = [&](CityBuilder& city) {
        // The node lies 3 m beside the path, so the path is split at the nearest point, x = 505.
        // Both halves must keep the direction, and the direct link must be gone.
        const PedestrianNode& junction = *JoinNodeAt(city, {505, 0, 3}).TryToGetConnectedNode(0, true);
        EXPECT_LT(Distance(junction.Owner().Position(), {505, 0, 0}), 0.01f);
        EXPECT_TRUE(from->IsOneWayConnection(junction) && junction.IsOneWayConnection(*to));
        EXPECT_FALSE(from->ConnectedTo(*to));
    };
    // Constructing the city runs both functions and with them the expectations above.
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}});
}

// On their way to a door they would cut the corner of the house beside it.
TEST_F(Furnishing, PeopleKeepTogetherWhereTheyTurnOffPastAnObstacle) {
    changeRoads = [&](CityBuilder& city) {
        const auto [from, to] = LayFootpath(city);
        from->AddConnection(to.Get());
        // The way from (505, 4) down to the path passes this post at 0.7 m. The one at 515 is more
        // than 9 m away and keeps the full width of 1.
        city.Stage().Create("Post", &city.SubScene()).Add<TrafficLightObject>().Owner().SetPosition({505.7f, 0, 2});
    };
    furnish = [](CityBuilder& city) {
        const auto widthBefore = [&](float x) {
            return JoinNodeAt(city, {x, 0, 4}).TryToGetConnectedNode(0, true)->maxPathWidth;
        };
        EXPECT_EQ(widthBefore(515), 1);
        EXPECT_LT(widthBefore(505), 0.5f);
    };
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}});
}

TEST_F(Furnishing, NobodyHasToSitDownToWalkPastABench) {
    using enum PedestrianNodeType;
    changeRoads = [](CityBuilder& city) {
        const auto [from, to] = LayFootpath(city);
        from->AddConnection(to.Get());
    };
    furnish = [](CityBuilder& city) {
        float x = 502;
        // The nodes lie just 0.15 m beside the path. A default node becomes part of it, with a
        // link to either side. The others hang on it by a single link, so that nobody has to pass
        // through them.
        for (const PedestrianNodeType type : {Sit, Idle, House, Default}) {
            int ways = 0;
            JoinNodeAt(city, {x, 0, 0.15f}, type).IterateConnectedNodes([&](PedestrianNode&) { ++ways; });
            EXPECT_EQ(ways, type == Default ? 2 : 1) << "at " << x;
            x += 4;
        }
    };
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}});
}

TEST_F(Furnishing, ThereIsNoSpotWhereNoneFits) {
    const Vec3 station(0, 0, -58);  // on the southern street of the only block
    changeRoads = [&](CityBuilder& city) { city.Stage().Create("Station").Add<KeepFree>().Owner().SetPosition(station); };
    furnish = [&](CityBuilder& city) {
        // The kept area reaches beyond 9 m around the station but not as far as 15 m, so the wider
        // search finds a spot at its edge.
        EXPECT_FALSE(city.TakeSpot({.Near = station, .Within = 9}));
        EXPECT_TRUE(city.TakeSpot({.Near = station, .Within = 15}));
        // Too deep for the pavement, longer than a street, empty, and not a number: each must give
        // no spot instead of a wrong one.
        for (const Vec2 size : {Vec2(1, 5), Vec2(500, 1), Vec2(0, 0), Vec2(NAN, 1)})
            EXPECT_FALSE(city.TakeSpot({.Size = size}));
        EXPECT_FALSE(city.TakeSpot({.Near = Vec3(NAN)}));
        // Each spot taken uses up ground, so the search must fail at some point. The limit of 1000
        // ends the loop if it does not. At 10 m each, 900 m of kerb hold 90 at most.
        int count = 0;
        while (count < 1000 && city.TakeSpot({.Size = {10, 1}})) ++count;
        EXPECT_TRUE(count > 30 && count < 100) << count << " spots of 10 m at 900 m of kerb";
    };
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}});
}

}  // namespace
}  // namespace city
