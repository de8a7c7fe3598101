/*
 * Checks the streets between nodes for bends, slopes, missing ways on and other streets in their
 * way, and logs what it finds with a place and advice. WarnOfBends and WarnOfLostLanes judge a
 * single node and the street that begins or ends there. The functions that take whole lists
 * remember what they have named, so that a fault seen from several lanes gives one line. Room in
 * bends is tested with model buses: rectangles set at each metre of the lanes, and compared pair
 * by pair.
 */
#include "city/road/faults/Faults.h"

#include "city/road/Bus.h"
#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/PathLines.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

#include <set>

namespace city {

// One external path stands for all lanes of the street. If both nodes are in line, the kink is put
// down to lanes that merge, and the advice is about their number and the distance; otherwise it is
// about the direction of the ends.
static bool WarnOfKink(const TrafficNode& node) {
    const Path* street = node.GetAnyPath(/*external=*/true);
    if (!street || !HasKink(*street)) return false;
    const Vec3 place = street->StartPosition();
    const bool merges = AreInLine(node, *street->connectedTrafficNode);
    Log::Warning("The street from {} {} at {:.0f}, {:.0f}{}", PathInScene(node),
                 merges ? "is too short for its lanes to merge" : "has a kink", place.x, place.z,
                 merges ? ": cars touch there. Give both its ends as many lanes, or move them apart and \"Connect and bake\"."
                        : " that cars cannot follow. Move its ends into line.");
    return true;
}

// The direction in which the road comes to the node. A drawn street whose end was dragged may slant behind it.
static Vec3 WayTo(const TrafficNode& node) {
    const std::optional<DrawnEnd> end = DrawnEnd::Of(&node);
    return end ? Normalized(end->LastStretch()) : node.Owner().Forward();
}

// A bus, seen from above.
struct Bus {
    // Both are flat, and Along has a length of 1. Touch relies on that: it reads dot products as
    // metres or cosines, and the y of a cross product as a sine.
    Vec3 Middle, Along;
};

// A bus at each metre of this line, turned along it.
static std::vector<Bus> BusesOn(std::span<const Vec3> line) {
    constexpr float Step = 1, ToAxle = 3;  // metres
    std::vector<Bus> buses;
    // Both axles have to lie on the line, so the middle keeps 3 m away from its ends. A line of 10
    // m gets buses at 3, 4, 5 and 6 m, and one of 6 m or less gets none.
    for (float way = ToAxle; way < PathHelper::LengthOf(line) - ToAxle; way += Step) {
        // The bus is turned along the chord between its axles, not along the line at its middle,
        // so that in a curve it cuts the corner as a long vehicle does.
        const Vec3 axles = PathHelper::PointAlong(line, way + ToAxle) - PathHelper::PointAlong(line, way - ToAxle);
        buses.push_back({Flat(PathHelper::PointAlong(line, way)), NormalizedSafe(Flat(axles))});
    }
    return buses;
}

// By the separating axis theorem.
static bool Touch(const Bus& one, const Bus& other) {
    constexpr float Spare = 0.05f;  // metres
    const Vec3 way = other.Middle - one.Middle;
    // An axis parts the buses if their middles lie farther apart along it than their two half
    // extents together. Each half extent is half the length times the cosine to the axis, plus
    // half the width times the sine. For parallel buses side by side, the axis across them gives
    // BusWidth / 2 twice, so they are apart beyond BusWidth + 0.05 m.
    const auto isApart = [&](const Vec3& axis) {
        float reach = 0;
        for (const Bus& bus : {one, other}) {
            reach += BusLength / 2 * std::abs(Dot(bus.Along, axis)) + BusWidth / 2 * std::abs(Cross(bus.Along, axis).y);
        }
        return std::abs(Dot(way, axis)) > reach + Spare;
    };
    // Two rectangles overlap only if none of their side directions parts them, so the directions
    // along and across both buses are needed. With one left out, buses that merely pass at a slant
    // could count as touching.
    return !isApart(one.Along) && !isApart(other.Along) && !isApart(Cross(Up, one.Along)) && !isApart(Cross(Up, other.Along));
}

// Whether two buses that meet between these nodes, or drive side by side there, get in each other's way.
static bool BusesTouchBetween(const TrafficNode& node, const TrafficNode& end) {
    constexpr float Lead = 8;  // metres of the roads before and behind them
    std::vector<std::vector<Vec3>> lanes;
    const auto addLanes = [&](const TrafficNode& from, const TrafficNode& to) {
        // WayTo points from each road into the gap between the nodes, so taking it away lengthens
        // a lane backwards at its start and onwards at its end. With both roads along x, a lane
        // from 0 to 20 then runs from -8 to 28, and buses are also tested while they still stand
        // partly on the roads beside.
        const Vec3 before = WayTo(from) * Lead, behind = WayTo(to) * Lead;
        TrafficNodeExtension::IterateExternalPaths(from, [&](const Path& lane) {
            std::vector<Vec3>& points = lanes.emplace_back(lane.WaypointPositions());
            points.insert(points.begin(), points.front() - before);
            points.push_back(points.back() - behind);
        });
    };
    addLanes(node, end);
    // Lanes of the way back join the list only if the street has one. In a one-way street, its own
    // lanes are compared with each other.
    if (EndOfStreet(end) == &node) addLanes(end, node);
    // Where two lanes become one, drivers give way.
    const auto merge = [](const std::vector<Vec3>& one, const std::vector<Vec3>& other) {
        return Distance(one.front(), other.front()) < 1 || Distance(one.back(), other.back()) < 1;
    };
    // Each pair of lanes is compared once, with a bus at each place of one lane against a bus at
    // each place of the other, since they may meet anywhere. The first touch ends the search, and
    // a single lane has no partner to touch.
    for (size_t i = 1; i < lanes.size(); ++i) {
        const std::vector<Bus> buses = BusesOn(lanes[i]);
        for (size_t j = 0; j < i; ++j) {
            if (merge(lanes[i], lanes[j])) continue;
            for (const Bus& other : BusesOn(lanes[j]))
                if (std::ranges::any_of(buses, [&](const Bus& bus) { return Touch(bus, other); })) return true;
        }
    }
    return false;
}

static bool WarnOfTightBend(const TrafficNode& node) {
    const TrafficNode* end = EndOfStreet(node);
    // The test with buses costs most, and so comes last. Ends in line count as a street without
    // bends.
    if (!end || AreInLine(node, *end) || !BusesTouchBetween(node, *end)) return false;
    const Vec3 first = node.Owner().Position(), last = end->Owner().Position();
    Log::Warning(
        "The street from {} has no room for its bends at {:.0f}, {:.0f} and at {:.0f}, {:.0f}: buses touch there. Move "
        "its ends into line, or farther apart.",
        PathInScene(node), first.x, first.z, last.x, last.z);
    return true;
}

// What helps cars that come to a one-way street against them.
static const char* AdviceOnStreetAgainst(const TrafficNode& node, const TrafficNode& next) {
    const auto* segment = node.Owner().GetInParents<RoadSegmentCreator>();
    const auto* nextSegment = next.Owner().GetInParents<RoadSegmentCreator>();
    // The first case that fits decides. Where a drawn street meets the arm of a junction, the arm
    // is to be opened; elsewhere the street is to become one-way, too, and its parking places have
    // to go before that.
    if (DrawnEnd::Of(&node) && !DrawnEnd::Of(&next) && nextSegment && nextSegment->Arms().size() > 2)
        return "Pick the arm of the junction there, and switch off \"Is one way\".";
    if (segment && segment->HasParkingPlaces()) return "Remove the parking places of their street, and make it one-way, too.";
    if (DrawnEnd::Of(&node)) return "Make their street one-way, too, and it runs on in that direction.";
    return segment && segment->Arms().size() > 2 ? "Pick that node, and switch on \"Is one way\"."
                                                 : "Delete the corner there, and lead the one-way street on.";
}

// Nothing leads on for those who come to its end.
static void WarnOfStreetAgainst(const TrafficNode& node) {
    // This stays null if the node's left lanes lead on, or if no other node adjoins it. What is
    // left are lanes that end in front of a neighbour.
    const TrafficNode* before = node.HasLeftLanes() && !EndOfStreet(node) ? NeighbourOf(node) : nullptr;
    if (!before) return;
    const Vec3 place = node.Owner().Position();
    // If the neighbour has right lanes, it could take the cars, so the lock is named and not the
    // direction of the street.
    if (node.lockPathAutoCreation && before->HasRightLanes()) {
        Log::Warning(
            "Cars that come to {} at {:.0f}, {:.0f} vanish, though a street begins there. Switch off its \"Lock path auto "
            "creation\", and its lanes lead on.",
            PathInScene(node), place.x, place.z);
        return;
    }
    Log::Warning("Cars that come to {} at {:.0f}, {:.0f} find a one-way street against them, and vanish. {}", PathInScene(node),
                 place.x, place.z, AdviceOnStreetAgainst(node, *before));
}

void WarnOfOpposedStreets(const std::vector<TrafficNode*>& nodes) {
    // All joined nodes are gathered before any is judged. If A leads to B but B not to A, B may
    // come first in the list, and would wrongly look unjoined in a single pass.
    std::set<const TrafficNode*> joined;
    for (const TrafficNode* node : nodes) {
        const TrafficNode* end = EndOfStreet(*node);
        if (end) joined.insert({node, end});
    }
    std::set<const TrafficNode*> named;
    for (const TrafficNode* node : nodes) {
        const TrafficNode* other = joined.contains(node) || named.contains(node) ? nullptr : OpposedEnd(*node);
        if (!other) continue;
        // Only the other end is noted, since this node has had its turn. When the loop comes to
        // the other one, it skips it, and the pair is named once.
        named.insert(other);
        const Vec3 place = (node->Owner().Position() + other->Owner().Position()) * 0.5f;
        Log::Warning(
            "The one-way street of {} {} {:.0f}, {:.0f}, and is not joined to it. \"Should revert direction\" turns either of them.",
            PathInScene(*node), node->isEndOfOneWay ? "meets another one head-on at" : "leads away from another one at",
            place.x, place.z);
    }
}

// What gives cars a way on that come to this arm and find none.
static const char* AdviceOnWayOn(const TrafficNode& node) {
    const auto* segment = node.Owner().GetInParents<RoadSegmentCreator>();
    const std::vector<TrafficNode*> arms = segment ? segment->Arms() : std::vector<TrafficNode*>();
    const auto canLeadOn = [&](const TrafficNode* arm) { return arm != &node && arm->HasLeftLanes(); };
    if (arms.size() == 1) return "Pick its segment, and \"Add an arm\", or delete that, too.";
    // This also holds if there are no arms at all, so a node outside a segment returns here, and
    // the segment is known to be set in the last statement.
    if (std::ranges::none_of(arms, canLeadOn)) return "Draw a street that leads on from there.";
    return segment->IsCustom(/*includeStraight=*/false) ? "Pick its segment, and \"Make paths anew\"."
                                                        : "Pick its segment, and \"Recalculate\".";
}

static void WarnOfNoWayOn(const TrafficNode& node) {
    const TrafficNode* before = NeighbourOf(node);
    // Cars are lost only if two things come together: right lanes that hold no path, and a
    // neighbour whose external path brings cars here. Without the second, nobody arrives, and
    // nothing is said.
    const bool isEmpty = node.HasRightLanes() && !node.GetAnyPath(/*external=*/false) && !node.IgnoreEmptyLanes();
    if (!isEmpty || !before || !before->GetAnyPath(/*external=*/true)) return;
    const Vec3 place = node.Owner().Position();
    Log::Warning("Cars that come to {} at {:.0f}, {:.0f} find no street that leads on, and vanish. {}", PathInScene(node),
                 place.x, place.z, AdviceOnWayOn(node));
}

// An arm that was moved far aside lies beyond all the turns that its junction makes, and so does a street that leads back
// beside a one-way one.
static void WarnOfNoWayIn(const TrafficNode& node) {
    constexpr float SharpestTurn = -0.4f;  // a cosine
    const auto* junction = node.Owner().GetInParents<RoadSegmentCreator>();
    if (!junction || junction->Arms().size() < 3 || !EndOfStreet(node)) return;
    bool hasWay = false, hasCars = false, turnsBack = true;
    for (const Ref<TrafficNode>& from : junction->createdTrafficNodes) {
        if (!from) continue;
        if (from != &node && from->HasRightLanes()) {  // else all other streets are one-way, and lead away
            hasCars = true;
            // A car comes in against the forward of its arm and leaves along that of the node, so
            // the negated product is the cosine of its turn. Straight across gives 1. Two arms 60
            // degrees apart give -0.5, which is below -0.4 and counts as turning back. One arm
            // with an easier turn is enough to clear the flag for good.
            turnsBack &= -Dot(from->Owner().Forward(), node.Owner().Forward()) < SharpestTurn;
        }
        TrafficNodeExtension::IteratePaths(*from, /*external=*/false,
                                           [&](const Path& path) { hasWay |= path.connectedTrafficNode == &node; });
    }
    if (hasWay || !hasCars) return;
    const Vec3 place = node.Owner().Position();
    std::string_view advice = "Pick the junction, and give it smaller offsets.";
    if (turnsBack && node.isOneWay) advice = "All would turn back there. Turn the street with \"Should revert direction\".";
    else if (turnsBack) advice = "All would turn back there. Draw it anew, so that it leaves more in their direction.";
    else if (junction->IsCustom(/*includeStraight=*/false))
        advice = "Move that node nearer to the middle, and \"Make paths anew\".";
    Log::Warning("Nobody drives into the street at {:.0f}, {:.0f}: its junction has no way to {}. {}", place.x, place.z,
                 PathInScene(node), advice);
}

// The test with buses runs only if no kink was found, so a node gets one line about its bend at
// most. RoadParent::WarnOfTraps uses the result to keep quiet at the other end.
bool WarnOfBends(const TrafficNode& node) { return WarnOfKink(node) || WarnOfTightBend(node); }

void WarnOfLostLanes(const TrafficNode& node) {
    WarnOfStreetAgainst(node);
    WarnOfNoWayOn(node);
    WarnOfNoWayIn(node);
}

// A fault is seen from several lanes, and named once.
static bool IsNear(const std::vector<Vec3>& named, const Vec3& place, float metres) {
    return std::ranges::any_of(named, [&](const Vec3& other) { return Distance(place, other) < metres; });
}

static std::optional<Vec3> FindSteepStretch(const TrafficNode& node) {
    constexpr float Steepest = 0.25f;  // metres up or down for each metre along: beyond, cars hang on its edges
    std::optional<Vec3> found;
    const auto look = [&](const Path& lane) {
        const std::vector<Vec3> points = lane.WaypointPositions();
        for (size_t i = 1; i < points.size() && !found; ++i) {
            const Vec3 way = points[i] - points[i - 1];
            // Up and down count alike. The extra 0.1 m keeps small steps in height from making a
            // short stretch look steep: over 10 m of flat way, 2.5 m of height pass and 2.7 m do
            // not, while over 0.2 m the limit is 0.15 m. The middle of the first such stretch is
            // the place told.
            if (std::abs(way.y) > Steepest * Length(Flat(way)) + 0.1f) found = (points[i] + points[i - 1]) * 0.5f;
        }
    };
    TrafficNodeExtension::IterateAllPaths(node, look, /*includeExternal=*/true);
    return found;
}

void WarnOfSteepRoads(const std::vector<TrafficNode*>& nodes) {
    constexpr float Nearby = 30;  // metres
    std::vector<Vec3> named;
    for (const TrafficNode* node : nodes) {
        const std::optional<Vec3> place = FindSteepStretch(*node);
        // The first node in the list to show a steep place names it. Others within 30 m are
        // dropped, even if they belong to another road.
        if (!place || IsNear(named, *place, Nearby)) continue;
        named.push_back(*place);
        constexpr float Level = DrawnStreet::RoomBesidePlaces - DrawnStreet::Gap;  // behind parking places
        const auto* street = node->Owner().GetInParents<RoadSegmentCreator>();
        const bool hasPlaces = street && street->HasParkingPlaces();
        Log::Warning(
            "The road from {} is too steep at {:.0f}, {:.0f}, and cars can get stuck there. Give each metre of height "
            "four metres of road{}.",
            PathInScene(*node), place->x, place->z,
            hasPlaces ? fmt::format(", and {:.0f} more up to the parking places, beside which it is level", Level) : "");
    }
}

// A lane of another street into which the nose of a bus reaches before it vanishes at an open end.
static std::optional<Vec3> FindLaneAhead(const DrawnEnd& end, const std::vector<SegmentLines>& streets) {
    if (NeighbourOf(end.Node())) return std::nullopt;
    // The middle of the bus is taken to stand on the node, so its nose reaches half a bus length
    // beyond, in the direction of the last stretch.
    const Vec3 place = end.Node().Owner().Position(), nose = place + Normalized(end.LastStretch()) * (BusLength / 2);
    for (const SegmentLines& of : streets) {
        // Street and segment are different components, so their owners are compared to leave out
        // the street's own lanes.
        if (&of.Segment->Owner() == &end.Street().Owner()) continue;
        for (const PathLine& path : of.Lines) {
            if (!path.IsNear(place, BusLength / 2)) continue;
            for (size_t i = 1; i < path.Points.size(); ++i)
                if (const auto meeting = FindMeeting(place, nose, path.Points[i - 1], path.Points[i])) return meeting;
        }
    }
    return std::nullopt;
}

void WarnOfStreetsTooClose(const std::vector<RoadSegment*>& segments) {
    constexpr float Nearby = 40;  // metres
    std::vector<Vec3> named;
    std::vector<SegmentLines> streets = SegmentLinesOf(segments);
    bool knowsCrossings = false;
    for (const RoadSegment* segment : segments) {
        auto* street = segment->Owner().Get<RoadSegmentCreator>();
        // Segments without a drawn path of their own are not judged, but their lanes stay in the
        // list with which the drawn ones are compared.
        if (!street || !street->drawnStreet.CustomPath()) continue;
        const std::vector<PathWithin> paths = FindPathsWithin(*street, streets);
        // Crossings are named as such, but none of a street that ends right behind the middle of another one.
        if (!knowsCrossings && std::ranges::any_of(paths, &PathWithin::Crosses)) {
            // The points of crossings count as named, so that places within 40 m of them are left
            // to WarnOfStreetCrossings. The search covers all streets at once, so it runs one
            // time, and only when some path crosses another.
            for (const StreetCrossing& crossing : FindStreetCrossings(streets)) named.push_back(crossing.Point);
            knowsCrossings = true;
        }
        std::vector<Vec3> places;
        for (const PathWithin& path : paths) places.push_back(path.Middle());
        for (const DrawnEnd& end : DrawnEnd::BothOf(*street))
            if (const std::optional<Vec3> lane = FindLaneAhead(end, streets)) places.push_back(*lane);
        for (const Vec3& place : places) {
            if (IsNear(named, place, Nearby)) continue;
            named.push_back(place);
            Log::Warning(
                "{} lies too close to another street at {:.0f}, {:.0f}: cars touch there, or wait for people on foot. Lead it "
                "farther away.",
                PathInScene(*segment), place.x, place.z);
        }
    }
}

static float HeightAt(const PathLine& line, int stretch, const Vec3& place) {
    // The stretch is the index of its first point, so one more point has to follow. Heights are
    // blended by the flat distance: from 0 m up to 6 m over 30 m, a place 10 m along lies at 2 m.
    // A place beyond the end gets the height of the last point, and a stretch without flat length
    // that of its first, which avoids a division by zero.
    const Vec3 &first = line.Points[stretch], &last = line.Points[stretch + 1];
    const float length = Length(Flat(last - first));
    return length > 0 ? Lerp(first.y, last.y, std::min(Length(Flat(place - first)) / length, 1.0f)) : first.y;
}

// A junction that was put onto a street, and is still to be joined to it, hinders nobody.
static bool IsOfUnusedJunction(const PathLine& line) {
    const auto* segment = line.Node->Owner().GetInParents<RoadSegmentCreator>();
    return segment && segment->Arms().size() > 2 && IsWithoutStreets(*segment);
}

// A junction that is placed joins one drawn street, and the ways that segments lay by themselves.
static const char* AdviceOnCrossing(const StreetCrossing& crossing) {
    // One external path among the two is enough for the advice to put a junction there.
    return crossing.One->Source->IsExternal() || crossing.Other->Source->IsExternal()
               ? "Put a junction there and \"Connect and bake\""
               : "Delete one of them and draw it anew, which lays a junction there";
}

void WarnOfStreetCrossings(const std::vector<StreetCrossing>& crossings) {
    constexpr float WidestRoad = 25, LowestBridge = 1;  // metres
    std::vector<Vec3> named;
    for (const StreetCrossing& crossing : crossings) {
        if (IsNear(named, crossing.Point, WidestRoad) || IsOfUnusedJunction(*crossing.One) ||
            IsOfUnusedJunction(*crossing.Other))
            continue;
        // The point is noted before the heights are compared, so a low bridge and a level crossing
        // within 25 m of each other give one line, for whichever comes first. Crossings with
        // unused junctions are not noted, and hide no others.
        named.push_back(crossing.Point);
        const float above = HeightAt(*crossing.One, crossing.Waypoint, crossing.Point) -
                            HeightAt(*crossing.Other, crossing.OtherWaypoint, crossing.Point);
        // Headroom is only printed here, not compared: a crossing in the list counts as a bridge
        // that is too low once the heights differ by more than 1 m. With One at 6 m and Other at
        // 2.5 m, the difference is 3.5, and One is the bridge.
        if (std::abs(above) > LowestBridge) {
            const auto& [high, low] =
                above > 0 ? std::pair(crossing.One, crossing.Other) : std::pair(crossing.Other, crossing.One);
            // The height is cut down to tenths, not rounded, so the text does not show more than
            // there is: 4.48 m appears as 4.4.
            Log::Warning(
                "The bridge at {:.0f}, {:.0f} is too low: {} lies {:.1f} m above {}, and has to be {} m above all lanes.",
                crossing.Point.x, crossing.Point.z, PathInScene(*high->Source), std::floor(std::abs(above) * 10) / 10,
                PathInScene(*low->Source), Headroom);
            continue;
        }
        Log::Warning(
            "Two streets cross at {:.0f}, {:.0f} without a junction: {} and {}. Cars only slow down for each other there, and may "
            "touch or get stuck. {}, or lead one of them elsewhere.",
            crossing.Point.x, crossing.Point.z, PathInScene(*crossing.One->Source), PathInScene(*crossing.Other->Source),
            AdviceOnCrossing(crossing));
    }
}

}  // namespace city
