#pragma once

#include "city/road/Path.h"
#include "city/road/TrafficNode.h"

#include <type_traits>
#include <vector>

// Where the lanes of a traffic node lie, and walks over its lanes and paths. `side` is 1 for own and -1 for external
// lanes.
namespace city::TrafficNodeExtension {

Vec3 GetRightSidePoint(const TrafficNode& node, int laneIndex);  // of an own lane
Vec3 GetLeftSidePoint(const TrafficNode& node, int laneIndex);   // of an external lane
Vec3 GetLanePosition(const TrafficNode& node, int laneIndex, bool leftLane);
Vec3 GetOneWaypoint(const TrafficNode& node, int laneIndex);  // of a one-way node, whose lanes lie on both sides of it
float GetOneWaypointOffset(int laneCount, int laneIndex, float laneWidth);
Vec3 GetLaneOffset(int laneIndex, bool rightLane, const Vec3& right, float laneWidth, float dividerWidth);

// The direction of traffic.
Vec3 GetNodeForward(const TrafficNode& node, int side);
Quat GetNodeRotation(const TrafficNode& node, int side);
// Cars that leave the one node by an external lane come to the front of the other.
bool IsCorrectDirConnection(const TrafficNode& node, const TrafficNode& other);

// Null when there is none.
Path* GetPathByLocalIndex(const TrafficNode& node, int laneIndex, int localIndex, bool external);
Path* GetPathByAbsoluteIndex(const TrafficNode& node, int absoluteIndex);      // own paths, counted lane after lane
Path* GetOutermostPathTo(const TrafficNode& node, const TrafficNode& target);  // the own path nearest to the kerb
// The paths that end at this node.
std::vector<Path*> GetAllConnectedOuterPaths(const TrafficNode& node, bool allowCrossroadPath);

// False, after an error that says where it lies, when one of the node's paths names no source node.
bool ExpectSource(const TrafficNode& node, const Path& path);

void CloneSettings(TrafficNode& node, const TrafficNode& source);

// action(Path&) or action(Path&, int laneIndex), for every path that exists.
template <typename Action>
void IteratePaths(const TrafficNode& node, bool external, Action&& action) {
    // By index: the action may change the lists.
    const auto& lanes = node.Lanes(external);
    for (size_t lane = 0; lane < lanes.size(); ++lane) {
        for (size_t i = 0; lane < lanes.size() && i < lanes[lane].paths.size(); ++i) {
            Path* path = lanes[lane].paths[i].Get();
            if (!path) continue;
            if constexpr (std::is_invocable_v<Action, Path&, int>) {
                action(*path, static_cast<int>(lane));
            } else {
                action(*path);
            }
        }
    }
}
template <typename Action>
void IterateExternalPaths(const TrafficNode& node, Action&& action) {
    IteratePaths(node, /*external=*/true, action);
}
template <typename Action>
void IterateAllPaths(const TrafficNode& node, Action&& action, bool includeExternal) {
    IteratePaths(node, /*external=*/false, action);
    if (includeExternal) IteratePaths(node, /*external=*/true, action);
}

// action(LaneArray* lane, int laneIndex, bool external), for the lanes that the node should have: `laneCount` on each
// side that it has. Missing ones are null, and left out without `includeNull`.
template <typename Node, typename Action>
void IterateExternalLanes(Node& node, Action&& action, bool includeNull = false) {
    for (int i = 0; i < node.GetLaneCount(/*external=*/true); ++i) {
        auto* lane = node.TryToGetLaneData(i, /*external=*/true);
        if (lane || includeNull) action(lane, i, true);
    }
}
template <typename Node, typename Action>
void IterateAllLanes(Node& node, Action&& action, bool includeExternal, bool includeNull = false) {
    for (int i = 0; i < node.GetLaneCount(/*external=*/false); ++i) {
        auto* lane = node.TryToGetLaneData(i, /*external=*/false);
        if (lane || includeNull) action(lane, i, false);
    }
    if (includeExternal) IterateExternalLanes(node, action, includeNull);
}

}  // namespace city::TrafficNodeExtension
