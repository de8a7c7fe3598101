#include "city/road/DrawnStreet.h"

#include "city/road/NeighbourStreets.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/segments/StreetBend.h"
#include "city/road/segments/StreetCourses.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

namespace city {

Path* DrawnStreet::CustomPath() const {
    const bool isDrawn = segment_.roadSegmentType == RoadSegmentType::CustomStraightRoad && customRoadSegmentCreated;
    return isDrawn && segment_.TryToGetNode(0) && segment_.TryToGetNode(1) ? segment_.GetTempPath(0) : nullptr;
}

std::vector<Vec3> DrawnStreet::Line() const {
    if (const Path* line = CustomPath()) return PathHelper::ControlPoints(*line);
    const auto* parking = segment_.Owner().Get<ParkingLineBuilder>();
    return parking && parking->CanBeLaidAgain() ? LineOfLanes() : std::vector<Vec3>();
}

void DrawnStreet::TakeUpAgain() {
    const std::vector<Vec3> points = CustomPath() ? std::vector<Vec3>() : LineOfLanes();
    Path* line = points.empty() ? nullptr : segment_.AddTempPath(*segment_.TryToGetNode(0), segment_.TryToGetNode(1), 0);
    if (!line) return;
    line->Owner().SetName("CustomPath");
    line->SetShape(points);
    segment_.roadSegmentType = RoadSegmentType::CustomStraightRoad;
    segment_.customTrafficNodeSettings = false;
    customRoadSegmentCreated = true;
    AlignCustomPath(/*recreatePath=*/true);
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

// An end that stays before its neighbour keeps looking to it, though the street may slant a little behind.
static Quat LookOfEnd(const TrafficNode& node, const Vec3& end, const Vec3& inner) {
    constexpr float LeastCosine = 0.93f, SamePlace = 0.01f;  // metres
    const Quat look = LookOut(end, inner);
    const bool stays =
        Distance(node.Owner().Position(), end) < SamePlace && Dot(look * Forward, node.Owner().Forward()) > LeastCosine;
    const TrafficNode* neighbour = stays ? NeighbourOf(node) : nullptr;
    return neighbour && AreInLine(node, *neighbour) ? node.Owner().Rotation() : look;
}

void DrawnStreet::SetCustomPath(std::span<const Vec3> points) {
    if (points.size() < 2) return;
    if (!CustomPath()) segment_.Create(RoadSegmentType::CustomStraightRoad);
    Path* line = CustomPath();
    if (!line) return;
    const TrafficNode &first = *segment_.TryToGetNode(0), &last = *segment_.TryToGetNode(1);
    const Quat lookOfFirst = LookOfEnd(first, points.front(), points[1]);
    const Quat lookOfLast = LookOfEnd(last, points.back(), points[points.size() - 2]);
    // A segment is loaded with the section in which its origin lies.
    segment_.Owner().SetPosition((points[points.size() / 2 - 1] + points[points.size() / 2]) * 0.5f);
    first.Owner().SetPositionAndRotation(points.front(), lookOfFirst);
    last.Owner().SetPositionAndRotation(points.back(), lookOfLast);
    line->SetShape({points.begin(), points.end()});
    RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/true);
}

int DrawnStreet::EndToContinue(const Vec3& position) const {
    const auto isJoined = [&](int end) { return NeighbourOf(*segment_.TryToGetNode(end)) != nullptr; };
    if (isJoined(0) != isJoined(1)) return isJoined(0) ? 1 : 0;
    const Path& line = *CustomPath();
    return Distance(position, line.StartPosition()) > Distance(position, line.EndPosition()) ? 1 : 0;
}

void DrawnStreet::ContinuePath(const Vec3& position, int end) {
    Path* line = CustomPath();
    if (!line) return;
    const bool atEnd = end == 1;
    TrafficNode& node = *segment_.TryToGetNode(atEnd);
    const Vec3 before = node.Owner().Position();
    if (Flat(position - before) == Zero) return;
    node.LeaveNeighbour();
    joinsLanes = false;
    node.Owner().SetPositionAndRotation(position, LookOut(position, before));
    line->InsertNode(atEnd ? static_cast<int>(line->nodes.size()) : 0);
    line->RenameNodes();
    RecalculateCustomPath(/*recreatePath=*/true, /*attachExternalPaths=*/true);
}

// The legs of a very sharp corner have no room between them for a bend until far before it.
static void WarnOfCutCorners(const RoadSegmentCreator& street, std::span<const Vec3> corners, std::span<const Vec3> rounded) {
    constexpr float Far = 30;  // metres
    for (const Vec3& corner : corners) {
        const float away = PathHelper::DistanceTo(rounded, corner);
        if (away < Far) continue;
        Log::Warning(
            "{} nearly turns back at {:.0f}, {:.0f}, and bends {:.0f} m before that. To lead it there, take this back and give "
            "that corner two points, {:.0f} m apart.",
            PathInScene(street), corner.x, corner.z, away, 2 * (street.drawnStreet.LeastRadius() + StreetBend::Spare));
    }
}

void DrawnStreet::RoundCustomPath() {
    Path* line = CustomPath();
    if (!line) return;
    const std::vector<Vec3> corners = PathHelper::ControlPoints(*line), rounded = Rounded(corners);
    line->SetShape(rounded);
    RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/false);
    WarnOfCutCorners(segment_, corners, rounded);
}

static std::vector<Vec3> OnGround(std::span<const Vec3> line) {
    std::vector<Vec3> ground;
    std::ranges::transform(line, std::back_inserter(ground), Flat);
    return ground;
}

// Up to the first place behind `from` metres where the line leads through the point, if it does.
static std::optional<float> MetresTo(std::span<const Vec3> line, const Vec3& point, float from) {
    constexpr float On = 0.1f;  // metres
    float metres = 0;
    for (size_t i = 1; i < line.size(); ++i) {
        const Vec3 beside = PathHelper::NearestPoint(line[i - 1], line[i], point);
        const float here = metres + Distance(line[i - 1], beside);
        if (here >= from && Distance(beside, point) < On) return here;
        metres += Distance(line[i - 1], line[i]);
    }
    return std::nullopt;
}

static float HeightAt(std::span<const Vec3> line, float metres) {  // on the ground
    for (size_t i = 1; i < line.size(); ++i) {
        const float length = Length(Flat(line[i] - line[i - 1]));
        if (metres < length) return Lerp(line[i - 1].y, line[i].y, metres / length);
        metres -= length;
    }
    return line.back().y;
}

// A level line gets the heights of another line to the same place. Where their bends differ, both rise in step.
static void TakeHeights(std::span<Vec3> line, std::span<const Vec3> from) {
    const std::vector<Vec3> ground = OnGround(from);
    size_t known = 0;  // the last point that lies on both
    float metres = 0;
    line.front().y = from.front().y;
    for (size_t i = 1; i < line.size(); ++i) {
        const bool isLast = i + 1 == line.size();
        const std::optional<float> here = isLast ? PathHelper::LengthOf(ground) : MetresTo(ground, line[i], metres);
        if (!here) continue;
        const std::vector<Vec3> stretch = OnGround(line.subspan(known, i - known + 1));
        const float length = std::max(PathHelper::LengthOf(stretch), 0.001f);
        for (size_t j = 1; j < stretch.size(); ++j) {
            const float share = PathHelper::LengthOf(std::span(stretch).first(j + 1)) / length;
            line[known + j].y = HeightAt(from, Lerp(metres, *here, share));
        }
        known = i;
        metres = *here;
    }
}

// Only on the ground: the legs of a bend need not meet in height, and far ahead of a raised point they lead deep below it.
void DrawnStreet::RoundCustomPathAnew() {
    Path* line = CustomPath();
    if (!line) return;
    std::vector<Vec3> points = PathHelper::ControlPoints(*line);
    JoinStretches(points);
    const std::vector<Vec3> ground = OnGround(points), corners = StreetBend::WithCorners(ground);
    std::vector<Vec3> rounded = Rounded(corners);
    // Where merging lanes took the ends of its bends, the corners that are left have less room than the bends had.
    if (TightestRadius(rounded) < std::min(TightestRadius(ground), RadiusForLongVehicles())) return;
    WarnOfCutCorners(segment_, corners, rounded);
    TakeHeights(rounded, points);
    if (PathHelper::RisesEvenly(points)) PathHelper::RiseEvenly(rounded);
    line->SetShape(rounded);
    RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/false);
}

std::vector<Vec3> DrawnStreet::Rounded(std::span<const Vec3> line) const {
    std::vector<Vec3> rounded = StreetBend::Rounded(line, LeastRadius() + StreetBend::Spare);
    if (PathHelper::RisesEvenly(line)) PathHelper::RiseEvenly(rounded);  // a bend is shorter than the corner was
    return rounded;
}

// The inner lane and the pavement beside it need room, too. The more lanes move apart, the nearer the inner one comes.
float DrawnStreet::LeastRadius() const {
    constexpr float Pavement = 2;
    const float halfRoad = segment_.TryToGetNode(0)->CalculatedRouteWidth();
    return halfRoad + std::max(Pavement, halfRoad / 4);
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

}  // namespace city
