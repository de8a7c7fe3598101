/*
 * Applies the crosswalk settings of a road segment to its traffic nodes and links the crosswalk
 * ends of different arms into pavements. UpdateCrosswalk drives this: it writes the settings to
 * the crosswalks, shifts their ends off the lanes at junctions, and then rebuilds the links from
 * where the ends now stand. A crosswalk has an end 1 on the left and an end 2 on the right of its
 * node, and the pairing code relies on that numbering. Extra nodes made for corners and bends are
 * kept in cornerPedestrianNodes, so that the next rebuild can destroy them before it makes new
 * ones.
 */
#include "city/road/SegmentCrosswalks.h"

#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficLightHandler.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

using Kind = RoadSegmentType;

static constexpr float ClearOfLane = 3;  // metres from its middle, where nobody is in the way of a bus

// Accepts a null node and gives null for a node without a crosswalk, so callers can pass a lookup
// straight in and test just the result. A side other than 1 means the second end, and callers
// write 3 - side for the opposite one.
PedestrianNode* SegmentCrosswalks::CrosswalkEnd(const TrafficNode* node, int side) {
    const TrafficNodeCrosswalk* crosswalk = node ? node->trafficNodeCrosswalk.Get() : nullptr;
    if (!crosswalk) return nullptr;
    return side == 1 ? crosswalk->pedestrianNode1.Get() : crosswalk->pedestrianNode2.Get();
}

// addPedestrianNodes overrules the rest. The flag of a single node counts only when settings per
// node are on, and a custom segment has a switch of its own for that. A negative index stands for
// no particular node and passes.
bool SegmentCrosswalks::GetPedestrianNodeEnabledState(int index) {
    const bool single = segment_.roadSegmentType == Kind::CustomSegment ? segment_.customTrafficNodeSettings : customCrossWalk;
    return addPedestrianNodes && (!single || index < 0 || segment_.FlagAt(customPedestrianNodesData, index));
}

// With relativePedestrianNodes the crosswalk also depends on its pedestrian nodes: none are
// connected while addPedestrianNodes is off, and with settings per node both flags must be set. A
// negative index is answered before all this, so it gives true even when addPedestrianNodes is
// off.
bool SegmentCrosswalks::GetCrosswalkEnabledState(int index, bool relativePedestrianNodes) {
    if (index < 0) return true;
    if (!relativePedestrianNodes) return HasCrossWalkConnection(index);
    if (!addPedestrianNodes) return false;
    if (!customCrossWalk) return segment_.FlagAt(customCrossWalksData, 0);
    return segment_.FlagAt(customCrossWalksData, index) && segment_.FlagAt(customPedestrianNodesData, index);
}

// Without settings per node, entry 0 speaks for the whole segment, whatever the index.
bool SegmentCrosswalks::HasCrossWalkConnection(int index) {
    return segment_.FlagAt(customCrossWalksData, customCrossWalk ? index : 0);
}

// This changes the stored flag and not the crosswalk. UpdateCrosswalk reads the flags and passes
// them on.
void SegmentCrosswalks::SetPedestrianEnabledState(int index, bool value) {
    segment_.SetFlag(customPedestrianNodesData, index, value);
}

void SegmentCrosswalks::SetCrosswalkEnabledState(int index, bool value) {
    segment_.SetFlag(customCrossWalksData, index, value);
}

// Sets up one node by itself: the offset and shape as in UpdateCrosswalk, and in addition the
// light that its pedestrians obey. It makes no links to other crosswalks.
void SegmentCrosswalks::InitializeTrafficNodeCrosswalk(TrafficNode& node) {
    TrafficNodeCrosswalk* crosswalk = node.trafficNodeCrosswalk.Get();
    if (!crosswalk) return;
    crosswalk->crossWalkOffset = customCrossWalkOffset;
    crosswalk->SetType(segment_.crossWalkNodeShape);

    // Pedestrians walk while the other road drives. Where no light ever changes, they look for themselves.
    TrafficLightHandler* other = nullptr;
    if (const TrafficLightCrossroad* crossroad = node.trafficLightCrossroad.Get(); crossroad && crossroad->hasLights) {
        // The first handler that is not the node's own is taken. A node without a handler
        // therefore gets the first one that exists.
        for (const auto& [index, handler] : crossroad->trafficLightHandlerData) {
            if (handler && handler != node.trafficLightHandler) {
                other = handler.Get();
                break;
            }
        }
    }
    // Null is written too, so ends that followed a light before are released once the crossroad
    // has no lights.
    for (PedestrianNode* end : {CrosswalkEnd(&node, 1), CrosswalkEnd(&node, 2)}) {
        if (end) end->relatedTrafficLightHandler = other;
    }
}

// Call this after a change to the crosswalk settings. The steps depend on their order: the
// pavements are laid from the positions of the ends, so the ends must have been moved before
// ProcessCrosswalkConnections runs.
void SegmentCrosswalks::UpdateCrosswalk() {
    for (const auto& node : segment_.createdTrafficNodes) {
        TrafficNodeCrosswalk* crosswalk = node ? node->trafficNodeCrosswalk.Get() : nullptr;
        if (!crosswalk) continue;
        // The flags are looked up by the index stored in the node, not by its place in
        // createdTrafficNodes. A negative one passes the checks for single nodes.
        const int index = node->tempCreatorLocalIndex;
        crosswalk->SwitchConnectionState(GetCrosswalkEnabledState(index, /*relativePedestrianNodes=*/true));
        crosswalk->SwitchEnabledState(GetPedestrianNodeEnabledState(index));
        crosswalk->SetCustomWidth(segment_.pedestrianRouteWidth, segment_.crosswalkNodeHeight);
        crosswalk->crossWalkOffset = customCrossWalkOffset;
        crosswalk->SetType(segment_.crossWalkNodeShape);
        node->Resize();
    }
    // With one or two arms the ends stay where they are, and FindBendPoints leads the pavement
    // round the lanes instead.
    if (segment_.Arms().size() > 2) MoveEndsOffLanes();
    ProcessCrosswalkConnections();
}

// Measures against the inner lanes of all arms, not just those of the arm whose crosswalk is
// looked at. Without lanes the result is INFINITY, which counts as clear, so nothing is moved.
float SegmentCrosswalks::MetresToLanes(const Vec3& point) const {
    float nearest = INFINITY;
    for (const TrafficNode* arm : segment_.Arms()) {
        TrafficNodeExtension::IteratePaths(*arm, /*external=*/false, [&](const Path& lane) {
            nearest = std::min(nearest, PathHelper::DistanceTo(lane.WaypointPositions(), point));
        });
    }
    return nearest;
}

Vec3 SegmentCrosswalks::MovedOffLanes(Vec3 point, const Vec3& outwards) const {
    constexpr float Step = 0.25f, Farthest = 5;  // metres
    for (float moved = 0; moved < Farthest && MetresToLanes(point) < ClearOfLane; moved += Step) point += outwards * Step;
    return point;
}

// Where a street bends into its junction, cars turn over the ends of its crosswalk, and would wait for those who stand there.
// Where another arm lies close beside it, the room is not beside the ends but farther up the street.
void SegmentCrosswalks::MoveEndsOffLanes() {
    for (const TrafficNode* arm : segment_.Arms()) {
        for (const int side : {1, 2}) {
            PedestrianNode* end = CrosswalkEnd(arm, side);
            if (!end) continue;
            // End 1 is pushed to the left of the arm and end 2 to the right, which is away from
            // the arm's own middle for both.
            const Vec3 place = end->Owner().Position(), outwards = arm->Owner().Rotation() * Right * (side == 1 ? -1.0f : 1.0f);
            Vec3 moved = MovedOffLanes(place, outwards);
            // The second try starts from the original place again, not from where the first one
            // gave up, so the end does not drift both sideways and forward. Its result is used
            // even if it is not clear either.
            if (MetresToLanes(moved) < ClearOfLane) moved = MovedOffLanes(place, arm->Owner().Forward());
            end->Owner().SetPosition(moved);
        }
    }
}

// A street that was drawn has them along its line also once its lanes are shaped by hand, and they go round parking places.
bool SegmentCrosswalks::HasFootpathsToKeep() const {
    // The binding list is emptied by ClearCornerNodes, so after one full rebuild this half of the
    // test no longer holds until the list is filled again.
    const bool areAlongLine = !cornerPedestrianNodesBinding.empty() && segment_.Arms().size() == 2;
    return segment_.roadSegmentType == Kind::CustomSegment && (areAlongLine || segment_.HasParkingPlaces());
}

// Rebuilds the links between crosswalks in the way that suits the type of the segment. Footpaths
// that are to be kept must be recognised before anything is cleared, since ClearCornerNodes would
// destroy their nodes.
void SegmentCrosswalks::ProcessCrosswalkConnections() {
    if (HasFootpathsToKeep()) return;
    // Old corners go first, or each update would lay another pavement beside the last one.
    ClearCornerNodes();
    if (segment_.roadSegmentType == Kind::CustomSegment) {
        PartCorners();  // an arm may have come in between
        // This test comes after the clearing on purpose of order: switching both settings off
        // still removes the links that were there. One of the two is enough to have them made.
        if (!connectCrosswalks && segment_.pedestrianCornerConnectionType == PedestrianCornerConnectionType::Disabled) return;
        ConnectClosestNodes();
    } else if (segment_.roadSegmentType == Kind::CustomStraightRoad) {
        segment_.drawnStreet.CreateOffsetPedestrianNodes();
    } else if (segment_.IsStraightRoad()) {
        ConnectStraightRoadCrosswalks();
    } else if (addPedestrianNodes) {
        // The looped connection below does not depend on the corner type, so a T-junction can have
        // its straight side joined while its corners are disabled.
        if (segment_.pedestrianCornerConnectionType != PedestrianCornerConnectionType::Disabled) CreateCornerNodes();
        TryToCreatePedestrianLoopedConnection();
    }
}

// action(PedestrianNode& a, PedestrianNode& b) for the two ends of neighbouring crosswalks that share a street corner.
template <typename Action>
void SegmentCrosswalks::IterateNeighbours(Action&& action) {
    // Pairs end 2 of a node with end 1 of the next and wraps round at the last. Four nodes give
    // the pairs 0-1, 1-2, 2-3 and 3-0. Three give 0-1 and 1-2, and
    // TryToCreatePedestrianLoopedConnection sees to the pair 2-0.
    const int count = static_cast<int>(segment_.createdTrafficNodes.size());
    for (int i = 0; i < count; ++i) {
        if (count == 3 && i == 2) break;  // no corner: the straight side of a T-junction
        PedestrianNode* end = CrosswalkEnd(segment_.TryToGetNode(i), 2);
        PedestrianNode* next = CrosswalkEnd(segment_.TryToGetNode((i + 1) % count), 1);
        if (end && next) action(*end, *next);
    }
}

// Straight corners get extra nodes only where the direct line would come too close to the lanes.
// The other types have nodes placed along the lane that leads round the corner. The caller has
// already ruled out Disabled.
void SegmentCrosswalks::CreateCornerNodes() {
    IterateNeighbours([this](PedestrianNode& end, PedestrianNode& next) {
        if (segment_.pedestrianCornerConnectionType == PedestrianCornerConnectionType::Straight) {
            ConnectPavement(end, next, FindBendPoints(end, next));
        } else {
            ConnectPavement(end, next, FindCornerPoints(end, next));
        }
    });
}

// Lays a chain from one end over the given points to the other. The points must be in walking
// order, starting near from. Without points the two ends are linked directly.
void SegmentCrosswalks::ConnectPavement(PedestrianNode& from, PedestrianNode& to, const std::vector<Vec3>& between) {
    PedestrianNode* previous = &from;
    for (const Vec3& point : between) {
        PedestrianNode* corner = CreatePedestrianNode();
        // Without a template the chain stops here and never reaches the far end.
        // CreatePedestrianNode has already logged the reason.
        if (!corner) return;
        corner->Owner().SetPosition(point);
        corner->AddConnection(previous);
        // Recorded here so that ClearCornerNodes finds the node again.
        cornerPedestrianNodes.push_back(corner);
        previous = corner;
    }
    previous->AddConnection(&to);
}

// Round the outside of a bend, where a straight line would lead over the lanes. None elsewhere.
std::vector<Vec3> SegmentCrosswalks::FindBendPoints(const PedestrianNode& from, const PedestrianNode& to) const {
    constexpr float Slack = 0.5f, Step = 5;  // metres
    const Vec3 first = from.Owner().Position(), last = to.Owner().Position();
    std::vector<Vec3> lane;  // the one beside the pavement, from the first crosswalk to the last
    float nearest = INFINITY;
    const auto findLane = [&](const TrafficNode* source, const TrafficNode* target, bool isReversed) {
        if (!source || !target) return;
        TrafficNodeExtension::IteratePaths(*source, /*external=*/false, [&](const Path& path) {
            std::vector<Vec3> points = path.WaypointPositions();
            if (path.connectedTrafficNode != target || points.size() < 2) return;
            // The lane with the smallest summed distance to both ends is the one next to this
            // pavement. The value is kept across both searches below, so a lane in the other
            // direction wins only if it is closer still.
            const float distance = PathHelper::DistanceTo(points, first) + PathHelper::DistanceTo(points, last);
            if (distance >= nearest) return;
            nearest = distance;
            // Turned round so that the points run from the first crosswalk to the last, as the
            // distances along the lane below assume.
            if (isReversed) std::ranges::reverse(points);
            lane = std::move(points);
        });
    };
    findLane(from.connectedTrafficNode.Get(), to.connectedTrafficNode.Get(), /*isReversed=*/false);
    findLane(to.connectedTrafficNode.Get(), from.connectedTrafficNode.Get(), /*isReversed=*/true);
    if (lane.empty()) return {};

    const float start = PathHelper::MetresAlong(lane, first), length = PathHelper::MetresAlong(lane, last) - start;
    // One point for each full 5 metres, spread evenly between the ends. A length of 17 metres
    // gives 3 points, at 4.25, 8.5 and 12.75 metres. Less than 5 metres, or a negative length,
    // gives none and so a direct link.
    const int count = static_cast<int>(length / Step);
    if (count <= 0) return {};
    // The two ends may stand at different distances from the lane. The points in between pass
    // gradually from one distance to the other.
    const float away = PathHelper::DistanceTo(lane, first), awayAtLast = PathHelper::DistanceTo(lane, last);
    const auto rightAt = [&](float metres) {
        // The direction is taken from a metre before to a metre behind the place, which evens out
        // the kinks at waypoints. At the start of the lane the first of the two stays at 0.
        const Vec3 along = PathHelper::PointAlong(lane, metres + 1) - PathHelper::PointAlong(lane, std::max(metres - 1, 0.0f));
        return LookRotation(Flat(along)) * Right;
    };
    // Tells on which side of the lane the first end stands. The points keep to that side all the
    // way.
    const float side = Dot(first - PathHelper::PointAlong(lane, start), rightAt(start)) > 0 ? 1.0f : -1.0f;
    std::vector<Vec3> points;
    bool isCutOff = false;
    for (int i = 1; i <= count; ++i) {
        const float share = static_cast<float>(i) / static_cast<float>(count + 1), place = start + length * share;
        const float distance = std::lerp(away, awayAtLast, share);
        const Vec3 onLane = PathHelper::PointAlong(lane, place);
        // Compares the direct line with the wanted distance from the lane. If the pavement should
        // be 4 metres away and the line passes at less than 3.5, the line cuts the bend. One such
        // place is enough for the whole pavement to go round.
        isCutOff |= Distance(PathHelper::NearestPoint(first, last, onLane), onLane) < distance - Slack;
        isCutOff |= MetresToLanes(Lerp(first, last, share)) < ClearOfLane;  // of another arm, which may swing out farther
        const Vec3 outwards = rightAt(place) * side;
        points.push_back(MovedOffLanes(onLane + outwards * distance, outwards));
    }
    // Either all points are used or none, so a pavement does not go round one half of a bend and
    // straight through the other.
    return isCutOff ? points : std::vector<Vec3>();
}

// On the pavement, beside the lane that leads around this corner. A wide bend has several.
std::vector<Vec3> SegmentCrosswalks::FindCornerPoints(const PedestrianNode& end, const PedestrianNode& next) const {
    const Vec3 from = end.Owner().Position(), to = next.Owner().Position();
    const TrafficNode* node = end.connectedTrafficNode.Get();
    const TrafficNode* nextNode = next.connectedTrafficNode.Get();
    if (!node || !nextNode) return {};

    // Cars come from the next node and have the corner on their right, or, in a one-way bend, from here and on their left.
    const Path* around = TrafficNodeExtension::GetOutermostPathTo(*nextNode, *node);
    const bool left = !around && segment_.IsTurnRoad();
    if (left) around = TrafficNodeExtension::GetPathByLocalIndex(*node, 0, 0, /*external=*/false);
    const std::vector<Vec3> way = around ? around->WaypointPositions() : std::vector<Vec3>();
    // With no lane to follow, a single point worked out from the two ends has to do.
    if (way.size() < 2) return {segment_.GetCornerPointRelativeCenter(from, to) + segment_.cornerOffset};

    // An offset in the frame of the lane, to the right of its direction. When the corner is on the
    // left of the traffic it is negated as a whole.
    const Vec3 beside =
        (Vec3(segment_.customLaneWidth * 0.5f + customCrossWalkOffset.x, 0, 0) + segment_.cornerOffset) * (left ? -1.0f : 1.0f);
    // A node for every 6 metres between the ends, and at least one: 20 metres give 3.
    const int count = std::max(1, static_cast<int>(Distance(from, to) / 6));
    std::vector<Vec3> points;
    for (int i = 1; i <= count; ++i) {
        // The nodes must run from end to next. Where the lane comes from the next node they are
        // taken from its far end backwards, so three nodes get the shares 0.75, 0.5 and 0.25. On
        // the left the lane starts here and the order is 0.25, 0.5, 0.75.
        const float share = static_cast<float>(left ? i : count + 1 - i) / static_cast<float>(count + 1);
        const float place = share * static_cast<float>(way.size() - 1);
        // The share is below 1, so before stops short of the last waypoint and before + 1 exists.
        // Five waypoints and a share of 0.6 give place 2.4: waypoint 2 and 0.4 of the way to
        // waypoint 3.
        const auto before = static_cast<size_t>(place);
        const Vec3 direction = way[before + 1] - way[before];
        points.push_back(way[before] + direction * (place - std::floor(place)) + LookRotation(Flat(direction)) * beside);
    }
    return points;
}

void SegmentCrosswalks::ClearCornerNodes() {
    // The list is emptied before the loop, which then works on the old contents. Corners that are
    // already gone are skipped.
    for (const auto& corner : std::exchange(cornerPedestrianNodes, {})) {
        if (!corner) continue;
        corner->Disconnect();
        DestroyNow(&corner->Owner());
    }
    cornerPedestrianNodesBinding.clear();
    // Ends that were joined directly have no corner between them, so their link has to be removed
    // by itself. These are the same pairs that CreateCornerNodes joins, and for two nodes also
    // those of ConnectStraightRoadCrosswalks.
    IterateNeighbours([](PedestrianNode& end, PedestrianNode& next) { end.RemoveConnection(&next); });
}

void SegmentCrosswalks::TryToCreatePedestrianLoopedConnection() {
    if (segment_.createdTrafficNodes.size() != 3) return;
    PedestrianNode* first = CrosswalkEnd(segment_.TryToGetNode(0), 1);
    PedestrianNode* last = CrosswalkEnd(segment_.TryToGetNode(2), 2);
    if (!first || !last) return;
    // Removed in any case, so that the link goes away when loopPedestrianConnection is switched
    // off. IterateNeighbours leaves this pair out, so ClearCornerNodes does not reach it.
    first->RemoveConnection(last);
    if (loopPedestrianConnection) ConnectPavement(*last, *first, FindBendPoints(*last, *first));
}

void SegmentCrosswalks::ConnectStraightRoadCrosswalks() {
    for (const int side : {1, 2}) {
        PedestrianNode* near = CrosswalkEnd(segment_.TryToGetNode(0), side);
        PedestrianNode* far = CrosswalkEnd(segment_.TryToGetNode(1), 3 - side);  // the nodes look away from each other
        if (near && far) near->AddConnection(far);
    }
}

// Cuts the direct links between the ends of different arms, whichever they are, where
// ClearCornerNodes knows just the present neighbours. The link between the two ends of one
// crosswalk is left alone.
void SegmentCrosswalks::PartCorners() {
    for (const TrafficNode* node : segment_.Arms()) {
        for (const TrafficNode* other : segment_.Arms()) {
            for (const int end : {1, 2}) {
                PedestrianNode* from = CrosswalkEnd(node, end);
                for (const int otherEnd : {1, 2}) {
                    if (from && other != node) from->RemoveConnection(CrosswalkEnd(other, otherEnd));
                }
            }
        }
    }
}

// Round the corners.
void SegmentCrosswalks::ConnectClosestNodes() {
    std::vector<std::pair<PedestrianNode*, PedestrianNode*>> connected;
    for (const TrafficNode* node : segment_.Arms()) {
        for (const int side : {1, 2}) {
            PedestrianNode* end = CrosswalkEnd(node, side);
            PedestrianNode* closest = FindClosestNode(*node, end, CrosswalkEnd(node, 3 - side));
            // Two ends often choose each other. The second time, the pair is found here in reverse
            // order and skipped, or the pavement would be laid twice.
            if (!closest || std::ranges::count(connected, std::pair(closest, end))) continue;
            connected.emplace_back(end, closest);
            ConnectPavement(*end, *closest, FindBendPoints(*end, *closest));
        }
    }
    // Round the outside of a sharp bend, each end lies nearer to the inner end of the other arm.
    for (const TrafficNode* node : segment_.Arms()) {
        // A single arm has no next one. CrosswalkEnd then gives null and the test below skips it.
        PedestrianNode *end = CrosswalkEnd(node, 2), *next = CrosswalkEnd(NextClockwise(*node), 1);
        const auto isConnected = [&](const PedestrianNode* one) {
            return std::ranges::any_of(connected, [&](const auto& pair) { return pair.first == one || pair.second == one; });
        };
        if (!end || !next || isConnected(end) || isConnected(next)) continue;
        const std::vector<Vec3> bend = FindBendPoints(*end, *next);
        // Only where there is a bend to go round. If FindBendPoints finds none, the two ends stay
        // apart.
        if (!bend.empty()) ConnectPavement(*end, *next, bend);
    }
}

// The next arm to the right of one who looks out of this one.
const TrafficNode* SegmentCrosswalks::NextClockwise(const TrafficNode& arm) const {
    const TrafficNode* next = nullptr;
    float least = INFINITY;
    for (const TrafficNode* other : segment_.Arms()) {
        // The other arm's direction as seen from this one, where 0 is straight ahead and positive
        // angles turn to the right. Arms at -90 and 90 degrees become 270 and 90, so the one on
        // the right is chosen.
        const Vec3 way = Conjugate(arm.Owner().Rotation()) * other->Owner().Forward();
        const float turn = std::atan2(way.x, way.z), clockwise = turn < 0 ? turn + 2 * Pi : turn;
        if (other == &arm || clockwise >= least) continue;
        least = clockwise;
        next = other;
    }
    return next;
}

// Finds the nearest crosswalk end of another node, or null if none qualifies. Squared distances
// are enough, since they are just compared with each other.
PedestrianNode* SegmentCrosswalks::FindClosestNode(const TrafficNode& source, const PedestrianNode* node,
                                                   const PedestrianNode* opposite) const {
    if (!node || !opposite) return nullptr;
    const Vec3 position = node->Owner().Position();
    PedestrianNode* closest = nullptr;
    float closestDistance = 0;
    for (const auto& other : segment_.createdTrafficNodes) {
        if (!other || other == &source) continue;
        for (PedestrianNode* end : {CrosswalkEnd(other.Get(), 1), CrosswalkEnd(other.Get(), 2)}) {
            if (!end) continue;
            const float distance = DistanceSquared(end->Owner().Position(), position);
            // An end that lies nearer to the opposite end of this crosswalk belongs to that side.
            // Linking it from here would lead pedestrians over the road outside the crosswalk.
            const bool thisSide = distance < DistanceSquared(end->Owner().Position(), opposite->Owner().Position());
            if (!thisSide || (closest && distance >= closestDistance)) continue;
            closest = end;
            closestDistance = distance;
        }
    }
    return closest;
}

PedestrianNode* SegmentCrosswalks::CreatePedestrianNode() {
    const RoadSegmentCreatorConfig* config = segment_.roadSegmentCreatorConfig.Get();
    const PedestrianNode* prefab = config ? config->pedestrianNodePrefab.Get() : nullptr;
    if (!prefab) {
        Log::Error("RoadSegmentCreator. '{}' has no pedestrian node template", PathInScene(segment_));
        return nullptr;
    }
    // Without an object set aside for corners, the nodes go directly under the segment.
    PedestrianNode& node = segment_.GetStage().Copy(*prefab, cornerNodes ? cornerNodes.Get() : &segment_.Owner());
    node.maxPathWidth = segment_.pedestrianRouteWidth;
    return &node;
}

}  // namespace city
