#pragma once

#include "city/traffic/Components.h"

// Traffic only says "go", "too fast" or "stop", and where to. An arcade car that took this literally would nod with every
// change, stop late and swing wide. So a driver sits between the two.
namespace city::HullDriver {

struct Hull {
    float Speed;                // negative backwards
    float FullAcceleration;     // m/s² at full throttle, forwards or backwards
    float FullSteering;         // radians
    float FrontAxle, RearAxle;  // along the car, from its origin
};

// Throttle and handbrake that bring it to the speed that it may have. A limit of 0 or less is none.
VehicleInputReader Pedals(const Hull& hull, const VehicleInputReader& wanted, const TrafficSettingsComponent& settings,
                          float limit, float frameSeconds);
// From -1 to 1. The target is seen from the car.
float Steering(const Hull& hull, const Vec3& target, bool isBackingUp);

}  // namespace city::HullDriver
