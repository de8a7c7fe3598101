/*
 * Does the arithmetic on light cycles, which are lists of steps that follow one another and then
 * start again. It adds up a cycle, shifts its beginning, measures how long two cycles are green
 * together, and derives the cycle of an arrow light from that of its related handler. The
 * functions keep no state and leave the steps they are given unchanged.
 */
#include "city/road/TrafficLightTimingUtils.h"

#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficLightHandler.h"

namespace city {

float TrafficLightTimingUtils::GetTotalDuration(std::span<const LightStateInfo> lightStates) {
    float total = 0;
    for (const LightStateInfo& step : lightStates) total += step.Duration;
    return total;
}

// For Red 10, Green 5, Yellow 2 and an offset of 12, the cut falls into Green with 2 of it over.
// The result is Green 3, Yellow 2, Red 10, Green 2, again 17 in all.
std::vector<LightStateInfo> TrafficLightTimingUtils::GetLightStatesWithTimeOffset(std::span<const LightStateInfo> lightStates,
                                                                                  float timeOffset) {
    // The step at which the cycle is cut in two, and how much of it is over by then.
    size_t split = 0;
    float elapsed = 0;
    float sum = 0;
    for (size_t i = 0; i < lightStates.size(); ++i) {
        sum += lightStates[i].Duration;
        // An offset equal to sum still cuts this step: nothing of it is left at the front, and all
        // of it goes to the end. An offset beyond the whole cycle leaves split and elapsed at 0,
        // so nothing is shifted.
        if (timeOffset > sum) continue;
        split = i;
        elapsed = lightStates[i].Duration - (sum - timeOffset);
        break;
    }

    std::vector<LightStateInfo> rotated;
    for (size_t i = split; i < lightStates.size(); ++i) {
        LightStateInfo step = lightStates[i];
        if (i == split) step.Duration -= elapsed;
        if (step.Duration > 0) rotated.push_back(step);
    }
    for (size_t i = 0; i < split; ++i) {
        // Where the cycle begins again, two steps may have become one.
        if (i == 0 && !rotated.empty() && rotated.back().LightState == lightStates[0].LightState) {
            // For Red 10, Green 5, Red 3 and an offset of 12, the Red 3 and the Red 10 meet here
            // and become Red 13.
            rotated.back().Duration += lightStates[0].Duration;
        } else {
            rotated.push_back(lightStates[i]);
        }
    }
    if (elapsed > 0) rotated.push_back({lightStates[split].LightState, elapsed});
    return rotated;
}

float TrafficLightTimingUtils::GetCommonGreen(std::span<const LightStateInfo> one, std::span<const LightStateInfo> other) {
    float common = 0, begin = 0, oneEnd = 0;
    for (const LightStateInfo& step : one) {
        begin = std::exchange(oneEnd, oneEnd + step.Duration);
        float otherBegin = 0, otherEnd = 0;
        for (const LightStateInfo& facing : other) {
            otherBegin = std::exchange(otherEnd, otherEnd + facing.Duration);
            // Both cycles are taken to start together. Green from 0 to 10 and green from 6 to 20
            // share 4, and steps that do not meet would give a negative length, hence the 0.
            if (step.LightState == LightState::Green && facing.LightState == LightState::Green)
                common += std::max(0.0f, std::min(oneEnd, otherEnd) - std::max(begin, otherBegin));
        }
    }
    return common;
}

TrafficLightTimingUtils::ArrowTimings TrafficLightTimingUtils::GetArrowTimings(const CustomArrowLightSettings& settings) {
    float cycle = 0;
    float relatedGreen = 0;  // when the related handler turns green
    const TrafficLightHandler* related = settings.relatedTrafficLightHandler.Get();
    if (const auto* states = related ? related->LightStates() : nullptr) {
        cycle = GetTotalDuration(*states);
        // If there is no green step, this sums the whole cycle, which the remainder below turns
        // into a start at 0 plus the offset.
        const auto green = std::ranges::find(*states, LightState::Green, &LightStateInfo::LightState);
        relatedGreen = GetTotalDuration({states->begin(), green});
    }
    // Also keeps fmod from dividing by zero.
    if (cycle <= 0) return {};
    const float enabled = settings.enabledDuration;
    if (enabled >= cycle) return {.GreenStart = cycle};

    // The green phase, begun within the cycle. What runs past its end is green at the start of the next.
    float start = std::fmod(relatedGreen + settings.startTimeOffset, cycle);
    // The remainder can be negative: a cycle of 30, green at 5 and an offset of -8 give -3, which
    // becomes 27.
    if (start < 0) start += cycle;
    const float wrapped = start + enabled - cycle;
    // With start 27, enabled 10 and cycle 30, 7 run past the end: Green 7, Red 20, Green 3. With
    // start 5 nothing does, and the last line gives Red 5, Green 10, Red 15.
    if (wrapped > 0) return {.GreenStart = wrapped, .RedEnd = cycle - enabled, .GreenEnd = enabled - wrapped};
    return {.RedStart = start, .GreenStart = enabled, .RedEnd = cycle - start - enabled};
}

std::vector<LightStateInfo> TrafficLightTimingUtils::GetArrowLightStates(const CustomArrowLightSettings& settings) {
    const ArrowTimings timings = GetArrowTimings(settings);
    std::vector<LightStateInfo> states = {
        {LightState::Red, timings.RedStart},
        {LightState::Green, timings.GreenStart},
        {LightState::Red, timings.RedEnd},
        {LightState::Green, timings.GreenEnd},
    };
    // Phases without length go, so an arrow that is green for the whole cycle has a single step.
    std::erase_if(states, [](const LightStateInfo& step) { return step.Duration <= 0; });
    return states;
}

}  // namespace city
