#pragma once

#include <algorithm>
#include <cmath>

// How the drivers of WaypointTraffic drive. Metres and seconds.
namespace game::Driving {

constexpr float TopSpeed = 12;
constexpr float Throttle = 2.4f, Brake = 3, HardestBrake = 9;
constexpr float Reaction = 0.7f;     // which also parts the cars of a queue that starts
constexpr float StandingGap = 1.8f;  // to the car ahead
constexpr float GapToOthers = 2.5f;  // and to whatever else stands in the way: from there one can go round it
constexpr float RoundThings = 3.5f, Backwards = 1.2f, OnPavement = 1.4f;  // m/s
// Before a player's car: metres to the side, and how fast there and meanwhile.
constexpr float AtKerb = 2, SideStep = 4, PullingOver = 3;
constexpr float SidewaysPull = 2.6f;  // that a driver puts up with in a bend

inline float SpeedInBend(float radius) { return std::min(TopSpeed, std::sqrt(SidewaysPull * radius)); }
// From which planned braking leaves `speed` after a distance.
inline float SpeedBefore(float speed, float distance) { return std::sqrt(speed * speed + 2 * Brake * distance); }
inline float BrakingDistance(float speed, float brake = Brake) { return speed * speed / (2 * brake); }

// At which one can still stop behind something that begins to brake now, when one notices that after the reaction time (the
// model of Gipps).
inline float SafeSpeed(float gap, float speedAhead) {
    if (gap <= 0) return 0;
    const float lost = Brake * Reaction;
    return std::sqrt(lost * lost + speedAhead * speedAhead + 2 * Brake * gap) - lost;
}

}  // namespace game::Driving
