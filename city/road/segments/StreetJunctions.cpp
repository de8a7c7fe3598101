#include "city/road/StreetJunctions.h"

#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/segments/PathLines.h"
#include "city/road/splines/StreetPlan.h"

#include <ranges>

namespace city {

namespace {

// A street between two nodes: drawn, or one that two segments got by themselves.
struct Course {
    RoadSegmentCreator* Drawn = nullptr;
    TrafficNode *First = nullptr, *Last = nullptr;
    std::vector<Vec3> Points;  // of its middle
    bool FirstIsOpen = false, LastIsOpen = false;
    bool RunsBack = false;  // one way, from the last point to the first
};

// Leads nowhere, nor will when streets are connected.
bool IsOpen(const TrafficNode& end, const RoadParent& roads) {
    constexpr float Near = 25, Opposite = -0.9f;  // metres; the cosine between both directions
    return !NeighbourOf(end) &&
           std::ranges::none_of(roads.Owner().GetAllInChildren<TrafficNode>(), [&](const TrafficNode* node) {
               return Distance(node->Owner().Position(), end.Owner().Position()) < Near &&
                      Dot(node->Owner().Forward(), end.Owner().Forward()) < Opposite &&
                      Dot(node->Owner().Position() - end.Owner().Position(), end.Owner().Forward()) > 0 && !NeighbourOf(*node);
           });
}

// Closed to some, or with rails: its pieces would lose that.
bool HasRules(const TrafficNode& node, bool external) {
    bool has = false;
    TrafficNodeExtension::IteratePaths(
        node, external, [&](const Path& path) { has |= path.rail || !(path.trafficGroupMask == TrafficGroupMask()); });
    return has;
}

std::optional<Course> DrawnCourse(RoadSegmentCreator& street, const RoadParent& roads) {
    const Path* line = street.drawnStreet.CustomPath();
    if (!line) return std::nullopt;
    Course course{&street, street.TryToGetNode(0), street.TryToGetNode(1), PathHelper::ControlPoints(*line)};
    if (HasRules(*course.First, /*external=*/false) || HasRules(*course.Last, /*external=*/false)) return std::nullopt;
    course.FirstIsOpen = IsOpen(*course.First, roads);
    course.LastIsOpen = IsOpen(*course.Last, roads);
    course.RunsBack = course.First->isOneWay && course.First->isEndOfOneWay;
    return course;
}

// Seen from one of its ends. A street that bends is none.
std::optional<Course> CourseFrom(TrafficNode& node) {
    const Path* street = node.GetAnyPath(/*external=*/true);
    TrafficNode* end = EndOfStreet(node);
    if (!end || node.isOneWay != end->isOneWay || node.lockPathAutoCreation || end->lockPathAutoCreation ||
        HasRules(node, /*external=*/true) || HasRules(*end, /*external=*/true))
        return std::nullopt;
    if (!node.isOneWay && (EndOfStreet(*end) != &node || &node > end)) return std::nullopt;  // it is seen from either end
    const Vec3 start = node.Owner().Position(), last = end->Owner().Position();
    const auto isAside = [&](const Vec3& point) {
        return Distance(PathHelper::NearestPoint(start, last, point), point) > node.CalculatedRouteWidth();
    };
    if (std::ranges::any_of(street->WaypointPositions(), isAside)) return std::nullopt;
    return Course{nullptr, &node, end, {start, last}};
}

std::vector<Course> CoursesIn(const RoadParent& roads) {
    std::vector<Course> courses;
    for (auto* creator : roads.Owner().GetAllInChildren<RoadSegmentCreator>())
        if (const auto course = DrawnCourse(*creator, roads)) courses.push_back(*course);
    for (TrafficNode* node : roads.Owner().GetAllInChildren<TrafficNode>())
        if (const auto course = CourseFrom(*node)) courses.push_back(*course);
    return courses;
}

constexpr float LeastPiece = 24;  // metres from the middle of a junction; of an open end, less than that goes

// What lies on one side of the crossing.
struct Piece {
    StreetPlan Plan;
    TrafficNode* End = nullptr;  // that the junction is joined to
};

struct CutStreet {
    Course Whole;
    std::optional<Piece> Before, Behind;  // none where it only led up to the other street
    RoadSegmentCreator* Rest = nullptr;   // the segment of the latter, once it is cut
};

std::optional<Piece> PieceOf(const Course& course, std::vector<Vec3> points, TrafficNode& end, bool isOpen) {
    StreetPlan plan{.Points = std::move(points),
                    .Lanes = end.laneCount,
                    .LaneWidth = end.laneWidth,
                    .DividerWidth = end.DividerWidth(),
                    .IsOneWay = end.isOneWay,
                    .RunsBack = course.RunsBack};
    if (isOpen && plan.Length() < LeastPiece) return std::nullopt;
    return Piece{std::move(plan), &end};
}

CutStreet CutAt(const Course& course, const Vec3& crossing, size_t stretch) {
    const auto cut = course.Points.begin() + static_cast<std::ptrdiff_t>(stretch);
    std::vector<Vec3> before(course.Points.begin(), cut), behind(cut, course.Points.end());
    before.push_back(crossing);
    behind.insert(behind.begin(), crossing);
    return {course, PieceOf(course, std::move(before), *course.First, course.FirstIsOpen),
            PieceOf(course, std::move(behind), *course.Last, course.LastIsOpen)};
}

void Shorten(CutStreet& street) {
    if (!street.Whole.Drawn) return;
    RoadSegmentCreator& drawn = *street.Whole.Drawn;
    if (!street.Before || !street.Behind) {
        Piece& left = street.Before ? *street.Before : *street.Behind;
        drawn.drawnStreet.SetCustomPath(left.Plan.Points);
        left.End = drawn.TryToGetNode(street.Before ? 1 : 0);
        return;
    }
    RoadSegmentCreator& rest = drawn.drawnStreet.SplitInto(street.Before->Plan.Points, street.Behind->Plan.Points);
    street.Before->End = drawn.TryToGetNode(1);
    street.Behind->End = rest.TryToGetNode(0);
    street.Rest = &rest;
}

struct Crossing {
    Vec3 Place;
    std::array<CutStreet, 2> Streets;  // the second one is the other street

    std::vector<Piece*> Pieces() {
        std::vector<Piece*> pieces;
        for (CutStreet& street : Streets) {
            for (std::optional<Piece>* piece : {&street.Before, &street.Behind})
                if (*piece) pieces.push_back(&**piece);
        }
        return pieces;
    }
};

// A street that ends on the lanes of another one meets it.
std::vector<Vec3> LineToMeet(const Course& other, const Course& course) {
    std::vector<Vec3> line = course.Points;
    const float reach = other.First->CalculatedRouteWidth();
    if (course.FirstIsOpen) line.front() += Normalized(line[0] - line[1]) * reach;
    if (course.LastIsOpen) line.back() += Normalized(line.back() - line[line.size() - 2]) * reach;
    return line;
}

std::vector<Crossing> FindCrossings(const Course& course, const std::vector<Course>& others) {
    std::vector<Crossing> crossings;
    for (const Course& other : others) {
        if (other.Drawn == course.Drawn) continue;
        const std::vector<Vec3> line = LineToMeet(other, course), otherLine = LineToMeet(course, other);
        for (size_t i = 1; i < line.size(); ++i) {
            for (size_t j = 1; j < otherLine.size(); ++j) {
                const std::optional<Vec3> place = FindMeeting(line[i - 1], line[i], otherLine[j - 1], otherLine[j]);
                if (place) crossings.push_back({*place, {CutAt(course, *place, i), CutAt(other, *place, j)}});
            }
        }
    }
    return crossings;
}

// A third street would run through the junction.
bool IsInTheWay(const Course& street, const Crossing& crossing, const Arm& arm) {
    const auto isPart = [&](const CutStreet& part) {
        return part.Whole.First == street.First && part.Whole.Last == street.Last;
    };
    if (std::ranges::any_of(crossing.Streets, isPart)) return false;
    const float reach = street.First->CalculatedRouteWidth() + arm.Street->HalfWidth();
    return std::ranges::any_of(std::array{arm.Position, (arm.Position + crossing.Place) * 0.5f}, [&](const Vec3& point) {
        const int stretch = PathHelper::NearestStretch(street.Points, point);
        return Distance(PathHelper::NearestPoint(street.Points[stretch], street.Points[stretch + 1], point), point) < reach;
    });
}

// Makes room for a junction between the pieces. Gives its arms, or none if it does not fit.
std::vector<Arm> PlanJunction(Crossing& crossing, const std::vector<Course>& streets) {
    constexpr float Gap = 5, Shortest = 12;  // metres, so that a bus has room between two junctions
    const std::vector<Piece*> pieces = crossing.Pieces();
    std::vector<Arm> arms;
    for (Piece* piece : pieces) {
        if (piece->Plan.Length() < LeastPiece) return {};
        const auto toEnd = [&](bool first) { return Distance(piece->Plan.End(first), crossing.Place); };
        arms.push_back({&piece->Plan, toEnd(true) < toEnd(false)});
    }
    if (arms.size() < 3 || !ArmsLeaveApart(arms)) return {};
    LayArms(arms, Gap);
    const auto fits = [](const Piece* piece) { return piece->Plan.Length() > Shortest && piece->Plan.CanBeDriven(); };
    const auto isFree = [&](const Arm& arm) {
        return std::ranges::none_of(streets, [&](const Course& street) { return IsInTheWay(street, crossing, arm); });
    };
    return std::ranges::all_of(pieces, fits) && std::ranges::all_of(arms, isFree) ? arms : std::vector<Arm>();
}

bool LayJunction(Crossing& crossing, const std::vector<Course>& streets, RoadSegmentPlacer& placer, RoadParent& roads) {
    const std::vector<Arm> arms = PlanJunction(crossing, streets);
    RoadSegmentCreator* junction = arms.empty() ? nullptr : placer.AddRoadSegmentCreator(crossing.Place);
    if (!junction) return false;
    BuildCrossing(*junction, arms);
    for (CutStreet& street : crossing.Streets) Shorten(street);
    const std::vector<Piece*> pieces = crossing.Pieces();
    for (size_t i = 0; i < arms.size(); ++i) {
        const auto piece = std::ranges::find(pieces, arms[i].Street, [](const Piece* one) { return &one->Plan; });
        roads.Join(*junction->TryToGetNode(static_cast<int>(i)), *(*piece)->End);
    }
    return true;
}

// Gives the cut street, or none.
std::optional<CutStreet> LayFirstJunction(RoadSegmentCreator& street, RoadSegmentPlacer& placer) {
    auto* roads = street.Owner().GetInParents<RoadParent>();
    const std::optional<Course> course = roads ? DrawnCourse(street, *roads) : std::nullopt;
    if (!course) return std::nullopt;
    const std::vector<Course> others = CoursesIn(*roads);
    for (Crossing& crossing : FindCrossings(*course, others))
        if (LayJunction(crossing, others, placer, *roads)) return crossing.Streets[0];
    return std::nullopt;
}

// What is left of a street on either side of a junction.
std::vector<Course> PartsOf(const CutStreet& street) {
    std::vector<Course> parts;
    for (const bool isBefore : {true, false}) {
        const std::optional<Piece>& piece = isBefore ? street.Before : street.Behind;
        if (!piece) continue;
        Course& part = parts.emplace_back(street.Whole);
        part.Points = piece->Plan.Points;
        (isBefore ? part.LastIsOpen : part.FirstIsOpen) = false;
    }
    return parts;
}

struct PlannedJunction {
    Vec3 Place;
    float Size;  // metres to the farthest end of its streets

    bool Holds(const Vec3& point) const { return Distance(Place, point) < Size; }
};

// Plans a junction, and then those on either side of it. Gives the first crossing that has no room for one.
std::optional<Vec3> PlanJunctionsAlong(const Course& course, std::vector<Course>& others,
                                       std::vector<PlannedJunction>& junctions) {
    std::vector<Crossing> crossings = FindCrossings(course, others);
    if (crossings.empty()) return std::nullopt;
    Crossing& crossing = crossings.front();
    const std::vector<Arm> arms = PlanJunction(crossing, others);
    if (arms.empty()) return crossing.Place;
    const auto lengthOf = [&](const Arm& arm) { return Distance(arm.Street->End(arm.ByEnd), crossing.Place); };
    junctions.push_back({crossing.Place, std::ranges::max(arms | std::views::transform(lengthOf))});
    const auto& [street, other] = crossing.Streets;
    std::erase_if(others, [&](const Course& one) { return one.Points == other.Whole.Points; });
    std::ranges::copy(PartsOf(other), std::back_inserter(others));
    for (const Course& part : PartsOf(street))
        if (const std::optional<Vec3> place = PlanJunctionsAlong(part, others, junctions)) return place;
    return std::nullopt;
}

}  // namespace

std::optional<StreetWithoutRoom> FindPlaceWithoutRoom(RoadSegmentCreator& street) {
    const auto* roads = street.Owner().GetInParents<RoadParent>();
    if (!roads || !street.drawnStreet.CustomPath()) return std::nullopt;
    std::vector<PlannedJunction> junctions;
    if (const std::optional<Course> course = DrawnCourse(street, *roads)) {
        std::vector<Course> others = CoursesIn(*roads);
        if (const auto place = PlanJunctionsAlong(*course, others, junctions)) return StreetWithoutRoom{*place, true};
    }
    // It may also lie across a junction or a street that cannot be cut, or beside one.
    std::vector<PathWithin> paths = FindPathsWithin(street, roads->Owner().GetAllInChildren<RoadSegment>());
    std::erase_if(paths, [&](const PathWithin& path) {
        return std::ranges::any_of(junctions, [&](const PlannedJunction& junction) {
            return junction.Holds(path.First) && junction.Holds(path.Last);
        });
    });
    if (paths.empty()) return std::nullopt;
    const PathWithin& path = *std::ranges::max_element(paths, {}, &PathWithin::Crosses);
    return StreetWithoutRoom{path.Middle(), path.Crosses};
}

int LayJunctionsAlong(RoadSegmentCreator& street, RoadSegmentPlacer& placer) {
    int count = 0;
    for (std::vector<RoadSegmentCreator*> parts{&street}; !parts.empty();) {
        const std::optional<CutStreet> laid = LayFirstJunction(*parts.back(), placer);
        if (!laid) parts.pop_back();
        else if (++count; laid->Rest) parts.push_back(laid->Rest);
    }
    return count;
}

}  // namespace city
