#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

#include <optional>
#include <span>
#include <vector>

namespace game {

// Where marks of things beyond the border of a map stand. Its corners lie around (0, 0), the map's middle; at 1 they lie on
// the border of the picture.
struct MapOutline {
    std::vector<Vec2> Corners;

    bool FitsCircle() const;  // so that a round picture shows all of it

    static MapOutline Round();
    static MapOutline Square();
};

// The first point on the way at which it crosses the polygon's border.
std::optional<Vec2> FirstCrossing(Vec2 from, Vec2 to, std::span<const Vec2> polygon);

}  // namespace game
