#include "city/road/TrafficNodeExtension.h"

#include "city/road/TrafficLightCrossroad.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

static float LaneDistance(int laneIndex, float laneWidth, float dividerWidth) {
    return laneWidth * 0.5f + laneWidth * laneIndex + dividerWidth * 0.5f;
}

static Vec3 SidePoint(const TrafficNode& node, int laneIndex, float sign) {
    if (node.isOneWay) return TrafficNodeExtension::GetOneWaypoint(node, laneIndex);
    const SceneObject& place = node.Owner();
    return place.Position() + place.Right() * (sign * LaneDistance(laneIndex, node.laneWidth, node.dividerWidth));
}

Vec3 TrafficNodeExtension::GetRightSidePoint(const TrafficNode& node, int laneIndex) { return SidePoint(node, laneIndex, -1); }

Vec3 TrafficNodeExtension::GetLeftSidePoint(const TrafficNode& node, int laneIndex) { return SidePoint(node, laneIndex, 1); }

Vec3 TrafficNodeExtension::GetLanePosition(const TrafficNode& node, int laneIndex, bool leftLane) {
    return leftLane ? GetLeftSidePoint(node, laneIndex) : GetRightSidePoint(node, laneIndex);
}

Vec3 TrafficNodeExtension::GetOneWaypoint(const TrafficNode& node, int laneIndex) {
    const float offset = GetOneWaypointOffset(node.laneCount, laneIndex, node.laneWidth);
    return node.Owner().Position() + node.Owner().Right() * (node.isEndOfOneWay ? offset : -offset);
}

float TrafficNodeExtension::GetOneWaypointOffset(int laneCount, int laneIndex, float laneWidth) {
    return (laneIndex - (laneCount - 1) * 0.5f) * laneWidth;
}

Vec3 TrafficNodeExtension::GetLaneOffset(int laneIndex, bool rightLane, const Vec3& right, float laneWidth,
                                         float dividerWidth) {
    return right * ((rightLane ? -1.0f : 1.0f) * LaneDistance(laneIndex, laneWidth, dividerWidth));
}

Vec3 TrafficNodeExtension::GetNodeForward(const TrafficNode& node, int side) {
    return node.Owner().Forward() * static_cast<float>(-side);
}

Quat TrafficNodeExtension::GetNodeRotation(const TrafficNode& node, int side) {
    return LookRotation(GetNodeForward(node, side));
}

bool TrafficNodeExtension::IsCorrectDirConnection(const TrafficNode& node, const TrafficNode& other) {
    const Vec3 way = Normalized(other.Owner().Position() - node.Owner().Position());
    return Dot(way, GetNodeForward(node, node.HasLeftLanes() ? -1 : 1)) > 0 &&
           Dot(way, GetNodeForward(other, other.HasRightLanes() ? 1 : -1)) > 0;
}

Path* TrafficNodeExtension::GetPathByLocalIndex(const TrafficNode& node, int laneIndex, int localIndex, bool external) {
    const LaneArray* lane = node.TryToGetLaneData(laneIndex, external);
    const bool exists = lane && localIndex >= 0 && localIndex < static_cast<int>(lane->paths.size());
    return exists ? lane->paths[localIndex].Get() : nullptr;
}

Path* TrafficNodeExtension::GetPathByAbsoluteIndex(const TrafficNode& node, int absoluteIndex) {
    if (absoluteIndex < 0) return nullptr;
    for (const LaneArray& lane : node.lanes) {
        const int count = static_cast<int>(lane.paths.size());
        if (absoluteIndex < count) return lane.paths[absoluteIndex].Get();
        absoluteIndex -= count;
    }
    return nullptr;
}

Path* TrafficNodeExtension::GetOutermostPathTo(const TrafficNode& node, const TrafficNode& target) {
    Path* outermost = nullptr;
    IteratePaths(node, /*external=*/false, [&](Path& path) {
        if (path.connectedTrafficNode == &target) outermost = &path;
    });
    return outermost;
}

std::vector<Path*> TrafficNodeExtension::GetAllConnectedOuterPaths(const TrafficNode& node, bool allowCrossroadPath) {
    std::vector<Path*> found;
    const auto add = [&](Path& path) {
        if (path.connectedTrafficNode == &node && std::ranges::find(found, &path) == found.end()) found.push_back(&path);
    };
    const TrafficLightCrossroad* crossroad = node.trafficLightCrossroad.Get();

    if (node.isOneWay) {
        // Nothing leads back along a one-way road, so all paths are asked.
        for (Path* path : node.GetStage().FindAll<Path>()) {
            const TrafficNode* source = path->sourceTrafficNode.Get();
            if (!source) continue;
            if (!allowCrossroadPath && crossroad && source->trafficLightCrossroad == crossroad) continue;
            add(*path);
        }
        return found;
    }
    IterateExternalPaths(node, [&](Path& path) {
        if (const TrafficNode* neighbour = path.connectedTrafficNode.Get()) IterateExternalPaths(*neighbour, add);
    });
    if (allowCrossroadPath && crossroad) {
        for (const Ref<TrafficNode>& other : crossroad->trafficNodes) {
            if (other && other != &node) IteratePaths(*other, /*external=*/false, add);
        }
    }
    return found;
}

bool TrafficNodeExtension::ExpectSource(const TrafficNode& node, const Path& path) {
    if (path.sourceTrafficNode) return true;
    Log::Error("{}: the path '{}' has no sourceTrafficNode and is left out. Set it to this node", PathInScene(node),
               path.Name());
    return false;
}

void TrafficNodeExtension::CloneSettings(TrafficNode& node, const TrafficNode& source) {
    node.isEndOfOneWay = source.isEndOfOneWay;
    node.isOneWay = source.isOneWay;
    node.laneCount = source.laneCount;
    node.laneWidth = source.laneWidth;
    node.dividerWidth = source.DividerWidth();
    node.hasCrosswalk = source.hasCrosswalk;
    node.lightType = source.lightType;
    node.trafficNodeType = source.trafficNodeType;
    node.chanceToSpawn = source.chanceToSpawn;
    node.weight = source.weight;
    node.customAchieveDistance = source.customAchieveDistance;
}

}  // namespace city
