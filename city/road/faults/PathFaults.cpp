/*
 * Looks at the paths that leave a traffic node, and logs those that strand cars or send them
 * against others. WarnOfPathsWithoutWayOn goes through the node's inner and external lanes, and
 * FaultOf turns each path into the end of a sentence, or into an empty string if there is nothing
 * to tell. The two TrafficNode methods look at the lanes themselves: WarnOfDeadEnd tells where a
 * way on is missing, and CheckForNullPaths logs errors for empty lanes and null entries.
 */
#include "city/road/faults/Faults.h"

#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

namespace city {

// Reversing cars, such as those that leave a parking place, look the other way.
static bool RunsAgainstLane(const Path& path, const TrafficNode& end, bool isExternal) {
    constexpr float Lead = 10, Against = -0.5f;  // metres, since the last stretch may only change lanes; a cosine
    const std::vector<Vec3> points = path.WaypointPositions();
    // The sizes have to agree, since the index of a point is used for its waypoint below. A path
    // of fewer than two points has no direction, and is not reported.
    if (points.size() < 2 || points.size() != path.wayPoints.size()) return false;
    if (path.wayPoints[points.size() - 2]->backwardDirection) return false;
    // The direction is taken from a point 10 m before the end, or from the start of a shorter
    // path: 15 m along a path of 25 m, but 0 m along one of 6 m. A cosine below -0.5 means that
    // path and lane point more than 120 degrees apart.
    const Vec3 before = PathHelper::PointAlong(points, std::max(PathHelper::LengthOf(points) - Lead, 0.0f));
    const Vec3 way = NormalizedSafe(Flat(points.back() - before));
    return Dot(way, TrafficNodeExtension::GetNodeForward(end, isExternal ? -1 : 1)) < Against;
}

// Only at a parking place do cars reverse, whatever its type.
static bool IsPlace(const TrafficNode* node) {
    return IsParkingPlace(node) || (node && node->trafficNodeType == TrafficNodeType::Parking);
}

// One reversed waypoint is enough, but a parking place at either end excuses the whole path.
static bool IsReversedOnRoad(const Path& path) {
    const auto isReversed = [](const Ref<PathNode>& waypoint) { return waypoint && waypoint->backwardDirection; };
    return std::ranges::any_of(path.wayPoints, isReversed) && !IsPlace(path.sourceTrafficNode.Get()) &&
           !IsPlace(path.connectedTrafficNode.Get());
}

// What is wrong with a path, and what a designer can do about it. Empty: nothing.
static std::string FaultOf(const Path& path) {
    // The first fault found is the only one told, and the order counts. A path that joins another
    // one returns before node and lane are looked at, and the lanes of the end are counted only
    // once the end is known to be set.
    if (IsReversedOnRoad(path))
        return "has cars reverse, and others touch them. Switch off the \"Backward direction\" of its waypoints.";
    const TrafficNode* end = path.connectedTrafficNode.Get();
    if (path.pathConnectionType == PathConnectionType::PathPoint) {
        if (path.connectedPath) return {};
        return "joins no other one, and cars stand there. Set its \"Connected path\", or choose \"TrafficNode\" as its \"Path "
               "connection type\".";
    }
    if (!end) return "leads to no traffic node, and cars stand there. Set its \"Connected traffic node\".";
    const bool isExternal = path.EndsInExternalLane();
    // With 2 lanes at the end, 0 and 1 are valid. An index of 2 is told, with the advice to set
    // one from 0 to 1.
    if (const int lanes = end->GetLaneCount(isExternal); path.connectedLaneIndex < 0 || path.connectedLaneIndex >= lanes) {
        return fmt::format("leads to lane {} of {}, and cars stand there. Set a \"Connected lane index\" from 0 to {}.",
                           path.connectedLaneIndex, PathInScene(*end), lanes - 1);
    }
    if (!RunsAgainstLane(path, *end, isExternal)) return {};
    // The fault is the same in both cases; the flag only decides which setting the designer is
    // told to change.
    if (!path.reversedConnectionSide) return "comes back against an oncoming lane, and cars touch there. Drag its ends apart.";
    return "leads into an oncoming lane, and cars touch there. Switch off its \"Reversed connection side\".";
}

void WarnOfPathsWithoutWayOn(const TrafficNode& node) {
    const auto tell = [](const Path& path) {
        const std::string fault = FaultOf(path);
        if (fault.empty()) return;
        const Vec3 place = path.EndPosition();
        Log::Warning("The lane {} at {:.0f}, {:.0f} {}", PathInScene(path), place.x, place.z, fault);
    };
    TrafficNodeExtension::IterateAllPaths(node, tell, /*includeExternal=*/true);
}

void TrafficNode::WarnOfDeadEnd() const {
    if (HasRightLanes() && lanes.empty() && !IgnoreEmptyLanes()) {
        using enum TrafficNodeType;
        const char* advice = trafficNodeType == Default
                                 ? " Lead a path on from there, or let cars vanish: choose \"DestroyVehicle\" as its type."
                             : trafficNodeType == Parking ? " \"Edit the line\" of its parking places, and create it again."
                                                          : "";
        Log::Information("Cars that come to {} have no way on.{}", PathInScene(*this), advice);
    }
    // A neighbour silences this half only. If one is there and the lanes still lead nowhere,
    // WarnOfStreetAgainst may speak instead.
    if (HasLeftLanes() && externalLanes.empty() && !IgnoreEmptyLanes() && !NeighbourOf(*this)) {
        Log::Information(
            "No street leads on from {}. Draw one there, or let cars vanish: choose \"DestroyVehicle\" as its type.",
            PathInScene(*this));
    }
}

void TrafficNode::CheckForNullPaths() const {
    for (const bool external : {false, true}) {
        const char* side = external ? "Left" : "Right";
        const auto& sideLanes = Lanes(external);
        for (size_t lane = 0; lane < sideLanes.size(); ++lane) {
            const auto& paths = sideLanes[lane].paths;
            // An empty lane gives one error, and the loop below then finds nothing to do. A lane
            // with null entries gives one for each of them, with its index.
            if (paths.empty()) {
                const Vec3 place = Owner().Position();
                Log::Error(
                    "TrafficNode '{0}' {1} Lane '{2}' is empty at {3:.0f}, {4:.0f}: cars would stand there. Pick its junction, and "
                    "\"Make room for lanes\".",
                    PathInScene(*this), side, lane, place.x, place.z);
            }
            for (size_t i = 0; i < paths.size(); ++i) {
                if (paths[i]) continue;
                Log::Error("TrafficNode '{0}' {1} Lane '{2}' Local index '{3}' is null", PathInScene(*this), side, lane, i);
            }
        }
    }
}

}  // namespace city
