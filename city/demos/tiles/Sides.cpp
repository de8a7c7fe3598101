/*
 * Does the arithmetic of tile sides as four bits in clockwise order, so that a quarter turn is a
 * shift by one.
 */
#include "city/demos/tiles/Sides.h"

#include <bit>

namespace city::tiles::FlagUtils {

int CountFlags(ConnectDirection sides) { return std::popcount(static_cast<unsigned>(sides)); }

ConnectDirection ShiftFlags(ConnectDirection sides, int quarterTurns) {
    // Bottom (8) turned once becomes 16, and 16 >> 4 brings it round to Left (1).
    const int shifted = BitsOf(sides) << (quarterTurns & 3);
    return static_cast<ConnectDirection>((shifted | shifted >> 4) & 15);
}

Int2 GetDirectionOffset(ConnectDirection side) {
    return {HasAny(side, ConnectDirection::Right) - HasAny(side, ConnectDirection::Left),
            HasAny(side, ConnectDirection::Top) - HasAny(side, ConnectDirection::Bottom)};
}

int GetRotationCount(ConnectDirection wanted, ConnectDirection ofPiece) {
    for (int turns = 0; turns < 4; ++turns)
        if (!HasAny(ShiftFlags(ofPiece, turns), ~wanted)) return turns;
    return 0;
}

Quat GetRotation(int quarterTurns) { return AngleAxis(90.0f * static_cast<float>(quarterTurns), Up); }

// The mask also brings negative angles into range: -90 gives -1, and -1 & 3 is 3.
int QuarterTurnsOf(const Quat& rotation) { return static_cast<int>(Round(ToEuler(rotation).y / 90)) & 3; }

}  // namespace city::tiles::FlagUtils
