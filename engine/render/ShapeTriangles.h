#pragma once

#include "engine/render/Camera.h"
#include "engine/render/DrawList.h"
#include "engine/render/QuadList.h"

namespace engine {

struct ShapeCorner {
    Vec4 Position;  // in clip space
    Color Tint;
};

// The shapes of a draw list for a picture of `size` pixels, seen through a camera: its texts, and all else as triangles.
std::vector<ShapeCorner> TrianglesInWorld(const DrawList& shapes, const Camera& camera, Int2 size);
QuadList TextsInWorld(const DrawList& shapes, const Camera& camera, Int2 size);

}  // namespace engine
