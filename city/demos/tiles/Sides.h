#pragma once

#include "city/City.h"
#include "engine/base/Flags.h"
#include "engine/base/Maths.h"

#include <array>

// The sides of a road tile, and how they go round when it turns.
namespace city::tiles {

// A set: left is -x, top z, right x, bottom -z. Content stores several as their sum.
enum class ConnectDirection : int { None = 0, Left = 1, Top = 2, Right = 4, Bottom = 8 };
FLAGS(ConnectDirection);

namespace FlagUtils {

inline constexpr std::array EachSide{ConnectDirection::Left, ConnectDirection::Top, ConnectDirection::Right,
                                     ConnectDirection::Bottom};

int CountFlags(ConnectDirection sides);
// After so many quarter turns, clockwise seen from above.
ConnectDirection ShiftFlags(ConnectDirection sides, int quarterTurns = 1);
inline ConnectDirection GetOppositeFlag(ConnectDirection side) { return ShiftFlags(side, 2); }
Int2 GetDirectionOffset(ConnectDirection side);  // to the cell on that side

// The fewest quarter turns, up to 3, after which a piece is open only where it is wanted; 0 when there are none.
int GetRotationCount(ConnectDirection wanted, ConnectDirection ofPiece);
Quat GetRotation(int quarterTurns);
int QuarterTurnsOf(const Quat& rotation);  // 0 to 3

}  // namespace FlagUtils

}  // namespace city::tiles
