#include "engine/physics/Righting.h"

#include <algorithm>

namespace engine {

// The shortest way back. From exactly on its roof, both sides are alike.
static Vec3 RollFrom(const Quat& rotation) {
    constexpr float Speed = 1.2f;  // radians a second, so that it sets itself down gently
    const Vec3 axis = NormalizedSafe(Cross(rotation * Up, Up));
    return (axis == Zero ? rotation * Forward : axis) * Speed;
}

std::optional<Vec3> Righting::Step(const Quat& rotation, float speed, float seconds, const std::function<bool()>& isInWay) {
    constexpr float Lies = 0.5f, Stands = 0.8f;  // the height of its upwards axis
    constexpr float Resting = 0.5f;              // metres or radians a second
    constexpr float Pause = 1.5f, Longest = 3;   // seconds
    constexpr float Patience = 6;                // seconds, with people who may walk on
    const float up = (rotation * Up).y;
    secondsToRoll_ = up < Stands ? std::max(secondsToRoll_ - seconds, 0.0f) : 0;
    if (secondsToRoll_ > 0) return RollFrom(rotation);
    secondsAtRest_ = up < Lies && speed < Resting ? secondsAtRest_ + seconds : 0;
    if (secondsAtRest_ < Pause || (secondsAtRest_ < Patience && isInWay && isInWay())) return std::nullopt;
    secondsAtRest_ = 0;
    secondsToRoll_ = Longest;
    return RollFrom(rotation);
}

}  // namespace engine
