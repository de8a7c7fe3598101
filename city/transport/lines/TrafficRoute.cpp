/*
 * Holds the paths a line drives, in order, and the lane changes between paths that start side by
 * side. AddPath finds and records such a change itself, while RemovePath and ClearRoute drop the
 * recorded ones along with the paths. GetNodeType and the offset lookups read those records, and
 * the public line's Length relies on them to count a street once. The public line also chooses its
 * vehicle model, spaces its vehicles and puts rails on its paths.
 */
#include "city/transport/TrafficRoute.h"

#include "city/road/PathHelper.h"
#include "city/road/RoadPicture.h"
#include "city/road/TrafficNode.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

using RouteChangeLaneTransition = TrafficRoute::RouteChangeLaneTransition;
using Waymark = TrafficRoute::Waymark;

RECORD(RouteChangeLaneTransition) {
    using T = RouteChangeLaneTransition;
    field("SourcePath", &T::SourcePath);
    field("TargetPath", &T::TargetPath);
    field("SourceOffset", &T::SourceOffset)
        .Range(0, 10000)
        .Unit("m")
        .Help("Along the source path; 20 m or more behind a crossing");
    field("TargetOffset", &T::TargetOffset).Range(0, 10000).Unit("m").Help("Along the target path");
    field("SpeedLimit", &T::SpeedLimit).Range(0, 500).Unit("km/h");
}
RECORD(Waymark) {
    field("Position", &Waymark::Position);
    field("Direction", &Waymark::Direction);
}
COMPONENT(TrafficRoute) {
    using T = TrafficRoute;
    // These two are copied into a transition when it is made, so a later change here leaves the
    // recorded transitions as they are.
    field("sourceOffset", &T::sourceOffset).Range(0, 10000).Unit("m").Help("Where a new lane change begins");
    field("targetOffset", &T::targetOffset).Range(0, 10000).Unit("m").Help("Where a new lane change ends");
    // AddPath tests for less than this, so 0 keeps it from recording any lane change.
    field("distanceBeetweenParallelNodes", &T::distanceBeetweenParallelNodes)
        .Label("Distance between parallel nodes")
        .Range(0, 100)
        .Unit("m");
    field("showOnlyRelatedNodes", &T::showOnlyRelatedNodes);
    field("routes", &T::routes).Help("In driving order");
    field("routeChangeLaneTransitions", &T::routeChangeLaneTransitions);
    field("waymarks", &T::waymarks).Hidden();
}
COMPONENT(TrafficPublicRoute) {
    using T = TrafficPublicRoute;
    field.Base<TrafficRoute>();
    field("vehicleDataCollection", &T::vehicleDataCollection);
    field("maxVehicleCount", &T::maxVehicleCount).Range(0, 10000);
    // SpreadVehicles overwrites this value from the line's length and maxVehicleCount.
    field("preferedIntervalDistance", &T::preferedIntervalDistance)
        .Label("Preferred interval distance")
        .Range(0, 10000)
        .Unit("m")
        .Help("No vehicle appears nearer than this to another of the line");
    field("ignoreCamera", &T::ignoreCamera).Help("Vehicles may appear in view if all of the line is");
    field("trafficPublicType", &T::trafficPublicType);
    field("vehicle", &T::vehicle).Help("The name of its model in the collection of vehicles");
    field("vehicleModel", &T::vehicleModel)
        .Range(-1, 10000)
        .ShowIf([](const T& line) { return line.vehicle.empty(); })
        .Help("Without a name: the model's place in the collection, which changes with it; -1: none");
}

// The test for an empty route is needed because all_of is true for an empty list.
bool TrafficRoute::IsWhole() const {
    return !routes.empty() &&
           std::ranges::all_of(routes, [](const Ref<Path>& path) { return path && path->SourceLaneIndex() >= 0; });
}

// Snaps the position to the nearest stretch and takes that stretch's direction. With fewer than
// two waypoints there is no stretch, and the position is kept as given.
Waymark Waymark::On(const Path& street, const Vec3& position) {
    const std::vector<Vec3> points = street.WaypointPositions();
    if (points.size() < 2) return {position};
    const int stretch = PathHelper::NearestStretch(points, position);
    const Vec3 &from = points[stretch], &to = points[stretch + 1];
    return {PathHelper::NearestPoint(from, to, position), NormalizedSafe(to - from)};
}

// Appends at the end, so paths must come in driving order; null and listed paths are refused. The
// first listed path that leaves the same node close by becomes the source of a lane change: with a
// limit of 5 m, starts 3.5 m apart are joined and starts 7 m apart are not.
bool TrafficRoute::AddPath(Path* path) {
    if (!path || std::ranges::find(routes, path, &Ref<Path>::Get) != routes.end()) return false;
    const auto beside = std::ranges::find_if(routes, [&](const Ref<Path>& other) {
        return other && other->sourceTrafficNode == path->sourceTrafficNode &&
               Distance(other->StartPosition(), path->StartPosition()) < distanceBeetweenParallelNodes;
    });
    // This has to precede push_back, which may reallocate routes and invalidate the iterator.
    if (beside != routes.end()) AddRouteTransition(**beside, *path);
    routes.push_back(path);
    return true;
}

void TrafficRoute::RemovePath(const Path* path) {
    std::erase_if(routes, [&](const Ref<Path>& listed) { return listed.Get() == path; });
    RemoveTransition(path);
}

void TrafficRoute::ClearRoute() {
    routes.clear();
    routeChangeLaneTransitions.clear();
}

// Keeps one transition for a source and target in that order. Each offset is cut to its path's
// length, so 30 m on a 25 m path is stored as 25.
void TrafficRoute::AddRouteTransition(Path& source, Path& target) {
    const auto isSame = [&](const RouteChangeLaneTransition& one) {
        return one.SourcePath == &source && one.TargetPath == &target;
    };
    if (std::ranges::any_of(routeChangeLaneTransitions, isSame)) return;
    routeChangeLaneTransitions.push_back(
        {source, target, std::min(sourceOffset, source.GetPathLength()), std::min(targetOffset, target.GetPathLength())});
}

void TrafficRoute::RemoveTransition(const Path* path) {
    std::erase_if(routeChangeLaneTransitions, [&](const RouteChangeLaneTransition& one) {
        return one.SourcePath.Get() == path || one.TargetPath.Get() == path;
    });
}

void TrafficRoute::SwapTransition(RouteChangeLaneTransition& transition) {
    std::swap(transition.SourcePath, transition.TargetPath);
}

// The first transition that mentions the path decides, so a path that ends one change and starts a
// later one counts as EndTransition.
TrafficRoute::NodeType TrafficRoute::GetNodeType(const Path& path) const {
    for (const RouteChangeLaneTransition& one : routeChangeLaneTransitions) {
        if (one.SourcePath == &path) return NodeType::StartTransition;
        if (one.TargetPath == &path) return NodeType::EndTransition;
    }
    return NodeType::Default;
}

const RouteChangeLaneTransition* TrafficRoute::GetTransition(const Path& path, bool isSourcePath) const {
    for (const RouteChangeLaneTransition& one : routeChangeLaneTransitions)
        if ((isSourcePath ? one.SourcePath : one.TargetPath) == &path) return &one;
    return nullptr;
}

// Uses up the offset stretch by stretch. With points at 0, 10 and 30 m, an offset of 15 leaves 5
// after the first stretch, which gives the point at 15 m and index 2, the waypoint ahead. Negative
// offsets count as 0, and those past the end give the last point.
std::optional<TrafficRoute::PointOnPath> TrafficRoute::GetOffsetPoint(const Path& path, float offsetDistance) {
    const std::vector<Vec3> points = path.WaypointPositions();
    const int last = static_cast<int>(points.size()) - 1;
    if (last < 1) return std::nullopt;
    float left = std::max(offsetDistance, 0.0f);
    for (int next = 1; next <= last; ++next) {
        const Vec3 way = points[next] - points[next - 1];
        if (left <= Length(way)) return PointOnPath{points[next - 1] + NormalizedSafe(way) * left, next};
        left -= Length(way);
    }
    return PointOnPath{points.back(), last};
}

std::optional<TrafficRoute::PointOnPath> TrafficRoute::GetSourceTransitionPoint(const Path& path, bool isSourcePath) const {
    const RouteChangeLaneTransition* transition = GetTransition(path, isSourcePath);
    if (!transition) return std::nullopt;
    return GetOffsetPoint(path, isSourcePath ? transition->SourceOffset : transition->TargetOffset);
}

// A name takes precedence over vehicleModel, and without a collection to look it up in the result
// is -1, not that index.
int TrafficPublicRoute::Model() const {
    if (vehicle.empty()) return vehicleModel;
    return vehicleDataCollection ? vehicleDataCollection->GetCarModelIndexByID(vehicle) : -1;
}

// The mask is replaced as a whole, so the path's own groups are put in again beside the trams.
void TrafficPublicRoute::LayRails() {
    for (const Ref<Path>& path : routes) {
        if (!path) continue;
        path->rail = true;
        path->trafficGroupMask = {.TrafficMaskGroup = TrafficGroupMask::MaskType::Allowed,
                                  .TrafficGroupAllowed = path->TrafficGroup() | TrafficGroupType::Tram};
    }
}

void TrafficPublicRoute::TakeUpRails() {
    const auto takeUp = [](Path& path) {
        if (!path.rail || IsTrack(path)) return;
        path.rail = false;
        path.trafficGroupMask = path.trafficGroupMask.WithoutTrams();
    };
    for (const Ref<Path>& path : routes)
        if (path) takeUp(*path);
    for (Path* path : GetStage().FindAll<Path>())  // what was laid anew in its streets has got their rails
        if (path->rail && RanIn(*path)) takeUp(*path);
}

float TrafficPublicRoute::Length() const {
    float length = 0;
    for (const Ref<Path>& path : routes)  // a street in which it changes lanes is listed with both
        if (path && GetNodeType(*path) != NodeType::StartTransition) length += path->GetPathLength();
    return length;
}

// Takes a quarter of each vehicle's even share of the line, up to 200 m: 2400 m and 6 vehicles
// give 2400 / 24 = 100. A count of 0 is treated as 1 to avoid dividing by zero.
void TrafficPublicRoute::SpreadVehicles() {
    constexpr float Widest = 200;
    preferedIntervalDistance = std::min(Length() / static_cast<float>(4 * std::max(maxVehicleCount, 1)), Widest);
}

// People wait on one side of a street, and board in the lane there.
static bool ReachesStop(const Path& path, bool inItsLane) {
    const TrafficNode* end = path.connectedTrafficNode.Get();
    // IsStop comes first because the rest reads the node. The stop's lane has the highest index:
    // of three lanes, 2 reaches it while 0 and 1 miss it. Ending in an external lane counts as
    // neither, unless the node is one-way.
    return IsStop(end) && (end->isOneWay || !path.EndsInExternalLane()) &&
           (path.connectedLaneIndex == end->laneCount - 1) == inItsLane;
}

bool LeadsToStop(const Path& path) { return ReachesStop(path, /*inItsLane=*/true); }
bool MissesStop(const Path& path) { return ReachesStop(path, /*inItsLane=*/false); }

bool TrafficRoute::ShouldShowPath(const Path& path) const {
    // The null test keeps two paths with unset nodes from passing as neighbours.
    const auto isAt = [&](const Ref<TrafficNode>& node) {
        return node && (node == path.sourceTrafficNode || node == path.connectedTrafficNode);
    };
    return !showOnlyRelatedNodes || routes.empty() || std::ranges::any_of(routes, [&](const Ref<Path>& listed) {
        return listed && (isAt(listed->sourceTrafficNode) || isAt(listed->connectedTrafficNode));
    });
}

}  // namespace city
