#pragma once

#include "city/City.h"
#include "engine/base/Cells.h"
#include "engine/scene/Component.h"

// Ids that stay the same when a scene is baked again. They are made once, where they are 0, and stored with content. Nothing
// counts that was loaded before, so the same command writes the same file.
namespace city::UniqueIdUtils {

inline constexpr float HashSize = 0.25f;  // metres

inline Int3 GetHashPosition(const Vec3& position, float hashSize = HashSize) { return CellOf(position, hashSize); }
inline int GetHashMapPosition(const Vec3& position, float hashSize = HashSize) { return CellKey(CellOf(position, hashSize)); }
Vec3 GetCellPosition(const Vec3& position, float hashSize = HashSize);
int GetUniqueID(const Component& component, const Vec3& position, float hashSize = HashSize);
// For objects that lost their own id because a copy has it too.
int GetRandomID(const Component& component);

}  // namespace city::UniqueIdUtils
