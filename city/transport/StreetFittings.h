#pragma once

#include "city/transport/layout/CityGrid.h"

namespace city {
class TrafficAreaAuthoring;
}

// What transport puts into a plain street of the grid, before the roads are connected.
namespace city::StreetFittings {

constexpr float LeastLengthForStop = 60;
constexpr float LeastLengthForLayBy = 100;
constexpr float LeastLengthForCarPark = 100;

void MakeStop(TrafficNode& node);
// A stop on the outer lane, half way along ...
void AddStop(RoadParent& roads, const GridStreet& street);
// ... or with its middle so many metres along. Gives its node.
TrafficNode& AddStop(RoadParent& roads, const GridStreet& street, float metres);
constexpr float StopLength = 14;

// A stop on a lane of its own. Buses swing into it, and come back by a lane change.
struct LayBy {
    GridStreet Street;
    TrafficNode *Stop, *End;
};
LayBy AddLayBy(RoadParent& roads, const GridStreet& street);
// Once the roads are connected: closes it to all but lines, and gives the three paths that lead through it.
std::array<Path*, 3> ReserveLayBy(const LayBy& layBy);

// Twelve places across the road, behind a barrier.
void AddCarPark(RoadParent& roads, const GridStreet& street);
// Cars queue at the beginning of the road beside the places, and leave at its end. `before` is where they come from: they
// choose another way there while the entrance is locked.
void SetUpCarPark(TrafficAreaAuthoring& area, TrafficNode* before, TrafficNode& start, TrafficNode& end);

}  // namespace city::StreetFittings
