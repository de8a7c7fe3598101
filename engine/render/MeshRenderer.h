#pragma once

#include "engine/render/MeshComponents.h"
#include "engine/scene/Component.h"

#include <string>

namespace engine {

// Gives its object a mesh. The object's entity gets a MeshReference, switched on.
class MeshRenderer : public Component {
public:
    std::string mesh;
    std::string material;  // none: the colours of the mesh
    Color tint{1, 1, 1, 1};
};

}  // namespace engine
