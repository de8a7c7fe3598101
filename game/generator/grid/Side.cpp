/*
 * Turns yaw in degrees into quarter turns, and a side into its direction.
 */
#include "game/generator/Side.h"

namespace game {

// -90 gives -1, and & 3 makes that 3.
int QuarterTurns(float yaw) { return static_cast<int>(std::lround(yaw / 90)) & 3; }

Vec3 DirectionOf(Side side) {
    switch (side) {
        case Side::North:
            return Forward;
        case Side::East:
            return Right;
        case Side::South:
            return -Forward;
        case Side::West:
            break;
    }
    return -Right;
}

}  // namespace game
