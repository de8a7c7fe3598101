#include "city/road/DrawnStreet.h"

#include "city/road/PathHelper.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

namespace city {

static constexpr float HalfGap = 2.5f;  // metres between two streets that were one, which the next connection closes

Path* DrawnStreet::CustomPath() const {
    const bool isDrawn = segment_.roadSegmentType == RoadSegmentType::CustomStraightRoad && customRoadSegmentCreated;
    return isDrawn && segment_.TryToGetNode(0) && segment_.TryToGetNode(1) ? segment_.GetTempPath(0) : nullptr;
}

void DrawnStreet::GenerateCustomTempPath() {
    Path* line =
        segment_.TryToGetNode(1) ? segment_.AddTempPath(*segment_.TryToGetNode(0), segment_.TryToGetNode(1), 0) : nullptr;
    if (!line) return;
    line->Owner().SetName("CustomPath");
    customRoadSegmentCreated = true;
    RecalculateCustomPath(/*recreatePath=*/true, /*attachExternalPaths=*/false);
}

// The line.

static Quat LookOut(const Vec3& end, const Vec3& inner) { return LookRotation(Normalized(Flat(end - inner))); }

void DrawnStreet::SetCustomPath(std::span<const Vec3> points) {
    if (points.size() < 2) return;
    if (!CustomPath()) segment_.Create(RoadSegmentType::CustomStraightRoad);
    Path* line = CustomPath();
    if (!line) return;
    // A segment is loaded with the section in which its origin lies.
    segment_.Owner().SetPosition((points[points.size() / 2 - 1] + points[points.size() / 2]) * 0.5f);
    segment_.TryToGetNode(0)->Owner().SetPositionAndRotation(points.front(), LookOut(points.front(), points[1]));
    segment_.TryToGetNode(1)->Owner().SetPositionAndRotation(points.back(), LookOut(points.back(), points[points.size() - 2]));
    line->SetShape({points.begin(), points.end()});
    RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/true);
}

void DrawnStreet::ContinuePath(const Vec3& position) {
    Path* line = CustomPath();
    if (!line) return;
    const bool atEnd = Distance(position, line->StartPosition()) > Distance(position, line->EndPosition());
    TrafficNode& node = *segment_.TryToGetNode(atEnd);
    const Vec3 before = node.Owner().Position();
    if (Flat(position - before) == Zero) return;
    node.Owner().SetPositionAndRotation(position, LookOut(position, before));
    line->InsertNode(atEnd ? static_cast<int>(line->nodes.size()) : 0);
    line->RenameNodes();
    RecalculateCustomPath(/*recreatePath=*/true, /*attachExternalPaths=*/true);
}

// One step of Chaikin's corner cutting, the same distance on both legs of a corner. The ends keep their directions.
static std::vector<Vec3> CutCorners(const std::vector<Vec3>& points) {
    constexpr float LeastBend = 0.978f;  // the cosine of about 12 degrees: long vehicles follow those
    std::vector<Vec3> rounded{points.front()};
    for (size_t i = 1; i + 1 < points.size(); ++i) {
        const Vec3 in = points[i] - points[i - 1], out = points[i + 1] - points[i];
        // Two corners share a leg, unless it is the first or the last one.
        const float cut = std::min(Length(in) * (i == 1 ? 0.6f : 0.3f), Length(out) * (i + 2 == points.size() ? 0.6f : 0.3f));
        if (Dot(Normalized(in), Normalized(out)) > LeastBend) rounded.push_back(points[i]);
        else rounded.insert(rounded.end(), {points[i] - Normalized(in) * cut, points[i] + Normalized(out) * cut});
    }
    rounded.push_back(points.back());
    return rounded;
}

void DrawnStreet::RoundCustomPath() {
    constexpr int MostSteps = 5;  // each halves the angles
    Path* line = CustomPath();
    if (!line) return;
    std::vector<Vec3> points = PathHelper::ControlPoints(*line);
    for (int step = 0; step < MostSteps; ++step) points = CutCorners(points);
    line->SetShape(points);
    RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/false);
}

// The line to its new end, which it reaches along this direction.
static std::vector<Vec3> CutAt(std::vector<Vec3> points, const Vec3& end, const Vec3& along) {
    constexpr float Lead = 2;  // metres; the last bend lies as far before it at least
    while (points.size() > 1 && Distance(end, points.back()) < 2 * Lead) points.pop_back();
    points.insert(points.end(), {end - along * Lead, end});
    return points;
}

RoadSegmentCreator* DrawnStreet::CutCustomPath(const Vec3& point) {
    constexpr float LeastLength = 15;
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
    std::vector<Vec3> behind = CutAt({points.rbegin(), points.rend() - stretch - 1}, foot + along * HalfGap, -along);
    std::ranges::reverse(behind);
    RoadSegmentCreator& rest = SplitInto(before, behind);
    // The far end keeps what it was, such as a stop.
    TrafficNode &farEnd = *rest.TryToGetNode(1), &cut = *segment_.TryToGetNode(1);
    std::swap(farEnd.trafficNodeType, cut.trafficNodeType);
    std::swap(farEnd.customAchieveDistance, cut.customAchieveDistance);
    std::swap(farEnd.chanceToSpawn, cut.chanceToSpawn);
    std::swap(farEnd.weight, cut.weight);
    return &rest;
}

RoadSegmentCreator& DrawnStreet::SplitInto(std::span<const Vec3> points, std::span<const Vec3> pointsOfOther) {
    RoadSegmentCreator& other = segment_.GetStage().Copy(segment_, segment_.Owner().Parent());
    other.Clear();
    other.drawnStreet.SetCustomPath(pointsOfOther);
    if (auto* segment = other.Owner().Get<RoadSegment>()) segment->RegenerateIds();
    SetCustomPath(points);
    return other;
}

// The second street is the middle of the longest stretch, so that all bends belong to this one.
bool DrawnStreet::CloseCustomPath() {
    constexpr float LongestPiece = 8, ShortestPiece = 5, Lead = 3;
    const Path* line = CustomPath();
    std::vector<Vec3> points = line ? PathHelper::ControlPoints(*line) : std::vector<Vec3>();
    if (points.size() < 3) {
        Log::Information("A ring needs a third point.");
        return false;
    }
    size_t longest = 0;  // the stretch that leads to this point
    float length = 0;
    for (size_t i = 0; i < points.size(); ++i) {
        const float stretch = Distance(points[i], points[i ? i - 1 : points.size() - 1]);
        if (stretch <= length) continue;
        longest = i;
        length = stretch;
    }
    const float piece = std::min(length - 4 * HalfGap - 2 * Lead, LongestPiece);
    if (piece < ShortestPiece) {
        Log::Information("That is too small for a ring.");
        return false;
    }
    std::ranges::rotate(points, points.begin() + static_cast<std::ptrdiff_t>(longest));
    const Vec3 middle = (points.back() + points.front()) * 0.5f, along = Normalized(points.front() - points.back());
    const Vec3 half = along * (piece / 2), gap = along * (2 * HalfGap);
    points.insert(points.begin(), middle + half + gap);
    points.push_back(middle - half - gap);
    SplitInto(points, std::array{middle - half, middle + half});
    return true;
}

void DrawnStreet::StripNodes() {
    const RoadSegmentCreatorConfig* config = segment_.roadSegmentCreatorConfig.Get();
    if (config && CustomPath())
        Log::Information("Removed {0} waypoints.", StripNodes(config->minStripAngle, config->minStripDistance));
}

int DrawnStreet::StripNodes(float maxStripAngle, float minStripDistance) {
    Path* line = CustomPath();
    if (!line) return 0;
    const auto at = [&](size_t index) { return line->nodes[index]->Position(); };
    const size_t count = line->nodes.size();
    float sum = 0;
    for (size_t i = 1; i + 1 < line->nodes.size();) {
        const Vec3 in = Normalized(at(i) - at(i - 1)), out = Normalized(at(i + 1) - at(i));
        const float angle = std::atan2(Length(Cross(in, out)), Dot(in, out)) * RadiansToDegrees;
        sum += Distance(at(i), at(i - 1));  // the node before it is the last one that was kept
        if (angle < maxStripAngle && (minStripDistance <= 0 || sum <= minStripDistance)) {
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

void DrawnStreet::SnapToSurfaceCustomPath(const SceneObject* customSnapObject) {
    const Path* line = CustomPath();
    if (!line) return;
    const float offset = segment_.roadSegmentCreatorConfig ? segment_.roadSegmentCreatorConfig->snapSurfaceOffset : 0;
    const auto snap = [&](SceneObject& object) {
        segment_.SnapToSurface(object, offset, /*includeRotation=*/false, customSnapObject);
    };
    for (size_t i = 1; i + 1 < line->nodes.size(); ++i) snap(*line->nodes[i]);
    if (straightRoadSelectedNodeIndex != 2) snap(segment_.TryToGetNode(0)->Owner());
    if (straightRoadSelectedNodeIndex != 1) snap(segment_.TryToGetNode(1)->Owner());
    RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/true);
}

// The end control nodes lie on the traffic nodes, and the inner ones look along the bisector of their bend.
void DrawnStreet::AlignCustomPath(bool recreatePath) {
    Path& line = *CustomPath();
    const TrafficNode &first = *segment_.TryToGetNode(0), &second = *segment_.TryToGetNode(1);
    line.nodes.front()->SetPositionAndRotation(first.Owner().Position(), TrafficNodeExtension::GetNodeRotation(first, 1));
    line.nodes.back()->SetPositionAndRotation(second.Owner().Position(), TrafficNodeExtension::GetNodeRotation(second, -1));
    const std::vector<Vec3> points = PathHelper::ControlPoints(line);
    for (size_t i = 1; i + 1 < points.size(); ++i) {
        const Vec3 in = Normalized(points[i] - points[i - 1]), out = Normalized(points[i + 1] - points[i]);
        line.nodes[i]->SetRotation(LookRotation(in + out));
    }
    line.pathCurveType = PathCurveType::StraightLine;
    line.wayPointsCountPerCurve = 2;
    line.CreatePath(recreatePath);
}

void DrawnStreet::RecalculateCustomPath(bool recreatePath, bool attachExternalPaths) {
    if (!CustomPath()) return Log::Information("Temp Custom Path not found.");
    AlignCustomPath(recreatePath);
    CreateOffsetPaths();
    if (!attachExternalPaths) return;
    for (const int end : {0, 1}) segment_.UpdatePaths(*segment_.TryToGetNode(end));
}

// The lanes.

// action(int position) for each of the two nodes from which cars drive into the street.
template <typename Action>
void DrawnStreet::IterateOffsetLanes(Action&& action) {
    for (const int position : {0, 1}) {
        if (!oneWay || position == static_cast<int>(segment_.shouldRevertDirection)) action(position);
    }
}

void DrawnStreet::CreateOffsetPaths() {
    if (!CustomPath()) return;
    ClearOffsetPaths();
    segment_.crosswalks.ClearCornerNodes();
    IterateOffsetLanes([this](int position) { CreateLanes(position); });
    if (generateSpawnNodes) segment_.GeneratePathSpawnNodes();
    CreateOffsetPedestrianNodes();
}

void DrawnStreet::ClearOffsetPaths() {
    segment_.ClearAutoPaths();
    for (const auto& node : segment_.createdTrafficNodes) {
        if (node) node->lanes.clear();
    }
}

// Nobody takes a bend at the speed of a straight road. What is left of a corner counts as a bend of a few metres.
static std::vector<float> LimitsInBends(const Path& lane) {
    constexpr float Comfort = 3.5f, LongestBend = 10;  // metres a second squared, sideways; metres
    const std::vector<Vec3> points = lane.WaypointPositions();
    std::vector<float> limits(points.size(), lane.pathSpeedLimit);
    for (size_t i = 1; i + 1 < points.size(); ++i) {
        const Vec3 in = points[i] - points[i - 1], out = points[i + 1] - points[i];
        const float angle = std::atan2(Length(Cross(in, out)), Dot(in, out));
        const float radius = std::min((Length(in) + Length(out)) / 2, LongestBend) / std::max(angle, 0.001f);
        limits[i] = std::min(lane.pathSpeedLimit, std::sqrt(Comfort * radius) * 3.6f);
    }
    return limits;
}

// `before` are the limits of the bends as they were. Where somebody has set another one, that stays.
static void SlowDownInBends(const Path& lane, std::span<const float> before) {
    constexpr float Slack = 0.1f;  // km/h
    const std::vector<float> limits = LimitsInBends(lane);
    for (size_t i = 1; i + 1 < limits.size(); ++i) {
        float& limit = lane.wayPoints[i]->speedLimit;
        if (limit == lane.pathSpeedLimit || (i < before.size() && std::abs(limit - before[i]) < Slack)) limit = limits[i];
    }
}

void DrawnStreet::CreateLanes(int position) {
    const size_t count = CustomPath()->nodes.size();
    TrafficNode& node = *segment_.TryToGetNode(position);
    for (int laneIndex = 0; laneIndex < segment_.laneCount; ++laneIndex) {
        Path* lane =
            segment_.CreatePath(RoadSegmentCreator::PathDirectionType::Forward, node, *segment_.TryToGetNode(1 - position));
        if (!lane) return;
        lane->Owner().SetName(fmt::format("Path_{0}", laneIndex));
        lane->pathSpeedLimit = segment_.straightRoadPathSpeedLimit;
        lane->connectedLaneIndex = laneIndex;
        while (lane->nodes.size() < count) lane->AddNode();
        for (size_t i = 0; i < count; ++i) SetPathNodeOffset(position, laneIndex, *lane, static_cast<int>(i));
        lane->CreatePath(true);
        SlowDownInBends(*lane, {});
        node.lanes.push_back({.paths = {lane}});
    }
}

// The lanes of the second node run against the line.
void DrawnStreet::SetPathNodeOffset(int position, int laneIndex, Path& lane, int localIndex) const {
    const SceneObject& control = *CustomPath()->nodes[localIndex];
    const bool isOpposite = position != 0;
    const Vec3 left = Normalized(Cross(control.Forward(), Up));
    const Ref<SceneObject>& node = lane.nodes[isOpposite ? lane.nodes.size() - 1 - localIndex : localIndex];
    if (!node) return;
    node->SetPositionAndRotation(control.Position() + GetLaneOffset(laneIndex, isOpposite ? 1 : -1, left),
                                 isOpposite ? AngleAxis(180, Up) * control.Rotation() : control.Rotation());
}

Vec3 DrawnStreet::GetLaneOffset(int laneIndex, int side, const Vec3& cross) const {
    const Vec3 outwards = cross * static_cast<float>(side);
    if (oneWay)
        return outwards * TrafficNodeExtension::GetOneWaypointOffset(segment_.laneCount, laneIndex, segment_.customLaneWidth);
    return TrafficNodeExtension::GetLaneOffset(laneIndex, /*rightLane=*/false, outwards, segment_.customLaneWidth,
                                               segment_.dividerWidth);
}

// Its neighbours have turned, too.
void DrawnStreet::SetOffsetLanes(int localIndex) { FollowControlNodes(localIndex - 1, localIndex + 1); }

void DrawnStreet::RecalculateCustomPaths() { FollowControlNodes(0, std::numeric_limits<int>::max()); }

void DrawnStreet::FollowControlNodes(int first, int last) {
    const Path* line = CustomPath();
    if (!line) return;
    AlignCustomPath(/*recreatePath=*/false);
    first = std::max(first, 0);
    last = std::min(last, static_cast<int>(line->nodes.size()) - 1);

    IterateOffsetLanes([&](int position) {
        TrafficNodeExtension::IteratePaths(*segment_.TryToGetNode(position), /*external=*/false,
                                           [&](Path& lane, int laneIndex) {
                                               if (lane.nodes.size() != line->nodes.size()) return;  // it was shaped by hand
                                               const std::vector<float> limits = LimitsInBends(lane);
                                               for (int i = first; i <= last; ++i)
                                                   SetPathNodeOffset(position, laneIndex, lane, i);
                                               lane.CreatePath(false);
                                               SlowDownInBends(lane, limits);
                                           });
    });
    const auto& footpaths = segment_.crosswalks.cornerPedestrianNodes;
    const std::vector<int>& controls = segment_.crosswalks.cornerPedestrianNodesBinding;  // of one side
    for (size_t i = 0; i < std::min(footpaths.size(), 2 * controls.size()); ++i) {
        const int index = controls[i % controls.size()];
        if (footpaths[i] && index >= first && index <= last)
            SetPedestrianNodeOffset(*footpaths[i], index, i < controls.size() ? 1 : -1);
    }
}

// The footpaths.

void DrawnStreet::CreateOffsetPedestrianNodes() {
    const Path* line = CustomPath();
    if (!line || !addAlongLine || !segment_.crosswalks.addPedestrianNodes) return;
    for (const int side : {1, -1}) {
        PedestrianNode* previous = SegmentCrosswalks::CrosswalkEnd(segment_.TryToGetNode(0), side == 1 ? 2 : 1);
        if (!previous) return;
        const auto walkOn = [&](const PathNode&, int index) {
            PedestrianNode* node = CreateOffsetNode(index, side);
            if (node) std::exchange(previous, node)->AddConnection(node);
        };
        line->IterateWaypoints(walkOn, nodeSpacing, /*reset=*/true);
        previous->AddConnection(SegmentCrosswalks::CrosswalkEnd(segment_.TryToGetNode(1), side == 1 ? 1 : 2));
    }
}

PedestrianNode* DrawnStreet::CreateOffsetNode(int index, int side) {
    PedestrianNode* node = segment_.crosswalks.CreatePedestrianNode();
    if (!node) return nullptr;
    SetPedestrianNodeOffset(*node, index, side);
    segment_.crosswalks.cornerPedestrianNodes.push_back(node);
    if (side == 1) segment_.crosswalks.cornerPedestrianNodesBinding.push_back(index);
    return node;
}

// Side 1 is the left of the line. The node lies as far from the middle as the ends of the first crosswalk.
void DrawnStreet::SetPedestrianNodeOffset(PedestrianNode& node, int index, int side) const {
    const TrafficNode& first = *segment_.TryToGetNode(0);
    if (!first.trafficNodeCrosswalk) return;
    const SceneObject& control = *CustomPath()->nodes[index];
    const float x = first.trafficNodeCrosswalk->GetOffset(first, -side).x - lineNodeOffset * static_cast<float>(side);
    node.Owner().SetPositionAndRotation(control.Position() + control.Right() * x, Identity);
}

}  // namespace city
