/*
 * Builds a street from a line of control nodes between two traffic nodes, and derives the lanes
 * and footpath nodes beside it. Edits such as setting, continuing, rounding or thinning the line
 * change its nodes first and end in RecalculateCustomPath, which aligns the line, rebuilds the
 * lanes and, where an end may have moved, updates the paths at both traffic nodes.
 * FollowControlNodes is the lighter way: it shifts the existing lanes along with the line. It
 * relies on CreateLanes having given a lane as many nodes as the line has.
 */
#include "city/road/RoadSegmentCreator.h"

#include "city/road/PathHelper.h"
#include "city/road/RoadSegment.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

// Drawn streets: one line between two nodes, and the lanes that run beside it.
namespace city {

// Null unless the segment is of the drawn type, its line has been made and both traffic nodes
// exist. Callers take a non-null result as proof that nodes 0 and 1 may be dereferenced, so none
// of these conditions can be dropped here alone.
Path* RoadSegmentCreator::CustomPath() const {
    const bool isDrawn = roadSegmentType == RoadSegmentType::CustomStraightRoad && customRoadSegmentCreated;
    return isDrawn && TryToGetNode(0) && TryToGetNode(1) ? GetTempPath(0) : nullptr;
}

void RoadSegmentCreator::GenerateCustomTempPath() {
    Path* line = TryToGetNode(1) ? AddTempPath(*TryToGetNode(0), TryToGetNode(1), 0) : nullptr;
    if (!line) return;
    line->Owner().SetName("CustomPath");
    // Must be set before the recalculation, because CustomPath returns null without it.
    customRoadSegmentCreated = true;
    RecalculateCustomPath(/*recreatePath=*/true, /*attachExternalPaths=*/false);
}

// The line.

static Quat LookOut(const Vec3& end, const Vec3& inner) { return LookRotation(Normalized(Flat(end - inner))); }

// Replaces the whole line; the first and last points become the places of the two traffic nodes.
// Fewer than two points leave the street as it is. With four points, the origin of the segment
// lands halfway between points 1 and 2.
void RoadSegmentCreator::SetCustomPath(std::span<const Vec3> points) {
    if (points.size() < 2) return;
    if (!CustomPath()) Create(RoadSegmentType::CustomStraightRoad);
    Path* line = CustomPath();
    if (!line) return;
    // A segment is loaded with the section in which its origin lies.
    Owner().SetPosition((points[points.size() / 2 - 1] + points[points.size() / 2]) * 0.5f);
    // The nodes look out of the street. They are placed after the origin, since moving the origin
    // later would shift whatever hangs under it.
    TryToGetNode(0)->Owner().SetPositionAndRotation(points.front(), LookOut(points.front(), points[1]));
    TryToGetNode(1)->Owner().SetPositionAndRotation(points.back(), LookOut(points.back(), points[points.size() - 2]));
    line->SetShape({points.begin(), points.end()});
    RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/true);
}

void RoadSegmentCreator::ContinuePath(const Vec3& position) {
    Path* line = CustomPath();
    if (!line) return;
    // The nearer end grows. The flag doubles as the node index: 90 m from the start and 10 m from
    // the end gives true, thus node 1.
    const bool atEnd = Distance(position, line->StartPosition()) > Distance(position, line->EndPosition());
    TrafficNode& node = *TryToGetNode(atEnd);
    const Vec3 before = node.Owner().Position();
    // Without a level distance there is no direction in which LookOut could turn the node.
    if (Flat(position - before) == Zero) return;
    node.Owner().SetPositionAndRotation(position, LookOut(position, before));
    // The new control node needs no position here, because AlignCustomPath puts the first and last
    // ones on the traffic nodes. The former end stays in place as an inner node.
    line->InsertNode(atEnd ? static_cast<int>(line->nodes.size()) : 0);
    line->RenameNodes();
    RecalculateCustomPath(/*recreatePath=*/true, /*attachExternalPaths=*/true);
}

// One step of Chaikin's corner cutting, the same distance on both legs of a corner. The ends keep their directions.
void RoadSegmentCreator::RoundCustomPath() {
    constexpr float LeastBend = 0.997f;  // the cosine of about 4 degrees
    Path* line = CustomPath();
    if (!line) return;
    const std::vector<Vec3> points = PathHelper::ControlPoints(*line);
    std::vector<Vec3> rounded{points.front()};
    for (size_t i = 1; i + 1 < points.size(); ++i) {
        const Vec3 in = points[i] - points[i - 1], out = points[i + 1] - points[i];
        // Legs of 10 m and 20 m at a right angle give a cut of 3 m, so the corner becomes one
        // point 3 m before it and one 3 m after it. Two cuts take at most 0.6 of a leg, so the
        // points of neighbouring corners cannot pass each other.
        const float cut = std::min(Length(in), Length(out)) * 0.3f;
        // Without this case, repeated rounding would double the points even where the line hardly
        // bends.
        if (Dot(Normalized(in), Normalized(out)) > LeastBend) rounded.push_back(points[i]);
        else rounded.insert(rounded.end(), {points[i] - Normalized(in) * cut, points[i] + Normalized(out) * cut});
    }
    rounded.push_back(points.back());
    line->SetShape(rounded);
    RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/false);
}

// The line to its new end, which it reaches along this direction.
static std::vector<Vec3> CutAt(std::vector<Vec3> points, const Vec3& end, const Vec3& along) {
    // Points less than 4 m behind the end, measured along the direction, are dropped, though the
    // first one stays. On a straight line cut at 100, points at 0, 50 and 97 become 0, 50, 98 and
    // 100.
    constexpr float Lead = 2;  // metres; the last bend lies as far behind at least
    while (points.size() > 1 && Dot(end - points.back(), along) < 2 * Lead) points.pop_back();
    points.insert(points.end(), {end - along * Lead, end});
    return points;
}

// Leaves a gap of 5 m round the spot on the line nearest to the point. This segment keeps the part
// at node 0, and the returned copy gets the part at node 1. Null means that nothing was changed:
// there is no usable line, or the spot is less than 17.5 m from an end, in a straight line.
RoadSegmentCreator* RoadSegmentCreator::CutCustomPath(const Vec3& point) {
    constexpr float HalfGap = 2.5f, LeastLength = 15;
    const Path* line = CustomPath();
    const std::vector<Vec3> points = line ? PathHelper::ControlPoints(*line) : std::vector<Vec3>();
    if (points.size() < 2) return nullptr;
    const int stretch = PathHelper::NearestStretch(points, point);
    const Vec3 along = Normalized(points[stretch + 1] - points[stretch]);
    const Vec3 foot = PathHelper::NearestPoint(points[stretch], points[stretch + 1], point);
    if (std::min(Distance(foot, points.front()), Distance(foot, points.back())) < LeastLength + HalfGap) {
        Log::Information("That is too near the end of the street.");
        return nullptr;
    }
    const std::vector<Vec3> before = CutAt({points.begin(), points.begin() + stretch + 1}, foot - along * HalfGap, along);
    // This part is listed from its far end, so that CutAt shortens it towards the cut, and is then
    // turned round to keep the direction of the street. With five points and stretch 1, the front
    // part starts from points 0 and 1, this one from 4, 3 and 2.
    std::vector<Vec3> behind = CutAt({points.rbegin(), points.rend() - stretch - 1}, foot + along * HalfGap, -along);
    std::ranges::reverse(behind);

    // The copy is taken while this segment is still whole. Both point lists were worked out
    // beforehand, as SetCustomPath alters the line they come from.
    RoadSegmentCreator& rest = GetStage().Copy(*this, Owner().Parent());
    rest.Clear();
    rest.SetCustomPath(behind);
    if (auto* segment = rest.Owner().Get<RoadSegment>()) segment->RegenerateIds();
    SetCustomPath(before);
    return &rest;
}

void RoadSegmentCreator::StripNodes() {
    const RoadSegmentCreatorConfig* config = roadSegmentCreatorConfig.Get();
    if (config && CustomPath())
        Log::Information("Removed {0} waypoints.", StripNodes(config->minStripAngle, config->minStripDistance));
}

// Removes inner nodes at which the line turns by less than the angle, and returns how many went.
// The bend is measured from the last kept node, so it grows along a gentle curve until a node has
// to stay. A minStripDistance of 0 or less sets no limit of distance.
int RoadSegmentCreator::StripNodes(float maxStripAngle, float minStripDistance) {
    Path* line = CustomPath();
    if (!line) return 0;
    const auto at = [&](size_t index) { return line->nodes[index]->Position(); };
    const size_t count = line->nodes.size();
    float sum = 0;
    for (size_t i = 1; i + 1 < line->nodes.size();) {
        const Vec3 in = Normalized(at(i) - at(i - 1)), out = Normalized(at(i + 1) - at(i));
        // This gives 0 to 180 degrees and stays accurate for tiny bends, where an arc cosine near
        // 1 loses precision.
        const float angle = std::atan2(Length(Cross(in, out)), Dot(in, out)) * RadiansToDegrees;
        sum += Distance(at(i), at(i - 1));  // the node before it is the last one that was kept
        if (angle < maxStripAngle && (minStripDistance <= 0 || sum <= minStripDistance)) {
            // The index stays, because the next node moves into the freed place. The path is
            // rebuilt once, after the loop.
            line->RemoveNodeAt(static_cast<int>(i), /*autoRecreatePath=*/false);
        } else {
            sum = 0;
            ++i;
        }
    }
    if (line->nodes.size() == count) return 0;
    line->RenameNodes();
    RecalculateCustomPath(/*recreatePath=*/true, /*attachExternalPaths=*/false);
    return static_cast<int>(count - line->nodes.size());
}

void RoadSegmentCreator::SnapToSurfaceCustomPath(const SceneObject* customSnapObject) {
    const Path* line = CustomPath();
    if (!line) return;
    const float offset = roadSegmentCreatorConfig ? roadSegmentCreatorConfig->snapSurfaceOffset : 0;
    const auto snap = [&](SceneObject& object) { SnapToSurface(object, offset, /*includeRotation=*/false, customSnapObject); };
    // The control nodes at the ends are left out, because AlignCustomPath puts them on the traffic
    // nodes, which are snapped below.
    for (size_t i = 1; i + 1 < line->nodes.size(); ++i) snap(*line->nodes[i]);
    if (straightRoadSelectedNodeIndex != 2) snap(TryToGetNode(0)->Owner());
    if (straightRoadSelectedNodeIndex != 1) snap(TryToGetNode(1)->Owner());
    RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/true);
}

// The end control nodes lie on the traffic nodes, and the inner ones look along the bisector of their bend.
void RoadSegmentCreator::AlignCustomPath(bool recreatePath) {
    // There is no check here, so callers have to make sure first that CustomPath gives a line.
    Path& line = *CustomPath();
    const TrafficNode &first = *TryToGetNode(0), &second = *TryToGetNode(1);
    line.nodes.front()->SetPositionAndRotation(first.Owner().Position(), TrafficNodeExtension::GetNodeRotation(first, 1));
    line.nodes.back()->SetPositionAndRotation(second.Owner().Position(), TrafficNodeExtension::GetNodeRotation(second, -1));
    // Read after the ends were moved, so that the bends next to them are measured from the new
    // places.
    const std::vector<Vec3> points = PathHelper::ControlPoints(line);
    for (size_t i = 1; i + 1 < points.size(); ++i) {
        const Vec3 in = Normalized(points[i] - points[i - 1]), out = Normalized(points[i + 1] - points[i]);
        // Both directions have length 1, so their sum halves the angle however long the legs are:
        // between north and east the node looks north-east.
        line.nodes[i]->SetRotation(LookRotation(in + out));
    }
    line.pathCurveType = PathCurveType::StraightLine;
    line.wayPointsCountPerCurve = 2;
    line.CreatePath(recreatePath);
}

// Pass attachExternalPaths when an end may have moved or turned; otherwise the paths at the two
// traffic nodes are not updated.
void RoadSegmentCreator::RecalculateCustomPath(bool recreatePath, bool attachExternalPaths) {
    if (!CustomPath()) return Log::Information("Temp Custom Path not found.");
    AlignCustomPath(recreatePath);
    CreateOffsetPaths();
    if (!attachExternalPaths) return;
    for (const int end : {0, 1}) UpdatePaths(*TryToGetNode(end));
}

// The lanes.

// action(int position) for each of the two nodes from which cars drive into the street.
template <typename Action>
void RoadSegmentCreator::IterateOffsetLanes(Action&& action) {
    for (const int position : {0, 1}) {
        // The flag is compared as a number: on a one-way street, false leaves node 0 as the
        // entrance and true node 1.
        if (!oneWay || position == static_cast<int>(shouldRevertDirection)) action(position);
    }
}

void RoadSegmentCreator::CreateOffsetPaths() {
    if (!CustomPath()) return;
    ClearOffsetPaths();
    ClearCornerNodes();
    IterateOffsetLanes([this](int position) { CreateLanes(position); });
    if (generateSpawnNodes) GeneratePathSpawnNodes();
    CreateOffsetPedestrianNodes();
}

// The lists are emptied along with the paths, because CreateLanes appends to them and old entries
// would keep the first places.
void RoadSegmentCreator::ClearOffsetPaths() {
    ClearAutoPaths();
    for (const auto& node : createdTrafficNodes) {
        if (node) node->lanes.clear();
    }
}

void RoadSegmentCreator::CreateLanes(int position) {
    const size_t count = CustomPath()->nodes.size();
    TrafficNode& node = *TryToGetNode(position);
    for (int laneIndex = 0; laneIndex < laneCount; ++laneIndex) {
        Path* lane = CreatePath(PathDirectionType::Forward, node, *TryToGetNode(1 - position));
        if (!lane) return;
        lane->Owner().SetName(fmt::format("Path_{0}", laneIndex));
        lane->pathSpeedLimit = straightRoadPathSpeedLimit;
        lane->connectedLaneIndex = laneIndex;
        while (lane->nodes.size() < count) lane->AddNode();
        for (size_t i = 0; i < count; ++i) SetPathNodeOffset(position, laneIndex, *lane, static_cast<int>(i));
        lane->CreatePath(true);
        node.lanes.push_back({.paths = {lane}});
    }
}

// The lanes of the second node run against the line.
void RoadSegmentCreator::SetPathNodeOffset(int position, int laneIndex, Path& lane, int localIndex) const {
    // localIndex counts along the line. With five nodes, line node 0 goes with node 4 of an
    // opposite lane.
    const SceneObject& control = *CustomPath()->nodes[localIndex];
    const bool isOpposite = position != 0;
    const Vec3 left = Normalized(Cross(control.Forward(), Up));
    const Ref<SceneObject>& node = lane.nodes[isOpposite ? lane.nodes.size() - 1 - localIndex : localIndex];
    if (!node) return;
    node->SetPositionAndRotation(control.Position() + GetLaneOffset(laneIndex, isOpposite ? 1 : -1, left),
                                 isOpposite ? AngleAxis(180, Up) * control.Rotation() : control.Rotation());
}

// Side -1 turns the vector round, which gives the two directions opposite signs. The divider
// counts on two-way streets alone.
Vec3 RoadSegmentCreator::GetLaneOffset(int laneIndex, int side, const Vec3& cross) const {
    const Vec3 outwards = cross * static_cast<float>(side);
    if (oneWay) return outwards * TrafficNodeExtension::GetOneWaypointOffset(laneCount, laneIndex, customLaneWidth);
    return TrafficNodeExtension::GetLaneOffset(laneIndex, /*rightLane=*/false, outwards, customLaneWidth, dividerWidth);
}

// Its neighbours have turned, too.
void RoadSegmentCreator::SetOffsetLanes(int localIndex) { FollowControlNodes(localIndex - 1, localIndex + 1); }

void RoadSegmentCreator::RecalculateCustomPaths() { FollowControlNodes(0, std::numeric_limits<int>::max()); }

// Covers the control nodes from first to last, both included. The bounds are cut to the nodes that
// exist, so callers may pass -1 or the largest int.
void RoadSegmentCreator::FollowControlNodes(int first, int last) {
    const Path* line = CustomPath();
    if (!line) return;
    AlignCustomPath(/*recreatePath=*/false);
    first = std::max(first, 0);
    last = std::min(last, static_cast<int>(line->nodes.size()) - 1);

    IterateOffsetLanes([&](int position) {
        TrafficNodeExtension::IteratePaths(*TryToGetNode(position), /*external=*/false, [&](Path& lane, int laneIndex) {
            if (lane.nodes.size() != line->nodes.size()) return;  // it was shaped by hand
            for (int i = first; i <= last; ++i) SetPathNodeOffset(position, laneIndex, lane, i);
            lane.CreatePath(false);
        });
    });
    // The binding lists the control nodes for one side, and the second side uses it again. With 4
    // entries, pedestrian node 5 follows entry 1 on side -1. An empty binding gives no rounds, so
    // the modulo by 0 is not reached.
    const size_t perSide = cornerPedestrianNodesBinding.size();
    for (size_t i = 0; i < std::min(cornerPedestrianNodes.size(), 2 * perSide); ++i) {
        const int index = cornerPedestrianNodesBinding[i % perSide];
        if (cornerPedestrianNodes[i] && index >= first && index <= last)
            SetPedestrianNodeOffset(*cornerPedestrianNodes[i], index, i < perSide ? 1 : -1);
    }
}

}  // namespace city
