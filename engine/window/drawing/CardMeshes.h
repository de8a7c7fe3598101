#pragma once

#include "engine/render/Mesh.h"
#include "engine/window/Graphics.h"

#include <unordered_map>

namespace engine {

// The copies of meshes on the graphics card.
class CardMeshes {
public:
    enum class Part : uint8_t { All, WithoutPanels, Panels };
    // The instances lie in that buffer, from `first` on. It is the same for all meshes.
    void Draw(const Meshes::Entry& mesh, GLuint instances, size_t first, size_t count, Part part = Part::All);
    // Before each picture: a new mesh may lie where a dead one lay.
    void ForgetTheDead();
    size_t Bytes() const;

private:
    struct Copy {
        Copy(const Meshes::Entry& mesh, GLuint instances);

        std::weak_ptr<const Meshes::Entry> Of;
        uint64_t Version;
        size_t Bytes = 0;
        VertexArrays Arrays = Make<VertexArrays>(glGenVertexArrays);
        GraphicsBuffer Vertices, TexturePoints, Axes, Triangles;
    };
    std::unordered_map<const Meshes::Entry*, Copy> copies_;
    const bool startsAnywhere_ = HasExtension("GL_ARB_base_instance");
};

}  // namespace engine
