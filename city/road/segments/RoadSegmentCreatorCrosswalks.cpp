/*
 * Sets up the crosswalks of a road segment and links their ends into footpaths. UpdateCrosswalk
 * brings the stored flags, widths and shapes to the crosswalk of each traffic node and then has
 * the links made anew: the old corner nodes go first, then the type of the segment decides how
 * ends are joined, be it round corners, straight across, along a custom line or to the closest
 * end. Pedestrian nodes made on the way are kept in cornerPedestrianNodes, from which the next run
 * destroys them. Which light the pedestrians heed is set apart from this, in
 * InitializeTrafficNodeCrosswalk.
 */
#include "city/road/RoadSegmentCreator.h"

#include "city/road/TrafficLightHandler.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

using Kind = RoadSegmentType;

namespace {

// Side 1 is pedestrianNode1, and every other value means pedestrianNode2. A missing node or
// crosswalk gives nullptr, so callers can pass on what TryToGetNode returns and test only the
// result.
PedestrianNode* CrosswalkEnd(const TrafficNode* node, int side) {
    const TrafficNodeCrosswalk* crosswalk = node ? node->trafficNodeCrosswalk.Get() : nullptr;
    if (!crosswalk) return nullptr;
    return side == 1 ? crosswalk->pedestrianNode1.Get() : crosswalk->pedestrianNode2.Get();
}

}  // namespace

bool RoadSegmentCreator::GetPedestrianNodeEnabledState(int index) {
    // A custom segment has its own switch for settings per node. While the switch is off, or for a
    // negative index, addPedestrianNodes alone decides. With it on, index 2 also needs flag 2.
    const bool single = roadSegmentType == Kind::CustomSegment ? customTrafficNodeSettings : customCrossWalk;
    return addPedestrianNodes && (!single || index < 0 || FlagAt(customPedestrianNodesData, index));
}

// With relativePedestrianNodes the crosswalk also depends on its pedestrian nodes; without it only
// the crosswalk flag counts. A negative index is answered with true before any flag is read, even
// if addPedestrianNodes is off.
bool RoadSegmentCreator::GetCrosswalkEnabledState(int index, bool relativePedestrianNodes) {
    if (index < 0) return true;
    if (!relativePedestrianNodes) return HasCrossWalkConnection(index);
    if (!addPedestrianNodes) return false;
    if (!customCrossWalk) return FlagAt(customCrossWalksData, 0);
    return FlagAt(customCrossWalksData, index) && FlagAt(customPedestrianNodesData, index);
}

// Without customCrossWalk, flag 0 speaks for all crosswalks of the segment.
bool RoadSegmentCreator::HasCrossWalkConnection(int index) { return FlagAt(customCrossWalksData, customCrossWalk ? index : 0); }

// The crosswalks follow at the next UpdateCrosswalk, which reads the flag.
void RoadSegmentCreator::SetPedestrianEnabledState(int index, bool value) { SetFlag(customPedestrianNodesData, index, value); }

// While customCrossWalk is off, only a change to index 0 has an effect, since the other flags
// aren't read.
void RoadSegmentCreator::SetCrosswalkEnabledState(int index, bool value) { SetFlag(customCrossWalksData, index, value); }

void RoadSegmentCreator::InitializeTrafficNodeCrosswalk(TrafficNode& node) {
    TrafficNodeCrosswalk* crosswalk = node.trafficNodeCrosswalk.Get();
    if (!crosswalk) return;
    crosswalk->crossWalkOffset = customCrossWalkOffset;
    crosswalk->SetType(crossWalkNodeShape);

    // Pedestrians walk while the other road drives. Where no light ever changes, they look for themselves.
    TrafficLightHandler* other = nullptr;
    if (const TrafficLightCrossroad* crossroad = node.trafficLightCrossroad.Get(); crossroad && crossroad->hasLights) {
        // The first handler that isn't the node's own is taken: with two of them, an arm on
        // handler 0 gets handler 1 for its pedestrians.
        for (const auto& [index, handler] : crossroad->trafficLightHandlerData) {
            if (handler && handler != node.trafficLightHandler) {
                other = handler.Get();
                break;
            }
        }
    }
    // Null is assigned as well, so that the ends let go of a handler from the time when the
    // junction still had lights.
    for (PedestrianNode* end : {CrosswalkEnd(&node, 1), CrosswalkEnd(&node, 2)}) {
        if (end) end->relatedTrafficLightHandler = other;
    }
}

void RoadSegmentCreator::UpdateCrosswalk() {
    for (const auto& node : createdTrafficNodes) {
        TrafficNodeCrosswalk* crosswalk = node ? node->trafficNodeCrosswalk.Get() : nullptr;
        if (!crosswalk) continue;
        // The flags go by the node's own index, not by its place in the list.
        const int index = node->tempCreatorLocalIndex;
        crosswalk->SwitchConnectionState(GetCrosswalkEnabledState(index, true));
        crosswalk->SwitchEnabledState(GetPedestrianNodeEnabledState(index));
        crosswalk->SetCustomWidth(pedestrianRouteWidth, crosswalkNodeHeight);
        crosswalk->crossWalkOffset = customCrossWalkOffset;
        crosswalk->SetType(crossWalkNodeShape);
        node->Resize();
    }
    // Comes last, because corner points and closest ends are worked out from where the crosswalk
    // ends lie.
    ProcessCrosswalkConnections();
}

void RoadSegmentCreator::ProcessCrosswalkConnections() {
    // Has to come before any new link, or each update would add another set of corner nodes to the
    // old one.
    ClearCornerNodes();
    if (roadSegmentType == Kind::CustomSegment) {
        PartCorners();  // an arm may have come in between
        // This return stands after PartCorners, so that switching the links off also takes away
        // those that exist.
        if (!connectCrosswalks && pedestrianCornerConnectionType == PedestrianCornerConnectionType::Disabled) return;
        for (const TrafficNode* node : Arms()) {
            ConnectClosestNode(*node, CrosswalkEnd(node, 1), CrosswalkEnd(node, 2));
            ConnectClosestNode(*node, CrosswalkEnd(node, 2), CrosswalkEnd(node, 1));
        }
    } else if (roadSegmentType == Kind::CustomStraightRoad) {
        CreateOffsetPedestrianNodes();
    } else if (IsStraightRoad()) {
        ConnectStraightRoadCrosswalks();
    } else if (addPedestrianNodes) {
        if (pedestrianCornerConnectionType != PedestrianCornerConnectionType::Disabled) CreateCornerNodes();
        // Called whatever the connection type is, because it also removes the link when
        // loopPedestrianConnection is off.
        TryToCreatePedestrianLoopedConnection();
    }
}

// action(PedestrianNode& a, PedestrianNode& b) for the two ends of neighbouring crosswalks that share a street corner.
template <typename Action>
void RoadSegmentCreator::IterateNeighbours(Action&& action) {
    // Relies on createdTrafficNodes being in order around the junction. Four nodes give the pairs
    // 0-1, 1-2, 2-3 and 3-0, three give 0-1 and 1-2. In each pair, end 2 of the first meets end 1
    // of the second.
    const int count = static_cast<int>(createdTrafficNodes.size());
    for (int i = 0; i < count; ++i) {
        if (count == 3 && i == 2) break;  // no corner: the straight side of a T-junction
        PedestrianNode* end = CrosswalkEnd(TryToGetNode(i), 2);
        PedestrianNode* next = CrosswalkEnd(TryToGetNode((i + 1) % count), 1);
        if (end && next) action(*end, *next);
    }
}

void RoadSegmentCreator::CreateCornerNodes() {
    IterateNeighbours([this](PedestrianNode& end, PedestrianNode& next) {
        if (pedestrianCornerConnectionType == PedestrianCornerConnectionType::Straight) {
            end.AddConnection(&next);
            return;
        }
        // A chain from one crosswalk to the next: each new corner is linked to the one before it,
        // and the last to `next`. If no points are found, both ends are linked directly.
        PedestrianNode* previous = &end;
        for (const Vec3& point : FindCornerPoints(end, next)) {
            PedestrianNode* corner = CreatePedestrianNode();
            if (!corner) return;
            corner->Owner().SetPosition(point);
            corner->AddConnection(previous);
            cornerPedestrianNodes.push_back(corner);
            previous = corner;
        }
        previous->AddConnection(&next);
    });
}

// On the pavement, beside the lane that leads around this corner. A wide bend has several.
std::vector<Vec3> RoadSegmentCreator::FindCornerPoints(const PedestrianNode& end, const PedestrianNode& next) const {
    const Vec3 from = end.Owner().Position(), to = next.Owner().Position();
    const TrafficNode* node = end.connectedTrafficNode.Get();
    const TrafficNode* nextNode = next.connectedTrafficNode.Get();
    if (!node || !nextNode) return {};

    // Cars come from the next node and have the corner on their right, or, in a one-way bend, from here and on their left.
    const Path* around = TrafficNodeExtension::GetOutermostPathTo(*nextNode, *node);
    // Only a bend without a way from the next node counts as left. The way then runs from this
    // node to the next instead of towards it.
    const bool left = !around && IsTurnRoad();
    if (left) around = TrafficNodeExtension::GetPathByLocalIndex(*node, 0, 0, false);
    const std::vector<Vec3> way = around ? around->WaypointPositions() : std::vector<Vec3>();
    // A way of fewer than two points has no direction to stand beside, so a single point is
    // derived from the two ends.
    if (way.size() < 2) return {GetCornerPointRelativeCenter(from, to) + cornerOffset};

    // Half a lane from its middle to its edge, then the crosswalk's offset. With a lane of 4 m, an
    // offset of 1 m and no cornerOffset that is 3 m to the right, or -3 m for the left.
    const Vec3 beside = (Vec3(customLaneWidth * 0.5f + customCrossWalkOffset.x, 0, 0) + cornerOffset) * (left ? -1.0f : 1.0f);
    // One point for each full 6 m between the ends, and at least one: 20 m give three, 5 m give
    // one.
    const int count = std::max(1, static_cast<int>(Distance(from, to) / 6));
    std::vector<Vec3> points;
    for (int i = 1; i <= count; ++i) {
        // The points must run from `end` to `next`, but on the right the way leads the other way
        // round, so it is read backwards. Three points lie at 0.75, 0.5 and 0.25 there, and at
        // 0.25, 0.5 and 0.75 on the left.
        const float share = static_cast<float>(left ? i : count + 1 - i) / static_cast<float>(count + 1);
        const float place = share * static_cast<float>(way.size() - 1);
        // The share stays below 1, so before + 1 is still a valid index. With six waypoints, 0.75
        // gives place 3.75: three quarters of the way from waypoint 3 to 4.
        const auto before = static_cast<size_t>(place);
        const Vec3 direction = way[before + 1] - way[before];
        points.push_back(way[before] + direction * (place - std::floor(place)) + LookRotation(Flat(direction)) * beside);
    }
    return points;
}

void RoadSegmentCreator::ClearCornerNodes() {
    for (const auto& corner : std::exchange(cornerPedestrianNodes, {})) {
        if (!corner) continue;
        corner->Disconnect();
        DestroyNow(&corner->Owner());
    }
    cornerPedestrianNodesBinding.clear();
    // Direct links have no corner node that would take them along. These pairs also cover what
    // ConnectStraightRoadCrosswalks joins.
    IterateNeighbours([](PedestrianNode& end, PedestrianNode& next) { end.RemoveConnection(&next); });
}

// The straight side of a T-junction, between end 2 of node 2 and end 1 of node 0.
// IterateNeighbours leaves out this pair, so ClearCornerNodes doesn't part it and the link has to
// be removed here.
void RoadSegmentCreator::TryToCreatePedestrianLoopedConnection() {
    if (createdTrafficNodes.size() != 3) return;
    PedestrianNode* first = CrosswalkEnd(TryToGetNode(0), 1);
    PedestrianNode* last = CrosswalkEnd(TryToGetNode(2), 2);
    if (!first || !last) return;
    if (loopPedestrianConnection) {
        first->AddConnection(last);
    } else {
        first->RemoveConnection(last);
    }
}

void RoadSegmentCreator::ConnectStraightRoadCrosswalks() {
    for (const int side : {1, 2}) {
        PedestrianNode* near = CrosswalkEnd(TryToGetNode(0), side);
        PedestrianNode* far = CrosswalkEnd(TryToGetNode(1), 3 - side);  // the nodes look away from each other
        if (near && far) near->AddConnection(far);
    }
}

// Parts each end from those of all other arms, as the closest one may have been any of them. The
// two ends of the same arm stay linked: that is the crosswalk itself.
void RoadSegmentCreator::PartCorners() {
    for (const TrafficNode* node : Arms()) {
        for (const TrafficNode* other : Arms()) {
            for (const int end : {1, 2}) {
                PedestrianNode* from = CrosswalkEnd(node, end);
                for (const int otherEnd : {1, 2}) {
                    if (from && other != node) from->RemoveConnection(CrosswalkEnd(other, otherEnd));
                }
            }
        }
    }
}

// Round the corner.
void RoadSegmentCreator::ConnectClosestNode(const TrafficNode& source, PedestrianNode* node, const PedestrianNode* opposite) {
    if (!node || !opposite) return;
    const Vec3 position = node->Owner().Position();
    PedestrianNode* closest = nullptr;
    float closestDistance = 0;
    for (const auto& other : createdTrafficNodes) {
        if (!other || other == &source) continue;
        for (PedestrianNode* end : {CrosswalkEnd(other.Get(), 1), CrosswalkEnd(other.Get(), 2)}) {
            if (!end) continue;
            const float distance = DistanceSquared(end->Owner().Position(), position);
            // Only ends nearer to this one than to the opposite end count, or a footpath could cut
            // across the arm. With this end at x = -4 and the opposite one at 4, an end at -9 will
            // do, while one at 6 won't.
            const bool thisSide = distance < DistanceSquared(end->Owner().Position(), opposite->Owner().Position());
            if (!thisSide || (closest && distance >= closestDistance)) continue;
            closest = end;
            closestDistance = distance;
        }
    }
    node->AddConnection(closest);
}

void RoadSegmentCreator::CreateOffsetPedestrianNodes() {
    const Path* line = CustomPath();
    if (!line || !addAlongLine || !addPedestrianNodes) return;
    for (const int side : {1, -1}) {
        // Both nodes look away from the segment, so the left pavement begins at end 2 of node 0
        // and arrives at end 1 of node 1.
        PedestrianNode* previous = CrosswalkEnd(TryToGetNode(0), side == 1 ? 2 : 1);
        if (!previous) return;
        const auto walkOn = [&](const PathNode&, int index) {
            PedestrianNode* node = CreateOffsetNode(index, side);
            // Links the former node to the new one and moves on in one step. If no node could be
            // made, `previous` stays and the chain goes on from there.
            if (node) std::exchange(previous, node)->AddConnection(node);
        };
        line->IterateWaypoints(walkOn, nodeSpacing, /*reset=*/true);
        previous->AddConnection(CrosswalkEnd(TryToGetNode(1), side == 1 ? 1 : 2));
    }
}

PedestrianNode* RoadSegmentCreator::CreateOffsetNode(int index, int side) {
    PedestrianNode* node = CreatePedestrianNode();
    if (!node) return nullptr;
    SetPedestrianNodeOffset(*node, index, side);
    cornerPedestrianNodes.push_back(node);
    // Both sides walk the same waypoints, so the index is noted once. With three waypoints there
    // are six nodes but three indices: nodes 0 and 3 belong to the first.
    if (side == 1) cornerPedestrianNodesBinding.push_back(index);
    return node;
}

// Side 1 is the left of the line. The node lies as far from the middle as the ends of the first crosswalk.
void RoadSegmentCreator::SetPedestrianNodeOffset(PedestrianNode& node, int index, int side) const {
    // Node 0, the custom path and a valid index are taken for granted here.
    // CreateOffsetPedestrianNodes has checked the first two, and the index comes from its walk
    // along the line.
    const TrafficNode& first = *TryToGetNode(0);
    if (!first.trafficNodeCrosswalk) return;
    const SceneObject& control = *CustomPath()->nodes[index];
    // A positive lineNodeOffset moves both sides outwards: with 1, a crosswalk offset of -5 on the
    // left becomes -6, and one of 5 on the right becomes 6.
    const float x = first.trafficNodeCrosswalk->GetOffset(first, -side).x - lineNodeOffset * static_cast<float>(side);
    node.Owner().SetPositionAndRotation(control.Position() + control.Right() * x, Identity);
}

// Returns nullptr, with an error in the log, if there is no config or no template in it, so
// callers have to check. The copy goes under cornerNodes if that is set, else under the segment
// itself.
PedestrianNode* RoadSegmentCreator::CreatePedestrianNode() {
    const PedestrianNode* prefab = roadSegmentCreatorConfig ? roadSegmentCreatorConfig->pedestrianNodePrefab.Get() : nullptr;
    if (!prefab) {
        Log::Error("RoadSegmentCreator. '{}' has no pedestrian node template", PathInScene(*this));
        return nullptr;
    }
    PedestrianNode& node = GetStage().Copy(*prefab, cornerNodes ? cornerNodes.Get() : &Owner());
    node.maxPathWidth = pedestrianRouteWidth;
    return &node;
}

}  // namespace city
