#include "city/road/UniqueIdUtils.h"

#include "engine/base/Random.h"
#include "engine/scene/SceneObject.h"

namespace city {

Vec3 UniqueIdUtils::GetCellPosition(const Vec3& position, float hashSize) {
    const Int3 cell = CellOf(position, hashSize);
    return {cell.x * hashSize + hashSize * 0.5f, cell.y * hashSize, cell.z * hashSize + hashSize * 0.5f};
}

int UniqueIdUtils::GetUniqueID(const Component& component, const Vec3& position, float hashSize) {
    const auto cell = static_cast<uint32_t>(GetHashMapPosition(position, hashSize));
    return static_cast<int>(static_cast<uint32_t>(component.InstanceId()) + (cell << 16));
}

int UniqueIdUtils::GetRandomID(const Component& component) {
    // The place counts too: a later run with the same seed must not repeat ids that are stored already.
    const auto place = static_cast<uint32_t>(GetUniqueID(component, component.Owner().Position()));
    const uint32_t id = SharedRandom().NextUInt() + place;
    return id ? static_cast<int>(id) : 1;
}

}  // namespace city
