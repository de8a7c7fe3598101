#pragma once

#include "city/City.h"
#include "engine/base/Cells.h"

#include <array>

// Keys of the city's spatial hashes. Different cells may share a key: what is found by one is a candidate.
namespace city::HashMapHelper {

inline constexpr float DEFAULT_CELL_RADIUS = 10;  // metres

inline Int3 GetHashPosition(const Vec3& position, float cellRadius) { return CellOf(position, cellRadius); }
inline int GetHashMapPosition(const Vec3& position, float cellRadius) { return CellKey(CellOf(position, cellRadius)); }
Int3 GetHashRoundPosition(const Vec3& position, float cellRadius);
// Middle of the cell, on its floor.
Vec3 GetCellPosition(const Vec3& position, float cellRadius);

// The keys of the cells around a position, each once, its own first.
class Keys {
public:
    bool TryToAddKey(int key);
    const int* begin() const { return keys_.data(); }
    const int* end() const { return keys_.data() + count_; }
    int size() const { return count_; }

private:
    std::array<int, 9> keys_;
    int count_ = 0;
};
// Also those at `offset` metres along x and z ...
Keys GetHashMapPosition5Cells(const Vec3& position, float cellRadius, float offset);
// ... and diagonally.
Keys GetHashMapPosition9Cells(const Vec3& position, float cellRadius, float offset);

}  // namespace city::HashMapHelper
