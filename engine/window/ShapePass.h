#pragma once

#include "engine/render/ShapeTriangles.h"
#include "engine/window/Graphics.h"

#include <span>

namespace engine {

// Draws flat shapes on top of what the bound target holds, for the debug layers.
class ShapePass {
public:
    ShapePass();
    void Draw(std::span<const ShapeCorner> corners);

private:
    ShaderProgram program_;
    VertexArrays arrays_ = Make<VertexArrays>(glGenVertexArrays);
    GraphicsBuffer corners_ = Make<GraphicsBuffer>(glGenBuffers);
};

}  // namespace engine
