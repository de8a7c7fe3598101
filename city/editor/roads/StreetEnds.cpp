#include "city/editor/roads/StreetEnds.h"

#include "city/editor/roads/RoadTools.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

#include <ranges>

namespace city {

static constexpr float StraightLead = 4;    // metres of a street before its first bend
static constexpr float TurningRadius = 12;  // metres, for buses and for the people inside the bend

Vec3 WayOnFrom(const TrafficNode& node) {
    const auto* street = node.Owner().GetInParents<RoadSegmentCreator>();
    const bool isFree = street && !NeighbourOf(node) && !street->IsParkingPlace(node);
    const std::vector<Vec3> line = isFree ? street->drawnStreet.Line() : std::vector<Vec3>();
    if (line.empty()) return node.Owner().Forward();
    return Normalized(Flat(street->GetNodeIndex(node) == 0 ? line[0] - line[1] : line.back() - line[line.size() - 2]));
}

bool LiesAhead(const TrafficNode& node, const Vec3& point) {
    constexpr float Slant = 0.15f;
    const Vec3 way = point - node.Owner().Position(), ahead = WayOnFrom(node);
    const float metres = Dot(way, ahead);
    return metres >= 0 && Length(Flat(way - ahead * metres)) <= Slant * metres;
}

// Metres between the ends of two streets.
static float GapBetween(const TrafficNode& one, const TrafficNode& other) {
    const auto lanesOf = [](const TrafficNode& node) { return std::pair(node.laneCount, node.DividerWidth()); };
    return lanesOf(one) == lanesOf(other) ? DrawnStreet::Gap : RoomToMerge;
}

namespace {

// The corner of a street that leaves a node, on the line ahead of that.
struct Corner {
    float Way = 0;     // metres from the node
    float Leg = 0;     // of its bend, on either side
    float Radius = 0;  // of that
};

// The nearest one with a wide bend, or the one with the widest. `first` is where the street may begin.
Corner FindCorner(const TrafficNode& node, const Vec3& next, float first) {
    constexpr float Farthest = 45, Widest = 25, Alike = 0.5f;  // metres
    const Vec3 from = node.Owner().Position(), ahead = node.Owner().Forward();
    Corner best{.Way = std::max(first + StraightLead, 0.0f)};
    for (float way = best.Way; way <= Farthest && best.Radius < Widest; ++way) {
        const Vec3 corner = from + ahead * way;
        const float leg = std::tan(std::acos(std::clamp(Dot(Normalized(next - corner), ahead), -0.99f, 0.9999f)) / 2);
        const float room = std::min(way - first - StraightLead, Distance(next, corner) / 2);
        const float radius = std::min(room / leg, Widest);
        if (radius > best.Radius + Alike) best = {way, radius * leg, radius};
    }
    return best;
}

}  // namespace

std::vector<Vec3> LeadAway(const TrafficNode& node, const Vec3& next, float gap, float given) {
    const Vec3 from = node.Owner().Position(), ahead = node.Owner().Forward(), way = next - from;
    const float metresAhead = Dot(way, ahead), first = gap - given;
    constexpr float InLine = 0.991f;  // a cosine, beyond which the short way to the street would need bends
    const Vec3 begin = from + ahead * std::clamp(metresAhead / 3, DrawnStreet::Gap, RoomToMerge);
    if (LiesAhead(node, next) && Dot(NormalizedSafe(Flat(next - begin)), ahead) > InLine) return {begin};
    const Corner corner = FindCorner(node, next, first);
    if (metresAhead > 0 || corner.Radius > TurningRadius) {
        const float start = std::clamp(corner.Way - corner.Leg - StraightLead, first, gap);
        return {from + ahead * start, from + ahead * corner.Way};
    }
    // The next point lies behind the node. To come back takes two corners.
    const Vec3 aside = Flat(way - ahead * metresAhead), side = Length(aside) > 1 ? Normalized(aside) : node.Owner().Right();
    const float leg = StraightLead + TurningRadius, turn = std::max(first + leg, 0.0f);
    const Vec3 turningPoint = from + ahead * turn;
    return {from + ahead * std::min(turn - leg, gap), turningPoint,
            turningPoint + side * std::max(Length(aside), 2 * TurningRadius)};
}

// The way by which the end of a drawn street can move back along its last stretch; zero where it has to stay.
static Vec3 StretchToGive(const TrafficNode& end) {
    const auto* street = end.Owner().GetInParents<RoadSegmentCreator>();
    const Path* line = street ? street->drawnStreet.CustomPath() : nullptr;
    if (!line || street->HasParkingPlaces()) return Zero;
    constexpr float LeastStretch = 3, LeastLength = 15;  // metres that are left
    const Vec3 place = end.Owner().Position();
    const Vec3 way = line->nodes[street->GetNodeIndex(end) == 0 ? 1 : line->nodes.size() - 2]->Position() - place;
    const float metres = std::min(Length(way) - LeastStretch, line->GetPathLength() - LeastLength);
    return metres > 0 ? Normalized(way) * metres : Zero;
}

// The first point that was clicked may lie so near an arm that only a sharp bend leads there.
static void LeaveOutTooNear(std::vector<Vec3>& line, const TrafficNode& end, float first) {
    constexpr float Near = 30;  // metres
    const auto radiusTo = [&](const Vec3& next) {
        return LiesAhead(end, next) ? INFINITY : FindCorner(end, next, first).Radius;
    };
    const float radius = radiusTo(line.front());
    const bool isNear = Distance(line.front(), end.Owner().Position()) < Near;
    if (line.size() > 1 && isNear && radius < TurningRadius && radiusTo(line[1]) > radius) line.erase(line.begin());
}

MovedEnd LeadOn(std::vector<Vec3>& line, TrafficNode& end, const TrafficNode& own) {
    const float gap = GapBetween(end, own);
    const Vec3 place = end.Owner().Position(), room = StretchToGive(end);
    const MovedEnd before{end, place, end.Owner().Rotation()};
    if (constexpr float Turned = 0.999f; Dot(WayOnFrom(end), end.Owner().Forward()) < Turned)
        end.Owner().GetInParents<RoadSegmentCreator>()->MoveTrafficNode(end, place, LookRotation(WayOnFrom(end)));
    line.erase(line.begin());
    LeaveOutTooNear(line, end, gap - Length(room));
    std::vector<Vec3> lead = LeadAway(end, line.front(), gap, Length(room));
    const float given = std::min(gap - Dot(lead.front() - place, end.Owner().Forward()), Length(room));
    if (given > 0.01f) {
        const Vec3 inwards = Normalized(room);
        end.Owner().GetInParents<RoadSegmentCreator>()->MoveTrafficNode(end, place + inwards * given, end.Owner().Rotation());
        if (given > gap) lead.front() = place + inwards * (given - gap);  // on a slope
    }
    line.insert(line.begin(), lead.begin(), lead.end());
    return before;
}

static bool IsOnThirdRoad(const Vec3& place, const RoadSegmentCreator& one, const RoadSegmentCreator& other) {
    constexpr float Near = 30;  // metres, in which both streets give way to their bend
    return std::ranges::any_of(one.GetStage().FindAll<Path>(), [&](const Path* path) {
        const auto* road = path->Owner().GetInParents<RoadSegmentCreator>();
        const std::vector<Vec3> line = path->WaypointPositions();
        return road != &one && road != &other && line.size() > 1 && PathHelper::DistanceTo(line, place) < Near;
    });
}

std::optional<MovedEnd> MeetAtCorner(std::vector<Vec3>& line, const RoadSegmentCreator& own) {
    constexpr float Beyond = 24, LeastStretch = 20, HalfStreet = 4, SameHeight = 3;  // metres
    const auto lengthened = [](const Vec3& end, const Vec3& before) { return end + Normalized(end - before) * HalfStreet; };
    for (RoadSegmentCreator* other : own.GetStage().FindAll<RoadSegmentCreator>()) {
        const Path* middle = other != &own ? other->drawnStreet.CustomPath() : nullptr;
        if (!middle || other->HasParkingPlaces()) continue;
        std::vector<Vec3> points = PathHelper::ControlPoints(*middle);
        for (const int index : {0, 1}) {
            TrafficNode& end = *other->TryToGetNode(index);
            if (index == 1) std::ranges::reverse(points);
            const auto corner = VectorExtensions::FindSegmentCrossing(line[1], lengthened(line[0], line[1]), points[1],
                                                                      lengthened(points[0], points[1]), /*flat=*/false);
            if (!corner || NeighbourOf(end) || std::abs(corner->y - line[0].y) > SameHeight ||
                Distance(*corner, line[0]) > Beyond || Distance(*corner, points[0]) > Beyond ||
                Distance(*corner, points[1]) < LeastStretch || Distance(*corner, line[1]) < LeastStretch ||
                IsOnThirdRoad(*corner, own, *other))
                continue;
            const MovedEnd moved{end, points[0], end.Owner().Rotation()};
            line[0] = *corner;
            other->MoveTrafficNode(end, *corner, end.Owner().Rotation());
            return moved;
        }
    }
    return std::nullopt;
}

static bool HasKinkBefore(const TrafficNode& end) {
    const TrafficNode* next = NeighbourOf(end);
    const Path* out = end.GetAnyPath(/*external=*/true);
    const Path* in = next ? next->GetAnyPath(/*external=*/true) : nullptr;
    return (out && HasKink(*out)) || (in && HasKink(*in));
}

// Leads a street's line to the arm anew. The part that lies well away from the arm stays.
static std::vector<Vec3> LineTo(const TrafficNode& arm, std::vector<Vec3> line, const TrafficNode* startsAt, float gap) {
    constexpr float Around = 60;
    const Vec3 place = arm.Owner().Position();
    line.pop_back();  // its end
    while (line.size() > 1 && Distance(line.back(), place) < Around) line.pop_back();
    if (line.size() == 1 && startsAt) line = LeadAway(*startsAt, place);
    for (const Vec3& point : LeadAway(arm, line.back(), gap) | std::views::reverse) line.push_back(point);
    return line;
}

static std::vector<Vec3> StraightFrom(const TrafficNode& arm, float length) {
    const Vec3 place = arm.Owner().Position(), ahead = arm.Owner().Forward();
    return {place + ahead * (DrawnStreet::Gap + length), place + ahead * DrawnStreet::Gap};
}

// Of the sharpest corner in a street. Behind a sharper one, the tail of a bus that waits reaches into the lane beside its own.
static constexpr float LeastCosine = 0.93f;

static bool HasCorner(std::span<const Vec3> line) {
    for (size_t i = 1; i + 1 < line.size(); ++i)
        if (Dot(Normalized(line[i] - line[i - 1]), Normalized(line[i + 1] - line[i])) < LeastCosine) return true;
    return false;
}

// An S between two arms that face each other. It begins straight, so that its ends stay in line with the arms.
static std::vector<Vec3> LineWithLeads(const TrafficNode& from, const TrafficNode& to, float behind, float before) {
    constexpr float Lead = 2;  // metres
    std::vector<Vec3> line = LineBetween(from, to, behind + Lead, before + Lead);
    line.insert(line.begin(), from.Owner().Position() + from.Owner().Forward() * behind);
    line.push_back(to.Owner().Position() + to.Owner().Forward() * before);
    return line;
}

static bool IsDetour(std::span<const Vec3> line) {
    constexpr float Longest = 2;  // times the direct way
    return PathHelper::LengthOf(line) > Longest * Distance(line.front(), line.back());
}

// A junction that was dragged onto a street: the street begins ahead of the arm then.
static void ShortenBefore(const TrafficNode& arm, const TrafficNode& end) {
    auto* street = end.Owner().GetInParents<RoadSegmentCreator>();
    const float lack = DrawnStreet::Gap - Dot(end.Owner().Position() - arm.Owner().Position(), arm.Owner().Forward());
    if (street && lack > 0) street->drawnStreet.ShortenCustomPath(end, lack);
}

// A drawn street, seen from the junction before which it ends.
struct StreetTo {
    RoadSegmentCreator& Street;
    RoadParent& Roads;
    TrafficNode &Arm, &End, &FarEnd;
    Ref<TrafficNode> Next;  // beyond the far end; none where the street is open

    bool CanBeFollowed() const {
        // An end keeps facing its junction when that is dragged aside, and the street may even run back. The more it slants,
        // the closer together are its lanes and pavements.
        const std::vector<Vec3> line = Line();
        const bool slants = Dot(NormalizedSafe(line.back() - line[line.size() - 2]), End.Owner().Forward()) < LeastCosine ||
                            Dot(NormalizedSafe(line.front() - line[1]), FarEnd.Owner().Forward()) < LeastCosine;
        return !slants && AreInLine(Arm, End) && !HasCorner(line) && !HasKinkBefore(End) && !HasKinkBefore(FarEnd) &&
               Street.drawnStreet.FindSharpBends().empty();
    }
    // Within its first two stretches. Where a street was cut, the first one is only two metres long.
    bool TurnsBehindArm() const {
        const std::vector<Vec3> line = Line();
        const auto turns = [&](size_t last) {
            return Dot(NormalizedSafe(line[last] - line[last - 1]), End.Owner().Forward()) < LeastCosine;
        };
        return turns(line.size() - 1) || (line.size() > 2 && turns(line.size() - 2));
    }
    // For a street with a course of its own, which only has to come to the arm well.
    bool EndsWell() const {
        return AreInLine(Arm, End) && !TurnsBehindArm() && !HasKinkBefore(End) && Street.drawnStreet.FindSharpBends().empty();
    }
    // Where a street was cut, its line has a point near its end that only gives the direction.
    bool IsStraight() const {
        const std::vector<Vec3> line = Line();
        return std::ranges::all_of(line, [&](const Vec3& point) {
            return std::min(Distance(point, line.front()), Distance(point, line.back())) < NearEnd;
        });
    }
    // Somebody who set one of its points by hand wants to keep it.
    bool IsPlain() const {
        constexpr float Same = 0.5f;                               // metres
        constexpr std::array Gaps{DrawnStreet::Gap, RoomToMerge};  // its lanes may have changed since
        const std::vector<Vec3> line = Line();
        const auto isSame = [&](const std::vector<Vec3>& one) {
            const std::vector<Vec3> plain = Turned(Street.drawnStreet.Rounded(Turned(one)));
            return std::ranges::equal(line, plain, [](const Vec3& a, const Vec3& b) { return Distance(a, b) < Same; });
        };
        bool isPlain = IsStraight();
        for (const float behind : Gaps) {
            for (const float before : Gaps)
                isPlain = isPlain || std::ranges::any_of(LinesToArm({line.front(), line.back()}, behind, before), isSame);
        }
        return isPlain;
    }
    // The best ones first. They leave gaps of these metres behind the next arm, and before this one.
    std::vector<std::vector<Vec3>> LinesToArm(std::vector<Vec3> line, float behind, float before) const {
        if (!Next) return {LineTo(Arm, line, nullptr, before)};
        std::vector<std::vector<Vec3>> lines{LineBetween(*Next, Arm, behind, before), LineWithLeads(*Next, Arm, behind, before),
                                             LineTo(Arm, line, Next.Get(), before)};
        std::ranges::reverse(line);
        std::ranges::reverse(lines.emplace_back(LineTo(*Next, line, &Arm, behind)));
        return lines;
    }
    void Straighten() {
        std::vector<Vec3> line = Line();
        const auto isBetween = [&](const Vec3& point) { return Distance(point, line.back()) >= NearEnd; };
        const auto kept = std::find_if_not(line.begin() + 1, line.end(), isBetween);
        if (kept == line.begin() + 1) return;
        line.erase(line.begin() + 1, kept);
        Street.drawnStreet.CustomPath()->SetShape(Turned(line));
        Street.drawnStreet.RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/true);
    }
    bool HasRoom() const {
        constexpr float Shortest = 20, LongestPiece = 60;  // metres between two segments for a street of its own
        if (!Next) return true;
        // The junction may have been dragged across a short piece, such as that of a stop.
        const Vec3 way = Next->Owner().Position() - Arm.Owner().Position();
        const bool isBehind = Dot(way, Arm.Owner().Forward()) < 0 && PathHelper::LengthOf(Line()) < LongestPiece;
        return Length(way) >= Shortest && !isBehind;
    }
    void JoinAcross(RoadSegmentPlacer& placer) {
        if (FarEnd.trafficNodeType == TrafficNodeType::TrafficPublicStop ||
            End.trafficNodeType == TrafficNodeType::TrafficPublicStop) {
            const Vec3 place = FarEnd.Owner().Position();
            Log::Warning("The stop at {:.0f}, {:.0f} had no room beside the junction, and is gone. Add it elsewhere.", place.x,
                         place.z);
        }
        ShortenBefore(Arm, *Next);
        placer.DestroySegment(*Street.Owner().Get<RoadSegment>());
        Roads.Join(Arm, *Next);
    }
    std::vector<Vec3> Line() const { return Turned(PathHelper::ControlPoints(*Street.drawnStreet.CustomPath())); }
    void Follow(const std::vector<Vec3>& line) {
        Street.drawnStreet.SetCustomPath(Turned(line));
        Street.drawnStreet.RoundCustomPath();
        Roads.Join(Arm, End);
        if (Next) Roads.Join(*Next, FarEnd);
    }

private:
    static constexpr float NearEnd = 4;  // metres

    std::vector<Vec3> Turned(std::vector<Vec3> line) const {
        if (Street.GetNodeIndex(End) == 0) std::ranges::reverse(line);
        return line;
    }
};

static std::optional<StreetTo> FindStreetTo(TrafficNode& arm, RoadParent& roads) {
    TrafficNode* end = NeighbourOf(arm);
    auto* street = end ? end->Owner().GetInParents<RoadSegmentCreator>() : nullptr;
    if (!street || !street->drawnStreet.CustomPath() || street->drawnStreet.joinsLanes || street->HasParkingPlaces())
        return std::nullopt;
    TrafficNode& farEnd = *street->TryToGetNode(street->GetNodeIndex(*end) == 0 ? 1 : 0);
    TrafficNode* next = NeighbourOf(farEnd);
    // A street that leads round to the same segment would shrink to the short way between that one's arms.
    if (next && next->Owner().GetInParents<RoadSegment>() == arm.Owner().GetInParents<RoadSegment>()) return std::nullopt;
    return StreetTo{*street, roads, arm, *end, farEnd, next};
}

bool HasOpenEnd(const RoadSegmentCreator& segment) {
    return std::ranges::any_of(segment.Arms(), [](const TrafficNode* arm) { return !NeighbourOf(*arm); });
}

bool IsShortDeadEnd(const RoadSegmentCreator& street) {
    return IsShortDeadEnd(street, street.drawnStreet.CustomPath()->GetPathLength());
}

bool IsShortDeadEnd(const RoadSegmentCreator& street, float length) {
    constexpr float Longest = 40;  // metres
    return length < Longest && HasOpenEnd(street);
}

// A street with parking places keeps its course. What is laid anew is the short way to it, which was dragged out of shape.
static bool JoinAgain(TrafficNode& arm, RoadParent& roads) {
    TrafficNode* end = NeighbourOf(arm);
    if (!end || !AreInLine(arm, *end) || !HasKinkBefore(arm)) return false;
    roads.Join(arm, *end);
    return true;
}

static bool LeadEndAnew(const TrafficNode& arm, const TrafficNode& oldEnd, DrawnStreet& street);

bool LeadStreetAnew(TrafficNode& arm, RoadSegmentPlacer& placer, DeadEnd deadEnd) {
    auto* roads = arm.Owner().GetInParents<RoadParent>();
    std::optional<StreetTo> street = roads ? FindStreetTo(arm, *roads) : std::nullopt;
    if (!street) return roads && JoinAgain(arm, *roads);
    const bool keepsCourse = deadEnd == DeadEnd::Stays && !street->IsStraight();
    if (keepsCourse || street->CanBeFollowed()) return false;
    if (!street->HasRoom()) {
        street->JoinAcross(placer);
        return true;
    }
    const std::vector<Vec3> before = street->Line();
    const bool comesAlong = deadEnd == DeadEnd::ComesAlong && IsShortDeadEnd(street->Street);
    if (!street->IsStraight() && !comesAlong) {  // it keeps what it can of its own course
        if (street->EndsWell()) return false;
        if (LeadEndAnew(arm, street->End, street->Street.drawnStreet)) {
            roads->Join(arm, street->End);
            return true;
        }
    }
    const float behind = street->Next ? GapBetween(*street->Next, street->FarEnd) : 0;
    std::vector<std::vector<Vec3>> lines{StraightFrom(arm, PathHelper::LengthOf(before))};
    if (!comesAlong) lines = street->LinesToArm(before, behind, GapBetween(arm, street->End));
    const bool isMended = std::ranges::any_of(lines, [&](const std::vector<Vec3>& line) {
        if (IsDetour(line)) return false;
        street->Follow(line);
        return street->CanBeFollowed();
    });
    if (!isMended && deadEnd == DeadEnd::Stays) {
        throw ChangeRefused(
            "The street can't bend so sharply from its junction to there, so its end was not moved. Drag it farther away from that.");
    }
    // A warning names a bend that is too sharp. Nothing tells of a corner.
    const std::vector<Vec3> bend = street->LinesToArm(before, DrawnStreet::Gap, DrawnStreet::Gap).front();
    if (!isMended) street->Follow(street->Next && HasCorner(before) && !IsDetour(bend) ? bend : before);
    return true;
}

void StraightenToJunction(TrafficNode& arm) {
    auto* roads = arm.Owner().GetInParents<RoadParent>();
    std::optional<StreetTo> street = roads ? FindStreetTo(arm, *roads) : std::nullopt;
    if (street && street->IsPlain()) street->Straighten();
}

TrafficNode* ArmBeyond(const TrafficNode& end) {
    const auto* street = end.Owner().GetInParents<RoadSegmentCreator>();
    if (!street || !street->drawnStreet.CustomPath() || NeighbourOf(end)) return nullptr;
    return NeighbourOf(*street->TryToGetNode(street->GetNodeIndex(end) == 0 ? 1 : 0));
}

bool LeadStreetsAnew(RoadSegmentCreator& junction, RoadSegmentPlacer& placer) {
    bool hasChanged = false;
    for (TrafficNode* arm : junction.Arms()) hasChanged |= LeadStreetAnew(*arm, placer);
    return hasChanged;
}

// What is left of a street's line, and where it is cut.
struct CutLine {
    std::vector<Vec3> Left;
    Vec3 Point, Along;
};

// So many metres before its end, or beyond it if they are negative.
static CutLine CutBefore(std::vector<Vec3> line, float metres) {
    constexpr float ShortestStretch = 0.5f;
    const auto lastStretch = [&] { return line.back() - line[line.size() - 2]; };
    while (line.size() > 2 && Length(lastStretch()) <= metres + ShortestStretch) {
        metres -= Length(lastStretch());
        line.pop_back();
    }
    const Vec3 along = Normalized(lastStretch()), point = line.back() - along * metres;
    line.pop_back();
    return {std::move(line), point, along};
}

// These lead a cut street on to an end that is seen from there along `in`. None where cars could not follow.
using LineOn = std::optional<std::vector<Vec3>>;

static LineOn StraightOn(CutLine cut, const Vec3& end, const Vec3& in, float least) {
    constexpr float Aside = 0.2f, Opposite = -0.999f, Level = 0.05f;  // metres; a cosine; metres
    const Vec3 way = Flat(end - cut.Point), along = Normalized(Flat(cut.Along));
    const float ahead = Dot(way, along);
    if (Length(way - along * ahead) > Aside || Dot(along, in) > Opposite || ahead < least - Aside) return std::nullopt;
    // It may lead up or down to there. What lies before the cut keeps its height.
    if (PathHelper::DistanceTo(std::array{cut.Left.back(), end}, cut.Point) > Level && ahead > Aside)
        cut.Left.push_back(cut.Point);
    cut.Left.push_back(end);
    return cut.Left;
}

// A curve that is level at both ends would be much steeper between them.
static void SlopeEvenly(std::span<Vec3> line) {
    const float from = line.front().y, to = line.back().y;
    for (Vec3& point : line) point.y = 0;
    const float length = PathHelper::LengthOf(line);
    float walked = 0;
    for (size_t i = 0; i < line.size(); ++i) {
        if (i > 0) walked += Length(Flat(line[i] - line[i - 1]));
        line[i].y = Lerp(from, to, walked / length);
    }
}

static LineOn BendOn(CutLine cut, const Vec3& end, const Vec3& in) {
    constexpr float BeforeBend = 12, Lead = 2;  // metres: in the first ones, lanes already move apart
    constexpr float LeastCosine = 0.5f;         // of the way to either end
    const Vec3 start = cut.Point + cut.Along * BeforeBend, last = end + in * Lead, way = NormalizedSafe(last - start);
    if (Dot(way, cut.Along) < LeastCosine || -Dot(way, in) < LeastCosine) return std::nullopt;
    const auto first = std::ssize(cut.Left);
    cut.Left.push_back(cut.Point);
    std::ranges::copy(BendBetween(start, cut.Along, last, in), std::back_inserter(cut.Left));
    cut.Left.push_back(end);
    SlopeEvenly(std::span(cut.Left).subspan(first));
    return cut.Left;
}

// What lies beside its parking places stays as it is, and they do; without any, its middle. False where no way leads on from
// there.
static bool LeadEndAnew(const TrafficNode& arm, const TrafficNode& oldEnd, DrawnStreet& street) {
    constexpr float Around = 60, BesidePlaces = DrawnStreet::RoomBesidePlaces - DrawnStreet::Gap, SamePlace = 4;  // metres
    constexpr float LeastLeft = 12;  // metres of a dead end that keep their course
    // Before a bend, the outermost of several lanes moves far aside, and cars turn into the places from it.
    const float beforeBend = oldEnd.laneCount > 1 ? BesidePlaces : 1;
    const float gap = GapBetween(arm, oldEnd);
    const Vec3 in = arm.Owner().Forward(), end = arm.Owner().Position() + in * gap, endBefore = oldEnd.Owner().Position();

    const std::vector<Vec3> before = street.Line();
    const bool isTurned = Distance(before.front(), endBefore) < Distance(before.back(), endBefore);
    const auto turned = [&](std::vector<Vec3> line) {
        if (isTurned) std::ranges::reverse(line);
        return line;
    };
    const bool hadReturn = street.FindReturn().has_value();
    const std::vector<Vec3> bendsBefore = street.FindSharpBends();
    const auto isFollowed = [&](const LineOn& line) {
        if (!line) return false;
        street.SetCustomPath(turned(*line));
        const auto isNew = [&](const Vec3& bend) {
            return std::ranges::none_of(bendsBefore, [&](const Vec3& old) { return Distance(bend, old) < SamePlace; });
        };
        return (hadReturn || !street.FindReturn()) && std::ranges::none_of(street.FindSharpBends(), isNew);
    };
    const std::optional<float> toPlaces = street.MetresToPlaces(oldEnd);
    const float length = PathHelper::LengthOf(before);
    const bool isDeadEnd = HasOpenEnd(*oldEnd.Owner().GetInParents<RoadSegmentCreator>());  // and needs no second bend
    const float room = toPlaces.value_or(isDeadEnd ? std::max(length - LeastLeft, length / 2) : length / 2);
    const auto cutBefore = [&](float metres) { return CutBefore(turned(before), metres); };
    bool follows = false;
    const bool keepsPlaces = street.ChangeBesidePlaces([&] {
        if (!toPlaces) {
            // The fewer metres are laid anew, the more of its course is left. One that was dragged back is straight again.
            const auto leadsOn = [&](const auto& lineFrom) {
                constexpr float Least = 25, Step = 7;
                for (float metres = Least; metres < std::min(room, Around); metres += Step)
                    if (isFollowed(lineFrom(cutBefore(metres)))) return true;
                return false;
            };
            const auto bendOn = [&](const CutLine& cut) { return BendOn(cut, end, in); };
            const auto bendOnGently = [&](const CutLine& cut) {
                const LineOn line = bendOn(cut);
                return line && !HasCorner(*line) ? line : std::nullopt;
            };
            follows = leadsOn([&](const CutLine& cut) { return StraightOn(cut, end, in, /*least=*/0); }) ||
                      leadsOn(bendOnGently) || leadsOn(bendOn);
            return;
        }
        follows = isFollowed(StraightOn(cutBefore(room - BesidePlaces), end, in, std::min(room - BesidePlaces, 0.0f))) ||
                  isFollowed(BendOn(cutBefore(std::min(room - beforeBend, Around)), end, in)) ||
                  isFollowed(BendOn(cutBefore(room - beforeBend), end, in));
    });
    return follows && keepsPlaces;
}

static void LeadFromPlaces(TrafficNode& arm, TrafficNode& end, RoadParent& roads) {
    auto& street = *end.Owner().GetInParents<RoadSegmentCreator>();
    const std::string name = PathInScene(street);
    const float toArm = Distance(arm.Owner().Position(), arm.Owner().GetInParents<RoadSegment>()->Owner().Position());
    const LogCapture silence;  // of places that find no room
    if (!LeadEndAnew(arm, end, street.drawnStreet)) {
        throw ChangeRefused(fmt::format(
            "{} can't lead there from its parking places, so nothing was moved. The middle of a junction keeps {:.0f} m from them, "
            "and more where the street has to bend. Drag it less far, or remove them first.",
            name, std::ceil(toArm + DrawnStreet::RoomBesidePlaces)));
    }
    roads.Join(arm, end);
}

void LeadParkedStreetsAnew(const RoadSegmentCreator& junction) {
    constexpr float Same = 0.1f;  // metres
    auto* roads = junction.Owner().GetInParents<RoadParent>();
    for (TrafficNode* arm : junction.Arms()) {
        TrafficNode* end = roads ? NeighbourOf(*arm) : nullptr;
        const auto* street = end ? end->Owner().GetInParents<RoadSegmentCreator>() : nullptr;
        if (!street || !street->HasParkingPlaces()) continue;
        const Vec3 way = end->Owner().Position() - arm->Owner().Position();
        const bool isThere =
            AreInLine(*arm, *end) && std::abs(Length(Flat(way)) - GapBetween(*arm, *end)) < Same && std::abs(way.y) < Same;
        if (!isThere && street->drawnStreet.MetresToPlaces(*end)) LeadFromPlaces(*arm, *end, *roads);
    }
}

// A short street that was dragged aside had no room for its bends, and was cut back. Gives whether it is as long as before.
static bool Lengthen(const TrafficNode& arm, const TrafficNode& end, RoadSegmentCreator& street) {
    constexpr float Longest = 40;  // metres
    const Vec3 ahead = end.Owner().Forward();
    const float lack = Dot(arm.Owner().Position() - end.Owner().Position(), ahead) - DrawnStreet::Gap;
    if (GapBetween(arm, end) != DrawnStreet::Gap || lack < 1 || lack > Longest) return false;
    std::vector<Vec3> line = street.drawnStreet.Line();
    (street.GetNodeIndex(end) == 0 ? line.front() : line.back()) += ahead * lack;
    street.drawnStreet.SetCustomPath(line);
    return true;
}

void LeadMovedStreetBack(RoadSegmentCreator& street) {
    auto* roads = street.Owner().GetInParents<RoadParent>();
    if (!roads || street.drawnStreet.Line().empty()) return;
    for (TrafficNode* end : street.Arms()) {
        TrafficNode* arm = NeighbourOf(*end);
        const bool isLonger = arm && !street.HasParkingPlaces() && Lengthen(*arm, *end, street);
        if (isLonger) roads->Join(*arm, *end);
        if (!arm || AreInLine(*arm, *end)) continue;
        if (street.HasParkingPlaces()) {
            LeadFromPlaces(*arm, *end, *roads);
            continue;
        }
        const std::vector<Vec3> before = street.drawnStreet.Line();
        if (!LeadEndAnew(*arm, *end, street.drawnStreet)) street.drawnStreet.SetCustomPath(before);
        roads->Join(*arm, *end);
    }
}

void RemoveStreetsWithoutRoom(RoadSegmentCreator& junction, RoadSegmentPlacer& placer) {
    auto* roads = junction.Owner().GetInParents<RoadParent>();
    for (TrafficNode* arm : junction.Arms()) {
        std::optional<StreetTo> street = roads ? FindStreetTo(*arm, *roads) : std::nullopt;
        if (street && !street->HasRoom() && !street->CanBeFollowed()) street->JoinAcross(placer);
    }
}

}  // namespace city
