#pragma once

#include "engine/base/Maths.h"

#include <glm/common.hpp>

namespace engine::ui {

// An upright rectangle on the screen, in pixels from the lower left.
struct Area {
    Vec2 Low{0, 0}, High{0, 0};

    Vec2 Size() const { return High - Low; }
    Vec2 Center() const { return (Low + High) * 0.5f; }
    bool IsEmpty() const { return !(Low.x < High.x && Low.y < High.y); }
    bool Contains(Vec2 point) const { return point.x >= Low.x && point.x < High.x && point.y >= Low.y && point.y < High.y; }
    Area Within(const Area& other) const { return {glm::max(Low, other.Low), glm::min(High, other.High)}; }
    Area Grown(float margin) const { return {Low - margin, High + margin}; }
    friend bool operator==(const Area&, const Area&) = default;
};

}  // namespace engine::ui
