#include "city/road/StreetJunctions.h"

#include "city/road/DrawnEnd.h"
#include "city/road/LaneRules.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/PathLines.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/parking/ParkedRows.h"
#include "city/road/segments/KeptStretches.h"
#include "city/road/segments/StreetBend.h"
#include "city/road/segments/StreetCourses.h"
#include "city/road/splines/StreetPlan.h"
#include "city/utility/VectorExtensions.h"

#include <ranges>

namespace city {

namespace {

constexpr float LeastPiece = 24;  // metres from the middle of a junction; of an open end, less than that goes

// What lies on one side of the crossing.
struct Piece {
    StreetPlan Plan;
    TrafficNode* End = nullptr;  // that the junction is joined to
    bool IsGap = false;          // before another street that leads on, so it may be short
    bool IsOpen = false;         // and goes where it is too short
    // The junction that is planned before that node.
    std::optional<Vec3> NextJunction = {};
};

struct CutStreet {
    StreetCourse Whole;
    std::optional<Piece> Before, Behind;  // none where it only led up to the other street
    RoadSegmentCreator* Rest = nullptr;   // the segment of the latter, once it is cut
};

StreetPlan PlanOf(std::vector<Vec3> points, const TrafficNode& end, bool runsBack) {
    return {.Points = std::move(points),
            .Lanes = end.laneCount,
            .LaneWidth = end.laneWidth,
            .DividerWidth = end.DividerWidth(),
            .IsOneWay = end.isOneWay,
            .RunsBack = runsBack};
}

// Where a drawn street is too short for a junction up to another one, such as a one-way street, that one leads to the junction
// in its place. None where it has to stay.
std::optional<Piece> PieceOfNextStreet(const StreetCourse& course, std::vector<Vec3> points, const TrafficNode& end) {
    constexpr float InLine = 0.99f;  // a cosine
    const float length = PathHelper::LengthOf(points), rest = PathHelper::LengthOf(course.Points) - length;
    if (!course.Drawn || course.IsRing || length >= LeastPiece || rest < LeastPiece || IsStop(&end)) return std::nullopt;
    const bool isFirst = &end == course.First;
    if (isFirst ? course.FirstJunction : course.LastJunction) return std::nullopt;
    TrafficNode* next = NextTo(end, *course.Drawn->Owner().GetInParents<RoadParent>());
    if (!next || IsStop(next) || !DrawnEnd::Of(next)) return std::nullopt;
    const Vec3 place = next->Owner().Position(), crossing = isFirst ? points.back() : points.front();
    if (Dot(NormalizedSafe(Flat(crossing - place)), next->Owner().Forward()) < InLine) return std::nullopt;
    (isFirst ? points.front() : points.back()) = place;
    return Piece{PlanOf(std::move(points), *next, next->isEndOfOneWay != isFirst), next, /*IsGap=*/true};
}

std::optional<Piece> PieceOf(const StreetCourse& course, std::vector<Vec3> points, TrafficNode& end, bool isOpen) {
    if (!isOpen)
        if (std::optional<Piece> next = PieceOfNextStreet(course, points, end)) return next;
    StreetPlan plan = PlanOf(std::move(points), end, course.RunsBack);
    if (isOpen && plan.Length() < LeastPiece) return std::nullopt;
    const auto* next = course.Drawn ? nullptr : end.Owner().GetInParents<RoadSegmentCreator>();
    const std::optional<Vec3>& junction = &end == course.First ? course.FirstJunction : course.LastJunction;
    return Piece{std::move(plan), &end, /*IsGap=*/next && next->Arms().size() < 3, isOpen, junction};
}

CutStreet CutAt(const StreetCourse& course, const Vec3& crossing, size_t stretch) {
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
    const bool hasBefore = street.Before && !street.Before->IsGap, hasBehind = street.Behind && !street.Behind->IsGap;
    if (!hasBefore || !hasBehind) {
        Piece& left = hasBefore ? *street.Before : *street.Behind;
        const int cut = hasBefore ? 1 : 0;
        drawn.TryToGetNode(cut)->LeaveNeighbour();
        drawn.drawnStreet.SetCustomPath(left.Plan.Points);
        left.End = drawn.TryToGetNode(cut);
        return;
    }
    RoadSegmentCreator& rest = drawn.drawnStreet.SplitInto(street.Before->Plan.Points, street.Behind->Plan.Points);
    street.Before->End = drawn.TryToGetNode(1);
    street.Behind->End = rest.TryToGetNode(0);
    street.Rest = &rest;
}

struct Crossing : StreetMeeting {
    std::array<CutStreet, 2> Streets;  // the second one is the other street

    std::vector<Piece*> Pieces() {
        std::vector<Piece*> pieces;
        for (CutStreet& street : Streets) {
            for (std::optional<Piece>* piece : {&street.Before, &street.Behind})
                if (*piece) pieces.push_back(&**piece);
        }
        return pieces;
    }
    // The street that leads on where the other one ends. Null where both lead on.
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

std::vector<Crossing> FindCrossings(const StreetCourse& course, const std::vector<StreetCourse>& others) {
    std::vector<Crossing> crossings;
    for (const StreetCourse& other : others) {
        for (const StreetMeeting& at : FindMeetings(course, other))
            crossings.push_back({at, {CutAt(course, at.Place, at.Stretch), CutAt(other, at.Place, at.OtherStretch)}});
    }
    return crossings;
}

// Whether both streets meet once more where one of them would have become part of the junction.
bool HoldsAnotherMeeting(const Crossing& crossing) {
    constexpr float Aside = 2;  // metres, as an arm may lie beside a bend
    const auto isLeft = [](const CutStreet& street, const Vec3& place) {
        return std::ranges::any_of(std::array{&street.Before, &street.Behind}, [&](const std::optional<Piece>* piece) {
            return *piece && PathHelper::DistanceTo((*piece)->Plan.Points, place) < Aside;
        });
    };
    const auto& [street, other] = crossing.Streets;
    return std::ranges::any_of(FindMeetings(street.Whole, other.Whole), [&](const StreetMeeting& meeting) {
        return meeting != crossing && !(isLeft(street, meeting.Place) && isLeft(other, meeting.Place));
    });
}

struct JunctionPlan {
    std::vector<Arm> Arms;
    std::string Obstacle = {};              // why none fits
    const TrafficNode* ShortEnd = nullptr;  // an open end that leaves no room; without its piece one may fit
};

std::string TooNear(std::string_view what, float metres, float needed) {
    return fmt::format("{} too near ({:.0f} m, and {:.0f} are needed)", what, std::floor(metres), std::ceil(needed));
}

std::vector<Arm> ArmsAt(const Vec3& crossing, const std::vector<Piece*>& pieces) {
    std::vector<Arm> arms;
    for (Piece* piece : pieces) {
        const auto toEnd = [&](bool first) { return Distance(piece->Plan.End(first), crossing); };
        arms.push_back({&piece->Plan, toEnd(true) < toEnd(false)});
    }
    return arms;
}

const Piece& PieceBehind(const Arm& arm, const std::vector<Piece*>& pieces) {
    return **std::ranges::find(pieces, arm.Street, [](const Piece* one) { return &one->Plan; });
}

// By which too little of a street is left behind its arm of the junction. Negative: it is longer than it has to be.
float MetresMissing(const Piece& piece, const Arm& arm) {
    constexpr float Shortest = 12, ShortestOpen = 6;  // metres, so that a bus has room between two junctions
    constexpr float LeastGap = 1;
    constexpr float Spare = 0.01f;  // streets are drawn at whole metres, and often leave exactly as much as is needed
    if (piece.IsGap) return LeastGap - Spare - Dot(piece.End->Owner().Position() - arm.Position, arm.Direction);
    return (piece.IsOpen ? ShortestOpen : Shortest) - Spare - piece.Plan.Length();
}

// The same before any arm is laid. An arm may not fit on a short piece at all, so all of them are laid on longer ones.
float MetresMissing(Crossing crossing, const TrafficNode& end) {
    constexpr float More = 100;
    const auto longer = [](const Vec3& last, const Vec3& before) { return last + Normalized(last - before) * More; };
    for (auto& [whole, before, behind, rest] : crossing.Streets) {
        if (before) before->Plan.Points.front() = longer(whole.Points.front(), whole.Points[1]);
        if (behind) behind->Plan.Points.back() = longer(whole.Points.back(), whole.Points[whole.Points.size() - 2]);
    }
    const std::vector<Piece*> pieces = crossing.Pieces();
    std::vector<Arm> arms = ArmsAt(crossing.Place, pieces);
    LayArms(arms, DrawnStreet::Gap);
    const Piece& piece = **std::ranges::find(pieces, &end, &Piece::End);
    return MetresMissing(piece, *std::ranges::find(arms, &piece.Plan, &Arm::Street)) + (piece.IsGap ? 0 : More);
}

// A message about what a street comes to so soon behind the crossing that these metres are missing.
std::string EndIsTooNear(const Piece& piece, const Vec3& crossing, float missing) {
    const auto tooNear = [&](const char* what, const Vec3& place) {
        const float metres = Distance(place, crossing);
        return TooNear(what, metres, metres + missing);
    };
    if (piece.NextJunction) return tooNear("another junction is", *piece.NextJunction);
    const auto junctionOf = [](const TrafficNode& node) {
        const auto* road = node.Owner().GetInParents<RoadSegmentCreator>();
        return road && road->Arms().size() > 2 ? road : nullptr;
    };
    const auto* roads = piece.End->Owner().GetInParents<RoadParent>();
    const bool isOwnEnd = roads && !piece.IsOpen && !piece.IsGap && !junctionOf(*piece.End);
    const TrafficNode* next = isOwnEnd ? NextTo(*piece.End, *roads) : nullptr;
    const TrafficNode& end = next ? *next : *piece.End;
    if (piece.IsOpen) return tooNear("an open end is", end.Owner().Position());
    if (const auto* junction = junctionOf(end)) return tooNear("another junction is", junction->Owner().Position());
    const bool isStop = IsStop(piece.End) || IsStop(NeighbourOf(*piece.End));  // it lies on one side only
    return tooNear(isStop ? "a stop is" : "the next street is", end.Owner().Position());
}

// A message about the parking places of a street that lie where its arms would. Empty: there are none.
std::string PlacesAreTooNear(const CutStreet& street, const std::vector<Arm>& arms, const Vec3& crossing) {
    const auto isOn = [](const std::optional<Piece>& piece, const Arm& arm) { return piece && arm.Street == &piece->Plan; };
    float reach = 0, nearest = INFINITY;
    for (const Arm& arm : arms) {
        if (isOn(street.Before, arm) || isOn(street.Behind, arm))
            reach = std::max(reach, Distance(arm.Position, crossing) + DrawnStreet::RoomBesidePlaces);
    }
    for (const Vec3& place : street.Whole.Places)
        nearest = std::min(nearest, MetresToPlace(street.Whole.Points, crossing, place));
    if (nearest >= reach) return {};
    return TooNear("parking places are", nearest, reach) + ". They can go first: pick one, and \"Remove the line\"";
}

// Shortens the pieces up to the arms of a junction between them.
JunctionPlan LayJunctionArms(Crossing& crossing) {
    constexpr float LeastBeforeGap = 13;  // metres from the middle
    const Crossing asDrawn = crossing;
    const std::vector<Piece*> pieces = crossing.Pieces();
    const Piece* shortest = nullptr;
    float mostMissing = 0;
    for (const Piece* piece : pieces) {
        const float missing = (piece->IsGap ? LeastBeforeGap : LeastPiece) - piece->Plan.Length();
        const float withArm = missing > 0 ? std::max(missing, MetresMissing(asDrawn, *piece->End)) : 0;
        if (withArm > mostMissing) shortest = piece, mostMissing = withArm;
    }
    if (shortest) return {{}, EndIsTooNear(*shortest, crossing.Place, mostMissing)};
    std::vector<Arm> arms = ArmsAt(crossing.Place, pieces);
    if (arms.size() < 3) return {{}, fmt::format("the streets end there, and one has to go on for {:.0f} m", LeastPiece)};
    if (!ArmsLeaveApart(arms)) return {{}, "the angle is too sharp"};
    const bool haveRoom = LayArms(arms, DrawnStreet::Gap);
    constexpr const char* BendsAlong = "one of the two bends along the other";
    if (!ArmsLeaveApart(arms)) return {{}, BendsAlong};
    for (const Arm& arm : arms) {
        const Piece& piece = PieceBehind(arm, pieces);
        const TrafficNode* shortEnd = piece.IsOpen ? piece.End : nullptr;
        if (MetresMissing(piece, arm) >= 0)
            return {{}, EndIsTooNear(piece, crossing.Place, MetresMissing(asDrawn, *piece.End)), shortEnd};
        if (!piece.IsGap && !piece.Plan.CanBeDriven()) return {{}, "a bend is too near", shortEnd};
    }
    if (!haveRoom) return {{}, BendsAlong};
    for (const CutStreet& street : crossing.Streets) {
        if (std::string obstacle = PlacesAreTooNear(street, arms, crossing.Place); !obstacle.empty())
            return {{}, std::move(obstacle)};
    }
    if (HoldsAnotherMeeting(crossing)) return {{}, "the two meet again right beside it"};
    return {std::move(arms)};
}

// Shortens the pieces, and drops open ends that are too short for it.
JunctionPlan MakeRoomForJunction(Crossing& crossing) {
    Crossing asDrawn = crossing;
    JunctionPlan plan = LayJunctionArms(crossing);
    while (plan.ShortEnd) {
        asDrawn.Drop(*plan.ShortEnd);
        crossing = asDrawn;
        if (crossing.Pieces().size() < 3) break;  // what the end lacks is the obstacle
        plan = LayJunctionArms(crossing);
    }
    return plan;
}

// What the junction takes out of a street that bends there. Empty where that is straight, or ends.
std::vector<Vec3> BendTakenFrom(const CutStreet& street) {
    if (!street.Before || !street.Behind) return {};
    const std::vector<Vec3>& whole = street.Whole.Bent.empty() ? street.Whole.Points : street.Whole.Bent;
    const auto hasMoved = [&](const Vec3& point) { return PathHelper::DistanceTo(whole, point) > 0.01f; };
    const auto metresKept = [&](auto points) {  // up to the last of these that lies where the street did
        const auto moved = std::ranges::find_if(points, hasMoved);
        return PathHelper::MetresAlong(whole, *(moved == points.begin() ? moved : std::prev(moved)));
    };
    const float first = metresKept(std::span(street.Before->Plan.Points));
    const float last = metresKept(std::span(street.Behind->Plan.Points) | std::views::reverse);
    const std::vector<Vec3> bend = PathHelper::PartOf(whole, first, last);
    return bend.size() > 2 ? bend : std::vector<Vec3>();
}

bool LayJunction(Crossing& crossing, RoadSegmentPlacer& placer, RoadParent& roads) {
    const std::vector<Arm> arms = MakeRoomForJunction(crossing).Arms;
    RoadSegmentCreator* junction = arms.empty() ? nullptr : placer.AddRoadSegmentCreator(crossing.Place);
    if (!junction) return false;
    BuildCrossing(*junction, arms);
    for (const CutStreet& street : crossing.Streets) {
        if (junction->bendBefore.empty()) junction->bendBefore = BendTakenFrom(street);
    }
    for (Vec3& point : junction->bendBefore) point = junction->Owner().ToLocal(point);
    const StreetCourse& other = crossing.Streets[1].Whole;
    const LaneRules rules(*other.First, *other.Last);
    ParkedRows rows;
    for (const CutStreet& street : crossing.Streets) {
        if (street.Whole.Drawn) rows.TakeFrom(*street.Whole.Drawn);
        for (RoadSegmentCreator* part : street.Whole.Continuations) rows.TakeFrom(*part);
    }
    const std::array kept{KeptStretches(crossing.Streets[0].Whole), KeptStretches(crossing.Streets[1].Whole)};
    for (CutStreet& street : crossing.Streets) {
        TakeContinuations(street.Whole, placer);
        Shorten(street);
        if (street.Whole.IsRing) roads.Join(*street.Whole.Drawn->TryToGetNode(0), *street.Rest->TryToGetNode(1));
    }
    const std::vector<Piece*> pieces = crossing.Pieces();
    const CutStreet* joined = crossing.JoinedStreet();
    for (size_t i = 0; i < arms.size(); ++i) {
        const Piece& piece = PieceBehind(arms[i], pieces);
        TrafficNode& arm = *junction->TryToGetNode(static_cast<int>(i));
        arm.continuesStreet = joined && (&piece == &*joined->Before || &piece == &*joined->Behind);
        roads.Join(arm, *piece.End);
    }
    const bool isGap = DrawnEnd::Of(other.First) && DrawnEnd::Of(other.Last);  // it was only like the streets beside it
    if (!other.Drawn && !isGap) {                                              // its lanes were laid anew on either side
        rules.GiveTo({other.First, NeighbourOf(*other.First)});
        rules.GiveTo({NeighbourOf(*other.Last), other.Last});
    }
    std::vector<RoadSegmentCreator*> parts;
    for (const size_t i : {0, 1}) {
        const CutStreet& street = crossing.Streets[i];
        std::vector<RoadSegmentCreator*> own{street.Whole.Drawn, street.Rest};
        std::erase(own, nullptr);
        kept[i].GiveTo(own);
        std::ranges::copy(own, std::back_inserter(parts));
    }
    rows.PutBeside(parts);
    return true;
}

// Gives the cut street, or none.
std::optional<CutStreet> LayFirstJunction(RoadSegmentCreator& street, RoadSegmentPlacer& placer) {
    auto* roads = street.Owner().GetInParents<RoadParent>();
    for (const RingIsOpen ring : {RingIsOpen::BetweenStreets, RingIsOpen::Opposite}) {
        const StreetCourses courses = roads ? FindCourses(street, *roads, ring) : StreetCourses();
        if (!courses.Own) return std::nullopt;
        for (Crossing& crossing : FindCrossings(*courses.Own, courses.Others))
            if (LayJunction(crossing, placer, *roads)) return crossing.Streets[0];
        if (!courses.HasRing()) break;
    }
    return std::nullopt;
}

// What is left of a street on either side of a junction.
std::vector<StreetCourse> PartsOf(const CutStreet& street, const Vec3& junction) {
    std::vector<StreetCourse> parts;
    if (street.Whole.IsRing && !street.Whole.EndsAtStop) {  // it leads from the junction round to it
        StreetCourse& part = parts.emplace_back(street.Whole);
        part.IsRing = false;
        part.FirstJunction = part.LastJunction = junction;
        part.Points = street.Behind->Plan.Points;
        std::ranges::copy(street.Before->Plan.Points, std::back_inserter(part.Points));
        return parts;
    }
    for (const bool isBefore : {true, false}) {
        const std::optional<Piece>& piece = isBefore ? street.Before : street.Behind;
        if (!piece || piece->Plan.Points.size() < 2) continue;
        StreetCourse& part = parts.emplace_back(street.Whole);
        part.IsRing = part.EndsAtStop = false;
        part.Points = piece->Plan.Points;
        (isBefore ? part.LastIsOpen : part.FirstIsOpen) = false;
        (isBefore ? part.LastJunction : part.FirstJunction) = junction;
    }
    return parts;
}

struct PlannedJunction {
    Vec3 Place;
    float Size;  // metres to the farthest end of its streets

    bool Holds(const Vec3& point) const { return Distance(Place, point) < Size; }
};

// Plans a junction, and then those on either side of it, where the two parts may also cross each other. Gives the crossings
// that have no room for one. On a ring, that may only be so until another one has got its junction, and the ring is open there.
std::vector<StreetWithoutRoom> PlanJunctionsAlong(const StreetCourse& course, std::vector<StreetCourse>& others,
                                                  std::vector<PlannedJunction>& junctions) {
    std::vector<StreetWithoutRoom> withoutRoom;
    for (Crossing& crossing : FindCrossings(course, others)) {
        JunctionPlan plan = MakeRoomForJunction(crossing);
        if (!plan.Obstacle.empty()) {
            withoutRoom.push_back({crossing.Place, std::move(plan.Obstacle)});
            continue;
        }
        const auto lengthOf = [&](const Arm& arm) { return Distance(arm.Street->End(arm.ByEnd), crossing.Place); };
        junctions.push_back({crossing.Place, std::ranges::max(plan.Arms | std::views::transform(lengthOf))});
        const auto& [street, other] = crossing.Streets;
        std::erase_if(others, [&](const StreetCourse& one) { return one.Points == other.Whole.Points; });
        std::ranges::copy(PartsOf(other, crossing.Place), std::back_inserter(others));
        std::vector<StreetWithoutRoom> ofParts;
        for (const StreetCourse& part : PartsOf(street, crossing.Place))
            std::ranges::move(PlanJunctionsAlong(part, others, junctions), std::back_inserter(ofParts));
        return ofParts;
    }
    others.push_back(course);
    return withoutRoom;
}

// A new junction can take the place of a piece of that, but not of another junction.
bool IsOfStreet(const Path& path) {
    const auto* road = path.Owner().GetInParents<RoadSegmentCreator>();
    return path.IsExternal() || (road && !road->drawnStreet.Line().empty());
}

StreetWithoutRoom WithoutRoomAt(const PathWithin& path, const RoadParent& roads) {
    auto* road = path.Source->Owner().GetInParents<RoadSegmentCreator>();
    // Two drawn streets whose lanes cross, but not their middles.
    const bool isBeside = !path.Crosses || (road && !path.Source->IsExternal() && DrawnCourse(*road, roads));
    const char* fixed = road && !path.Source->IsExternal() && road->Arms().size() > 2
                            ? "there is a junction already. End one street at it, and begin another one there"
                            : "there is a road that was placed, or a lane that was made by hand";
    if (path.Height <= HeadroomOnFoot) return {path.Middle(), isBeside ? "" : fixed};
    return {path.Middle(), fmt::format("a bridge has to be {:.1f} m high above all lanes, and is {:.1f} m", Headroom,
                                       std::floor(path.Height * 10) / 10)};
}

}  // namespace

std::vector<StreetWithoutRoom> FindPlacesWithoutRoom(RoadSegmentCreator& street) {
    const auto* roads = street.Owner().GetInParents<RoadParent>();
    if (!roads || !street.drawnStreet.CustomPath()) return {};
    std::vector<StreetWithoutRoom> places;
    std::vector<PlannedJunction> junctions;
    for (const RingIsOpen ring : {RingIsOpen::BetweenStreets, RingIsOpen::Opposite}) {
        StreetCourses courses = FindCourses(street, *roads, ring);
        if (!courses.Own) break;
        const bool hasRing = courses.HasRing();
        const std::vector<Vec3> line = PathHelper::ControlPoints(*street.drawnStreet.CustomPath());
        junctions.clear();
        places = PlanJunctionsAlong(*courses.Own, courses.Others, junctions);
        // This street may continue streets that cross others, too.
        std::erase_if(places, [&](const StreetWithoutRoom& one) {
            return !courses.Own->IsRing && PathHelper::DistanceTo(line, one.Place) >= LeastPiece;
        });
        // A street that seems to cross nothing may run through the place where a ring is open.
        if (!hasRing || (places.empty() && !junctions.empty())) break;
    }
    const auto isInJunction = [&](const Vec3& first, const Vec3& last) {
        return std::ranges::any_of(junctions, [&](const PlannedJunction& one) { return one.Holds(first) && one.Holds(last); });
    };
    for (const Vec3& place : street.drawnStreet.FindReturns())
        if (!isInJunction(place, place)) places.push_back({place, "", /*IsOfItself=*/true});
    // The street may also lie across a junction or a street that cannot be cut, or beside one.
    std::vector<PathWithin> paths = FindPathsWithin(street, SegmentLinesOf(roads->Owner().GetAllInChildren<RoadSegment>()));
    std::erase_if(paths,
                  [&](const PathWithin& path) { return isInJunction(path.First, path.Last) && IsOfStreet(*path.Source); });
    std::ranges::stable_partition(paths, &PathWithin::Crosses);
    for (const PathWithin& path : paths) places.push_back(WithoutRoomAt(path, *roads));
    return places;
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

void LayJunctionsAlong(RoadSegmentCreator& street, RoadSegmentPlacer& placer) {
    for (std::vector<RoadSegmentCreator*> parts{&street}; !parts.empty();) {
        const std::optional<CutStreet> laid = LayFirstJunction(*parts.back(), placer);
        if (!laid) parts.pop_back();
        else if (laid->Rest) parts.push_back(laid->Rest);
    }
}

}  // namespace city
