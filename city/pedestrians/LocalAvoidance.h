#pragma once

#include "city/pedestrians/Configs.h"
#include "city/vehicles/CarHashMap.h"
#include "city/vehicles/ObstacleLayout.h"
#include "engine/entities/EntityManager.h"
#include "engine/physics/PhysicsWorld.h"

// The way round a car, without a navigation mesh.
namespace city::LocalAvoidance {

// The nearest car ahead that somebody of this radius would touch on a straight way. Null: there is none.
const CarHashEntityComponent* FindBlockingCar(const CarGrid& cars, const NavAgentConfig& config, const Vec3& from,
                                              const Vec3& to, float radius);

// Whether one stands on a way from corner to corner, however far away.
bool MeetsCar(const CarGrid& cars, const NavAgentConfig& config, const Vec3& from, const std::vector<Vec3>& way, float radius);
// The same for a given car. People who stand closer to it than `radius` may walk along it.
bool StandsBetween(const CarHashEntityComponent& car, const Vec3& from, const Vec3& to, float radius);

// Whether somebody is on the way to the door of a bus, tram or train.
bool LeadsIntoVehicle(const EntityManager& entities, const DestinationComponent& destination);
// The end of the straight way to a destination, and how far people keep from cars on it. They walk up to a vehicle's door, or
// they would go round the vehicle to get to its near side.
struct LastLeg {
    Vec3 End;
    float Radius;
};
LastLeg LastLegTo(const EntityManager& entities, const DestinationComponent& destination, const Vec3& from, float radius);

// What somebody of this radius keeps outside of: the car, or one box around it and its close neighbours.
ObstacleLayout Outline(const CarGrid& cars, const CarHashEntityComponent& car, float radius,
                       const ObstacleAvoidanceSettingsData& settings);

// The straight way, which has no corners, and all that pass up to three of its corners in a row, at the height of `from`. The
// shortest comes first.
std::vector<std::vector<Vec3>> WaysPast(const ObstacleLayout& outline, const Vec3& from, const Vec3& to);
float LengthOfWay(const Vec3& from, const std::vector<Vec3>& corners, const Vec3& to);

// Whether a house, a tree or a lamp stands on the way, or so close to one of its corners that somebody of this radius would
// squeeze into it.
bool MeetsBody(const PhysicsWorld& physics, const Vec3& from, const std::vector<Vec3>& way, float radius = 0);
// Also where houses are no bodies, but scene objects. Main thread only.
bool MeetsWall(const PhysicsWorld& physics, const Vec3& from, const std::vector<Vec3>& way, float radius = 0);

}  // namespace city::LocalAvoidance
