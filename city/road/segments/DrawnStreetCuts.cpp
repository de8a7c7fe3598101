// Drawn streets that are cut, shortened, or closed to a ring.
#include "city/road/DrawnStreet.h"
#include "city/road/LaneRules.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/Roundabouts.h"
#include "city/road/parking/ParkedRows.h"
#include "city/road/segments/ClosedLine.h"
#include "city/road/segments/KeptEnd.h"
#include "city/road/segments/StreetBend.h"
#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

namespace city {

static constexpr float HalfGap = DrawnStreet::Gap / 2;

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
    if (std::min(Distance(foot, line.front()), Distance(foot, line.back())) < fromEnds) {
        return {.Obstacle =
                    fmt::format("That is too near the next stop, junction or end: {:.0f} m are needed.", std::ceil(fromEnds))};
    }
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

bool DrawnStreet::ChangeBesidePlaces(const std::function<void()>& work) {
    const size_t before = PlacesOf(segment_).size();
    ParkedRows rows;
    rows.TakeFrom(segment_);
    work();
    rows.PutBeside(std::array{&segment_});
    return PlacesOf(segment_).size() >= before;
}

RoadSegmentCreator& DrawnStreet::SplitInto(std::span<const Vec3> points, std::span<const Vec3> pointsOfOther) {
    joinsLanes = false;
    TrafficNode* last = segment_.TryToGetNode(1);
    const LaneRules rules(*segment_.TryToGetNode(0), *last);
    const KeptEnd keptLast(*last);
    last->LeaveNeighbour();
    RoadSegmentCreator& other = segment_.GetStage().Copy(segment_, segment_.Owner().Parent());
    other.Clear();
    other.drawnStreet.SetCustomPath(pointsOfOther);
    rules.GiveTo({other.TryToGetNode(0), other.TryToGetNode(1)});
    if (auto* segment = other.Owner().Get<RoadSegment>()) segment->RegenerateIds();
    SetCustomPath(points);
    TrafficNode &farEnd = *other.TryToGetNode(1), &cut = *segment_.TryToGetNode(1);
    cut.Role() = farEnd.Role();
    cut.lockPathAutoCreation = cut.hasLostStreet = false;
    keptLast.GiveTo(farEnd);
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
// keeps to the right, a roundabout leads round against the clock: otherwise cars that drive onto it cross the way of cars that
// leave it.
RoadSegmentCreator* DrawnStreet::CloseCustomPath() {
    constexpr float LongestPiece = 8, ShortestPiece = 5, Lead = 3;
    const Path* line = CustomPath();
    ClosedLine ring{line ? PathHelper::ControlPoints(*line) : std::vector<Vec3>()};
    if (ring.Count() < 3) {
        Log::Information("A ring needs a third point.");
        return nullptr;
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

    const float enough = LeastRadius() + StreetBend::Spare, radius = ring.RadiusBeside(0, LongestPiece + 2 * Gap);
    const size_t second = ring.FindSecondCut(enough);
    const float radiusOfParts = std::min(ring.RadiusBesideCut(0), ring.RadiusBesideCut(second));
    if (radius < enough && radiusOfParts > std::max(radius, 0.0f)) {
        RoadSegmentCreator& rest = SplitInto(ring.Part(0, second), ring.Part(second, ring.Count()));
        rest.drawnStreet.RoundCustomPath();
        RoundCustomPath();
        JoinToRing(segment_, rest);
        return &rest;
    }

    const float length = ring.LengthOf(0), piece = std::min(length - 4 * HalfGap - 2 * Lead, LongestPiece);
    if (piece < ShortestPiece) {
        Log::Information("There is no room for the bends of this ring. Draw it wider.");
        return nullptr;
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
    return &rest;
}

}  // namespace city
