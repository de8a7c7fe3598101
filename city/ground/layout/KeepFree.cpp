/*
 * Marks a rectangle on the ground that follows its object's position, direction and scale, and
 * gathers the enabled ones below a set of root objects.
 */
#include "city/ground/KeepFree.h"

#include "engine/scene/Describe.h"

namespace city {

COMPONENT(KeepFree) {
    field("size", &KeepFree::size).Range(0, 10000).Unit("m").Help("Of the rectangle, along the object's x and z");
}

Footprint KeepFree::Area() const {
    const Vec2 scale = FromAbove(Owner().Scale());
    const Vec2 along = Edge{.To = FromAbove(Owner().Right())}.Direction();
    // A mirrored object has a negative scale; without the absolute values its rectangle would have
    // negative halves.
    return {FromAbove(Owner().Position()), along, Vec2(std::abs(scale.x), std::abs(scale.y)) * size * 0.5f};
}

std::vector<Footprint> KeepFree::AreasIn(std::span<SceneObject* const> roots) {
    std::vector<Footprint> areas;
    for (const SceneObject* root : roots) {
        for (const KeepFree* free : root->GetAllInChildren<KeepFree>()) {
            if (free->Enabled()) areas.push_back(free->Area());
        }
    }
    return areas;
}

}  // namespace city
