#include "city/road/StreetJunctions.h"

#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/StreetSeam.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/parking/ParkedRows.h"
#include "city/road/segments/PathLines.h"
#include "city/road/segments/StreetBend.h"
#include "city/road/splines/StreetPlan.h"
#include "city/utility/Bezier.h"
#include "city/utility/VectorExtensions.h"

#include <ranges>
#include <set>

namespace city {

namespace {

// A street between two nodes: drawn, or one that two segments got by themselves.
struct Course {
    RoadSegmentCreator* Drawn = nullptr;
    std::vector<RoadSegmentCreator*> Continuations;  // drawn streets in line with it, which become part of it once it is cut
    TrafficNode *First = nullptr, *Last = nullptr;
    std::vector<Vec3> Points;  // of its middle
    std::vector<Vec3> Places;  // for parking, beside it
    bool FirstIsOpen = false, LastIsOpen = false;
    bool RunsBack = false;  // one way, from the last point to the first
    bool IsRing = false;    // its ends are joined to each other
};

// The neighbour, or the end that will be it once streets are connected.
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

// Whether a lane of the node is closed to some vehicles. The pieces of a street that is cut would lose that. They keep their
// rails, which are laid again with the tram line.
bool HasRules(const TrafficNode& node, bool external) {
    bool has = false;
    TrafficNodeExtension::IteratePaths(node, external, [&](const Path& path) {
        const TrafficNode* end = path.connectedTrafficNode.Get();
        if (end && end->trafficNodeType == TrafficNodeType::Parking) return;
        has |= (path.TrafficGroup() & ~TrafficGroupType::Tram) != TrafficGroupMask().GetValue();
    });
    return has;
}

std::optional<Course> DrawnCourse(RoadSegmentCreator& street, const RoadParent& roads) {
    const std::vector<Vec3> line = street.drawnStreet.Line();
    if (line.empty()) return std::nullopt;
    Course course{&street, {}, street.TryToGetNode(0), street.TryToGetNode(1), line, PlacesOf(street)};
    if (HasRules(*course.First, /*external=*/false) || HasRules(*course.Last, /*external=*/false)) return std::nullopt;
    course.FirstIsOpen = !NextTo(*course.First, roads);
    course.LastIsOpen = !NextTo(*course.Last, roads);
    course.RunsBack = course.First->isOneWay && course.First->isEndOfOneWay;
    return course;
}

// The street that two segments got by themselves, seen from the node at which one of them ends. One that bends can't be cut.
std::optional<Course> CourseFrom(TrafficNode& node) {
    const Path* street = node.GetAnyPath(/*external=*/true);
    TrafficNode* end = EndOfStreet(node);
    if (!end || node.isOneWay != end->isOneWay || node.lockPathAutoCreation || end->lockPathAutoCreation ||
        HasRules(node, /*external=*/true) || HasRules(*end, /*external=*/true))
        return std::nullopt;
    if (!node.isOneWay && EndOfStreet(*end) != &node) return std::nullopt;
    const Vec3 start = node.Owner().Position(), last = end->Owner().Position();
    const auto isAside = [&](const Vec3& point) {
        return Distance(PathHelper::NearestPoint(start, last, point), point) > node.CalculatedRouteWidth();
    };
    if (std::ranges::any_of(street->WaypointPositions(), isAside)) return std::nullopt;
    return Course{nullptr, {}, &node, end, {start, last}};
}

// Whether one street goes on into the other, as where a junction was removed between them.
bool GoesOn(const TrafficNode& end, const TrafficNode& next) {
    const auto traits = [](const TrafficNode& node) {
        return std::tuple(node.laneCount, node.laneWidth, node.DividerWidth(), node.isOneWay);
    };
    // Cars vanish at an end only until it is joined.
    const auto isPlain = [](const TrafficNode& node) {
        return node.trafficNodeType == TrafficNodeType::Default || node.trafficNodeType == TrafficNodeType::DestroyVehicle;
    };
    return AreInLine(end, next) && traits(end) == traits(next) && isPlain(end) && isPlain(next) &&
           (!end.isOneWay || end.isEndOfOneWay != next.isEndOfOneWay) && !HasRules(end, /*external=*/true) &&
           !HasRules(next, /*external=*/true);
}

void Reverse(Course& course) {
    std::swap(course.First, course.Last);
    std::swap(course.FirstIsOpen, course.LastIsOpen);
    std::ranges::reverse(course.Points);
}

// A ring without a junction consists of two streets. They become one that stays open somewhere, since no segment is its own
// neighbour, and no junction fits near there: between the two, or on the other side of the ring.
enum class RingIsOpen { BetweenStreets, Opposite };

// Where a street was cut, or goes on into another one, several stretches lie in line.
void JoinStretches(std::vector<Vec3>& line) {
    for (size_t i = 1; i + 1 < line.size();) {
        const float turn = Dot(Normalized(line[i] - line[i - 1]), Normalized(line[i + 1] - line[i]));
        if (turn > 0.9999f) line.erase(line.begin() + static_cast<std::ptrdiff_t>(i));
        else ++i;
    }
}

void OpenOpposite(std::vector<Vec3>& ring) {
    constexpr float Lead = 1;  // metres that stay straight on either side
    JoinStretches(ring);
    const float length = PathHelper::LengthOf(ring);
    float way = 0, nearest = std::numeric_limits<float>::max();
    size_t stretch = 0;
    for (size_t i = 1; i < ring.size(); ++i) {
        const float step = Distance(ring[i - 1], ring[i]), away = std::abs(way + step / 2 - length / 2);
        way += step;
        if (step < DrawnStreet::Gap + 2 * Lead || away >= nearest) continue;
        nearest = away;
        stretch = i;
    }
    if (stretch == 0) return;
    const Vec3 middle = (ring[stretch - 1] + ring[stretch]) * 0.5f;
    const Vec3 half = Normalized(ring[stretch] - ring[stretch - 1]) * (DrawnStreet::Gap / 2);
    std::ranges::rotate(ring, ring.begin() + static_cast<std::ptrdiff_t>(stretch));
    ring.insert(ring.begin(), middle + half);
    ring.push_back(middle - half);
}

// Adds the streets that go on from the last point of a course, and takes them out of `others`.
void LengthenBehind(Course& course, std::vector<Course>& others, const RoadParent& roads) {
    for (;;) {
        const TrafficNode* next = NextTo(*course.Last, roads);
        const auto other =
            std::ranges::find_if(others, [&](const Course& one) { return next && (one.First == next || one.Last == next); });
        if (other == others.end() || !GoesOn(*course.Last, *next)) return;
        const bool runsBack = other->Last == next;
        const TrafficNode& end = runsBack ? *other->First : *other->Last;
        const bool closesRing = NextTo(end, roads) == course.First;
        if (closesRing && !GoesOn(end, *course.First)) return;
        course.IsRing = closesRing;
        if (runsBack) Reverse(*other);
        course.Continuations.push_back(other->Drawn);
        std::ranges::copy(other->Points, std::back_inserter(course.Points));
        std::ranges::copy(other->Places, std::back_inserter(course.Places));
        course.Last = other->Last;
        course.LastIsOpen = other->LastIsOpen;
        others.erase(other);
    }
}

void Lengthen(Course& course, std::vector<Course>& others, const RoadParent& roads, RingIsOpen ring) {
    for (int end = 0; end < 2; ++end) {
        LengthenBehind(course, others, roads);
        Reverse(course);
    }
    if (course.IsRing && ring == RingIsOpen::Opposite) OpenOpposite(course.Points);
}

struct Courses {
    std::optional<Course> Own;
    std::vector<Course> Others;

    bool HasRing() const { return (Own && Own->IsRing) || std::ranges::any_of(Others, &Course::IsRing); }
};

// A street that ends on the lanes or the pavement of another one meets it.
std::vector<Vec3> LineToMeet(const Course& other, const Course& course) {
    std::vector<Vec3> line = course.Points;
    const float reach = other.Drawn ? other.Drawn->drawnStreet.HalfWidth() : other.First->CalculatedRouteWidth();
    if (course.FirstIsOpen) line.front() += Normalized(line[0] - line[1]) * reach;
    if (course.LastIsOpen) line.back() += Normalized(line.back() - line[line.size() - 2]) * reach;
    return line;
}

struct Meeting {
    Vec3 Place;
    size_t Stretch, OtherStretch;  // the indices of their last points
};

std::vector<Meeting> FindMeetings(const Course& course, const Course& other) {
    constexpr float Overlap = 0.01f;  // metres, so that a street through a corner of another one meets one of its stretches
    std::vector<Meeting> meetings;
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
            const auto isThere = [&](const Meeting& one) { return Distance(one.Place, *place) < 4 * Overlap; };
            if (place && std::ranges::none_of(meetings, isThere)) meetings.push_back({*place, i, j});
        }
    }
    return meetings;
}

// A street that begins or ends at the corner that a designer gave another one would lie beside the bend there. That is a corner
// again, where the two meet.
void MeetAtCorners(Course& own, std::vector<Course>& others) {
    constexpr float OnStreet = 2;  // metres from its middle
    for (const bool isFirst : {true, false}) {
        Vec3& end = isFirst ? own.Points.front() : own.Points.back();
        const auto isOnStreet = [&](const Course& other) { return PathHelper::DistanceTo(other.Points, end) < OnStreet; };
        if (!(isFirst ? own.FirstIsOpen : own.LastIsOpen) || std::ranges::any_of(others, isOnStreet)) continue;
        for (Course& other : others) {
            std::optional<StreetBend::Sharpened> corner = StreetBend::WithCornerAt(other.Points, end);
            if (!corner) continue;
            other.Points = std::move(corner->Line);
            end = corner->Corner;
            break;
        }
    }
}

Courses FindCourses(RoadSegmentCreator& street, const RoadParent& roads, RingIsOpen ring) {
    std::vector<Course> drawn;
    for (auto* creator : roads.Owner().GetAllInChildren<RoadSegmentCreator>()) {
        const auto course = creator != &street ? DrawnCourse(*creator, roads) : std::nullopt;
        if (course) drawn.push_back(*course);
    }
    Courses courses{DrawnCourse(street, roads), {}};
    if (!courses.Own) return courses;
    // A loop returns to the street from whose end it leads on, and is no part of it there.
    const auto returnsTo =
        std::ranges::stable_partition(drawn, [&](const Course& other) { return FindMeetings(*courses.Own, other).empty(); });
    std::vector<Course> returned(returnsTo.begin(), returnsTo.end());
    drawn.erase(returnsTo.begin(), returnsTo.end());
    Lengthen(*courses.Own, drawn, roads, ring);
    std::ranges::move(returned, std::back_inserter(drawn));
    std::set<const TrafficNode*> inside;
    const auto noteNodes = [&](const Course& course) {
        for (const RoadSegmentCreator* part : course.Continuations)
            inside.insert({part->TryToGetNode(0), part->TryToGetNode(1)});
        inside.insert({course.Drawn->TryToGetNode(0), course.Drawn->TryToGetNode(1)});
        if (course.IsRing) return;
        inside.erase(course.First);
        inside.erase(course.Last);
    };
    noteNodes(*courses.Own);
    while (!drawn.empty()) {
        Course course = std::move(drawn.front());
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

constexpr float LeastPiece = 24;  // metres from the middle of a junction; of an open end, less than that goes

// What lies on one side of the crossing.
struct Piece {
    StreetPlan Plan;
    TrafficNode* End = nullptr;  // that the junction is joined to
    bool IsGap = false;          // before another street that leads on, so it may be short
    bool IsOpen = false;         // and goes where it is too short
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
    const auto* next = course.Drawn ? nullptr : end.Owner().GetInParents<RoadSegmentCreator>();
    return Piece{std::move(plan), &end, /*IsGap=*/next && next->Arms().size() < 3, isOpen};
}

CutStreet CutAt(const Course& course, const Vec3& crossing, size_t stretch) {
    const auto cut = course.Points.begin() + static_cast<std::ptrdiff_t>(stretch);
    std::vector<Vec3> before(course.Points.begin(), cut), behind(cut, course.Points.end());
    before.push_back(crossing);
    behind.insert(behind.begin(), crossing);
    return {course, PieceOf(course, std::move(before), *course.First, course.FirstIsOpen),
            PieceOf(course, std::move(behind), *course.Last, course.LastIsOpen)};
}

// Such as a car park. The segment's own objects are lines and plain folders.
void TakeWhatStandsBelow(const SceneObject& part, SceneObject& street) {
    const std::vector<SceneObject*> children(part.Children().begin(), part.Children().end());
    for (SceneObject* child : children)
        if (!child->Components().empty() && !child->Get<Path>()) child->SetParent(&street);
}

void TakeContinuations(const Course& course, RoadSegmentPlacer& placer, RoadParent& roads) {
    if (course.Continuations.empty()) return;
    TrafficNode* before = course.IsRing ? nullptr : NeighbourOf(*course.First);
    TrafficNode* behind = course.IsRing ? nullptr : NeighbourOf(*course.Last);
    const auto roleOf = [](TrafficNode& node) {  // a copy, since the node may go
        return std::apply([](auto... values) { return std::tuple(values...); }, node.Role());
    };
    const auto roleOfFirst = roleOf(*course.First), roleOfLast = roleOf(*course.Last);
    const Quat lookOfFirst = course.First->Owner().Rotation(), lookOfLast = course.Last->Owner().Rotation();
    for (const RoadSegmentCreator* part : course.Continuations) {
        TakeWhatStandsBelow(part->Owner(), course.Drawn->Owner());
        placer.DestroySegment(*part->Owner().Get<RoadSegment>());
    }
    TrafficNode &first = *course.Drawn->TryToGetNode(0), &last = *course.Drawn->TryToGetNode(1);
    first.LeaveNeighbour();
    last.LeaveNeighbour();
    course.Drawn->drawnStreet.SetCustomPath(course.Points);
    first.Role() = roleOfFirst;
    last.Role() = roleOfLast;
    const auto joinAgain = [&](TrafficNode& end, const Quat& look, TrafficNode* neighbour) {
        if (!neighbour) return;
        course.Drawn->MoveTrafficNode(end, end.Owner().Position(), look);
        roads.Join(end, *neighbour);
    };
    joinAgain(first, lookOfFirst, before);
    joinAgain(last, lookOfLast, behind);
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
    // That leads on where the other one ends. Null where both do.
    const CutStreet* JoinedStreet() const {
        const auto leadsOn = [](const CutStreet& street) { return street.Before && street.Behind; };
        const auto& [street, other] = Streets;
        return leadsOn(street) && leadsOn(other) ? nullptr : leadsOn(street) ? &street : &other;
    }
    void Drop(const TrafficNode& end) {
        for (CutStreet& street : Streets) {
            for (std::optional<Piece>* piece : {&street.Before, &street.Behind})
                if (*piece && (*piece)->End == &end) piece->reset();
        }
    }
};

std::vector<Crossing> FindCrossings(const Course& course, const std::vector<Course>& others) {
    std::vector<Crossing> crossings;
    for (const Course& other : others) {
        for (const auto& [place, stretch, otherStretch] : FindMeetings(course, other))
            crossings.push_back({place, {CutAt(course, place, stretch), CutAt(other, place, otherStretch)}});
    }
    return crossings;
}

// Whether this third street would run through the junction.
bool IsInTheWay(const Course& street, const Crossing& crossing, const Arm& arm) {
    const auto isPart = [&](const CutStreet& part) {
        return part.Whole.First == street.First && part.Whole.Last == street.Last;
    };
    if (std::ranges::any_of(crossing.Streets, isPart)) return false;
    const float reach = street.First->CalculatedRouteWidth() + arm.Street->HalfWidth();
    return std::ranges::any_of(std::array{arm.Position, (arm.Position + crossing.Place) * 0.5f},
                               [&](const Vec3& point) { return PathHelper::DistanceTo(street.Points, point) < reach; });
}

struct JunctionPlan {
    std::vector<Arm> Arms;
    std::string Obstacle = {};              // why none fits
    const TrafficNode* ShortEnd = nullptr;  // an open end that leaves no room; without its piece one may fit
};

std::string TooNear(std::string_view what, float metres, float needed) {
    return fmt::format("{} too near ({:.0f} m, and {:.0f} are needed)", what, std::floor(metres), std::ceil(needed));
}

// A message about what a street comes to so soon behind the crossing that these metres are missing.
std::string EndIsTooNear(const Piece& piece, const Vec3& crossing, float missing) {
    const auto isOfJunction = [](const TrafficNode& node) {
        const auto* road = node.Owner().GetInParents<RoadSegmentCreator>();
        return road && road->Arms().size() > 2;
    };
    const auto* roads = piece.End->Owner().GetInParents<RoadParent>();
    const bool isOwnEnd = roads && !piece.IsOpen && !piece.IsGap && !isOfJunction(*piece.End);
    const TrafficNode* next = isOwnEnd ? NextTo(*piece.End, *roads) : nullptr;
    const TrafficNode& end = next ? *next : *piece.End;
    const auto isStop = [](const TrafficNode& node) { return node.trafficNodeType == TrafficNodeType::TrafficPublicStop; };
    const char* what = "the next street is";
    if (piece.IsOpen) what = "an open end is";
    else if (isOfJunction(end)) what = "another junction is";
    else if (isStop(end) || isStop(*piece.End)) what = "a stop is";
    const float metres = Distance(end.Owner().Position(), crossing);
    return TooNear(what, metres, metres + missing);
}

// Shortens the pieces up to the arms of a junction between them.
JunctionPlan LayJunctionArms(Crossing& crossing, const std::vector<Course>& streets) {
    constexpr float Shortest = 12, ShortestOpen = 6;    // metres, so that a bus has room between two junctions
    constexpr float LeastGap = 1, LeastBeforeGap = 13;  // metres behind a junction, and from its middle
    const std::vector<Piece*> pieces = crossing.Pieces();
    std::vector<Arm> arms;
    for (Piece* piece : pieces) {
        const float missing = (piece->IsGap ? LeastBeforeGap : LeastPiece) - piece->Plan.Length();
        if (missing > 0) return {{}, EndIsTooNear(*piece, crossing.Place, missing)};
        const auto toEnd = [&](bool first) { return Distance(piece->Plan.End(first), crossing.Place); };
        arms.push_back({&piece->Plan, toEnd(true) < toEnd(false)});
    }
    if (arms.size() < 3) return {{}, fmt::format("the streets end there, and one has to go on for {:.0f} m", LeastPiece)};
    if (!ArmsLeaveApart(arms)) return {{}, "the angle is too sharp"};
    LayArms(arms, DrawnStreet::Gap);
    const auto pieceOf = [&](const Arm& arm) -> const Piece& {
        return **std::ranges::find(pieces, arm.Street, [](const Piece* one) { return &one->Plan; });
    };
    for (const Arm& arm : arms) {
        const Piece& piece = pieceOf(arm);
        const float length =
            piece.IsGap ? Dot(piece.End->Owner().Position() - arm.Position, arm.Direction) : piece.Plan.Length();
        const float missing = (piece.IsGap ? LeastGap : piece.IsOpen ? ShortestOpen : Shortest) - length;
        if (missing < 0 && (piece.IsGap || piece.Plan.CanBeDriven())) continue;
        return {{},
                missing < 0 ? "a bend is too near" : EndIsTooNear(piece, crossing.Place, missing),
                piece.IsOpen ? piece.End : nullptr};
    }
    for (const CutStreet& street : crossing.Streets) {
        float reach = 0;
        for (const Arm& arm : arms) {
            const bool isOwn =
                (street.Before && arm.Street == &street.Before->Plan) || (street.Behind && arm.Street == &street.Behind->Plan);
            if (isOwn) reach = std::max(reach, Distance(arm.Position, crossing.Place) + DrawnStreet::RoomBesidePlaces);
        }
        float nearest = INFINITY;
        for (const Vec3& place : street.Whole.Places) nearest = std::min(nearest, Distance(place, crossing.Place));
        if (nearest < reach) return {{}, TooNear("parking places are", nearest, reach)};
    }
    const auto isBlocked = [&](const Arm& arm) {
        return std::ranges::any_of(streets, [&](const Course& street) { return IsInTheWay(street, crossing, arm); });
    };
    if (std::ranges::any_of(arms, isBlocked)) return {{}, "a third street is too near"};
    return {std::move(arms)};
}

// Shortens the pieces, and drops open ends that are too short for it.
JunctionPlan MakeRoomForJunction(Crossing& crossing, const std::vector<Course>& streets) {
    Crossing asDrawn = crossing;
    JunctionPlan plan = LayJunctionArms(crossing, streets);
    while (plan.ShortEnd) {
        asDrawn.Drop(*plan.ShortEnd);
        crossing = asDrawn;
        if (crossing.Pieces().size() < 3) break;  // what the end lacks is the obstacle
        plan = LayJunctionArms(crossing, streets);
    }
    return plan;
}

bool LayJunction(Crossing& crossing, const std::vector<Course>& streets, RoadSegmentPlacer& placer, RoadParent& roads) {
    const std::vector<Arm> arms = MakeRoomForJunction(crossing, streets).Arms;
    RoadSegmentCreator* junction = arms.empty() ? nullptr : placer.AddRoadSegmentCreator(crossing.Place);
    if (!junction) return false;
    BuildCrossing(*junction, arms);
    ParkedRows rows;
    for (const CutStreet& street : crossing.Streets) {
        if (street.Whole.Drawn) rows.TakeFrom(*street.Whole.Drawn);
        for (RoadSegmentCreator* part : street.Whole.Continuations) rows.TakeFrom(*part);
    }
    for (CutStreet& street : crossing.Streets) {
        TakeContinuations(street.Whole, placer, roads);
        Shorten(street);
        if (street.Whole.IsRing) roads.Join(*street.Whole.Drawn->TryToGetNode(0), *street.Rest->TryToGetNode(1));
    }
    const std::vector<Piece*> pieces = crossing.Pieces();
    const CutStreet* joined = crossing.JoinedStreet();
    for (size_t i = 0; i < arms.size(); ++i) {
        const auto piece = std::ranges::find(pieces, arms[i].Street, [](const Piece* one) { return &one->Plan; });
        TrafficNode& arm = *junction->TryToGetNode(static_cast<int>(i));
        arm.continuesStreet = joined && (*piece == &*joined->Before || *piece == &*joined->Behind);
        roads.Join(arm, *(*piece)->End);
    }
    std::vector<RoadSegmentCreator*> parts;
    for (const CutStreet& street : crossing.Streets) {
        for (RoadSegmentCreator* part : {street.Whole.Drawn, street.Rest})
            if (part) parts.push_back(part);
    }
    rows.PutBeside(parts);
    return true;
}

// Gives the cut street, or none.
std::optional<CutStreet> LayFirstJunction(RoadSegmentCreator& street, RoadSegmentPlacer& placer) {
    auto* roads = street.Owner().GetInParents<RoadParent>();
    for (const RingIsOpen ring : {RingIsOpen::BetweenStreets, RingIsOpen::Opposite}) {
        const Courses courses = roads ? FindCourses(street, *roads, ring) : Courses();
        if (!courses.Own) return std::nullopt;
        for (Crossing& crossing : FindCrossings(*courses.Own, courses.Others))
            if (LayJunction(crossing, courses.Others, placer, *roads)) return crossing.Streets[0];
        if (!courses.HasRing()) break;
    }
    return std::nullopt;
}

// What is left of a street on either side of a junction.
std::vector<Course> PartsOf(const CutStreet& street) {
    std::vector<Course> parts;
    if (street.Whole.IsRing) {  // it leads from the junction round to it
        Course& part = parts.emplace_back(street.Whole);
        part.IsRing = false;
        part.Points = street.Behind->Plan.Points;
        std::ranges::copy(street.Before->Plan.Points, std::back_inserter(part.Points));
        return parts;
    }
    for (const bool isBefore : {true, false}) {
        const std::optional<Piece>& piece = isBefore ? street.Before : street.Behind;
        if (!piece || piece->Plan.Points.size() < 2) continue;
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

// Plans a junction, and then those on either side of it. Gives the first crossing that has no room for one. On a ring, that may
// only be so until another one has got its junction, and the ring is open there.
std::optional<StreetWithoutRoom> PlanJunctionsAlong(const Course& course, std::vector<Course>& others,
                                                    std::vector<PlannedJunction>& junctions) {
    std::vector<Crossing> crossings = FindCrossings(course, others);
    if (crossings.empty()) return std::nullopt;
    std::vector<JunctionPlan> plans;
    for (Crossing& one : crossings) {
        plans.push_back(MakeRoomForJunction(one, others));
        if (plans.back().Obstacle.empty()) break;
    }
    if (!plans.back().Obstacle.empty()) return StreetWithoutRoom{crossings.front().Place, plans.front().Obstacle};
    const Crossing& crossing = crossings[plans.size() - 1];
    const std::vector<Arm>& arms = plans.back().Arms;
    const auto lengthOf = [&](const Arm& arm) { return Distance(arm.Street->End(arm.ByEnd), crossing.Place); };
    junctions.push_back({crossing.Place, std::ranges::max(arms | std::views::transform(lengthOf))});
    const auto& [street, other] = crossing.Streets;
    std::erase_if(others, [&](const Course& one) { return one.Points == other.Whole.Points; });
    std::ranges::copy(PartsOf(other), std::back_inserter(others));
    for (const Course& part : PartsOf(street))
        if (const auto found = PlanJunctionsAlong(part, others, junctions)) return found;
    return std::nullopt;
}

}  // namespace

std::optional<StreetWithoutRoom> FindPlaceWithoutRoom(RoadSegmentCreator& street) {
    const auto* roads = street.Owner().GetInParents<RoadParent>();
    if (!roads || !street.drawnStreet.CustomPath()) return std::nullopt;
    std::vector<PlannedJunction> junctions;
    for (const RingIsOpen ring : {RingIsOpen::BetweenStreets, RingIsOpen::Opposite}) {
        Courses courses = FindCourses(street, *roads, ring);
        if (!courses.Own) break;
        const bool isLastWay = ring == RingIsOpen::Opposite || !courses.HasRing();
        const std::vector<Vec3> line = PathHelper::ControlPoints(*street.drawnStreet.CustomPath());
        junctions.clear();
        const auto found = PlanJunctionsAlong(*courses.Own, courses.Others, junctions);
        // The streets that this one continues may cross others, too.
        const bool isOwn = found && (courses.Own->IsRing || PathHelper::DistanceTo(line, found->Place) < LeastPiece);
        if (!isOwn) break;
        if (isLastWay) return found;
    }
    // The street may also lie across a junction or a street that cannot be cut, or beside one.
    std::vector<PathWithin> paths = FindPathsWithin(street, roads->Owner().GetAllInChildren<RoadSegment>());
    std::erase_if(paths, [&](const PathWithin& path) {
        return std::ranges::any_of(junctions, [&](const PlannedJunction& junction) {
            return junction.Holds(path.First) && junction.Holds(path.Last);
        });
    });
    if (paths.empty()) return std::nullopt;
    const PathWithin& path = *std::ranges::max_element(paths, {}, &PathWithin::Crosses);
    constexpr const char* Fixed = "there is a junction, or a lane that was made by hand or closed to some";
    return StreetWithoutRoom{path.Middle(), path.Crosses ? Fixed : ""};
}

std::optional<Bridge> FindBridge(const RoadSegmentCreator& street) {
    const auto* roads = street.Owner().GetInParents<RoadParent>();
    const Path* middle = street.drawnStreet.CustomPath();
    if (!roads || !middle) return std::nullopt;
    const std::vector<Vec3> points = PathHelper::ControlPoints(*middle);
    const auto findAcross = [&](const Vec3& a, const Vec3& b) -> std::optional<Bridge> {
        for (size_t i = 1; i < points.size(); ++i) {
            const auto other = VectorExtensions::FindSegmentCrossing(points[i - 1], points[i], a, b, /*flat=*/false);
            const auto own = VectorExtensions::FindSegmentCrossing(a, b, points[i - 1], points[i], /*flat=*/false);
            if (own && other && std::abs(own->y - other->y) >= Headroom) return Bridge{*own, std::abs(own->y - other->y)};
        }
        return std::nullopt;
    };
    for (const RoadSegment* segment : roads->Owner().GetAllInChildren<RoadSegment>()) {
        if (&segment->Owner() == &street.Owner()) continue;
        for (const PathLine& lane : PathLinesOf(*segment)) {
            for (size_t i = 1; i < lane.Points.size(); ++i)
                if (const auto bridge = findAcross(lane.Points[i - 1], lane.Points[i])) return bridge;
        }
    }
    return std::nullopt;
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

// The drawn street of a node, unless its lanes were made one by one.
static RoadSegmentCreator* DrawnStreetOf(const TrafficNode& end) {
    auto* street = end.Owner().GetInParents<RoadSegmentCreator>();
    return street && street->drawnStreet.CustomPath() ? street : nullptr;
}

// Nearly an arc of a circle, as a cubic Bézier curve; a straight line between ends that lie in line. The arc ends before the
// gap, so that the street crosses that straight.
static std::vector<Vec3> ArcBetween(const TrafficNode& from, const TrafficNode& to, float gap) {
    constexpr float Step = 4, Lead = 2, Straight = 0.995f;  // metres; a cosine, above that at which two ends are in line
    const Vec3 out = from.Owner().Forward(), in = to.Owner().Forward();
    const Vec3 first = from.Owner().Position(), last = to.Owner().Position() + in * gap;
    const Vec3 way = Normalized(Flat(last - first));
    if (std::min(Dot(way, out), -Dot(way, in)) > Straight) return {first, last};
    const Vec3 endOfArc = last + in * Lead;
    const float length = Distance(first, endOfArc), quarterTurn = std::acos(std::clamp(-Dot(out, in), -1.0f, 1.0f)) / 4;
    const float leg = length / (3 * std::cos(quarterTurn) * std::cos(quarterTurn));
    const int steps = static_cast<int>(std::ceil(length / Step));
    std::vector<Vec3> arc;
    for (int i = 0; i <= steps; ++i) {
        const float t = static_cast<float>(i) / static_cast<float>(steps);
        arc.push_back(Bezier::CalculateQuadBezierPoint(t, first, first + out * leg, endOfArc + in * leg, endOfArc));
    }
    arc.push_back(last);
    return arc;
}

void TakeStreetBehind(RoadSegmentCreator& street, RoadSegmentCreator& other, RoadSegmentPlacer& placer) {
    constexpr float Straight = 0.5f;  // degrees
    const auto settingsOf = [](const RoadSegmentCreator& one) {
        return std::tuple(one.straightRoadPathSpeedLimit, one.straightRoadPriority, one.drawnStreet.addAlongLine,
                          one.drawnStreet.lineNodeOffset);
    };
    auto* roads = street.Owner().GetInParents<RoadParent>();
    if (!roads) return;
    std::optional<Course> course = DrawnCourse(street, *roads), next = DrawnCourse(other, *roads);
    if (!course || !next || settingsOf(street) != settingsOf(other)) return;
    std::vector<Course> others{*next};
    Lengthen(*course, others, *roads, RingIsOpen::BetweenStreets);
    if (course->IsRing) return;
    TakeContinuations(*course, placer, *roads);
    street.drawnStreet.StripNodes(Straight, /*minStripDistance=*/0);
}

// The part of a street from which a junction was removed. Its ends are where the two streets began.
struct Hole {
    Vec3 Place, First, Last;
};

// Behind a junction, a street begins with a few metres that only give the direction of the arm. The legs of a corner are the
// stretches beyond, unless none of these is long enough to tell.
enum class LegsOfCorner { Drawn, OfArms };

// The street with a bend between the ends of these two lines, which rounds a corner as if that had just been drawn. None where
// the junction or one of the last points lies beside such a bend, since the street was another one then.
static std::optional<std::vector<Vec3>> WithBendBetween(const DrawnStreet& street, std::span<const Vec3> before,
                                                        std::span<const Vec3> behind, const Vec3& junction, LegsOfCorner legs) {
    constexpr float LongestOfArc = 10, Farthest = 100;  // metres: of a stretch, and to the corner
    const float shortestLeg = legs == LegsOfCorner::Drawn ? LongestOfArc : 0;
    float least = 1;  // metre beside the bend
    std::optional<std::vector<Vec3>> found;
    const auto isOnArc = [](std::span<const Vec3> line, size_t i) {  // whose last points went with the junction
        return i + 2 >= line.size() || Distance(line[i], line[i + 1]) < LongestOfArc;
    };
    for (size_t i = before.size() - 1; i > 0 && isOnArc(before, i); --i) {
        for (size_t j = behind.size() - 1; j > 0 && isOnArc(behind, j); --j) {
            const Vec3 in = before[i] - before[i - 1], out = behind[j] - behind[j - 1];
            if (std::min(Length(in), Length(out)) < shortestLeg) continue;
            const std::optional<Vec3> corner =
                VectorExtensions::FindSegmentCrossing(before[i], before[i] + Normalized(in) * Farthest, behind[j],
                                                      behind[j] + Normalized(out) * Farthest, /*flat=*/false);
            if (!corner) continue;
            const std::array sharp{before[i - 1], *corner, behind[j - 1]};
            const std::vector<Vec3> bend = street.Rounded(sharp);
            std::vector<Vec3> known{junction};
            std::ranges::copy(before.subspan(i), std::back_inserter(known));
            std::ranges::copy(behind.subspan(j), std::back_inserter(known));
            const float aside =
                std::ranges::max(known | std::views::transform([&](const Vec3& point) {
                                     return std::min(PathHelper::DistanceTo(bend, point), PathHelper::DistanceTo(sharp, point));
                                 }));
            if (aside >= least) continue;
            least = aside;
            found.emplace(before.begin(), before.begin() + static_cast<std::ptrdiff_t>(i) - 1);
            std::ranges::copy(bend, std::back_inserter(*found));
            std::ranges::copy(behind.first(j - 1) | std::views::reverse, std::back_inserter(*found));
        }
    }
    return found;
}

static std::optional<std::vector<Vec3>> LineAsDrawn(const DrawnStreet& street, Hole hole, LegsOfCorner legs) {
    const float lead = legs == LegsOfCorner::Drawn ? 3 : 0.1f;  // metres that are left out
    const std::vector<Vec3> line = street.Line();
    float first = PathHelper::MetresAlong(line, hole.First), last = PathHelper::MetresAlong(line, hole.Last);
    if (first > last) {
        std::swap(first, last);
        std::swap(hole.First, hole.Last);
    }
    std::vector<Vec3> before, behind;
    float way = 0;
    for (size_t i = 0; i < line.size(); ++i) {
        if (i > 0) way += Distance(line[i - 1], line[i]);
        if (way < first - lead) before.push_back(line[i]);
        if (way > last + lead) behind.push_back(line[i]);
    }
    std::ranges::reverse(behind);
    before.push_back(hole.First);
    behind.push_back(hole.Last);
    JoinStretches(before);
    JoinStretches(behind);
    return WithBendBetween(street, before, behind, hole.Place, legs);
}

// In place of a junction, the street that ended before one arm is led to what lies before the other. Parking places are put
// back there afterwards.
static void LeadThrough(RoadSegmentCreator& junction, TrafficNode& end, TrafficNode& next, const std::vector<Vec3>& places,
                        RoadSegmentPlacer& placer) {
    constexpr float RoomToBend = 20;  // metres that a wide bend takes from the next street of a ring
    auto* roads = junction.Owner().GetInParents<RoadParent>();
    RoadSegmentCreator *street = DrawnStreetOf(end), *other = DrawnStreetOf(next);
    const Hole hole{junction.Owner().Position(), end.Owner().Position(), next.Owner().Position()};
    placer.DestroySegment(*junction.Owner().Get<RoadSegment>());
    if (!street) return roads->Join(end, next);
    std::vector<Vec3> line = PathHelper::ControlPoints(*street->drawnStreet.CustomPath());
    const bool isFirst = street->GetNodeIndex(end) == 0;
    TrafficNode& farEnd = *street->TryToGetNode(isFirst ? 1 : 0);
    TrafficNode* beyond = NeighbourOf(farEnd);
    if (isFirst) std::ranges::reverse(line);
    line.pop_back();
    const std::vector<Vec3> bend = ArcBetween(end, next, DrawnStreet::Gap);
    std::ranges::copy(bend, std::back_inserter(line));
    if (isFirst) std::ranges::reverse(line);
    street->drawnStreet.SetCustomPath(line);
    if (beyond) roads->Join(farEnd, *beyond);
    roads->Join(end, next);
    if (!other) return;
    const Ref rest = *other;
    const bool isRing = beyond && DrawnStreetOf(*beyond) == other;
    TakeStreetBehind(*street, *other, placer);
    if (rest && !isRing) return;
    std::optional<StreetSeam> seam = rest ? StreetSeam::At(end) : std::nullopt;
    if (seam) seam->MoveOn(RoomToBend, places);
    const bool isStraight = bend.size() == 2;
    std::optional<std::vector<Vec3>> drawn = LineAsDrawn(street->drawnStreet, hole, LegsOfCorner::Drawn);
    if (!drawn && !isStraight) drawn = LineAsDrawn(street->drawnStreet, hole, LegsOfCorner::OfArms);
    if (drawn) street->drawnStreet.SetCustomPath(*drawn);
}

// The middle of that straight stretch which lies nearest to the middle of the street, if it can be cut there.
static Vec3 PlaceToOpen(const RoadSegmentCreator& street, std::span<const Vec3> places) {
    std::vector<Vec3> line = street.drawnStreet.Line();
    JoinStretches(line);
    const float half = PathHelper::LengthOf(line) / 2;
    float nearest = INFINITY;
    Vec3 best = PathHelper::PointAlong(line, half);
    for (size_t i = 1; i < line.size(); ++i) {
        const Vec3 place = (line[i - 1] + line[i]) * 0.5f;
        const float away = std::abs(PathHelper::MetresAlong(line, place) - half);
        if (away >= nearest || !StreetSeam::FindBend(line, place, DrawnStreet::Gap).empty() ||
            !DrawnStreet::PlanCut(line, places, place, DrawnStreet::Gap).Obstacle.empty())
            continue;
        nearest = away;
        best = place;
    }
    return best;
}

// A street that leads from one arm round to the other becomes two, since no segment is its own neighbour. False where it
// cannot. Its parking places are taken out for now.
static bool OpenRing(const TrafficNode& arm, const TrafficNode& other, std::span<const Vec3> places) {
    RoadSegmentCreator* street = DrawnStreetOf(*NeighbourOf(arm));
    if (!street || DrawnStreetOf(*NeighbourOf(other)) != street) return true;
    const RoadSegmentCreator* rest = street->drawnStreet.CutCustomPath(PlaceToOpen(*street, places));
    if (rest) street->Owner().GetInParents<RoadParent>()->Join(*street->TryToGetNode(1), *rest->TryToGetNode(0));
    return rest;
}

// Whether two arms of a junction become one street when the third arm goes. On a small ring, a side street lies nearly
// opposite to either arm of the ring, too.
static bool IsOneStreet(const TrafficNode& arm, const TrafficNode& other, const TrafficNode& third) {
    constexpr float SharpestTurn = -0.3f, Slack = 0.3f;  // cosines between two arms
    const auto between = [](const TrafficNode& a, const TrafficNode& b) {
        return Dot(a.Owner().Forward(), b.Owner().Forward());
    };
    const float cosine = between(arm, other);
    return arm.isOneWay == other.isOneWay && cosine < SharpestTurn &&
           cosine < std::min(between(arm, third), between(other, third)) + Slack;
}

// The street that led through a junction by these arms is whole again. False where it cannot be.
static bool ReplaceByStreet(RoadSegmentCreator& junction, const TrafficNode& arm, const TrafficNode& other,
                            RoadSegmentPlacer& placer) {
    auto* roads = junction.Owner().GetInParents<RoadParent>();
    ParkedRows rows;
    std::vector<Vec3> places;
    for (const TrafficNode* end : {&arm, &other}) {
        auto* street = NeighbourOf(*end)->Owner().GetInParents<RoadSegmentCreator>();
        if (!street || street->drawnStreet.Line().empty()) continue;
        std::ranges::copy(PlacesOf(*street), std::back_inserter(places));
        rows.TakeFrom(*street);
    }
    const auto replace = [&] {
        if (!OpenRing(arm, other, places)) return false;
        TrafficNode *end = NeighbourOf(arm), *next = NeighbourOf(other);
        if (!DrawnStreetOf(*end)) std::swap(end, next);
        if (!DrawnStreetOf(*end) && !AreInLine(*end, *next)) return false;
        LeadThrough(junction, *end, *next, places, placer);
        return true;
    };
    const bool isReplaced = replace();
    std::vector<RoadSegmentCreator*> streets = roads->Owner().GetAllInChildren<RoadSegmentCreator>();
    std::erase_if(streets, [](const RoadSegmentCreator* street) { return !street->drawnStreet.CustomPath(); });
    rows.PutBeside(streets);
    return isReplaced;
}

bool ReplaceByBend(RoadSegmentCreator& junction, RoadSegmentPlacer& placer) {
    std::vector<TrafficNode*> arms = junction.Arms();
    std::ranges::reverse(arms);  // those of the older street come first
    if (arms.size() < 3 || junction.HasParkingPlaces() || !std::ranges::all_of(arms, &TrafficNode::goesWithStreet))
        return false;
    const bool isKnown = std::ranges::count_if(arms, &TrafficNode::continuesStreet) == 2;
    const auto leadsThrough = [&](const TrafficNode* arm, const TrafficNode* other) {
        if (!NeighbourOf(*arm) || !NeighbourOf(*other) || arm->isOneWay != other->isOneWay) return false;
        if (isKnown) return arm->continuesStreet && other->continuesStreet;  // also at a corner, where it turns most
        return std::ranges::all_of(arms, [&](const TrafficNode* third) {
            return third == arm || third == other || IsOneStreet(*arm, *other, *third);
        });
    };
    for (size_t i = 1; i < arms.size(); ++i) {
        for (size_t j = 0; j < i; ++j) {
            if (!leadsThrough(arms[i], arms[j])) continue;
            return !AreInLine(*NeighbourOf(*arms[i]), *NeighbourOf(*arms[j])) &&
                   ReplaceByStreet(junction, *arms[i], *arms[j], placer);
        }
    }
    return false;
}

void RemoveArm(TrafficNode& arm, RoadSegmentPlacer& placer) {
    auto* junction = arm.Owner().GetInParents<RoadSegmentCreator>();
    if (!junction || junction->HasParkingPlaces()) return;
    std::vector<TrafficNode*> others = junction->Arms();
    std::erase(others, &arm);
    const auto removeOnlyArm = [&] {
        junction->DestroyNode(arm);
        junction->RebuildJunction();
    };
    if (others.size() > 2) return removeOnlyArm();
    if (!std::ranges::all_of(others, &TrafficNode::goesWithStreet)) return;
    if (std::erase_if(others, [](const TrafficNode* other) { return !NeighbourOf(*other); }) > 0 || others.size() < 2)
        return placer.DestroySegment(*junction->Owner().Get<RoadSegment>());
    const bool isKnown = others[0]->continuesStreet && others[1]->continuesStreet;      // also at a corner, where it turns most
    if (!isKnown && !IsOneStreet(*others[0], *others[1], arm)) return removeOnlyArm();  // it is a corner now
    ReplaceByStreet(*junction, *others[0], *others[1], placer);
}

}  // namespace city
