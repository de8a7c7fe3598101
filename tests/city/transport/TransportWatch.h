#pragma once

#include "city/graph/PathGraph.h"
#include "city/graph/RouteComponents.h"
#include "city/transport/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

#include <set>

namespace city {

// Counts what the transport of a city does. Let it look about once a second, or more often.
struct TransportWatch {
    int Stops = 0, TrainStops = 0, LaneChanges = 0;
    int Parked = 0, Released = 0;  // in car parks
    int Astray = 0;                // looks at which a vehicle was on a path that is not its line's
    int Missing = 0;               // vehicles that lines lacked at the last look

    void Look(EntityManager& entities) {
        Stops += CountNew<On<TrafficPublicIdleComponent>>(entities, stopping_);
        TrainStops += CountNew<On<TrafficPublicIdleComponent, TrainTag>>(entities, stoppingTrains_);
        LaneChanges += CountNew<On<TrafficChangingLaneEventTag, TrafficPublicTag>>(entities, changing_);
        Parked += CountNew<On<TrafficWaitForExitTag>>(entities, parked_);
        Released += CountNew<On<TrafficMovingToExitTag>>(entities, leaving_);
        Query<const TrafficFixedRouteComponent, const TrafficPathComponent>(entities).Each([&](auto& place, auto& path) {
            const auto line = entities.Get<FixedRouteNodeElement>(place.RouteEntity);
            Astray += std::ranges::count(line, path.CurrentGlobalPathIndex, &FixedRouteNodeElement::PathKey) == 0;
        });
        Missing = 0;
        Query<const TrafficPublicRouteSettings, const TrafficPublicRouteCapacityComponent>(entities).Each(
            [&](auto& line, auto& count) { Missing += line.MaxVehicleCount - count.CurrentVehicleCount; });
    }

private:
    template <typename Term>
    static int CountNew(EntityManager& entities, std::set<Entity>& before) {
        const std::vector<Entity> now = Query<Term>(entities).Snapshot();
        const auto count = std::ranges::count_if(now, [&](Entity one) { return !before.contains(one); });
        before = {now.begin(), now.end()};
        return static_cast<int>(count);
    }

    std::set<Entity> stopping_, stoppingTrains_, changing_, parked_, leaving_;
};

}  // namespace city
