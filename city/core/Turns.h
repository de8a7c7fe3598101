#pragma once

#include "city/City.h"
#include "engine/base/Clock.h"
#include "engine/entities/Component.h"

#include <cmath>

namespace city {

// Time slicing, for a look around that need not be taken in every frame. Each entity has its turn once a period, and the turns
// are spread evenly over its frames.
class Turns {
public:
    Turns(const FrameTime& time, float period)
        : now_(static_cast<float>(std::fmod(time.Elapsed / static_cast<double>(period), 1.0))), passed_(time.Delta / period) {}

    bool Include(Entity entity) const {
        constexpr int Neighbours = 8, Slots = 64;  // neighbours in memory share their cache lines, and so their turn
        constexpr float Slack = 1e-3f;             // rounding may give somebody two turns in a row, but never skips one
        const float since = now_ - static_cast<float>(entity.Index / Neighbours % Slots) / Slots;
        return (since < 0 ? since + 1 : since) < passed_ + Slack;
    }

private:
    float now_, passed_;  // as shares of the period
};

}  // namespace city
