#pragma once

#include "city/view/LayoutMeshes.h"
#include "engine/scene/Component.h"

namespace city::tiles {

// Gives the MeshRenderer beside it the ground of the road segments at and below its object: so a single piece of road can be
// seen without a city around it.
class RoadSurface : public Component, public StreetColors {
public:
    Vec2 size{24, 24};  // metres along its own x and z, where the ground is cut off

    void Lay();  // once; a copy shares the mesh
    void OnCreate() override { Lay(); }
};

}  // namespace city::tiles
