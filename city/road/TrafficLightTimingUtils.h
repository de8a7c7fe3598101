#pragma once

#include "city/road/lights/LightStates.h"

#include <span>

namespace city::TrafficLightTimingUtils {

float GetTotalDuration(std::span<const LightStateInfo> lightStates);
// The cycle begun that many seconds later.
std::vector<LightStateInfo> GetLightStatesWithTimeOffset(std::span<const LightStateInfo> lightStates, float timeOffset);
// Seconds of the shorter cycle in which both are green, if they begin together.
float GetCommonGreen(std::span<const LightStateInfo> one, std::span<const LightStateInfo> other);

// An arrow's cycle, in this order; seconds.
struct ArrowTimings {
    float RedStart = 0;
    float GreenStart = 0;
    float RedEnd = 0;
    float GreenEnd = 0;
};
ArrowTimings GetArrowTimings(const CustomArrowLightSettings& settings);
std::vector<LightStateInfo> GetArrowLightStates(const CustomArrowLightSettings& settings);

}  // namespace city::TrafficLightTimingUtils
