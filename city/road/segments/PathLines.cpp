/*
 * Turns the lanes of road segments into lines with bounds, finds where lines of different segments
 * meet, and acts on that. SegmentLinesOf() gathers the lines and sorts the segments by their least
 * x, an order on which the sweep in FindStreetCrossings() depends. A crossing holds pointers into
 * those lines, so they must outlive it and stay unchanged while it is in use.
 * BakeStreetCrossings() records the crossings in the paths, while RemoveStreetsThatCross() makes
 * nodes give up streets. FindPathsWithin() works apart from the sweep and looks for lanes under
 * the area of one drawn street.
 */
#include "city/road/PathLines.h"

#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNode.h"
#include "city/road/faults/Faults.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Workers.h"

#include <unordered_set>

namespace city {

// Needs at least one point. AddLines() drops shorter lines before it calls this.
void PathLine::FindBounds() {
    Min = Max = Points.front();
    for (const Vec3& point : Points) {
        Min = glm::min(Min, point);
        Max = glm::max(Max, point);
    }
}

// Compares the boxes in plan only, so a bridge is near the street below it. Boxes that just touch
// count as near.
bool PathLine::IsNear(const PathLine& other, float distance) const {
    return Min.x <= other.Max.x + distance && other.Min.x <= Max.x + distance &&  //
           Min.z <= other.Max.z + distance && other.Min.z <= Max.z + distance;
}

bool PathLine::IsNear(const Vec3& point, float distance) const {
    return point.x > Min.x - distance && point.x < Max.x + distance &&  //
           point.z > Min.z - distance && point.z < Max.z + distance;
}

static void AddLines(TrafficNode& node, bool external, std::vector<PathLine>& lines) {
    const auto& lanes = node.Lanes(external);
    for (size_t lane = 0; lane < lanes.size(); ++lane) {
        for (size_t i = 0; i < lanes[lane].paths.size(); ++i) {
            Path* path = lanes[lane].paths[i].Get();
            if (!path) continue;
            PathLine line{path, &node, static_cast<int>(lane), path->WaypointPositions(), {}, {}};
            // A single point has no piece that could cross anything.
            if (line.Points.size() < 2) continue;
            line.FindBounds();
            lines.push_back(std::move(line));
        }
    }
}

std::vector<PathLine> PathLinesOf(const RoadSegment& segment) {
    std::vector<PathLine> lines;
    const auto nodes = segment.Owner().GetAllInChildren<TrafficNode>();
    // Lanes inside the segment are listed before those that lead out of it, which also settles
    // which crossing is found first.
    for (const bool external : {false, true}) {
        for (TrafficNode* node : nodes) AddLines(*node, external, lines);
    }
    return lines;
}

std::optional<Vec3> FindMeeting(const Vec3& a1, const Vec3& a2, const Vec3& b1, const Vec3& b2) {
    const auto point = VectorExtensions::FindSegmentCrossing(a1, a2, b1, b2, /*flat=*/false);
    // Asked again with the lines swapped, to compare the heights of both results. Lines that cross
    // in plan but lie Headroom or more apart do not meet.
    const auto below = point ? VectorExtensions::FindSegmentCrossing(b1, b2, a1, a2, /*flat=*/false) : std::nullopt;
    return below && std::abs(point->y - below->y) < Headroom ? point : std::nullopt;
}

// Whether the line begins or ends there, at a node that it shares with the other line, or from which a street leads on to that.
// At an open end there is none, and what lies before that is driven over.
static bool IsJointWith(const PathLine& other, const PathLine& line, const Vec3& point) {
    constexpr float Near = 3;  // metres
    const auto leadsOn = [](const TrafficNode* node, const TrafficNode* next) {
        return node && next && (node == next || EndOfStreet(*node) == next || EndOfStreet(*next) == node);
    };
    // Checks both ends of the other line, since lanes of opposite directions start at opposite
    // nodes.
    const auto isShared = [&](const TrafficNode* node) {
        return leadsOn(node, other.Node) || leadsOn(node, other.Source->connectedTrafficNode.Get());
    };
    return (Distance(line.Points.front(), point) < Near && isShared(line.Node)) ||
           (Distance(line.Points.back(), point) < Near && isShared(line.Source->connectedTrafficNode.Get()));
}

// A third street may lead through the joint of two others, and crosses both.
static bool MeetAtJoint(const PathLine& one, const PathLine& other, const Vec3& point) {
    return IsJointWith(other, one, point) || IsJointWith(one, other, point);
}

// Not below a bridge.
static std::optional<StreetCrossing> FindStreetCrossing(PathLine& one, PathLine& other) {
    constexpr float OnTop = 1;  // metres
    for (int i = 0; i + 1 < std::ssize(one.Points); ++i) {
        for (int j = 0; j + 1 < std::ssize(other.Points); ++j) {
            const Vec3 &a = one.Points[i], &b = one.Points[i + 1], &c = other.Points[j], &d = other.Points[j + 1];
            // A cheap test of the boxes in plan before the costly one. The margin is OnTop, so
            // that pieces which lie beside each other within that distance still reach the second
            // test below.
            if (std::min(a.x, b.x) > std::max(c.x, d.x) + OnTop || std::min(c.x, d.x) > std::max(a.x, b.x) + OnTop ||
                std::min(a.z, b.z) > std::max(c.z, d.z) + OnTop || std::min(c.z, d.z) > std::max(a.z, b.z) + OnTop)
                continue;
            const std::optional<Vec3> point = FindMeeting(a, b, c, d);
            // A meeting at a joint does not end the search, as the same two lines may cross once
            // more further on. The first one that counts is returned, so a pair of lines gives one
            // crossing at most.
            if (point && !MeetAtJoint(one, other, *point)) return StreetCrossing{&one, &other, *point, i, j};
            // One lies upon the other.
            const Vec3 middle = (a + b) * 0.5f;
            if (Distance(PathHelper::NearestPoint(c, d, middle), middle) < OnTop && !MeetAtJoint(one, other, middle))
                return StreetCrossing{&one, &other, middle, i, j};
        }
    }
    return std::nullopt;
}

// Only a line leads over it, like a lay-by.
static bool IsClosed(const PathLine& line) {
    const TrafficGroupMask& mask = line.Source->trafficGroupMask;
    return mask.TrafficMaskGroup == TrafficGroupMask::MaskType::Allowed && mask.TrafficGroupAllowed == TrafficGroupType{};
}

std::vector<SegmentLines> SegmentLinesOf(const std::vector<RoadSegment*>& segments) {
    std::vector<SegmentLines> streets(segments.size());
    // Each worker writes only to the element of its own number, so no lock is needed.
    Workers::Shared().Run(static_cast<int>(segments.size()), [&](int i) {
        SegmentLines& of = streets[static_cast<size_t>(i)];
        of.Segment = segments[static_cast<size_t>(i)];
        of.Lines = PathLinesOf(*of.Segment);
        std::erase_if(of.Lines, IsClosed);
        for (const PathLine& line : of.Lines) {
            of.Min = glm::min(of.Min, line.Min);
            of.Max = glm::max(of.Max, line.Max);
        }
    });
    // Sorted only after the workers are done, as their numbers refer to the order of segments.
    // Being stable, it keeps segments with equal x in the order given.
    std::ranges::stable_sort(streets, {}, [](const SegmentLines& of) { return of.Min.x; });
    return streets;
}

// A sweep along x.
std::vector<StreetCrossing> FindStreetCrossings(std::vector<SegmentLines>& streets) {
    // One list for each street, so that workers share none and the result has the same order
    // however they are scheduled.
    std::vector<std::vector<StreetCrossing>> found(streets.size());
    Workers::Shared().Run(static_cast<int>(streets.size()), [&](int number) {
        const auto i = static_cast<size_t>(number);
        // Starts behind i, so each pair is seen once and a segment is not compared with itself.
        // The order by x ends the loop early: if street i reaches from x = 0 to 50 and others
        // start at 10, 40 and 60, the one at 60 ends it, as those after it start no earlier.
        for (size_t j = i + 1; j < streets.size() && streets[j].Min.x < streets[i].Max.x; ++j) {
            if (streets[j].Min.z > streets[i].Max.z || streets[i].Min.z > streets[j].Max.z) continue;
            for (PathLine& one : streets[i].Lines) {
                for (PathLine& other : streets[j].Lines) {
                    if (!one.IsNear(other, 0)) continue;
                    if (const auto crossing = FindStreetCrossing(one, other)) found[i].push_back(*crossing);
                }
            }
        }
    });
    std::vector<StreetCrossing> all;
    for (const std::vector<StreetCrossing>& some : found) all.insert(all.end(), some.begin(), some.end());
    return all;
}

// The Liang-Barsky algorithm.
std::optional<PathWithin> FindPieceWithin(const Vec3& a, const Vec3& b, float halfWidth, float headroom, const Vec3& c,
                                          const Vec3& d) {
    // Cuts c-d to the rectangle around a-b. With a = (0, 0, 0), b = (10, 0, 0), halfWidth = 2, c =
    // (5, 0, -4) and d = (5, 0, 4), the first clip changes nothing and the second leaves the
    // shares 0.25 to 0.75, so the piece goes from z = -2 to z = 2 and crosses the middle line.
    const float length = Length(Flat(b - a));
    const Vec3 along = Normalized(Flat(b - a)), right = Cross(Up, along);
    float first = 0, last = 1;
    const auto clip = [&](const Vec3& axis, float least, float most) {
        const float start = Dot(c - a, axis), way = Dot(d - c, axis);
        const float toLeast = (least - start) / way, toMost = (most - start) / way;  // infinite beside the rectangle
        // A line parallel to these two edges and between them is not limited by them. Without the
        // return, one exactly on an edge would divide zero by zero. One outside gets two
        // infinities of the same sign, which leave first above last.
        if (way == 0 && start >= least && start <= most) return;
        first = std::max(first, std::min(toLeast, toMost));
        last = std::min(last, std::max(toLeast, toMost));
    };
    clip(along, 0, length);
    clip(right, -halfWidth, halfWidth);
    // A line that only touches a corner, with first equal to last, has no piece either.
    if (!(first < last)) return std::nullopt;
    PathWithin piece{nullptr, Lerp(c, d, first), Lerp(c, d, last)};
    const Vec3 middle = piece.Middle();
    // The height is compared at the middle of the piece, with a-b taken at the same distance along
    // it.
    piece.Height = std::abs(middle.y - Lerp(a, b, Dot(middle - a, along) / length).y);
    if (piece.Height > headroom) return std::nullopt;
    // The ends lie on different sides of the middle line if their offsets to the right have
    // opposite signs. An end exactly on it does not count.
    piece.Crosses = Dot(piece.First - a, right) * Dot(piece.Last - a, right) < 0;
    return piece;
}

// The street needs a custom path and its first node, as both are used unchecked. A path can appear
// several times in the result, once for each pair of pieces that overlap.
std::vector<PathWithin> FindPathsWithin(const RoadSegmentCreator& street, const std::vector<SegmentLines>& streets) {
    std::vector<PathWithin> found;
    PathLine line{.Points = PathHelper::ControlPoints(*street.drawnStreet.CustomPath())};
    line.FindBounds();
    const float halfWidth = street.drawnStreet.HalfWidth();
    const float toKerb = street.TryToGetNode(0)->CalculatedRouteWidth();
    const auto findPieces = [&](const PathLine& path) {
        for (size_t i = 1; i < line.Points.size(); ++i) {
            for (size_t j = 1; j < path.Points.size(); ++j) {
                const Vec3 &a = line.Points[i - 1], &b = line.Points[i], &c = path.Points[j - 1], &d = path.Points[j];
                auto piece = FindPieceWithin(a, b, halfWidth, HeadroomOnFoot, c, d);
                // Tried only if the full width with HeadroomOnFoot gave nothing, so a pair of
                // pieces is not reported twice.
                if (!piece) piece = FindPieceWithin(a, b, toKerb, Headroom, c, d);
                if (!piece) continue;
                piece->Source = path.Source;
                found.push_back(*piece);
            }
        }
    };
    // Lanes that end at one of the street's own nodes belong to its joints and are no obstacle.
    const auto leadsHere = [&](const PathLine& path) {
        const TrafficNode* end = path.Source->connectedTrafficNode.Get();
        return end && end->Owner().IsBelow(street.Owner());
    };
    for (const SegmentLines& of : streets) {
        if (of.Segment == street.Owner().Get<RoadSegment>()) continue;
        for (const PathLine& path : of.Lines)
            if (path.IsNear(line, halfWidth) && !leadsHere(path)) findPieces(path);
    }
    return found;
}

// Laid by the segments themselves: it leads out of one, from a node that is not locked.
static bool IsAutomatic(const PathLine& line) { return line.Source->IsExternal() && !line.Node->lockPathAutoCreation; }

// Such a street was laid in place of an automatic one, and nobody drew it.
static bool JoinsLanes(const PathLine& line) {
    const auto* street = line.Node->Owner().GetInParents<RoadSegmentCreator>();
    return !line.Source->IsExternal() && street && street->drawnStreet.joinsLanes;
}

void BakeStreetCrossings(const std::vector<RoadSegment*>& segments) {
    std::vector<SegmentLines> streets = SegmentLinesOf(segments);
    const std::vector<StreetCrossing> crossings = FindStreetCrossings(streets);
    for (const StreetCrossing& crossing : crossings) {
        // Both paths learn of each other, each with the index of the piece on its own line, and
        // both are then sorted again.
        crossing.One->Source->intersects.push_back({crossing.Other->Source, crossing.Point, crossing.Waypoint, false});
        crossing.Other->Source->intersects.push_back({crossing.One->Source, crossing.Point, crossing.OtherWaypoint, false});
        crossing.One->Source->SortIntersectsByDistance();
        crossing.Other->Source->SortIntersectsByDistance();
    }
    WarnOfStreetCrossings(crossings);
}

// Open ends of drawn streets may face each other by chance, with a third street or a junction between them.
static void PartEndsAcrossStreets(const std::vector<RoadSegment*>& segments) {
    std::vector<SegmentLines> streets = SegmentLinesOf(segments);
    for (SegmentLines& of : streets) {
        // Of the streets that lead out, only those from drawn ends stay. Lanes inside segments all
        // stay, since they may be the third street.
        std::erase_if(of.Lines,
                      [](const PathLine& line) { return line.Source->IsExternal() && !DrawnEnd::WithoutPlaces(line.Node); });
    }
    std::vector<TrafficNode*> ends;
    for (const StreetCrossing& crossing : FindStreetCrossings(streets)) {
        // Exactly one of the two has to be automatic. Two that cross each other are left to
        // RemoveStreetsThatCross(), which chooses between them.
        if (IsAutomatic(*crossing.One) == IsAutomatic(*crossing.Other)) continue;
        const PathLine& joining = IsAutomatic(*crossing.One) ? *crossing.One : *crossing.Other;
        if (DrawnEnd::WithoutPlaces(joining.Source->connectedTrafficNode.Get())) ends.push_back(joining.Node);
    }
    // Done after the search, since the crossings refer to the paths of these nodes.
    for (TrafficNode* end : ends) end->LeaveNeighbour();
}

void RemoveStreetsThatCross(const std::vector<RoadSegment*>& segments, const JoinedNodes& before) {
    PartEndsAcrossStreets(segments);
    // Gathered anew, because the step before may have taken streets away.
    std::vector<SegmentLines> streets = SegmentLinesOf(segments);
    for (SegmentLines& of : streets)
        std::erase_if(of.Lines, [](const PathLine& line) { return !IsAutomatic(line) && !JoinsLanes(line); });
    // Looks up both directions, as a pair may have been noted from either end.
    const auto wasThere = [&](const PathLine& line) {
        const TrafficNode* end = line.Source->connectedTrafficNode.Get();
        return before.contains({line.Node, end}) || before.contains({end, line.Node});
    };
    // The higher rank stays: a street that joins lanes, then one that was there before, then a new
    // one.
    const auto rankOf = [&](const PathLine& line) { return JoinsLanes(line) ? 2 : wasThere(line) ? 1 : 0; };
    std::unordered_set<const TrafficNode*> left;
    for (const StreetCrossing& crossing : FindStreetCrossings(streets)) {
        // A street that has already gone must not push out another one, and its line must not be
        // used again.
        if (left.contains(crossing.One->Node) || left.contains(crossing.Other->Node)) continue;
        if (JoinsLanes(*crossing.One) && JoinsLanes(*crossing.Other)) continue;
        const int rank = rankOf(*crossing.One), otherRank = rankOf(*crossing.Other);
        const auto lengthOf = [](const PathLine& line) { return Distance(line.Points.front(), line.Points.back()); };
        // The metre favours One where lengths are almost equal: with 20.5 against 20 metres, One
        // still counts as shorter and stays.
        const bool isShorter = lengthOf(*crossing.One) < lengthOf(*crossing.Other) + 1;
        const bool keepsOne = rank == otherRank ? isShorter : rank > otherRank;
        // What goes is always an automatic street, since one that joins lanes outranks it and two
        // of those were skipped above.
        const PathLine& street = *(keepsOne ? crossing.Other : crossing.One);
        TrafficNode *node = street.Node, *end = street.Source->connectedTrafficNode.Get();
        // Both ends are noted, so that the lanes of the opposite direction, which start at the
        // other node, are skipped as well.
        left.insert({node, end});
        // Only a street that was not there before marks its ends as having lost one.
        if (end && !wasThere(street)) node->hasLostStreet = end->hasLostStreet = true;
        node->LeaveNeighbour();
    }
}

}  // namespace city
