#pragma once

#include "city/vehicles/VehiclePhysics.h"
#include "engine/physics/Components.h"

// The spring, the damper and the tyre of one wheel. It knows nothing of the others.
namespace city::WheelSimulation {

constexpr float Gravity = 9.81f;

struct Car {
    const LocalTransform& At;
    const BodyVelocity& Velocity;
    const BodyMass& Mass;
    const CustomVehicleData& Data;
    float Steering;          // -1 to 1
    float SpeedLimit;        // 0 or less: none
    float StrongestImpulse;  // upwards, of one spring; infinite unless the car has just come to life
    bool IsBurnt = false;
};

// From the wheel's input and contact to its output.
void Step(VehicleWheel& wheel, const Car& car, float seconds);

}  // namespace city::WheelSimulation
