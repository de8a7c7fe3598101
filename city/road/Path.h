#pragma once

#include "city/road/PathNode.h"

#include <type_traits>
#include <vector>

namespace city {

struct IntersectPointInfo {
    Ref<Path> IntersectedPath;
    Vec3 IntersectPoint{0};
    int LocalNodeIndex = 0;   // the waypoint that begins the crossed part
    bool LocalSpace = false;  // the point lies in the space of the segment's object, which carries the crossroad

    Vec3 GetIntersectPoint(const Path& sourcePath) const;  // in the world
};

// One drivable line: from a lane of its source node to a lane of another node, or to a point of another path.
// Control nodes give its shape; the waypoints that cars follow are made from them.
class Path : public Component {
public:
    Ref<SceneObject> nodesParent;
    Ref<SceneObject> wayPointsParent;
    Ref<TrafficNode> sourceTrafficNode;
    PathConnectionType pathConnectionType = PathConnectionType::TrafficNode;
    Ref<TrafficNode> connectedTrafficNode;
    Ref<Path> connectedPath;
    Ref<TrafficLightHandler> customLightHandler;
    std::vector<Ref<SceneObject>> nodes;
    std::vector<Ref<PathNode>> wayPoints;
    std::vector<IntersectPointInfo> intersects;  // nearest to the start first
    float pathLength = 0;                        // baked
    PathCurveType pathCurveType = PathCurveType::StraightLine;
    PathRoadType pathRoadType = PathRoadType::StraightRoad;
    TrafficGroupMask trafficGroupMask;
    int priority = 0;
    int wayPointsCountPerCurve = 2;  // of each section, ends included
    float pathSpeedLimit = 0;        // km/h, for new waypoints
    int connectedLaneIndex = -1;
    bool rail = false;
    bool reversedConnectionSide = false;  // it joins the end node's opposite side

    int SourceLaneIndex() const;
    bool IsExternal() const;  // it lies in no own lane of its source node
    bool HasConnection() const;
    Vec3 StartPosition() const;
    Vec3 EndPosition() const;
    bool EnterOfCrossroad() const;
    bool CanUseReverseConnection() const;
    bool ReversedConnectionSide() const;
    void SetReversedConnectionSide(bool reversed);
    bool EndsInExternalLane() const;  // of its end node
    TrafficGroupType TrafficGroup() const { return trafficGroupMask.GetValue(); }
    bool HasCustomLight() const { return static_cast<bool>(customLightHandler); }
    TrafficLightCrossroad* GetParent() const;  // of the source node
    std::vector<SceneObject*> WaypointTransforms() const;
    std::vector<Vec3> WaypointPositions() const;

    // From one waypoint to another; endIndex -1: to the last.
    float GetPathLength(int startIndex = -1, int endIndex = -1) const;
    // The waypoint that a car at this point drives to; -1 when it is beside the path. Heights don't matter.
    int GetTargetWaypointIndexByPoint(const Vec3& point) const;
    Vec3 GetMiddlePosition() const;

    // action(PathNode&) or action(PathNode&, int index), for every waypoint that exists.
    template <typename Action>
    void IterateWaypoints(Action&& action) const {
        for (size_t i = 0; i < wayPoints.size(); ++i) {
            if (PathNode* waypoint = wayPoints[i].Get()) Call(action, *waypoint, static_cast<int>(i));
        }
    }
    // Inner waypoints only, and of those one every `distance` metres. With `reset` the next stretch begins at the
    // visited waypoint, otherwise what went beyond the distance counts towards it.
    template <typename Action>
    void IterateWaypoints(Action&& action, float distance, bool reset) const {
        float sum = 0;
        for (size_t i = 1; i + 1 < wayPoints.size(); ++i) {
            sum += DistanceFromPrevious(i);
            if (sum < distance) continue;
            if (PathNode* waypoint = wayPoints[i].Get()) Call(action, *waypoint, static_cast<int>(i));
            sum = reset ? 0 : sum - distance;
        }
    }

    // Moves the waypoints to where the control nodes want them, or makes new ones when asked to or when their number
    // changed. New ones keep the speed limits of old ones.
    void CreatePath(bool createNewWaypoints);
    PathNode* AddWayPoint(const Vec3& position, bool createNew, int wayPointIndex, bool insert = false);
    void SetShape(const std::vector<Vec3>& points);  // exactly these control nodes, and their waypoints
    SceneObject& AddNode();
    SceneObject& AddNode(const Vec3& position);
    SceneObject& InsertNode(int index);  // a node alone: CreatePath gives it its waypoints
    // The new waypoint, when the path has one for each control node; otherwise all waypoints are made anew.
    PathNode* InsertNode(const Vec3& position, int index, bool copyPreviousNodeSettings = false);
    SceneObject* InsertNodeOnLineAtCustomPosition(const Vec3& position);
    void RemoveNodeAt(int index, bool autoRecreatePath = true);  // a path keeps at least two
    void ClearOnPathNodesAndWaypoints();                         // all but the ends
    void RenameNodes();
    void RenameWaypoints();
    void ResetSpeedLimit();
    void BakePathLength() { pathLength = GetPathLength(); }
    void FindConnectedLaneForPathPoint();
    void SortIntersectsByDistance();

    // An arrow light of its own at the crossroad.
    void TryToAddCustomLight();
    void TryToRemoveCustomLight(bool destroyHandler);

private:
    template <typename Action>
    static void Call(Action& action, PathNode& waypoint, int index) {
        if constexpr (std::is_invocable_v<Action&, PathNode&, int>) {
            action(waypoint, index);
        } else {
            action(waypoint);
        }
    }
    float DistanceFromPrevious(size_t waypoint) const;
    int TargetWaypointCount() const;
};

}  // namespace city
