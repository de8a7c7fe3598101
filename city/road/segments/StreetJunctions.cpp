#include "city/road/StreetJunctions.h"

#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/splines/StreetPlan.h"
#include "city/utility/VectorExtensions.h"

namespace city {

namespace {

// A street between two nodes: drawn, or one that two segments got by themselves.
struct Course {
    RoadSegmentCreator* Drawn = nullptr;
    TrafficNode *First = nullptr, *Last = nullptr;
    std::vector<Vec3> Points;  // of its middle
};

bool IsOpen(const TrafficNode& end) { return !end.GetAnyPath(/*external=*/true); }

// Closed to some, or with rails: its pieces would lose that.
bool HasRules(const TrafficNode& node, bool external) {
    bool has = false;
    TrafficNodeExtension::IteratePaths(
        node, external, [&](const Path& path) { has |= path.rail || !(path.trafficGroupMask == TrafficGroupMask()); });
    return has;
}

std::optional<Course> DrawnCourse(RoadSegmentCreator& street) {
    const Path* line = street.drawnStreet.CustomPath();
    if (!line || street.drawnStreet.oneWay) return std::nullopt;
    Course course{&street, street.TryToGetNode(0), street.TryToGetNode(1), PathHelper::ControlPoints(*line)};
    const bool isPlain = !HasRules(*course.First, /*external=*/false) && !HasRules(*course.Last, /*external=*/false);
    return isPlain ? std::optional(course) : std::nullopt;
}

// Seen from one of its ends. A street that bends is none.
std::optional<Course> CourseFrom(TrafficNode& node) {
    const Path* street = node.GetAnyPath(/*external=*/true);
    TrafficNode* end = street ? street->connectedTrafficNode.Get() : nullptr;
    const Path* back = end ? end->GetAnyPath(/*external=*/true) : nullptr;
    if (!back || back->connectedTrafficNode != &node || &node > end || node.lockPathAutoCreation || end->lockPathAutoCreation ||
        node.isOneWay || HasRules(node, /*external=*/true) || HasRules(*end, /*external=*/true))
        return std::nullopt;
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
        if (const auto course = DrawnCourse(*creator)) courses.push_back(*course);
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

std::optional<Piece> PieceOf(const Course& course, std::vector<Vec3> points, TrafficNode& end) {
    StreetPlan plan{
        .Points = std::move(points), .Lanes = end.laneCount, .LaneWidth = end.laneWidth, .DividerWidth = end.DividerWidth()};
    if (course.Drawn && IsOpen(end) && plan.Length() < LeastPiece) return std::nullopt;
    return Piece{std::move(plan), &end};
}

CutStreet CutAt(const Course& course, const Vec3& crossing, size_t stretch) {
    const auto cut = course.Points.begin() + static_cast<std::ptrdiff_t>(stretch);
    std::vector<Vec3> before(course.Points.begin(), cut), behind(cut, course.Points.end());
    before.push_back(crossing);
    behind.insert(behind.begin(), crossing);
    return {course, PieceOf(course, std::move(before), *course.First), PieceOf(course, std::move(behind), *course.Last)};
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

bool LayJunction(const Vec3& place, std::span<CutStreet, 2> streets, RoadSegmentPlacer& placer, RoadParent& roads) {
    constexpr float Gap = 5, Shortest = 12;  // metres, so that a bus has room between two junctions
    std::vector<Piece*> pieces;
    for (CutStreet& street : streets) {
        for (std::optional<Piece>* piece : {&street.Before, &street.Behind})
            if (*piece) pieces.push_back(&**piece);
    }
    std::vector<Arm> arms;
    for (Piece* piece : pieces) {
        if (piece->Plan.Length() < LeastPiece) return false;
        arms.push_back({&piece->Plan, Distance(piece->Plan.End(true), place) < Distance(piece->Plan.End(false), place)});
    }
    if (arms.size() < 3 || !ArmsLeaveApart(arms)) return false;
    LayArms(arms, Gap);
    const auto fits = [](const Piece* piece) { return piece->Plan.Length() > Shortest && piece->Plan.CanBeDriven(); };
    RoadSegmentCreator* junction = std::ranges::all_of(pieces, fits) ? placer.AddRoadSegmentCreator(place) : nullptr;
    if (!junction) return false;
    BuildCrossing(*junction, arms);
    for (CutStreet& street : streets) Shorten(street);
    for (size_t i = 0; i < arms.size(); ++i) {
        const auto piece = std::ranges::find(pieces, arms[i].Street, [](const Piece* one) { return &one->Plan; });
        roads.Join(*junction->TryToGetNode(static_cast<int>(i)), *(*piece)->End);
    }
    return true;
}

// Gives the cut street, or none.
std::optional<CutStreet> LayFirstJunction(RoadSegmentCreator& street, RoadSegmentPlacer& placer) {
    const std::optional<Course> course = DrawnCourse(street);
    auto* roads = street.Owner().GetInParents<RoadParent>();
    if (!course || !roads) return std::nullopt;
    const std::vector<Vec3>& line = course->Points;
    for (const Course& other : CoursesIn(*roads)) {
        for (size_t i = 1; i < line.size() && other.Drawn != &street; ++i) {
            for (size_t j = 1; j < other.Points.size(); ++j) {
                const Vec3 &from = other.Points[j - 1], &to = other.Points[j];
                const auto crossing = VectorExtensions::FindSegmentCrossing(line[i - 1], line[i], from, to, /*flat=*/false);
                if (!crossing || std::abs(crossing->y - line[i].y) > 1) continue;  // a bridge
                std::array streets{CutAt(*course, *crossing, i), CutAt(other, *crossing, j)};
                if (LayJunction(*crossing, streets, placer, *roads)) return streets[0];
            }
        }
    }
    return std::nullopt;
}

}  // namespace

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
