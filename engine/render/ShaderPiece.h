#pragma once

#include "engine/render/Values.h"

#include <span>
#include <vector>

namespace engine {

// Shader text that moves the vertices of a mesh, for the eye and for the sun alike. A material names it.
//
//     SHADER_PIECE(Bend, {.Values = {{"_Bend"}, {"_Wind", 3}}, .Reach = 2,
//                         .Text = "position += _Wind * _Bend * position.y * position.y;"});
//
// The text is the body of a GLSL function. It changes `position` and `normal`, in the mesh's own space, and may read its
// values and textures by their names, and the vertex's `detail`, `texturePoint` and `gl_VertexID`.
class ShaderPiece {
public:
    static constexpr int MostNumbers = 32, MostTextures = 3;

    struct Declared {
        std::string Name;
        int Count = 1;  // float, vec2, vec3 or vec4
    };
    struct Source {
        std::vector<Declared> Values;
        std::vector<std::string> Textures;  // of the material; each is a sampler2D
        float Reach = 0;                    // how far it moves a vertex out of the mesh's bounds, at most
        std::string Text;
    };
    // Where a value lies among the numbers that each instance gets. The count is 0 for one that the piece does not read.
    struct Slot {
        int First = 0, Count = 0;
    };

    ShaderPiece(std::string_view name, Source source);
    ShaderPiece(const ShaderPiece&) = delete;
    static const ShaderPiece* Find(std::string_view name);  // null, after one line in the log, when there is none

    std::string_view Name() const { return name_; }
    const Source& Written() const { return source_; }
    std::span<const ValueId> Textures() const { return textures_; }
    Slot SlotOf(ValueId id) const { return id.Index() < slots_.size() ? slots_[id.Index()] : Slot(); }
    int Numbers() const { return numbers_; }                 // for each instance
    bool CountsVertices() const { return countsVertices_; }  // so it fits no simpler mesh

private:
    std::string_view name_;
    Source source_;
    std::vector<ValueId> textures_;
    std::vector<Slot> slots_;  // by the index of the id
    int numbers_ = 0;
    bool countsVertices_ = false;
};

#define SHADER_PIECE(name, ...) static const ::engine::ShaderPiece shaderPiece##name(#name, __VA_ARGS__)

}  // namespace engine
