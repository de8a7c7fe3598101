#pragma once

#include "city/traffic/obstacles/TrafficObstacleUtils.h"
#include "engine/entities/Transforms.h"

#include <optional>

// The ways into and out of a bay run along its lane. While a car on one of them is in the way there, it is filed on that lane
// too, like a car that changes lanes. So all cars there follow each other by the usual rules.
namespace city::TrafficBays {

// Where the cars on the lane find a car that leaves or enters a bay.
struct PlaceOnLane {
    int Lane;
    Vec3 Position, Forward;
    int LocalPathNodeIndex;
    float DistanceToEnd;
};

struct Car {
    const LocalTransform& At;
    const Vec3& Size;
    const TrafficPathComponent& Path;  // into a bay or out of it
    bool IsUnderWay;                   // it moves, and does not only settle into its place
};
// None while the car is clear of the lane and stays so.
std::optional<PlaceOnLane> FindPlaceOnLane(const PathGraph& graph, const Car& car);

// What a car on such a way waits for. It pulls out only into a gap in which everybody behind can stop.
TrafficObstacleUtils::ObstacleResult CheckFromBay(const TrafficObstacleUtils::Road& road, const CarHashData& car, int path,
                                                  ApproachData& approach);

// A queue leaves no such gap by itself. So a car that queues, or comes up to the queue, lets a car out of its bay if it can
// still stop for that. `wayIn`: the way that the first car takes into a bay of the lane, -1 when it drives on.
TrafficObstacleUtils::ObstacleResult LetOut(const TrafficObstacleUtils::Road& road, const CarHashData& car, int lane,
                                            ApproachData& approach, int wayIn = -1);

}  // namespace city::TrafficBays
