/*
 * Builds whole cities from plans and checks the finished road network, without a car having to
 * drive. Roads sets one up on an editing stage, keeps the log written meanwhile and gathers the
 * traffic and pedestrian nodes for the tests to read. Reachability is a graph search over the two
 * sides of nodes, and questions of room come down to the smallest gap between two polylines. The
 * parameterised tests run once for each plan in TestCities; the plain ones use fixed plans whose
 * numbers can be worked out by hand.
 */
#include "city/road/CityRoads.h"

#include "TestCities.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadParent.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficLightHandler.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "city/utility/Math3d.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

#include <chrono>
#include <set>

namespace city {

namespace {

struct Roads {
    // The order of these members matters: the capture has to listen before the build writes to the
    // log, and the stage has to exist before Parent is bound to what is built on it. Nodes and
    // Walkers are plain pointers to things on the stage, so don't keep them longer than this
    // struct.
    LogCapture Log;
    Stage InTheTool{StageMode::Editing};
    RoadParent& Parent;
    std::vector<TrafficNode*> Nodes;
    std::vector<PedestrianNode*> Walkers;

    explicit Roads(const CityRoadsPlan& plan) : Parent(BuildCityRoads(InTheTool, plan)) {
        Nodes = InTheTool.FindAll<TrafficNode>();
        Walkers = InTheTool.FindAll<PedestrianNode>();
    }

    std::vector<const Path*> Paths(bool external) const {
        std::vector<const Path*> paths;
        for (const TrafficNode* node : Nodes) {
            TrafficNodeExtension::IteratePaths(*node, external, [&](const Path& path) { paths.push_back(&path); });
        }
        return paths;
    }
};

// neighbours(place, visit) calls visit(next) for each place that one gets to.
template <typename Place, typename Neighbours>
std::set<Place> ReachableFrom(const Place& start, Neighbours&& neighbours) {
    std::set<Place> reached{start};
    std::vector<Place> open{start};
    while (!open.empty()) {
        // Copied, since visit may push to open, which can move its elements.
        const Place place = open.back();
        open.pop_back();
        neighbours(place, [&](const Place& next) {
            if (reached.insert(next).second) open.push_back(next);
        });
    }
    return reached;
}

// A node, on the way into its segment or out of it. In the streets cars change lanes, so all lanes count as one.
using Side = std::pair<const TrafficNode*, bool>;

// Following a path flips the side. From {A, false} a path through the segment leads to {B, true};
// from there a path between segments leads to {C, false} in the next one.
void Drive(const Side& side, const std::function<void(const Side&)>& visit) {
    const auto [node, external] = side;
    TrafficNodeExtension::IteratePaths(*node, external, [&](const Path& path) {
        visit({path.connectedTrafficNode.Get(), !external});
    });
}

// From line to line. A car is 2 m wide, and none keeps to the middle.
constexpr float Clearance = 3.5f;

float GapBetween(const std::vector<Vec3>& line, const std::vector<Vec3>& other) {
    // This is also the result if either line has fewer than two points, as there is no segment to
    // measure.
    float gap = 1000;
    const auto reach = [&](const Vec3& point, const Vec3& start, const Vec3& end) {
        gap = std::min(gap, Distance(point, Math3d::ProjectPointOnLineSegment(start, end, point)));
    };
    for (size_t i = 1; i < line.size(); ++i) {
        const Vec3 &a = line[i - 1], &b = line[i];
        for (size_t j = 1; j < other.size(); ++j) {
            const Vec3 &c = other[j - 1], &d = other[j];
            if (VectorExtensions::FindSegmentCrossing(a, b, c, d)) return 0;
            // Flat segments that do not cross are nearest to each other at an end of one of them,
            // so these four distances do for the pair.
            reach(a, c, d);
            reach(b, c, d);
            reach(c, a, b);
            reach(d, a, b);
        }
    }
    return gap;
}

class CityRoadsTests : public testing::TestWithParam<CityRoadsPlan> {};

TEST_P(CityRoadsTests, CarsAndPedestriansGetEverywhere) {
    const Roads roads(GetParam());
    for (const LogLine& line : roads.Log.Lines()) EXPECT_EQ(line.Text, "Baking complete.");

    for (const TrafficNode* node : roads.Nodes) {
        // Two sides for each node. As the search starts at every node in turn, there can be no
        // district that cars enter but don't get out of.
        EXPECT_EQ(ReachableFrom(Side{node, false}, Drive).size(), roads.Nodes.size() * 2) << node->Name();
    }
    const auto walk = [](PedestrianNode* node, auto&& visit) {
        node->IterateConnectedNodes([&](PedestrianNode& other) {
            if (node->CheckConnection(other) && node->HasConnection(&other)) visit(&other);
        });
    };
    EXPECT_EQ(ReachableFrom(roads.Walkers.front(), walk).size(), roads.Walkers.size());
}

TEST_P(CityRoadsTests, EveryLaneLeadsOn) {
    const Roads roads(GetParam());
    for (const TrafficNode* node : roads.Nodes) {
        for (const bool external : {false, true}) {
            ASSERT_EQ(node->Lanes(external).size(), static_cast<size_t>(node->laneCount));
            for (const LaneArray& lane : node->Lanes(external)) {
                ASSERT_FALSE(lane.paths.empty());
                std::set<const TrafficNode*> targets;
                for (const Ref<Path>& path : lane.paths) {
                    const TrafficNode& target = *path->connectedTrafficNode;
                    EXPECT_TRUE(targets.insert(&target).second) << "two ways to one place";
                    // A path that went through a segment is continued outside it and the other way
                    // round, hence the flipped side.
                    const LaneArray* next = target.TryToGetLaneData(path->connectedLaneIndex, !external);
                    ASSERT_TRUE(next && !next->paths.empty());
                    for (const Ref<Path>& following : next->paths) {
                        EXPECT_LT(Distance(path->WaypointPositions().back(), following->WaypointPositions().front()), 0.5f);
                    }
                }
            }
        }
    }
}

// A car could not follow sharp bends, nor lines that do not begin and end along their lanes.
TEST_P(CityRoadsTests, PathsBendGently) {
    const Roads roads(GetParam());
    float slowestStreet = 1000, fastestTurn = 0;
    for (const bool external : {false, true}) {
        for (const Path* path : roads.Paths(external)) {
            const std::vector<Vec3> points = path->WaypointPositions();
            const float way = external ? 1 : -1;  // with the source's forward axis or against it
            Vec3 direction = path->sourceTrafficNode->Owner().Forward() * way;
            const auto follow = [&](const Vec3& next) {
                // For unit vectors this limits the bend at a single point to 20 degrees. The
                // direction then moves on, so a curve may turn much further in small steps.
                EXPECT_GT(Dot(direction, next), std::cos(20 * DegreesToRadians)) << path->Name();
                direction = next;
            };
            for (size_t i = 1; i < points.size(); ++i) {
                EXPECT_GT(Distance(points[i - 1], points[i]), 0.5f) << path->Name();
                follow(Normalized(points[i] - points[i - 1]));
            }
            // A path between segments enters the next one against its node's forward axis; a path
            // through a segment leaves along it.
            follow(path->connectedTrafficNode->Owner().Forward() * -way);

            const bool turn = path->pathRoadType == PathRoadType::TurnRoad;
            path->IterateWaypoints([&](const PathNode& waypoint) {
                if (turn) fastestTurn = std::max(fastestTurn, waypoint.speedLimit);
                if (!turn) slowestStreet = std::min(slowestStreet, waypoint.speedLimit);
            });
        }
    }
    // Fails too if no turn was found, since the value would still be 0.
    EXPECT_GT(fastestTurn, 0);
    EXPECT_GT(slowestStreet, fastestTurn);
}

// Who gives way is decided at the crossings that paths know. So they must know each other wherever cars could touch; and
// of two that are green together, one must have the right of way, unless they merge.
TEST_P(CityRoadsTests, PathsCrossOrKeepApart) {
    const Roads roads(GetParam());
    const auto knows = [](const Path& path, const Path& other) {
        // The count is compared with a bool below, so a crossing listed twice fails like a missing
        // one. The loops take each pair in both orders, which makes the knowledge mutual.
        return std::ranges::count(path.intersects, &other, [](const auto& info) { return info.IntersectedPath.Get(); });
    };
    for (const auto& crossroad : roads.Parent.trafficLightCrossroads) {
        std::vector<const Path*> paths;
        for (const auto& node : crossroad->trafficNodes) {
            TrafficNodeExtension::IteratePaths(*node, false, [&](const Path& path) { paths.push_back(&path); });
        }
        for (const Path* path : paths) {
            const TrafficNode& source = *path->sourceTrafficNode;
            for (const Path* other : paths) {
                const TrafficNode& otherSource = *other->sourceTrafficNode;
                // Paths from one lane share their beginning and so have no gap. This also skips a
                // path against itself.
                if (&source == &otherSource && path->SourceLaneIndex() == other->SourceLaneIndex()) continue;
                const bool meet = GapBetween(path->WaypointPositions(), other->WaypointPositions()) < Clearance;
                EXPECT_EQ(knows(*path, *other), meet) << path->Name() << " and " << other->Name();
                if (!meet || source.trafficLightHandler != otherSource.trafficLightHandler) continue;
                const bool merge = path->connectedTrafficNode == other->connectedTrafficNode &&
                                   path->connectedLaneIndex == other->connectedLaneIndex;
                EXPECT_TRUE(merge || path->priority != other->priority) << path->Name() << " and " << other->Name();
            }
        }
    }
}

TEST_P(CityRoadsTests, PedestriansMeetCarsOnCrosswalksOnly) {
    constexpr float FromLane = 3.2f;  // from its middle: 2.2 m to the kerb, and one more
    const Roads roads(GetParam());
    std::vector<std::vector<Vec3>> lines;
    for (const bool external : {false, true}) {
        for (const Path* path : roads.Paths(external)) lines.push_back(path->WaypointPositions());
    }
    for (const PedestrianNode* node : roads.Walkers) {
        const Vec3 start = node->Owner().Position();
        node->IterateConnectedNodes([&](const PedestrianNode& other) {
            if (node->GetCrosswalk() && node->GetCrosswalk() == other.GetCrosswalk()) return;
            const Vec3 end = other.Owner().Position();
            // Walkers aim at any point of a square around each node; its half side is the node's width.
            for (const std::vector<Vec3>& line : lines) {
                // A shortcut that loses nothing: a corner lies at most 1.42 widths from its node,
                // so the lines below come nearer by less than 2 widths. With a width of 1 m,
                // whatever is more than 5.2 m away stays beyond 3.2 m.
                if (GapBetween({start, end}, line) > FromLane + 2 * std::max(node->maxPathWidth, other.maxPathWidth)) continue;
                for (const Vec3 corner : {Vec3(1, 0, 1), Vec3(1, 0, -1), Vec3(-1, 0, 1), Vec3(-1, 0, -1)}) {
                    EXPECT_GT(GapBetween({start + corner * node->maxPathWidth, end + corner * other.maxPathWidth}, line),
                              FromLane)
                        << "between " << start.x << ", " << start.z << " and " << end.x << ", " << end.z;
                }
            }
        });
    }
}

INSTANTIATE_TEST_SUITE_P(Cities, CityRoadsTests, testing::ValuesIn(TestCities));

TEST(SmallCityTests, HasEveryLane) {
    const Roads roads({.Columns = 3, .Rows = 3, .Lanes = 1});
    // A grid of 3 by 3 has 12 streets with two ends each. Inside the crossings, the 4 corners have
    // 2 paths each, the 4 on the edges 3 * 2 and the middle one 4 * 3: 8 + 24 + 12 = 44. Between
    // them, each street has one path per direction.
    EXPECT_EQ(roads.Nodes.size(), 24u);
    EXPECT_EQ(roads.Paths(false).size(), 44u);
    EXPECT_EQ(roads.Paths(true).size(), 24u);
}

TEST(BigCityTests, IsThereAtOnce) {
    const auto start = std::chrono::steady_clock::now();
    const Roads roads({.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200});
    const std::chrono::duration<float> seconds = std::chrono::steady_clock::now() - start;
    EXPECT_LT(seconds.count(), 60) << "it takes one or two, but machines are busy";
    EXPECT_EQ(roads.Log.Lines().size(), 1u);
    EXPECT_EQ(roads.Nodes.size(), 3480u);
    // From one node only, as a search over 6960 sides for each of 3480 nodes would take too long
    // here.
    EXPECT_EQ(ReachableFrom(Side{roads.Nodes.front(), false}, Drive).size(), roads.Nodes.size() * 2);
}

TEST(SmallCityTests, CrossingRoadsAreNeverGreenTogether) {
    const Roads roads({.Columns = 3, .Rows = 3, .Lanes = 1});
    const auto stateAt = [](const std::vector<LightStateInfo>& cycle, float time) {
        // Goes round the cycle, taking off durations until the rest falls into a state. With 10, 3
        // and 12 seconds, second 27 leaves 2 after one round, which is in the first state. A cycle
        // must not be empty, and its durations must not all be 0, or this would not end.
        for (size_t i = 0;; i = (i + 1) % cycle.size()) {
            if (time < cycle[i].Duration) return cycle[i].LightState;
            time -= cycle[i].Duration;
        }
    };
    int lit = 0;
    for (const auto& crossroad : roads.Parent.trafficLightCrossroads) {
        if (!crossroad->HasLights()) continue;
        ++lit;
        int greens[2] = {};
        for (int second = 0; second < 600; ++second) {
            int together = 0;
            for (const int handler : {0, 1}) {
                const auto& cycle = *crossroad->GetTrafficLightHandler(handler)->LightStates();
                const bool green = stateAt(cycle, static_cast<float>(second)) == LightState::Green;
                greens[handler] += green;
                together += green;
            }
            EXPECT_LT(together, 2) << second;
        }
        // Each direction gets more than 40 % of the ten minutes, so one that stays red can't pass
        // as being in order.
        EXPECT_GT(std::min(greens[0], greens[1]), 240);
    }
    // Of the nine crossings, as many as have three arms or more.
    EXPECT_EQ(lit, 5);
    // Whoever crosses a road walks while the other one drives.
    for (const TrafficNode* node : roads.Nodes) {
        if (!node->HasLight(1)) continue;
        const TrafficLightHandler* walkers = node->trafficNodeCrosswalk->pedestrianNode1->relatedTrafficLightHandler.Get();
        ASSERT_TRUE(walkers);
        // The handlers of a crossing are numbered 0 and 1, so this is the other one.
        EXPECT_EQ(walkers->relatedLightIndex, 1 - node->trafficLightHandler->relatedLightIndex);
    }
}

}  // namespace
}  // namespace city
