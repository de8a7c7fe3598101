#pragma once

#include "engine/base/Maths.h"
#include "engine/window/Graphics.h"

namespace engine {

class CardTextures;
class QuadList;

// Draws quad lists: one shader gives all of them their round corners, fills, clips and smooth borders.
class QuadPass {
public:
    QuadPass();
    // A list that has not changed is not uploaded again.
    void Upload(const QuadList& list);
    // Into the bound target of that size, with blending on.
    void Draw(const QuadList& list, Int2 size, CardTextures& textures);

private:
    struct Shader {
        explicit Shader(const char* pixels);
        ShaderProgram Program;
        GLint Screen;  // its size
    };
    void Draw(const Shader& shader, size_t first, size_t count, Int2 size);
    void TryPlain(Int2 size);

    Shader whole_, plain_;
    bool hasTriedPlain_ = false;
    VertexArrays arrays_ = Make<VertexArrays>(glGenVertexArrays);
    GraphicsBuffer quads_ = Make<GraphicsBuffer>(glGenBuffers);
    uint64_t uploaded_ = 0;
};

}  // namespace engine
