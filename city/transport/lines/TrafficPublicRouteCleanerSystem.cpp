/*
 * Takes a vehicle off the count of its line once its route no longer names the line that its link
 * names. It undoes what JoinLine did: that adds the link and counts up.
 */
#include "city/core/Groups.h"
#include "city/graph/RouteComponents.h"
#include "engine/entities/System.h"

namespace city {

// Counts a vehicle off its line when it is gone, or was sent elsewhere.
struct TrafficPublicRouteCleanerSystem : System {
    Query<const TrafficFixedRouteLinkComponent, Maybe<const TrafficFixedRouteComponent>, Maybe<const TrafficDiversionComponent>>
        vehicles_{Required};

    void OnUpdate() override {
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        vehicles_.Each([&](Entity vehicle, const TrafficFixedRouteLinkComponent& link, const TrafficFixedRouteComponent* route,
                           const TrafficDiversionComponent* diversion) {
            // A route that names the vehicle itself, together with a diversion, is a detour. The
            // route kept in the diversion is compared instead, so the vehicle keeps its place on
            // the line.
            if (route && route->RouteEntity == vehicle && diversion) route = &diversion->Route;
            if (route && route->RouteEntity == link.RouteEntity) return;
            commands.Remove<TrafficFixedRouteLinkComponent>(vehicle);
            // The line itself may be gone, and then there is nothing to count.
            if (auto* count = Entities().TryEdit<TrafficPublicRouteCapacityComponent>(link.RouteEntity))
                --count->CurrentVehicleCount;
        });
    }
};
SYSTEM(TrafficPublicRouteCleanerSystem).In<CleanupGroup>();

}  // namespace city
