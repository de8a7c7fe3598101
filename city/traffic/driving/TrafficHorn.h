#pragma once

#include "city/traffic/Configs.h"

namespace city {

// What comes of a driver's urge to honk. It is the same for one car within a second.
struct HornAttempt {
    float Delay = 0;  // until the next one
    bool Sounds = false;
    float Duration = 0;
};
HornAttempt DrawHornAttempt(const TrafficHornConfig& config, float now, int entityIndex);

}  // namespace city
