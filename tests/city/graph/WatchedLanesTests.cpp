/*
 * Bakes a road node together with two components that ask for one of its lanes to be watched. The
 * request that names an existing lane must leave exactly that lane with the availability
 * component, and the one that names a missing lane must end in a log message.
 */
#include "city/graph/TrafficNodes.h"
#include "city/road/TrafficNode.h"
#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace city {

// Wants to know whether a car stands on a lane, as a bus line or a car park does.
struct LaneWatcher : Component {
    Ref<TrafficNode> node;
    int lane = 0;
};
COMPONENT(LaneWatcher) {
    field("node", &LaneWatcher::node);
    field("lane", &LaneWatcher::lane);
}
// The node is dereferenced unchecked, so it has to be set before the bake.
BAKER(LaneWatcher) { TrafficNodes::Watch(baker, *authoring.node, {.Index = authoring.lane, .IsExternal = true}); }

namespace {

TEST(WatchedLanes, ABakerHasAnOrdinaryLaneWatched) {
    LogCapture log;
    Stage stage(StageMode::Editing);
    // One watcher is created before the node and one after it.
    auto& early = stage.Create("Line").Add<LaneWatcher>();
    auto& node = stage.Create("Node").Add<TrafficNode>();
    auto& mistaken = stage.Create("Car park").Add<LaneWatcher>();
    node.laneCount = 2;
    early.node = mistaken.node = node;
    early.lane = 1;
    // Two lanes have the indexes 0 and 1, so 2 is the first that does not exist.
    mistaken.lane = 2;

    const auto baked = Bake(stage.ActiveScene().Roots());
    std::vector<std::pair<int, int>> watched;
    for (const Entity entity : baked->Parts()[0].Entities) {
        if (!baked->Entities().Has<TrafficNodeAvailableComponent>(entity)) continue;
        const auto& lane = baked->Entities().Get<TrafficNodeSettingsComponent>(entity);
        watched.emplace_back(lane.LaneDirectionSide, lane.LaneIndex);
    }
    // External lanes have the side -1. A single entry also shows that lane 0 and the other
    // direction stay unwatched.
    EXPECT_EQ(watched, (std::vector{std::pair(-1, 1)}));
    EXPECT_TRUE(log.Contains("has no external lane 2"));
}

}  // namespace
}  // namespace city
