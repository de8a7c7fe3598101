#pragma once

#include "city/traffic/Configs.h"

namespace city {

// The seconds that a driver who is held up stands before he honks, with so many metres to go to the end of his path.
float PatienceOf(const TrafficHornConfig& config, float remaining);

// What comes of a driver's urge to honk. It is the same for one car within a second.
struct HornAttempt {
    float Delay = 0;  // until the next one
    bool Sounds = false;
    float Duration = 0;
};
HornAttempt DrawHornAttempt(const TrafficHornConfig& config, float now, int entityIndex);

}  // namespace city
