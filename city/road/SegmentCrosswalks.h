#pragma once

#include "city/road/PedestrianNode.h"
#include "city/road/TrafficNode.h"

#include <vector>

namespace city {

class RoadSegmentCreator;

// The crosswalks of a segment's arms, and the pavements that join their ends. Settings for single nodes are stored by the
// node's local index.
class SegmentCrosswalks {
public:
    Ref<SceneObject> cornerNodes;  // the object below which the nodes of pavements lie
    Vec3 customCrossWalkOffset{1, 0, 0};
    bool addPedestrianNodes = true;
    bool customCrossWalk = false;  // the two lists below count, not only their first entries
    std::vector<bool> customPedestrianNodesData = std::vector<bool>(4, true);
    std::vector<bool> customCrossWalksData = std::vector<bool>(4, true);
    bool connectCrosswalks = false;
    bool loopPedestrianConnection = true;  // closes the ring of pavements at a T-junction
    std::vector<Ref<PedestrianNode>> cornerPedestrianNodes;
    // A drawn street lists the nodes of its left footpath and then those of the right one. These are their control nodes.
    std::vector<int> cornerPedestrianNodesBinding;

    explicit SegmentCrosswalks(RoadSegmentCreator& segment) : segment_(segment) {}
    SegmentCrosswalks(const SegmentCrosswalks&) = delete;

    bool GetPedestrianNodeEnabledState(int index);
    bool GetCrosswalkEnabledState(int index, bool relativePedestrianNodes);
    bool HasCrossWalkConnection(int index);
    void SetPedestrianEnabledState(int index, bool value);  // -1: of all nodes
    void SetCrosswalkEnabledState(int index, bool value);
    void InitializeTrafficNodeCrosswalk(TrafficNode& node);  // its shape, and the light that it obeys
    void UpdateCrosswalk();                                  // after a setting or a node changed
    void ProcessCrosswalkConnections();                      // makes the pavements anew
    void ClearCornerNodes();
    PedestrianNode* CreatePedestrianNode();
    static PedestrianNode* CrosswalkEnd(const TrafficNode* node, int side);  // side 1 or 2; null when there is none

private:
    template <typename Action>
    void IterateNeighbours(Action&& action);
    bool HasFootpathsToKeep() const;
    void PartCorners();
    void ConnectClosestNodes();
    const TrafficNode* NextClockwise(const TrafficNode& arm) const;
    PedestrianNode* FindClosestNode(const TrafficNode& source, const PedestrianNode* node,
                                    const PedestrianNode* opposite) const;
    void ConnectStraightRoadCrosswalks();
    void CreateCornerNodes();
    void ConnectPavement(PedestrianNode& from, PedestrianNode& to, const std::vector<Vec3>& between);
    std::vector<Vec3> FindCornerPoints(const PedestrianNode& end, const PedestrianNode& next) const;
    std::vector<Vec3> FindBendPoints(const PedestrianNode& from, const PedestrianNode& to) const;
    float MetresToLanes(const Vec3& point) const;  // that lead through the segment
    Vec3 MovedOffLanes(Vec3 point, const Vec3& outwards) const;
    void MoveEndsOffLanes();
    void TryToCreatePedestrianLoopedConnection();

    RoadSegmentCreator& segment_;
};

}  // namespace city
