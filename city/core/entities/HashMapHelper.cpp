#include "city/core/HashMapHelper.h"

#include <algorithm>

namespace city::HashMapHelper {

Int3 GetHashRoundPosition(const Vec3& position, float cellRadius) {
    return Int3(static_cast<int>(Round(position.x / cellRadius)), static_cast<int>(Round(position.y / cellRadius)),
                static_cast<int>(Round(position.z / cellRadius)));
}

Vec3 GetCellPosition(const Vec3& position, float cellRadius) {
    const Vec3 corner = Vec3(CellOf(position, cellRadius)) * cellRadius;
    return corner + Vec3(cellRadius / 2, 0, cellRadius / 2);
}

bool Keys::TryToAddKey(int key) {
    if (std::find(begin(), end(), key) != end()) return false;
    keys_[count_++] = key;
    return true;
}

Keys GetHashMapPosition5Cells(const Vec3& position, float cellRadius, float offset) {
    Keys keys;
    for (const Vec3 way : {Vec3(0, 0, 0), Vec3(1, 0, 0), Vec3(-1, 0, 0), Vec3(0, 0, 1), Vec3(0, 0, -1)})
        keys.TryToAddKey(GetHashMapPosition(position + way * offset, cellRadius));
    return keys;
}

Keys GetHashMapPosition9Cells(const Vec3& position, float cellRadius, float offset) {
    Keys keys = GetHashMapPosition5Cells(position, cellRadius, offset);
    for (const Vec3 way : {Vec3(-1, 0, 1), Vec3(1, 0, 1), Vec3(-1, 0, -1), Vec3(1, 0, -1)})
        keys.TryToAddKey(GetHashMapPosition(position + way * offset, cellRadius));
    return keys;
}

}  // namespace city::HashMapHelper
