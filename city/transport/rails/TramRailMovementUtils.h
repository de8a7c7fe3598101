#pragma once

#include "city/traffic/Configs.h"
#include "engine/entities/Transforms.h"

// A car on a rail does not steer. It runs along the line from its last waypoint to the next, and is pulled back onto that.
namespace city::TramRailMovementUtils {

struct Car {
    const LocalTransform& At;
    const TrafficPathComponent& Path;
    const TrafficMovementComponent& Movement;
    const TrafficSettingsComponent& Settings;
    float Speed;
    bool HasObstacle = false;
    bool HasCustomDestination = false;
};
struct Motion {
    Vec3 Velocity;
    Quat Rotation;
};
Motion CalculateRailMovement(const Car& car, const TrafficRailConfig& config, float deltaTime);

}  // namespace city::TramRailMovementUtils
