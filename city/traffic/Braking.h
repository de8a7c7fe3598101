#pragma once

#include <algorithm>
#include <cmath>

namespace city {

// On springs, a car never stands quite still.
inline bool HasStopped(float speed) { return std::abs(speed) <= 0.1f; }  // m/s

// What a vehicle's brakes can do, for every rule that has to stop it in time. A driver plans with a part of their power and
// keeps the rest for surprises.
//
//     const Braking braking(settings.BrakePower, Time().Delta);
//     const float limit = braking.SpeedBefore(metresToBend, speedInBend);
struct Braking {
    static constexpr float PlannedShare = 0.7f;
    static constexpr float HardestPlanned = 6;  // m/s²

    float Full;          // m/s²
    float Planned;       // m/s²
    float ReactionTime;  // a decision rests on the frame before, and takes effect in the next one

    Braking(float brakePower, float frameSeconds)
        : Full(std::max(brakePower, 0.1f)),
          Planned(std::min(Full * PlannedShare, HardestPlanned)),
          ReactionTime(2 * frameSeconds + 0.05f) {}

    // Metres to a standstill, as planned and in an emergency.
    float StoppingDistance(float speed) const { return speed * (ReactionTime + speed / (2 * Planned)); }
    float ShortestStop(float speed) const { return speed * (ReactionTime + speed / (2 * Full)); }

    // How far ahead a vehicle has to look: it may still gain some speed before it looks again.
    float Horizon(float speed) const { return StoppingDistance(std::max(speed, 0.0f) + 1); }

    // The highest speed from which planned braking reaches `endSpeed` within the distance.
    float SpeedBefore(float distance, float endSpeed) const {
        const float lag = Planned * ReactionTime;
        return std::max(std::sqrt(lag * lag + endSpeed * endSpeed + 2 * Planned * std::max(distance, 0.0f)) - lag, endSpeed);
    }
};

}  // namespace city
