#include "city/road/CityRoads.h"

#include "city/road/PedestrianNode.h"
#include "city/road/RoadParent.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficLightHandler.h"
#include "city/road/TrafficNodeCrosswalk.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

#include <set>

namespace city {
namespace {

struct Roads {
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

void Drive(const Side& side, const std::function<void(const Side&)>& visit) {
    const auto [node, external] = side;
    TrafficNodeExtension::IteratePaths(*node, external, [&](const Path& path) {
        visit({path.connectedTrafficNode.Get(), !external});
    });
}

class CityRoadsTests : public testing::TestWithParam<CityRoadsPlan> {};

TEST_P(CityRoadsTests, CarsAndPedestriansGetEverywhere) {
    const Roads roads(GetParam());
    for (const LogLine& line : roads.Log.Lines()) EXPECT_EQ(line.Text, "Baking complete.");

    for (const TrafficNode* node : roads.Nodes) {
        EXPECT_EQ(ReachableFrom(Side{node, false}, Drive).size(), roads.Nodes.size() * 2) << node->Name();
    }
    const auto walk = [](PedestrianNode* node, auto&& visit) {
        node->IterateConnectedNodes([&](PedestrianNode& other) {
            if (node->CheckConnection(other) && node->HasConnection(&other)) visit(&other);
        });
    };
    EXPECT_EQ(ReachableFrom(roads.Walkers.front(), walk).size(), roads.Walkers.size());
}

// What a car could not follow: sharp bends, and lines that do not begin and end along their lanes.
TEST_P(CityRoadsTests, PathsBendGently) {
    const Roads roads(GetParam());
    for (const bool external : {false, true}) {
        for (const Path* path : roads.Paths(external)) {
            const std::vector<Vec3> points = path->WaypointPositions();
            const float way = external ? 1 : -1;  // with the source's forward axis or against it
            Vec3 direction = path->sourceTrafficNode->Owner().Forward() * way;
            const auto follow = [&](const Vec3& next) {
                EXPECT_GT(Dot(direction, next), std::cos(20 * DegreesToRadians)) << path->Name();
                direction = next;
            };
            for (size_t i = 1; i < points.size(); ++i) follow(Normalized(points[i] - points[i - 1]));
            follow(path->connectedTrafficNode->Owner().Forward() * -way);
        }
    }
}

TEST_P(CityRoadsTests, PedestriansMeetCarsOnCrosswalksOnly) {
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
            for (const std::vector<Vec3>& line : lines) {
                for (size_t i = 1; i < line.size(); ++i) {
                    EXPECT_FALSE(VectorExtensions::FindSegmentCrossing(line[i - 1], line[i], start, end))
                        << "between " << start.x << ", " << start.z << " and " << end.x << ", " << end.z;
                }
            }
        });
    }
}

INSTANTIATE_TEST_SUITE_P(
    Cities, CityRoadsTests,
    testing::Values(CityRoadsPlan{.Columns = 3, .Rows = 3, .Lanes = 1}, CityRoadsPlan{.Columns = 4, .Rows = 3, .Lanes = 2},
                    CityRoadsPlan{.Columns = 3, .Rows = 4, .Lanes = 3},
                    CityRoadsPlan{.Columns = 5, .Rows = 5, .Lanes = 1, .MissingStreets = 1},
                    CityRoadsPlan{.Columns = 7, .Rows = 6, .Lanes = 2, .SideLanes = 1, .MissingStreets = 1},
                    CityRoadsPlan{.Columns = 5, .Rows = 5, .Lanes = 3, .SideLanes = 2, .AvenueEvery = 2}));

TEST(SmallCityTests, HasEveryLane) {
    const Roads roads({.Columns = 3, .Rows = 3, .Lanes = 1});
    EXPECT_EQ(roads.Nodes.size(), 24u);
    EXPECT_EQ(roads.Paths(false).size(), 44u);
    EXPECT_EQ(roads.Paths(true).size(), 24u);
}

TEST(SmallCityTests, CrossingRoadsAreNeverGreenTogether) {
    const Roads roads({.Columns = 3, .Rows = 3, .Lanes = 1});
    const auto stateAt = [](const std::vector<LightStateInfo>& cycle, float time) {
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
        EXPECT_GT(std::min(greens[0], greens[1]), 240);
    }
    EXPECT_EQ(lit, 5);
    // Whoever crosses a road walks while the other one drives.
    for (const TrafficNode* node : roads.Nodes) {
        if (!node->HasLight(1)) continue;
        const TrafficLightHandler* walkers = node->trafficNodeCrosswalk->pedestrianNode1->relatedTrafficLightHandler.Get();
        ASSERT_TRUE(walkers);
        EXPECT_EQ(walkers->relatedLightIndex, 1 - node->trafficLightHandler->relatedLightIndex);
    }
}

}  // namespace
}  // namespace city
