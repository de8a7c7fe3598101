#include "city/road/UniqueIdUtils.h"

#include "engine/base/Random.h"
#include "engine/scene/SceneObject.h"

#include <cmath>

namespace city {

Vec3 UniqueIdUtils::GetCellPosition(const Vec3& position, float hashSize) {
    const Int3 cell = CellOf(position, hashSize);
    return {cell.x * hashSize + hashSize * 0.5f, cell.y * hashSize, cell.z * hashSize + hashSize * 0.5f};
}

// Others in the same cell have other names, or look another way, such as the lanes of the next road. FNV-1a.
static uint32_t HashOf(const SceneObject& object) {
    uint32_t hash = 2166136261;
    const auto add = [&](int value) { hash = (hash ^ static_cast<uint8_t>(value)) * 16777619; };
    for (const SceneObject* one = &object; one; one = one->Parent())
        for (const char letter : one->Name()) add(letter);
    const Vec3 way = object.Forward() * 4.0f;
    for (const float part : {way.x, way.y, way.z}) add(static_cast<int>(std::lround(part)));
    return hash;
}

int UniqueIdUtils::GetUniqueID(const Component& component, const Vec3& position, float hashSize) {
    const uint32_t id = static_cast<uint32_t>(GetHashMapPosition(position, hashSize)) + HashOf(component.Owner());
    return id ? static_cast<int>(id) : 1;
}

int UniqueIdUtils::GetRandomID(const Component& component) {
    // The place counts too: a later run with the same seed must not repeat ids that are stored already.
    const auto place = static_cast<uint32_t>(GetUniqueID(component, component.Owner().Position()));
    const uint32_t id = SharedRandom().NextUInt() + place;
    return id ? static_cast<int>(id) : 1;
}

}  // namespace city
