#pragma once

#include "city/pedestrians/Configs.h"
#include "city/vehicles/CarHashMap.h"
#include "city/vehicles/ObstacleLayout.h"
#include "engine/physics/PhysicsWorld.h"

// The way round a car, without a navigation mesh.
namespace city::LocalAvoidance {

// The nearest car ahead that somebody of this radius would touch on a straight way, except one. Null: there is none.
const CarHashEntityComponent* FindBlockingCar(const CarGrid& cars, const NavAgentConfig& config, const Vec3& from,
                                              const Vec3& to, float radius, Entity except = {});

// What somebody of this radius keeps outside of: the car, or one box around it and its close neighbours.
ObstacleLayout Outline(const CarGrid& cars, const CarHashEntityComponent& car, float radius,
                       const ObstacleAvoidanceSettingsData& settings);

// One or two corners of it, at the height of `from`: the nearest one, and its neighbour on the side of `to`. Who would have to
// walk back for the first one leaves it out, and so does who would walk away from `to` for the second.
std::vector<Vec3> CornersToPass(const ObstacleLayout& outline, const Vec3& from, const Vec3& to, float achieveDistanceSQ);
// Its other corners, for who cannot pass by these.
std::vector<Vec3> CornersOfOtherWay(const ObstacleLayout& outline, const Vec3& from, const std::vector<Vec3>& corners);

// Whether a house, a tree or a lamp stands on the way, or so close to one of its corners that somebody of this radius would
// squeeze into it.
bool MeetsBody(const PhysicsWorld& physics, const Vec3& from, const std::vector<Vec3>& way, float radius = 0);
// Also where houses are no bodies, but scene objects. Main thread only.
bool MeetsWall(const PhysicsWorld& physics, const Vec3& from, const std::vector<Vec3>& way, float radius = 0);

}  // namespace city::LocalAvoidance
