#pragma once

#include "engine/render/SceneView.h"

namespace engine {

// What baking keeps of a MeshRenderer, where that has more than a mesh, a material and a tint.
struct MeshStretch {
    Placement Value;  // in the entity's own space: what its even scale cannot say
};
struct MeshValue : BufferElement, Unhashed {
    ValueId Name;
    NamedValue Value;
};
struct DrawnByItsObject {};

// All entities whose MeshReference is on, on all cores.
void AddEntities(MeshList& list, EntityManager& entities, std::span<const std::unique_ptr<SceneDrawer>> drawers);

}  // namespace engine
