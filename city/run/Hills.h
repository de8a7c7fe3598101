#pragma once

#include "city/ground/CityLayout.h"
#include "engine/render/Mesh.h"

namespace city {

// The ground of a city whose roads have slopes, and what stands on it.
struct Hills {
    Mesh Ground, Pavements, Asphalt;
    CityLayout Layout;

    void ShowBelow(SceneObject& parent);  // moves the meshes there

    static std::optional<Hills> Of(std::span<SceneObject* const> roots);  // none where the scene has ground of its own
};

}  // namespace city
