#pragma once

#include "engine/base/Clock.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace engine {

// What the game's clock leaves out of long frames (Clock::LongestFrame), for those who measure the program itself.
class CutTime {
public:
    // Seconds of this frame. Ask once a frame.
    double Next(const Clock& clock) {
        const Time::time_point now = Time::now();
        const std::chrono::duration<double> real = now - std::exchange(last_, now);
        const float counted = clock.Now().UnscaledDelta;
        return counted < clock.LongestFrame ? 0 : std::max(0.0, real.count() - counted);
    }

private:
    using Time = std::chrono::steady_clock;
    Time::time_point last_ = Time::now();
};

}  // namespace engine
