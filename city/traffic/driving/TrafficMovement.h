#pragma once

#include "city/traffic/Configs.h"
#include "engine/entities/Transforms.h"

// How a driver's input becomes motion, one step at a time.
namespace city::TrafficMovement {

// The angular velocity, in the world, that turns one rotation into the other within the time.
Vec3 TurnBetween(const Quat& from, const Quat& to, float seconds);

// 1, or -1 for a driver who wants to go backwards with all his might. Less only brakes, down to the limit.
float DirectionOf(float throttle);

// What the throttle asks for, within the limit in force.
float GetTargetSpeed(const SpeedComponent& speed, float throttle, float targetSpeed);
// One step towards the target. No car loses speed faster than its BrakePower allows.
float CalculateNewCurrentSpeed(const TrafficSettingsComponent& settings, float speed, float deltaTime, float targetSpeed);

// Angle of the wheels towards the target, positive to the right.
float SteerTowards(const TrafficSettingsComponent& settings, const Vec3& carForward, const Vec3& targetDirection,
                   float direction);

// What carries out a car's plan.
enum class Mover : uint8_t {
    Transform,
    Body,    // which needs an angular velocity, too
    Wheels,  // they only want to know where to steer: speed and velocity are what physics makes of them
};

struct Car {
    const TrafficSettingsComponent& Settings;
    const LocalTransform& At;
    float Throttle;
    const Vec3& WayPoint;
    float RotationSpeed;  // share of the way to the new heading that is turned in a second
    Mover MovedBy = Mover::Transform;
    bool IsToReverse = false;  // though it may still roll forwards
};
// Plans the next step: sets the movement, the speed and the velocity.
void Plan(const Car& car, SimplePhysicsSimulationType type, float deltaTime, SpeedComponent& speed, VelocityComponent& velocity,
          TrafficMovementComponent& movement);

}  // namespace city::TrafficMovement
