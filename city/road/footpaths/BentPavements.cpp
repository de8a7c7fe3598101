// The pavements beside the streets that segments get to their neighbours by themselves.
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "city/road/segments/StreetBend.h"
#include "engine/scene/SceneObject.h"

namespace city {

// Tests one straight stretch against the waypoints of the node's external lanes. With a lane width
// of 4, a waypoint less than 4 / 2 + 0.5 = 2.5 m away counts.
static bool LiesOnStreet(const Vec3& start, const Vec3& end, const TrafficNode& node) {
    constexpr float Clearance = 0.5f;  // metres beside the outermost lane
    const auto isNear = [&](const Vec3& point) {
        return Distance(PathHelper::NearestPoint(start, end, point), point) < node.laneWidth / 2 + Clearance;
    };
    bool lies = false;
    TrafficNodeExtension::IterateExternalPaths(
        node, [&](const Path& lane) { lies |= std::ranges::any_of(lane.WaypointPositions(), isNear); });
    return lies;
}

// The lanes that start at either end of the street are looked at, as each node gives just its own.
static bool LiesOnStreet(std::span<const Vec3> line, const TrafficNode& node, const TrafficNode& end) {
    for (size_t i = 1; i < line.size(); ++i)
        if (LiesOnStreet(line[i - 1], line[i], node) || LiesOnStreet(line[i - 1], line[i], end)) return true;
    return false;
}

// From one place to another, beside the lane of the node's street that runs nearest to them.
static std::vector<Vec3> LineAlongStreet(const TrafficNode& node, const Vec3& first, const Vec3& last) {
    constexpr float Step = 5, Shortest = 2;  // metres
    std::vector<Vec3> lane;
    TrafficNodeExtension::IterateExternalPaths(node, [&](const Path& path) {
        std::vector<Vec3> points = path.WaypointPositions();
        if (lane.empty() || Distance(points.front(), first) < Distance(lane.front(), first)) lane = std::move(points);
    });
    // The direction is taken from 1 m before to 1 m behind the spot, which evens out the corner at
    // a waypoint. At the start it begins at 0.
    const auto rightAt = [&](float metres) {
        const Vec3 along = PathHelper::PointAlong(lane, metres + 1) - PathHelper::PointAlong(lane, std::max(metres - 1, 0.0f));
        return Normalized(Cross(Up, Flat(along)));
    };
    const float length = PathHelper::LengthOf(lane);
    // How far each end lies to the right of the lane, negative on the left. In between the
    // distance is blended: from 3 to 5 over 20 m, it is 3.5 at 5 m.
    const float away = Dot(first - lane.front(), rightAt(0)), awayAtLast = Dot(last - lane.back(), rightAt(length));
    std::vector<Vec3> line{first};
    // Stops half a step before the end, so that the last stretch isn't tiny: a lane of 22 m gets
    // points at 5, 10 and 15.
    for (float metres = Step; metres < length - Step / 2; metres += Step)
        line.push_back(PathHelper::PointAlong(lane, metres) + rightAt(metres) * std::lerp(away, awayAtLast, metres / length));
    line.push_back(last);
    // Inside a bend that is tighter than the distance from the lane, the points run backwards and
    // the line crosses itself.
    StreetBend::TakeOutLoops(line);
    // The index stays after an erasure, as the next point has moved up to it. The first and last
    // points are nodes that exist already and are kept.
    for (size_t i = 1; i + 1 < line.size();) {
        const bool isNear = Distance(line[i], line[i - 1]) < Shortest || Distance(line[i], last) < Shortest;
        if (isNear) line.erase(line.begin() + static_cast<std::ptrdiff_t>(i));
        else ++i;
    }
    return line;
}

namespace {

struct Pavement {
    Ref<PedestrianNode> From, To;
    std::vector<Vec3> Between;  // empty: there is no room for it
};

}  // namespace

static std::vector<Pavement> FindBentPavements(const TrafficNode& node) {
    const TrafficNode* end = EndOfStreet(node);
    if (!end || !node.CanConnectCrosswalkTo(end) || AreInLine(node, *end)) return {};
    const TrafficNodeCrosswalk &here = *node.trafficNodeCrosswalk, &there = *end->trafficNodeCrosswalk;
    std::vector<Pavement> pavements{{here.pedestrianNode2, there.pedestrianNode1, {}}};
    // If the far end leads back here, its own turn pairs the same two nodes for the other side. If
    // not, that side has to be handled now or nobody would.
    if (EndOfStreet(*end) != &node) pavements.push_back({here.pedestrianNode1, there.pedestrianNode2, {}});
    // Drops the sides where the straight walkway keeps clear of the lanes and can remain. For the
    // others it fills in the way round, without the two end nodes, or leaves it empty if that
    // would lie on the street too.
    std::erase_if(pavements, [&](Pavement& pavement) {
        const Vec3 first = pavement.From->Owner().Position(), last = pavement.To->Owner().Position();
        if (!LiesOnStreet(std::array{first, last}, node, *end)) return true;
        const std::vector<Vec3> line = LineAlongStreet(node, first, last);
        if (!LiesOnStreet(line, node, *end)) pavement.Between.assign(line.begin() + 1, line.end() - 1);
        return false;
    });
    return pavements;
}

// Compares the planned places with the nodes in order. A different count, a deleted node or one
// moved by 0.05 m or more means that the pavement has to be laid anew.
static bool AreThere(const std::vector<Pavement>& pavements, const std::vector<Ref<PedestrianNode>>& nodes) {
    constexpr float Same = 0.05f;  // metres
    std::vector<Vec3> places;
    for (const Pavement& pavement : pavements) std::ranges::copy(pavement.Between, std::back_inserter(places));
    return std::ranges::equal(places, nodes, [](const Vec3& place, const Ref<PedestrianNode>& node) {
        return node && Distance(node->Owner().Position(), place) < Same;
    });
}

static void Lay(const Pavement& pavement, TrafficNode& node) {
    auto* segment = node.Owner().GetInParents<RoadSegmentCreator>();
    if (!segment || pavement.Between.empty()) return;
    PedestrianNode* previous = pavement.From.Get();
    for (const Vec3& place : pavement.Between) {
        PedestrianNode* next = segment->crosswalks.CreatePedestrianNode();
        if (!next) return;
        next->Owner().SetPosition(place);
        next->AddConnection(previous);
        // The crosswalk keeps the list of nodes that AreThere compares on the next run.
        node.trafficNodeCrosswalk->pavement.push_back(next);
        previous = next;
    }
    previous->AddConnection(pavement.To.Get());
}

void LeadPavementsRoundBends(const std::vector<TrafficNode*>& nodes) {
    for (TrafficNode* node : nodes) {
        TrafficNodeCrosswalk* crosswalk = node->trafficNodeCrosswalk.Get();
        if (!crosswalk) continue;
        const std::vector<Pavement> pavements = FindBentPavements(*node);
        // Comes before the comparison, so the straight walkway over the lanes goes even if the
        // nodes round the bend are in place already.
        for (const Pavement& pavement : pavements) pavement.From->RemoveConnection(pavement.To.Get());
        if (AreThere(pavements, crosswalk->pavement)) continue;
        crosswalk->ClearPavement();
        for (const Pavement& pavement : pavements) Lay(pavement, *node);
    }
}

}  // namespace city
