/*
 * Turns positions into grid cells and keys, and collects the distinct keys of a cell and its
 * surroundings for lookups in a hash map.
 */
#include "city/core/HashMapHelper.h"

#include <algorithm>

namespace city::HashMapHelper {

// Rounds to the nearest multiple of the cell size: with cells of 10, an x of 14 gives 1 and an x
// of 16 gives 2.
Int3 GetHashRoundPosition(const Vec3& position, float cellRadius) {
    return Int3(static_cast<int>(Round(position.x / cellRadius)), static_cast<int>(Round(position.y / cellRadius)),
                static_cast<int>(Round(position.z / cellRadius)));
}

Vec3 GetCellPosition(const Vec3& position, float cellRadius) {
    const Vec3 corner = Vec3(CellOf(position, cellRadius)) * cellRadius;
    // Half a cell is added along x and z only, so the height stays that of the corner.
    return corner + Vec3(cellRadius / 2, 0, cellRadius / 2);
}

bool Keys::TryToAddKey(int key) {
    // With a small offset several ways end in the same cell, and its key is kept once.
    if (std::find(begin(), end(), key) != end()) return false;
    keys_[count_++] = key;
    return true;
}

// Whole cells are counted, and only what is left is measured: metres would round across a cell when the position lies on a
// border.
static int KeyBeside(const Vec3& position, float cellRadius, float offset, const Int3& way) {
    // With cells of 10 and an offset of 25, two cells are counted and 5 is measured. From x = 7
    // that gives the cell of 12, moved on by two.
    const float cells = std::floor(offset / cellRadius);
    const Int3 near = CellOf(position + Vec3(way) * (offset - cells * cellRadius), cellRadius);
    return CellKey(near + way * static_cast<int>(cells));
}

Keys GetHashMapPosition5Cells(const Vec3& position, float cellRadius, float offset) {
    Keys keys;
    for (const Int3 way : {Int3(0, 0, 0), Int3(1, 0, 0), Int3(-1, 0, 0), Int3(0, 0, 1), Int3(0, 0, -1)})
        keys.TryToAddKey(KeyBeside(position, cellRadius, offset, way));
    return keys;
}

Keys GetHashMapPosition9Cells(const Vec3& position, float cellRadius, float offset) {
    Keys keys = GetHashMapPosition5Cells(position, cellRadius, offset);
    // The diagonals move by the full offset along both axes, and their keys follow those of the
    // five cells.
    for (const Int3 way : {Int3(-1, 0, 1), Int3(1, 0, 1), Int3(-1, 0, -1), Int3(1, 0, -1)})
        keys.TryToAddKey(KeyBeside(position, cellRadius, offset, way));
    return keys;
}

}  // namespace city::HashMapHelper
