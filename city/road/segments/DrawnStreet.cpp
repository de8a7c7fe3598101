#include "city/road/DrawnStreet.h"

#include "city/road/LaneRules.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/Roundabouts.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "city/road/parking/ParkedRows.h"
#include "city/road/segments/ClosedLine.h"
#include "city/road/segments/PathLines.h"
#include "city/road/segments/StreetBend.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

static constexpr float HalfGap = DrawnStreet::Gap / 2;
static constexpr float Comfort = 6;  // metres that a bend is wider than it must be, where there is room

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

void DrawnStreet::RoundCustomPath() {
    Path* line = CustomPath();
    if (!line) return;
    line->SetShape(Rounded(PathHelper::ControlPoints(*line)));
    RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/false);
}

// The inner lane and the pavement beside it need room, too. The more lanes move apart, the nearer the inner one comes.
static float LeastRadiusOf(float halfRoad) {
    constexpr float Pavement = 2;
    return halfRoad + std::max(Pavement, halfRoad / 4);
}

std::vector<Vec3> DrawnStreet::Rounded(std::span<const Vec3> line) const { return RoundedFor(segment_.laneCount, line); }

std::vector<Vec3> DrawnStreet::RoundedFor(int lanes, std::span<const Vec3> line) const {
    const float share = static_cast<float>(lanes) / static_cast<float>(segment_.laneCount);
    return StreetBend::Rounded(line, LeastRadiusOf(segment_.TryToGetNode(0)->CalculatedRouteWidth() * share) + Comfort);
}

float DrawnStreet::LeastRadius() const { return LeastRadiusOf(segment_.TryToGetNode(0)->CalculatedRouteWidth()); }

std::optional<float> DrawnStreet::MetresToFootpath() const {
    const TrafficNode& node = *segment_.TryToGetNode(0);
    if (!addAlongLine || !segment_.crosswalks.addPedestrianNodes || !node.trafficNodeCrosswalk) return std::nullopt;
    return node.trafficNodeCrosswalk->GetOffset(node, 1).x + lineNodeOffset;
}

float DrawnStreet::HalfWidth() const {
    constexpr float HalfCar = 1.25f, HalfFootpath = 0.5f;
    const float toFootpath = MetresToFootpath().value_or(-HalfFootpath) + HalfFootpath;
    return std::max(segment_.TryToGetNode(0)->CalculatedRouteWidth(), toFootpath) + HalfCar;
}

std::vector<Vec3> DrawnStreet::FindSharpBends() const {
    const std::vector<Vec3> points = Line();
    if (points.empty()) return {};
    // Where lanes lie side by side, cars touch and people stand in the way before the inner lane has no room at all.
    // The line of a street with parking places is found from its lanes, and a little rougher than it was drawn.
    const float share = CustomPath() ? 1 : 0.75f, least = share * (LeastRadius() + (segment_.laneCount > 1 ? Comfort / 2 : 0));
    std::vector<Vec3> bends;
    for (size_t i = 1, last = 0; i + 1 < points.size(); ++i) {
        if (StreetBend::RadiusAt(points, i) >= least) continue;
        const bool goesOn = last > 0 && PathHelper::LengthOf(std::span(points).subspan(last, i - last + 1)) < least;
        if (!goesOn) bends.push_back(points[i]);
        last = i;
    }
    return bends;
}

std::optional<Vec3> DrawnStreet::FindCornerBehindEnd() const {
    constexpr float LeastCosine = 0.8f, Lead = 4;  // metres that it leads straight on at least
    std::vector<Vec3> points = CustomPath() ? Line() : std::vector<Vec3>();
    for (int end = 0; end < 2 && !points.empty(); ++end, std::ranges::reverse(points)) {
        const TrafficNode& node = *segment_.TryToGetNode(end);
        for (size_t i = 0; i + 1 < points.size() && Distance(points[i], points[0]) < Lead; ++i) {
            const Vec3 way = NormalizedSafe(Flat(points[i] - points[i + 1]));
            if (Dot(way, node.Owner().Forward()) < LeastCosine && NeighbourOf(node)) return points[i];
        }
    }
    return std::nullopt;
}

void DrawnStreet::WarnOfPeopleOnLanes() const {
    const std::vector<Vec3> line = Line();
    if (line.empty() || lineNodeOffset >= 0) return;  // else it would be the crosswalks' fault
    const float halfRoad = segment_.TryToGetNode(0)->CalculatedRouteWidth();
    const float missing = halfRoad - MetresToFootpath().value_or(halfRoad);
    if (missing <= 0) return;
    const Vec3 place = PathHelper::PointAlong(line, PathHelper::LengthOf(line) / 2);
    Log::Warning(
        "People walk on the lanes of {} at {:.0f}, {:.0f}, and get stuck there with the cars. Give it a \"Line node offset\" of "
        "{:.1f} m or more.",
        PathInScene(segment_), place.x, place.z, lineNodeOffset + missing);
}

void DrawnStreet::WarnOfTraps() const {
    WarnOfPeopleOnLanes();
    if (const std::optional<Vec3> place = FindReturn()) {
        return Log::Warning(
            "{} runs into itself at {:.0f}, {:.0f}, where cars do not look out for each other. Lead it past, or make two streets "
            "of it with a junction between them.",
            PathInScene(segment_), place->x, place->z);
    }
    if (const std::optional<Vec3> corner = FindCornerBehindEnd()) {
        Log::Warning(
            "{} turns at {:.0f}, {:.0f}, right behind its end, and who waits there stands in the way. Move its next point into line "
            "with that end, or farther away.",
            PathInScene(segment_), corner->x, corner->z);
    }
    for (const Vec3& bend : FindSharpBends()) {
        Log::Warning(
            "{} bends too sharply at {:.0f}, {:.0f} for long vehicles, or for people beside it. Move the points around that "
            "corner farther apart, and round the bends.",
            PathInScene(segment_), bend.x, bend.z);
    }
}

std::optional<Vec3> DrawnStreet::FindReturn() const {
    constexpr float Widest = 10;  // metres; the ends of a ring lie farther apart
    const std::vector<Vec3> points = Line();
    if (points.empty()) return std::nullopt;
    const float reach = std::min(segment_.TryToGetNode(0)->CalculatedRouteWidth(), Widest), bend = 4 * LeastRadius();
    const auto isNear = [&](const Vec3& point, const Vec3& from, const Vec3& to) {
        const Vec3 way = point - PathHelper::NearestPoint(from, to, point);
        return Length(Flat(way)) < reach && std::abs(way.y) < Headroom;
    };
    for (size_t i = 1; i < points.size(); ++i) {
        float way = 0;
        for (size_t j = i + 1; j < points.size(); ++j) {
            const float stretch = Distance(points[j - 1], points[j]), first = std::max(bend - way, 0.0f);
            way += stretch;
            if (way < bend) continue;
            const Vec3 &a = points[i - 1], &b = points[i], c = Lerp(points[j - 1], points[j], first / stretch), &d = points[j];
            const auto crossing = VectorExtensions::FindSegmentCrossing(a, b, c, d, /*flat=*/false);
            if (crossing && isNear(*crossing, a, b)) return crossing;
            for (const Vec3& point : {c, d})
                if (isNear(point, a, b)) return point;
        }
    }
    return std::nullopt;
}

// The line to its new end, which it reaches along this direction.
static std::vector<Vec3> CutAt(std::vector<Vec3> points, const Vec3& end, const Vec3& along) {
    constexpr float Lead = 2;  // metres; the last bend lies as far before it at least
    const auto isBefore = [&](const Vec3& point) { return Dot(end - point, along) > 0 && Distance(end, point) >= 2 * Lead; };
    while (points.size() > 1 && !isBefore(points.back())) points.pop_back();
    points.insert(points.end(), {end - along * Lead, end});
    return points;
}

DrawnStreet::Cut DrawnStreet::PlanCut(std::span<const Vec3> line, std::span<const Vec3> places, const Vec3& point, float gap) {
    constexpr float LeastLength = 15, Straight = 1;
    const int stretch = PathHelper::NearestStretch(line, point);
    const Vec3 along = Normalized(line[stretch + 1] - line[stretch]);
    const Vec3 foot = PathHelper::NearestPoint(line[stretch], line[stretch + 1], point);
    const float fromEnds = LeastLength + gap / 2, fromPlaces = RoomBesidePlaces + gap / 2;
    if (std::min(Distance(foot, line.front()), Distance(foot, line.back())) < fromEnds)
        return {.Obstacle = fmt::format("That is too near the end of the street: {:.0f} m are needed.", std::ceil(fromEnds))};
    const std::array ends{foot - along * (gap / 2), foot + along * (gap / 2)};
    const auto liesBeside = [&](const Vec3& end) { return PathHelper::DistanceTo(line, end) > Straight; };
    if (std::ranges::any_of(ends, liesBeside))
        return {.Obstacle = fmt::format("The street bends there. {:.0f} m of it have to be straight.", gap)};
    const auto isTooNear = [&](const Vec3& place) { return MetresToPlace(line, foot, place) < fromPlaces; };
    if (std::ranges::any_of(places, isTooNear))
        return {.Obstacle = fmt::format("That is too near the parking places: {:.0f} m are needed.", std::ceil(fromPlaces))};
    Cut cut{.Before = CutAt({line.begin(), line.begin() + stretch + 1}, ends[0], along),
            .Behind = CutAt({line.rbegin(), line.rend() - stretch - 1}, ends[1], -along)};
    std::ranges::reverse(cut.Behind);
    return cut;
}

RoadSegmentCreator* DrawnStreet::CutCustomPath(const Vec3& point, float gap) {
    const std::vector<Vec3> line = Line();
    if (line.size() < 2) return nullptr;
    const Cut cut = PlanCut(line, PlacesOf(segment_), point, gap);
    if (!cut.Obstacle.empty()) {
        Log::Information("{}", cut.Obstacle);
        return nullptr;
    }
    ParkedRows rows;
    rows.TakeFrom(segment_);
    RoadSegmentCreator& rest = SplitInto(cut.Before, cut.Behind);
    rows.PutBeside(std::array{&segment_, &rest});
    return &rest;
}

bool DrawnStreet::ShortenCustomPath(const TrafficNode& end, float metres) {
    constexpr float LeastLength = 15, LeastStretch = 1;
    std::vector<Vec3> line = Line();
    if (PathHelper::LengthOf(line) < metres + LeastLength) return false;
    const bool isFirst = segment_.GetNodeIndex(end) == 0;
    if (isFirst) std::ranges::reverse(line);
    const auto lastStretch = [&] { return line.back() - line[line.size() - 2]; };
    while (line.size() > 2 && Length(lastStretch()) < metres + LeastStretch) {
        metres -= Length(lastStretch());
        line.pop_back();
    }
    line.back() -= Normalized(lastStretch()) * metres;
    if (isFirst) std::ranges::reverse(line);
    ChangeBesidePlaces([&] { SetCustomPath(line); });
    return true;
}

bool DrawnStreet::ChangeBesidePlaces(const std::function<void()>& work) {
    const size_t before = PlacesOf(segment_).size();
    ParkedRows rows;
    rows.TakeFrom(segment_);
    work();
    rows.PutBeside(std::array{&segment_});
    return PlacesOf(segment_).size() >= before;
}

static constexpr float Apart = 0.01f;  // metres between two lanes, from which on they have to close up again

void DrawnStreet::CloseLanesUp() {
    constexpr float Least = 1;  // metre between two control points
    if (!CustomPath()) return;
    const std::vector<Vec3> before = Line();
    const std::vector<StreetBend> bends = Bends();
    std::vector<Vec3> line{before.front()};
    for (size_t i = 1; i < before.size(); ++i) {
        const Vec3 &start = before[i - 1], &end = before[i], reach = Normalized(end - start) * StreetBend::Reach;
        const bool opensBehind = bends[i - 1].Room > Apart, opensAhead = bends[i].Room > Apart;
        const bool hasRoom = Distance(start, end) > static_cast<float>(opensBehind + opensAhead) * StreetBend::Reach + Least;
        if (hasRoom && opensBehind) line.push_back(start + reach);
        if (hasRoom && opensAhead) line.push_back(end - reach);
        line.push_back(end);
    }
    if (line.size() > before.size()) SetCustomPath(line);
}

std::optional<float> DrawnStreet::MetresToPlaces(const TrafficNode& end) const {
    std::vector<Vec3> line = Line();
    if (segment_.GetNodeIndex(end) != 0) std::ranges::reverse(line);
    std::optional<float> nearest;
    for (const Vec3& place : line.size() < 2 ? std::vector<Vec3>() : PlacesOf(segment_)) {
        const float metres = PathHelper::MetresAlong(line, place);
        nearest = std::min(metres, nearest.value_or(metres));
    }
    return nearest;
}

RoadSegmentCreator& DrawnStreet::SplitInto(std::span<const Vec3> points, std::span<const Vec3> pointsOfOther) {
    joinsLanes = false;
    course = {};
    TrafficNode* last = segment_.TryToGetNode(1);
    const LaneRules rules(*segment_.TryToGetNode(0), *last);
    const Quat lookOfLast = last->Owner().Rotation();
    TrafficNode* beyond = NeighbourOf(*last);  // whose street leads here, where this one is one-way and runs back
    last->LeaveNeighbour();
    RoadSegmentCreator& other = segment_.GetStage().Copy(segment_, segment_.Owner().Parent());
    other.Clear();
    other.drawnStreet.SetCustomPath(pointsOfOther);
    rules.GiveTo({other.TryToGetNode(0), other.TryToGetNode(1)});
    if (auto* segment = other.Owner().Get<RoadSegment>()) segment->RegenerateIds();
    SetCustomPath(points);
    TrafficNode &farEnd = *other.TryToGetNode(1), &cut = *segment_.TryToGetNode(1);
    auto role = farEnd.Role(), roleOfCut = cut.Role();
    role.swap(roleOfCut);
    auto* roads = segment_.Owner().GetInParents<RoadParent>();
    if (!beyond || !roads) return other;
    other.MoveTrafficNode(farEnd, farEnd.Owner().Position(), lookOfLast);
    roads->Join(farEnd, *beyond);
    return other;
}

namespace {

void JoinToRing(const RoadSegmentCreator& street, const RoadSegmentCreator& rest) {
    auto* roads = street.Owner().GetInParents<RoadParent>();
    if (!roads) return;
    roads->Join(*street.TryToGetNode(1), *rest.TryToGetNode(0));
    roads->Join(*rest.TryToGetNode(1), *street.TryToGetNode(0));
}

}  // namespace

// A ring consists of two streets. The second one is the middle of one stretch, so that all bends belong to the first. Where
// that would leave a sharp corner on either side, the two are parts of the ring that begin and end on two stretches. Where one
// keeps to the right, a roundabout leads round against the clock: otherwise all who drive onto it cross the way of those who
// leave it.
bool DrawnStreet::CloseCustomPath() {
    constexpr float LongestPiece = 8, ShortestPiece = 5, Lead = 3;
    const Path* line = CustomPath();
    ClosedLine ring{line ? PathHelper::ControlPoints(*line) : std::vector<Vec3>()};
    if (ring.Count() < 3) {
        Log::Information("A ring needs a third point.");
        return false;
    }
    const auto [ringLength, area] = SizeOfRing(ring.Points);
    if (area < 0 && ringLength < LongestRoundabout) std::ranges::reverse(ring.Points);
    constexpr float Straight = LongestPiece + 4 * HalfGap + 2 * Lead;
    ring.BeginAtWidest(Straight);
    if (ring.LengthOf(0) < ShortestPiece + 4 * HalfGap + 2 * Lead && ring.RadiusOfCuts(LeastRadius()) <= 0) {
        ring.Thin(LeastRadius());
        ring.BeginAtWidest(Straight);
    }
    std::vector<Vec3>& points = ring.Points;

    const float enough = LeastRadius() + Comfort, radius = ring.RadiusBeside(0, LongestPiece + 2 * Gap);
    const size_t second = ring.FindSecondCut(enough);
    const float radiusOfParts = std::min(ring.RadiusBesideCut(0), ring.RadiusBesideCut(second));
    if (radius < enough && radiusOfParts > std::max(radius, 0.0f)) {
        RoadSegmentCreator& rest = SplitInto(ring.Part(0, second), ring.Part(second, ring.Count()));
        rest.drawnStreet.RoundCustomPath();
        RoundCustomPath();
        JoinToRing(segment_, rest);
        return true;
    }

    const float length = ring.LengthOf(0), piece = std::min(length - 4 * HalfGap - 2 * Lead, LongestPiece);
    if (piece < ShortestPiece) {
        Log::Information("There is no room for the bends of this ring. Draw it wider.");
        return false;
    }
    // Beside a corner, so that other streets have room to cross the stretch.
    constexpr float WidestBend = 25;
    const Vec3 along = ring.Along(0);
    const float toCorner = ring.LegAt(ring.Count() - 1) * WidestBend + 2 * Lead + 2 * Gap + piece / 2;
    const Vec3 middle = points.back() + along * std::min(toCorner, length / 2);
    const Vec3 half = along * (piece / 2), gap = along * (2 * HalfGap);
    points.insert(points.begin(), middle + half + gap);
    points.push_back(middle - half - gap);
    RoadSegmentCreator& rest = SplitInto(points, std::array{middle - half, middle + half});
    RoundCustomPath();
    JoinToRing(segment_, rest);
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
    const TrafficNode &from = *segment_.TryToGetNode(0), &to = *segment_.TryToGetNode(1);
    const LaneRules rules(from, to);
    ClearOffsetPaths();
    segment_.crosswalks.ClearCornerNodes();
    IterateOffsetLanes([this](int position) { CreateLanes(position); });
    rules.GiveTo({&from, &to});
    if (generateSpawnNodes) segment_.GeneratePathSpawnNodes();
    CreateOffsetPedestrianNodes();
}

void DrawnStreet::ClearOffsetPaths() {
    segment_.ClearAutoPaths();
    for (const auto& node : segment_.createdTrafficNodes) {
        if (node) node->lanes.clear();
    }
}

void DrawnStreet::CreateLanes(int position) {
    const std::vector<StreetBend> bends = Bends();
    TrafficNode& node = *segment_.TryToGetNode(position);
    for (int laneIndex = 0; laneIndex < segment_.laneCount; ++laneIndex) {
        Path* lane =
            segment_.CreatePath(RoadSegmentCreator::PathDirectionType::Forward, node, *segment_.TryToGetNode(1 - position));
        if (!lane) return;
        lane->Owner().SetName(fmt::format("Path_{0}", laneIndex));
        lane->pathSpeedLimit = segment_.straightRoadPathSpeedLimit;
        lane->connectedLaneIndex = laneIndex;
        while (lane->nodes.size() < bends.size()) lane->AddNode();
        for (size_t i = 0; i < bends.size(); ++i) SetPathNodeOffset(position, laneIndex, *lane, static_cast<int>(i), bends[i]);
        lane->CreatePath(/*createNewWaypoints=*/true);
        StreetBend::SlowDown(*lane);
        node.lanes.push_back({.paths = {lane}});
    }
}

// How the lanes bend at each control node. At the ends they don't: there they meet those of their neighbours.
std::vector<StreetBend> DrawnStreet::Bends() const {
    const std::vector<Vec3> line = PathHelper::ControlPoints(*CustomPath());
    std::vector<StreetBend> bends(line.size());
    for (size_t i = 1; i + 1 < line.size(); ++i) bends[i] = StreetBend::At(line, i, segment_.customLaneWidth);
    return bends;
}

// Metres to the left, of what would lie so far there in a straight street. In a bend the lanes move apart.
float DrawnStreet::WayFromMiddle(float toLeft, const StreetBend& bend) const {
    const float gaps = static_cast<float>(segment_.laneCount * (oneWay ? 1 : 2) - 1);
    const float outermost = (gaps * segment_.customLaneWidth + (oneWay ? 0 : segment_.dividerWidth)) / 2;
    if (outermost > 0) toLeft += gaps / 2 * bend.Room * std::clamp(toLeft / outermost, -1.0f, 1.0f);
    return toLeft * (toLeft > 0 ? bend.LeftMiter : bend.RightMiter);
}

// The place beside a control node of what would lie so far to the left of the line in a straight street.
Vec3 DrawnStreet::PlaceBeside(int localIndex, float toLeft, const StreetBend& bend) const {
    const SceneObject& control = *CustomPath()->nodes[localIndex];
    return control.Position() - control.Right() * WayFromMiddle(toLeft, bend);
}

// Takes the points out again that CloseLanesUp() has added.
static void RemoveClosingPoints(std::vector<Vec3>& line, float laneWidth) {
    constexpr float Tolerance = 0.05f;  // metres
    const auto closes = [&](size_t point, size_t bend) {
        return std::abs(Distance(line[point], line[bend]) - StreetBend::Reach) < Tolerance && bend > 0 &&
               bend + 1 < line.size() && StreetBend::At(line, bend, laneWidth).Room > Apart;
    };
    for (size_t i = 1; i + 1 < line.size();) {
        const bool isStraight = Distance(PathHelper::NearestPoint(line[i - 1], line[i + 1], line[i]), line[i]) < Tolerance;
        if (isStraight && (closes(i, i - 1) || closes(i, i + 1))) line.erase(line.begin() + static_cast<std::ptrdiff_t>(i));
        else ++i;
    }
}

// The middle between the lanes, if they lie beside it as those of a drawn street do.
std::vector<Vec3> DrawnStreet::LineOfLanes() const {
    constexpr float Tolerance = 0.5f;                          // metres
    const bool wasDrawn = addAlongLine || generateSpawnNodes;  // no other segment has these
    const TrafficNode *first = segment_.TryToGetNode(0), *last = segment_.TryToGetNode(1);
    if (!wasDrawn || segment_.roadSegmentType != RoadSegmentType::CustomSegment || !first || !last ||
        segment_.Arms().size() != 2)
        return {};
    struct Lane {
        std::vector<Vec3> Points;  // in the direction of the line
        float ToLeft;
    };
    std::vector<Lane> lanes;
    for (const TrafficNode* node : {first, last}) {
        const TrafficNode& end = node == first ? *last : *first;
        TrafficNodeExtension::IteratePaths(*node, /*external=*/false, [&](const Path& path, int index) {
            if (path.connectedTrafficNode != &end) return;
            const float toLeft = Dot(GetLaneOffset(index, node == first ? -1 : 1, Right), Right);
            lanes.push_back({PathHelper::ControlPoints(path), toLeft});
            if (node == last) std::ranges::reverse(lanes.back().Points);
        });
    }
    const size_t count = lanes.empty() ? 0 : lanes.front().Points.size();
    const bool areAlike = std::ranges::all_of(lanes, [&](const Lane& lane) { return lane.Points.size() == count; });
    if (count < 2 || !areAlike || std::ssize(lanes) != segment_.laneCount * (oneWay ? 1 : 2)) return {};

    std::vector<Vec3> line(count, Zero);
    for (size_t i = 0; i < count; ++i) {
        for (const Lane& lane : lanes) line[i] += lane.Points[i] / static_cast<float>(lanes.size());
    }
    line.front() = first->Owner().Position();
    line.back() = last->Owner().Position();
    for (size_t i = 1; i + 1 < count; ++i) {
        const StreetBend bend = StreetBend::At(line, i, segment_.customLaneWidth);
        const Vec3 along = Normalized(line[i] - line[i - 1]) + Normalized(line[i + 1] - line[i]);
        const Vec3 left = Normalized(Cross(along, Up));
        const auto liesAside = [&](const Lane& lane) {
            return Distance(lane.Points[i], line[i] + left * WayFromMiddle(lane.ToLeft, bend)) > Tolerance;
        };
        if (std::ranges::any_of(lanes, liesAside)) return {};
    }
    RemoveClosingPoints(line, segment_.customLaneWidth);
    return line;
}

// The lanes of the second node run against the line.
void DrawnStreet::SetPathNodeOffset(int position, int laneIndex, Path& lane, int localIndex, const StreetBend& bend) const {
    const SceneObject& control = *CustomPath()->nodes[localIndex];
    const bool isOpposite = position != 0;
    const Vec3 left = Normalized(Cross(control.Forward(), Up));
    const Ref<SceneObject>& node = lane.nodes[isOpposite ? lane.nodes.size() - 1 - localIndex : localIndex];
    if (!node) return;
    const float toLeft = Dot(GetLaneOffset(laneIndex, isOpposite ? 1 : -1, left), left);
    node->SetPositionAndRotation(PlaceBeside(localIndex, toLeft, bend),
                                 isOpposite ? AngleAxis(180, Up) * control.Rotation() : control.Rotation());
}

Vec3 DrawnStreet::GetLaneOffset(int laneIndex, int side, const Vec3& cross) const {
    const Vec3 outwards = cross * static_cast<float>(side);
    if (oneWay)
        return outwards * TrafficNodeExtension::GetOneWaypointOffset(segment_.laneCount, laneIndex, segment_.customLaneWidth);
    return TrafficNodeExtension::GetLaneOffset(laneIndex, /*rightLane=*/false, outwards, segment_.customLaneWidth,
                                               segment_.dividerWidth);
}

// The control nodes beside the one that moved have turned, too. What lies farther away stays where somebody may have put it.
void DrawnStreet::SetOffsetLanes(int localIndex) { FollowControlNodes(localIndex - 1, localIndex + 1); }

void DrawnStreet::RecalculateCustomPaths() { FollowControlNodes(0, std::numeric_limits<int>::max()); }

// The last point in this direction at which lanes still lie farther apart because of a bend at `from`.
static int EndOfReach(std::span<const Vec3> line, int from, int step) {
    float way = 0;
    for (int next = from + step; next >= 0 && next < std::ssize(line); next += step) {
        way += Distance(line[next - step], line[next]);
        if (way >= StreetBend::Reach) return next - step;
    }
    return step < 0 ? 0 : static_cast<int>(line.size()) - 1;
}

void DrawnStreet::FollowControlNodes(int first, int last) {
    const Path* line = CustomPath();
    if (!line) return;
    AlignCustomPath(/*recreatePath=*/false);
    const std::vector<StreetBend> bends = Bends();
    const std::vector<Vec3> points = PathHelper::ControlPoints(*line);
    const int firstOfLanes = EndOfReach(points, std::max(first, 0), -1);
    const int lastOfLanes = EndOfReach(points, std::min(last, static_cast<int>(points.size()) - 1), 1);

    IterateOffsetLanes([&](int position) {
        TrafficNodeExtension::IteratePaths(*segment_.TryToGetNode(position), /*external=*/false,
                                           [&](Path& lane, int laneIndex) {
                                               if (lane.nodes.size() != line->nodes.size()) return;  // it was shaped by hand
                                               const std::vector<float> limits = StreetBend::SpeedLimits(lane);
                                               for (int i = firstOfLanes; i <= lastOfLanes; ++i)
                                                   SetPathNodeOffset(position, laneIndex, lane, i, bends[i]);
                                               lane.CreatePath(/*createNewWaypoints=*/false);
                                               StreetBend::SlowDown(lane, limits);
                                           });
    });
    const auto& footpaths = segment_.crosswalks.cornerPedestrianNodes;
    const std::vector<int>& controls = segment_.crosswalks.cornerPedestrianNodesBinding;  // of one side
    for (const bool isRight : {false, true}) {
        const std::vector<Vec3> places = FootpathPlaces(isRight ? -1 : 1);
        for (size_t i = 0; i < controls.size(); ++i) {
            const size_t node = isRight ? i + controls.size() : i;
            if (node < footpaths.size() && footpaths[node] && controls[i] >= first && controls[i] <= last)
                footpaths[node]->Owner().SetPosition(places[controls[i]]);
        }
    }
}

// The footpaths.

// One for each control node, as far from the middle as the ends of the first crosswalk. Side 1 is the left of the line.
std::vector<Vec3> DrawnStreet::FootpathPlaces(int side) const {
    const TrafficNode& first = *segment_.TryToGetNode(0);
    const float toLeft = static_cast<float>(side) * lineNodeOffset -
                         (first.trafficNodeCrosswalk ? first.trafficNodeCrosswalk->GetOffset(first, -side).x : 0);
    const std::vector<StreetBend> bends = Bends();
    std::vector<Vec3> places;
    for (int i = 0; i < std::ssize(bends); ++i) places.push_back(PlaceBeside(i, toLeft, bends[i]));
    StreetBend::TakeOutLoops(places);
    return places;
}

void DrawnStreet::CreateOffsetPedestrianNodes() {
    const Path* line = CustomPath();
    if (!line || !addAlongLine || !segment_.crosswalks.addPedestrianNodes) return;
    for (const int side : {1, -1}) {
        PedestrianNode* previous = SegmentCrosswalks::CrosswalkEnd(segment_.TryToGetNode(0), side == 1 ? 2 : 1);
        if (!previous) return;
        const std::vector<Vec3> places = FootpathPlaces(side);
        const auto walkOn = [&](const PathNode&, int index) {
            PedestrianNode* node = CreateOffsetNode(places[index], *previous);
            segment_.crosswalks.cornerPedestrianNodes.push_back(node);
            if (side == 1) segment_.crosswalks.cornerPedestrianNodesBinding.push_back(index);
            if (node) previous = node;
        };
        line->IterateWaypoints(walkOn, nodeSpacing, /*reset=*/true);
        previous->AddConnection(SegmentCrosswalks::CrosswalkEnd(segment_.TryToGetNode(1), side == 1 ? 1 : 2));
    }
}

// Null where the one before lies: inside a sharp bend, several control nodes share a place.
PedestrianNode* DrawnStreet::CreateOffsetNode(const Vec3& place, PedestrianNode& previous) {
    constexpr float Shortest = 0.5f;
    if (Distance(place, previous.Owner().Position()) < Shortest) return nullptr;
    PedestrianNode* node = segment_.crosswalks.CreatePedestrianNode();
    if (!node) return nullptr;
    node->Owner().SetPositionAndRotation(place, Identity);
    previous.AddConnection(node);
    return node;
}

}  // namespace city
