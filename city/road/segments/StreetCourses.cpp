#include "city/road/segments/StreetCourses.h"

#include "city/road/Bus.h"
#include "city/road/DrawnEnd.h"
#include "city/road/LaneRules.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/PathLines.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/parking/ParkedRows.h"
#include "city/road/segments/KeptEnd.h"
#include "city/road/segments/StreetBend.h"

#include <ranges>
#include <set>

namespace city {

TrafficNode* NextTo(const TrafficNode& end, const RoadParent& roads) {
    constexpr float Opposite = -0.9f, Ahead = 0.7f;  // cosines between both directions, and to the way there
    if (TrafficNode* neighbour = NeighbourOf(end)) return neighbour;
    const auto faces = [&](const TrafficNode* node) {
        const Vec3 way = node->Owner().Position() - end.Owner().Position();
        return Length(way) < DrawnStreet::WidestGap && !(end.hasLostStreet && node->hasLostStreet) &&
               Dot(node->Owner().Forward(), end.Owner().Forward()) < Opposite &&
               Dot(way, end.Owner().Forward()) > Ahead * Length(way) && node->trafficNodeType != TrafficNodeType::Parking &&
               !NeighbourOf(*node);
    };
    const std::vector<TrafficNode*> nodes = roads.Owner().GetAllInChildren<TrafficNode>();
    const auto found = std::ranges::find_if(nodes, faces);
    return found != nodes.end() ? *found : nullptr;
}

std::optional<StreetCourse> DrawnCourse(RoadSegmentCreator& street, const RoadParent& roads) {
    const std::vector<Vec3> line = street.drawnStreet.Line();
    if (line.empty()) return std::nullopt;
    StreetCourse course{&street, {}, street.TryToGetNode(0), street.TryToGetNode(1), line, PlacesOf(street)};
    course.FirstIsOpen = !NextTo(*course.First, roads);
    course.LastIsOpen = !NextTo(*course.Last, roads);
    course.RunsBack = course.First->isOneWay && course.First->isEndOfOneWay;
    return course;
}

// The street that two segments got by themselves, seen from the node at which one of them ends. It is one-way where either of
// them is. One that bends can't be cut.
static std::optional<StreetCourse> CourseFrom(TrafficNode& node) {
    const Path* street = node.GetAnyPath(/*external=*/true);
    TrafficNode* end = EndOfStreet(node);
    if (!end || node.lockPathAutoCreation || end->lockPathAutoCreation) return std::nullopt;
    if (!node.isOneWay && !end->isOneWay && EndOfStreet(*end) != &node) return std::nullopt;
    const Vec3 start = node.Owner().Position(), last = end->Owner().Position();
    const float widest = std::max(node.CalculatedRouteWidth(), end->CalculatedRouteWidth());
    const auto isAside = [&](const Vec3& point) {
        return Distance(PathHelper::NearestPoint(start, last, point), point) > widest;
    };
    if (std::ranges::any_of(street->WaypointPositions(), isAside)) return std::nullopt;
    return StreetCourse{nullptr, {}, &node, end, {start, last}};
}

// Whether the same vehicles may use the lanes of both streets, and the gap between them.
static bool AreForSame(const TrafficNode& end, const TrafficNode& next) {
    const LaneRules street(DrawnEnd::Of(&end)->Far().Node(), end);
    return street.AreForSame(LaneRules(next, DrawnEnd::Of(&next)->Far().Node())) && LaneRules(end, next).LetThrough(street);
}

// Whether one street goes on into the other, as where a junction was removed between them.
static bool GoesOn(const TrafficNode& end, const TrafficNode& next) {
    const auto traits = [](const TrafficNode& node) {
        return std::tuple(node.laneCount, node.laneWidth, node.DividerWidth(), node.isOneWay);
    };
    // Cars vanish at an end only until it is joined.
    const auto isPlain = [](const TrafficNode& node) {
        return node.trafficNodeType == TrafficNodeType::Default || node.trafficNodeType == TrafficNodeType::DestroyVehicle;
    };
    return AreInLine(end, next) && traits(end) == traits(next) && isPlain(end) && isPlain(next) && !end.lockPathAutoCreation &&
           !next.lockPathAutoCreation && (!end.isOneWay || end.isEndOfOneWay != next.isEndOfOneWay) && AreForSame(end, next);
}

static void Reverse(StreetCourse& course) {
    std::swap(course.First, course.Last);
    std::swap(course.FirstIsOpen, course.LastIsOpen);
    std::ranges::reverse(course.Points);
}

void JoinStretches(std::vector<Vec3>& line) {
    for (size_t i = 1; i + 1 < line.size();) {
        const float turn = Dot(Normalized(line[i] - line[i - 1]), Normalized(line[i + 1] - line[i]));
        if (turn > 0.9999f) line.erase(line.begin() + static_cast<std::ptrdiff_t>(i));
        else ++i;
    }
}

static void OpenOpposite(std::vector<Vec3>& ring, std::span<const Vec3> places) {
    constexpr float Lead = 1, Step = 5;  // metres: that stay straight on either side, and between places that are tried
    constexpr float Margin = DrawnStreet::Gap / 2 + Lead, FromPlaces = DrawnStreet::RoomBesidePlaces + DrawnStreet::Gap / 2;
    JoinStretches(ring);
    const float half = PathHelper::LengthOf(ring) / 2;
    float way = 0, nearest = std::numeric_limits<float>::max();
    size_t stretch = 0;
    Vec3 opening = Zero;
    for (size_t i = 1; i < ring.size(); ++i) {
        const float length = Distance(ring[i - 1], ring[i]);
        const auto tryAt = [&](float metres) {
            const Vec3 place = Lerp(ring[i - 1], ring[i], metres / length);
            const bool isFree =
                std::ranges::none_of(places, [&](const Vec3& one) { return MetresToPlace(ring, place, one) < FromPlaces; });
            const float away = std::abs(way + metres - half) + (isFree ? 0 : 2 * half);
            if (away < nearest) nearest = away, stretch = i, opening = place;
            return isFree;
        };
        if (length >= 2 * Margin && !tryAt(length / 2))
            for (float metres = Margin; metres <= length - Margin; metres += Step) tryAt(metres);
        way += length;
    }
    if (stretch == 0) return;
    const Vec3 gap = Normalized(ring[stretch] - ring[stretch - 1]) * (DrawnStreet::Gap / 2);
    std::ranges::rotate(ring, ring.begin() + static_cast<std::ptrdiff_t>(stretch));
    ring.insert(ring.begin(), opening + gap);
    ring.push_back(opening - gap);
}

// Adds the streets that go on from the last point of a course, and takes them out of `others`.
static void LengthenBehind(StreetCourse& course, std::vector<StreetCourse>& others, const RoadParent& roads) {
    for (;;) {
        const TrafficNode* next = NextTo(*course.Last, roads);
        const auto other = std::ranges::find_if(
            others, [&](const StreetCourse& one) { return next && (one.First == next || one.Last == next); });
        if (other == others.end() || !GoesOn(*course.Last, *next)) return;
        const bool runsBack = other->Last == next;
        const TrafficNode& end = runsBack ? *other->First : *other->Last;
        const bool closesRing = NextTo(end, roads) == course.First;
        const bool endsAtStop = closesRing && (IsStop(&end) || IsStop(course.First));
        if (closesRing && !endsAtStop && !GoesOn(end, *course.First)) return;
        course.IsRing = closesRing;
        course.EndsAtStop = endsAtStop;
        if (runsBack) Reverse(*other);
        course.Continuations.push_back(other->Drawn);
        std::ranges::copy(other->Points, std::back_inserter(course.Points));
        std::ranges::copy(other->Places, std::back_inserter(course.Places));
        course.Last = other->Last;
        course.LastIsOpen = other->LastIsOpen;
        others.erase(other);
    }
}

void Lengthen(StreetCourse& course, std::vector<StreetCourse>& others, const RoadParent& roads, RingIsOpen ring) {
    for (int end = 0; end < 2; ++end) {
        LengthenBehind(course, others, roads);
        Reverse(course);
    }
    if (course.IsRing && !course.EndsAtStop && ring == RingIsOpen::Opposite) OpenOpposite(course.Points, course.Places);
}

// A street meets another one if it ends on its pavement, or so near that the nose of a bus would reach into its lanes.
static std::vector<Vec3> LineToMeet(const StreetCourse& other, const StreetCourse& course) {
    std::vector<Vec3> line = course.Points;
    const float reach = other.First->CalculatedRouteWidth() + BusLength / 2;
    if (course.FirstIsOpen) line.front() += Normalized(line[0] - line[1]) * reach;
    if (course.LastIsOpen) line.back() += Normalized(line.back() - line[line.size() - 2]) * reach;
    return line;
}

std::vector<StreetMeeting> FindMeetings(const StreetCourse& course, const StreetCourse& other) {
    constexpr float Overlap = 0.01f;  // metres, so that a street through a corner of another one meets one of its stretches
    std::vector<StreetMeeting> meetings;
    const std::vector<Vec3> line = LineToMeet(other, course), otherLine = LineToMeet(course, other);
    const auto lengthened = [](const std::vector<Vec3>& points, size_t stretch) {
        const Vec3 more = Normalized(points[stretch] - points[stretch - 1]) * Overlap;
        return std::pair(points[stretch - 1] - more, points[stretch] + more);
    };
    for (size_t i = 1; i < line.size(); ++i) {
        for (size_t j = 1; j < otherLine.size(); ++j) {
            // On a hill, the new street comes up or down to the one that is there.
            const auto [from, to] = lengthened(line, i);
            const auto [otherFrom, otherTo] = lengthened(otherLine, j);
            const std::optional<Vec3> place = FindMeeting(from, to, otherFrom, otherTo);
            const auto isThere = [&](const StreetMeeting& one) {  // not where the line comes by a second time
                return i - one.Stretch <= 1 && Distance(one.Place, *place) < 4 * Overlap;
            };
            if (place && std::ranges::none_of(meetings, isThere)) meetings.push_back({*place, i, j});
        }
    }
    return meetings;
}

// A street that begins or ends at the corner that a designer gave another one would lie beside the bend there. That is a corner
// again, where the two meet.
static void MeetAtCorners(StreetCourse& own, std::vector<StreetCourse>& others) {
    constexpr float OnStreet = 2;  // metres from its middle
    for (const bool isFirst : {true, false}) {
        Vec3& end = isFirst ? own.Points.front() : own.Points.back();
        const auto isOnStreet = [&](const StreetCourse& other) { return PathHelper::DistanceTo(other.Points, end) < OnStreet; };
        if (!(isFirst ? own.FirstIsOpen : own.LastIsOpen) || std::ranges::any_of(others, isOnStreet)) continue;
        for (StreetCourse& other : others) {
            std::optional<StreetBend::Sharpened> corner = StreetBend::WithCornerAt(other.Points, end);
            if (!corner) continue;
            other.Bent = std::exchange(other.Points, std::move(corner->Line));
            end = corner->Corner;
            break;
        }
    }
}

StreetCourses FindCourses(RoadSegmentCreator& street, const RoadParent& roads, RingIsOpen ring) {
    std::vector<StreetCourse> drawn;
    for (auto* creator : roads.Owner().GetAllInChildren<RoadSegmentCreator>()) {
        const auto course = creator != &street ? DrawnCourse(*creator, roads) : std::nullopt;
        if (course) drawn.push_back(*course);
    }
    StreetCourses courses{DrawnCourse(street, roads), {}};
    if (!courses.Own) return courses;
    // A loop returns to the street from whose end it leads on, and is no part of it there.
    const auto returnsTo = std::ranges::stable_partition(
        drawn, [&](const StreetCourse& other) { return FindMeetings(*courses.Own, other).empty(); });
    std::vector<StreetCourse> returned(returnsTo.begin(), returnsTo.end());
    drawn.erase(returnsTo.begin(), returnsTo.end());
    Lengthen(*courses.Own, drawn, roads, ring);
    std::ranges::move(returned, std::back_inserter(drawn));
    std::set<const TrafficNode*> inside;
    const auto noteNodes = [&](const StreetCourse& course) {
        for (const RoadSegmentCreator* part : course.Continuations)
            inside.insert({part->TryToGetNode(0), part->TryToGetNode(1)});
        inside.insert({course.Drawn->TryToGetNode(0), course.Drawn->TryToGetNode(1)});
        if (course.IsRing && !course.EndsAtStop) return;
        inside.erase(course.First);
        inside.erase(course.Last);
    };
    noteNodes(*courses.Own);
    while (!drawn.empty()) {
        StreetCourse course = std::move(drawn.front());
        drawn.erase(drawn.begin());
        Lengthen(course, drawn, roads, ring);
        noteNodes(course);
        courses.Others.push_back(std::move(course));
    }
    for (TrafficNode* node : roads.Owner().GetAllInChildren<TrafficNode>()) {
        const auto course = inside.contains(node) ? std::nullopt : CourseFrom(*node);
        if (!course) continue;
        courses.Others.push_back(*course);
        inside.insert(course->Last);  // a street of both ways is seen from there, too
    }
    MeetAtCorners(*courses.Own, courses.Others);
    return courses;
}

// Such as a car park. The segment's own objects are lines and plain folders.
static void TakeWhatStandsBelow(const SceneObject& part, SceneObject& street) {
    const std::vector<SceneObject*> children(part.Children().begin(), part.Children().end());
    for (SceneObject* child : children)
        if (!child->Components().empty() && !child->Get<Path>()) child->SetParent(&street);
}

void TakeContinuations(const StreetCourse& course, RoadSegmentPlacer& placer) {
    if (course.Continuations.empty()) return;
    KeptEnd keptFirst(*course.First), keptLast(*course.Last);
    if (course.IsRing) keptFirst.Neighbour = keptLast.Neighbour = nullptr;
    for (const RoadSegmentCreator* part : course.Continuations) {
        TakeWhatStandsBelow(part->Owner(), course.Drawn->Owner());
        placer.DestroySegment(*part->Owner().Get<RoadSegment>());
    }
    TrafficNode &first = *course.Drawn->TryToGetNode(0), &last = *course.Drawn->TryToGetNode(1);
    first.LeaveNeighbour();
    last.LeaveNeighbour();
    course.Drawn->drawnStreet.SetCustomPath(course.Points);
    keptFirst.GiveTo(first);
    keptLast.GiveTo(last);
}

}  // namespace city
