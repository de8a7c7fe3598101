#pragma once

#include "engine/physics/Solid.h"
#include "game/property/PlaceableSO.h"

#include <array>

namespace game {

// A thing on somebody's ground, as what holds it sees it.
struct BuiltBox {
    PlaceableSO::Type Type;
    SolidBounds Bounds;  // the height is that above the ground
    bool CarriesMore = true;
};

// Which of them hang in the air. Floors and walls hold each other along their edges, as long as one of them stands on
// the ground. Furniture needs a floor or the ground below each of its feet.
std::vector<bool> Floating(std::span<const BuiltBox> built);

constexpr float Unevenness = 0.08f;  // metres by which what it stands on may lie higher or lower
std::array<Vec3, 4> FeetOf(const SolidBounds& furniture);

}  // namespace game
