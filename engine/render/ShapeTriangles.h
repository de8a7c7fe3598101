#pragma once

#include "engine/render/Camera.h"
#include "engine/render/DrawList.h"

namespace engine {

struct ShapeCorner {
    Vec4 Position;  // in clip space
    Color Tint;
};

// The shapes of a draw list as triangles for a picture of `size` pixels: seen through a camera, whose nearer side of
// everything is in front, or lying on the glass, with x and y in pixels from the upper left.
std::vector<ShapeCorner> TrianglesInWorld(const DrawList& shapes, const Camera& camera, Int2 size);
std::vector<ShapeCorner> TrianglesOnGlass(const DrawList& shapes, Int2 size);

}  // namespace engine
