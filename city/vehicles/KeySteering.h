#pragma once

#include "city/vehicles/VehiclePhysics.h"

#include <algorithm>
#include <cmath>

namespace city {

// How far who drives with keys turns the wheels at a speed, from 0 to 1. A key knows only all or nothing, and a fast car would
// spin or fall over.
inline float KeySteering(const CustomSteeringData& steering, float speed) {
    constexpr float Sideways = 7;  // m/s²
    return std::min(std::atan2(steering.WheelBase * Sideways, speed * speed) / steering.MaxSteeringAngle, 1.0f);
}

}  // namespace city
