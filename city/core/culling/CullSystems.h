#pragma once

#include "city/core/CullComponents.h"
#include "engine/base/Maths.h"
#include "engine/entities/World.h"

namespace city {

// The main camera, for culling by what it shows.
struct CameraData {
    Mat4 ViewProjectionMatrix{1};
};

namespace CullUtils {

// Whether the camera shows the point, its picture widened on each side by `viewPortOffset` of its size.
bool InViewOfCamera(const Mat4& viewProjection, const Vec3& point, float viewPortOffset);

}  // namespace CullUtils

// Starts the culling of a world. Once more changes nothing.
struct CullInitializerSystem {
    static void Launch(World& world);
};

}  // namespace city
