#pragma once

#include "city/graph/PathGraph.h"
#include "city/traffic/Components.h"
#include "city/vehicles/VehiclePhysics.h"
#include "engine/entities/Transforms.h"

#include <optional>

namespace city::SprungDriving {

struct Car {
    const LocalTransform& At;
    const TrafficPathComponent& Path;
    const TrafficDestinationComponent& To;
    const CustomSteeringData& Steering;
    float Length;
    float Speed;
    bool IsHull = false;
    const TrafficChangeLaneComponent* Lane = nullptr;  // null unless it changes lanes
    const TrafficWayRoundComponent* Round = nullptr;   // null unless it drives round a car
};

// The angle to which its driver turns the wheels to follow its path. None while it heads for a point beside that.
std::optional<float> SteeringAngle(const PathGraph& graph, const Car& car, float frameSeconds);

}  // namespace city::SprungDriving
