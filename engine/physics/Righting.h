#pragma once

#include "engine/base/Maths.h"

#include <functional>
#include <optional>

namespace engine {

// Rolls a vehicle that has come to rest on its side or its roof back onto its wheels. It turns as a body does, so that walls
// and other vehicles hold it.
class Righting {
public:
    // The angular velocity that it gets now, about the axes of the world; none: it is left alone. Its speed is the greater of
    // that in m/s and in radians a second. While somebody is in the way it waits, but not for ever.
    std::optional<Vec3> Step(const Quat& rotation, float speed, float seconds, const std::function<bool()>& isInWay = {});

private:
    float secondsAtRest_ = 0;
    float secondsToRoll_ = 0;  // that are left; 0: it doesn't
};

}  // namespace engine
