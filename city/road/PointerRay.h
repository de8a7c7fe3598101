#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <optional>

namespace city {

// From the eye through what a tool's pointer is at.
struct PointerRay {
    Vec3 Origin{0};
    Vec3 Direction{0};

    // Where it meets a level plane. None when it looks away from that, or at the horizon.
    std::optional<Vec3> AtHeight(float height) const {
        constexpr float Farthest = 10'000;
        const float distance = (height - Origin.y) / Direction.y;
        if (!(distance >= 0 && distance < Farthest)) return std::nullopt;
        return Vec3(Origin.x + Direction.x * distance, height, Origin.z + Direction.z * distance);
    }
};

}  // namespace city
