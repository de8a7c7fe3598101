/*
 * Bakes a designer's line into an entity that the spawner can fill with vehicles. Each path yields
 * one element, or two if a lane change begins on it, and the elements keep the order in which the
 * line is driven. Beside them runs a list of baking records, one for each element at the same
 * index, which names the node, path and lane it came from. Problems in the line are logged, but
 * only a broken path stops the bake.
 */
#include "city/graph/BakingRecords.h"
#include "city/graph/TrafficNodes.h"
#include "city/road/TrafficNode.h"
#include "city/transport/TrafficRoute.h"
#include "engine/baking/Baker.h"
#include "engine/base/Log.h"

namespace city {

namespace {

// A path that ends a lane change is joined in its middle. One that begins a lane change has a second element there.
std::vector<FixedRouteNodeElement> ElementsOf(const TrafficRoute& route, const Path& path) {
    // Two points are needed for the heading; IsWhole has made sure of them before the baker gets
    // here.
    const std::vector<Vec3> points = path.WaypointPositions();
    const Quat heading = LookRotation(points[1] - points[0]);
    std::vector<FixedRouteNodeElement> elements{{.Position = points[0], .Rotation = heading}};
    if (const auto joined = route.GetSourceTransitionPoint(path, /*isSourcePath=*/false)) {
        // Only the place and the next waypoint change. The rotation stays that of the path's first
        // piece.
        elements[0].Position = joined->Position;
        elements[0].CustomLocalTargetWaypointIndex = joined->NextWaypoint;
    }
    // A path can be joined and left by lane changes alike. Its first element then lies where it is
    // joined, its second where it is left.
    if (const auto left = route.GetSourceTransitionPoint(path, /*isSourcePath=*/true)) {
        elements.push_back({.Position = left->Position,
                            .Rotation = heading,
                            .IsChangeLaneNode = 1,
                            .CustomSpeedLimit = route.GetTransition(path, /*isSourcePath=*/true)->SpeedLimit / KmhPerMps});
    }
    return elements;
}

// The null test must come first, as the others look into the path.
bool IsWhole(const Ref<Path>& path) { return path && path->SourceLaneIndex() >= 0 && path->WaypointPositions().size() >= 2; }

}  // namespace

BAKER(TrafficPublicRoute) {
    // An empty line passes, since all_of holds for no paths. It is baked with an empty buffer.
    if (!std::ranges::all_of(authoring.routes, IsWhole))
        return Log::Error("TrafficPublicRoute {} has null path or node!", authoring.Name());
    if (authoring.routes.empty() && !authoring.waymarks.empty()) {
        Log::Warning("{} has lost a street and stays empty. In the editing view, \"Begin anew\" leads it through others",
                     authoring.Name());
    }

    const auto changesLane = [&](const Ref<Path>& path) {
        return authoring.GetNodeType(*path) != TrafficRoute::NodeType::Default;
    };
    // Without the test for emptiness, all_of would hold for a line without paths and give this
    // warning too.
    if (!authoring.routes.empty() && std::ranges::all_of(authoring.routes, changesLane)) {
        Log::Warning(
            "{} only changes lanes in one street, where nobody can begin. In the editing view, \"Begin anew\" leads it round",
            authoring.Name());
    }
    const int model = authoring.Model();
    // The line is baked all the same. The spawner passes over lines whose model is -1.
    if (model < 0 && !authoring.vehicle.empty() && !authoring.routes.empty())
        Log::Error("{}: its collection of vehicles has no \"{}\", so it stays without", authoring.Name(), authoring.vehicle);

    std::vector<FixedRouteNodeElement> elements;
    TrafficPublicRouteTempBakingData sources;
    for (const Ref<Path>& path : authoring.routes) {
        const TrafficNode& node = *path->sourceTrafficNode;
        TrafficNodes::Watch(baker, node, {.Index = path->SourceLaneIndex(), .IsExternal = path->IsExternal()});
        for (const FixedRouteNodeElement& element : ElementsOf(authoring, *path)) {
            // Both lists must grow together, or a record would describe another element.
            elements.push_back(element);
            sources.RouteNodes.push_back({.TrafficNodeScopeEntity = baker.Of(&node, Place::None),
                                          .PathInstanceId = path->InstanceId(),
                                          .SourceLaneIndex = path->SourceLaneIndex(),
                                          .InitRotation = authoring.GetNodeType(*path) == TrafficRoute::NodeType::Default,
                                          .RightPathDirection = !path->IsExternal()});
        }
    }

    const Entity line = baker.Extra();
    // Stored as a square, so that distances can be compared without a root: 50 m become 2500.
    const float interval = authoring.preferedIntervalDistance;
    baker.Add(line, TrafficPublicRouteSettings{.MaxVehicleCount = authoring.maxVehicleCount,
                                               .PreferredIntervalDistanceSQ = interval * interval,
                                               .IgnoreCamera = authoring.ignoreCamera,
                                               .TrafficPublicType = authoring.trafficPublicType,
                                               .VehicleModel = model});
    // JoinLine counts this up for each vehicle, and the cleaner system counts it down.
    baker.Add<TrafficPublicRouteCapacityComponent>(line);
    baker.Add(line, sources);
    baker.Entities().AddBuffer<FixedRouteNodeElement>(line).Assign(elements);
}

}  // namespace city
