#pragma once

#include "city/graph/PathGraph.h"
#include "city/traffic/Configs.h"
#include "city/traffic/obstacles/TrafficStrangers.h"

// What is in a car's way. The caller asks one check after the other until one finds an obstacle. What will be an obstacle
// within the car's horizon limits its room. A car never counts on the car ahead to roll on, since that one may crash.
namespace city::TrafficObstacleUtils {

// What there is to see.
struct Road {
    const CarsOnPaths& Cars;
    const PathGraph& Graph;
    const TrafficObstacleConfig& Config;
    float Time = 0;
    bool RaycastMode = false;            // boxes cast ahead find the cars; here they only give the speed to come near with
    bool ResolveCyclicObstacle = false;  // two cars that block each other both wait: somebody sends one of them back
    std::span<const CarHashData> Strangers = {};
    std::span<const CarHashData> Strays = {};  // cars that stand, and keep to no path: the player's, also when he has left it
    // A car that overtakes the queue before a line, and comes back into its lane in the crossing. It may still be on an earlier
    // piece of the street.
    struct Asking {
        int Gate;  // the last piece
        const CarHashData* Car;
    };
    std::span<const Asking> GettingRound = {};
    // A car that stands beside its lane, and lets others pass, see TrafficWaitsAsideComponent.
    struct Aside {
        Entity Car;
        float FreeHalfWidth;
    };
    std::span<const Aside> WaitAside = {};
    std::span<const int> Packed = {};  // see TrafficCrossroads::PackedStreets
    TrafficStrangers::RedLights HasRed = {};
};

struct ObstacleResult {
    Entity ObstacleEntity;
    city::ObstacleType ObstacleType = ObstacleType::Undefined;
    bool IsAbandoned = false;  // it will not move by itself; only gates tell
    uint16_t Padding = 0;      // written with the rest, or the processor has to wait whenever this is copied

    bool HasObstacle() const { return static_cast<bool>(ObstacleEntity); }
};

// Whether a car is in the way where it is now. One that has only begun to move does not clear the way yet.
inline bool Stands(const CarHashData& car) { return car.Speed < 0.5f; }  // m/s

// Keeps a car so many metres before something that another system has seen. Without room, that becomes its obstacle, unless it
// has one.
void KeepBefore(const ObstacleResult& reason, float room, TrafficObstacleComponent& car);

// From a car's centre to the rear of the one ahead, when both stand. A long vehicle needs more than what is set for all.
inline float StandingDistance(float setDistance, float length) {
    constexpr float LeastGap = 2;
    return std::max(setDistance, length * 0.5f + LeastGap);
}
inline float StandingDistance(const TrafficObstacleConfig& config, float length) {
    return StandingDistance(config.MaxDistanceToObstacle, length);
}
// A car that comes into a lane moves up closer, or it would need a gap for two.
inline float StandingDistance(const TrafficObstacleConfig& config, const CarHashData& car) {
    const bool comesIn = car.HasState(CarHashData::ChangingLane);
    return StandingDistance(comesIn ? config.MaxDistanceToObstacleChangeLane : config.MaxDistanceToObstacle, car.Length);
}

// Keeps the nearest car ahead.
void CheckApproachState(const CarHashData& other, float distance, const TrafficObstacleConfig& config, ApproachData& approach);

// Paths that leave one lane run together for their first metres: a car there is in the way on all of them.
bool IsAtFork(const Road& road, const CarHashData& other, int path);

ObstacleResult CheckPathForObstacle(const Road& road, const CarHashData& car, int path, ApproachData& approach);
// The last car of a path that the car comes onto.
ObstacleResult CheckLastCar(const Road& road, const CarHashData& car, int path, ApproachData& approach);
// The paths that follow the car's, as far as it has to look.
ObstacleResult CheckNextPaths(const Road& road, const CarHashData& car, int path, ApproachData& approach);
// Cars on lanes beside, when they are within the car's own corridor.
ObstacleResult CheckForNeighbourPath(const Road& road, const CarHashData& car, int path, ApproachData& approach);
// Cars that are in the way when the car leaves its path for a point on another lane. In a crossing, those on the ways to that
// lane are, too.
ObstacleResult CheckWayOut(const Road& road, const CarHashData& car, int path, int lane, const Vec3& point,
                           ApproachData& approach);
// Cars that come into the car's lane just ahead.
ObstacleResult CheckPathForChangeLaneObstacle(const Road& road, const CarHashData& car, int path);
// For a car that is changing lanes, as it is found on the path that it comes into.
ObstacleResult CheckTargetLane(const Road& road, const CarHashData& car, int path, ApproachData& approach);
// Cars on paths that cross the car's, or join it.
ObstacleResult CheckForIntersectionPath(const Road& road, const CarHashData& car, int path);
// Where no gate decides, a car slows down for a point where paths meet while another car is near that.
void ApproachIntersections(const Road& road, const CarHashData& car, int path, ApproachData& approach);

}  // namespace city::TrafficObstacleUtils
