#pragma once

#include <cmath>

// Ways to follow a value smoothly that come out the same at any frame rate.
namespace engine {

// The share of a gap that is closed in `seconds`, when all but 1 % of it takes `settleTime`.
inline float DampedShare(float settleTime, float seconds) {
    return settleTime > 0 ? 1 - std::pow(0.01f, seconds / settleTime) : 1;
}

// The shorter turn from one heading to another, above -180 and up to 180 degrees.
inline float DeltaAngle(float from, float to) {
    const float turn = std::remainder(to - from, 360.0f);
    return turn <= -180 ? 180 : turn;
}

// A critically damped spring, which takes about `smoothTime` for most of the way. The caller keeps its velocity.
inline float SpringTowards(float value, float target, float& velocity, float smoothTime, float seconds) {
    const float rate = 2 / std::fmax(smoothTime, 1e-4f), decay = std::exp(-rate * seconds);
    const float gap = value - target, drift = (velocity + rate * gap) * seconds;
    velocity = (velocity - rate * drift) * decay;
    return target + (gap + drift) * decay;
}

}  // namespace engine
