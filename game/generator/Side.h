#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

#include <cstdint>

namespace game {

// The sides of a block, a street or a road piece: towards +z, +x, -z and -x.
enum class Side : uint8_t { North, East, South, West };
constexpr Side AllSides[] = {Side::North, Side::East, Side::South, Side::West};

// Where a side points after so many quarter turns, as a positive yaw turns.
constexpr Side Turned(Side side, int quarterTurns) { return static_cast<Side>((static_cast<int>(side) + quarterTurns) & 3); }
constexpr Side Opposite(Side side) { return Turned(side, 2); }
// Of a yaw in degrees, or of an object's, to the nearest one.
int QuarterTurns(float yaw);
Vec3 DirectionOf(Side side);

}  // namespace game
