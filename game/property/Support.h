#pragma once

#include "engine/physics/Solid.h"
#include "game/property/PlaceableSO.h"

namespace game {

// A thing on somebody's ground, as what holds it sees it.
struct BuiltBox {
    PlaceableSO::Type Type;
    SolidBounds Bounds;  // the height is that above the ground
    bool CarriesMore = true;
};

// Which of them hang in the air. Floors and walls hold each other where they touch, as long as one of them stands on the
// ground. Furniture needs a floor or the ground below each of its corners.
std::vector<bool> Floating(std::span<const BuiltBox> built);

}  // namespace game
