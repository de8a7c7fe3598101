#pragma once

#include "city/City.h"
#include "engine/render/Camera.h"

namespace city::CameraExtension {

// Within the view's borders, widened by a part of its size. How far away it is, or whether behind, does not matter.
inline bool InViewOfCamera(const Camera& camera, const Vec3& position, float additionalOffset = 0) {
    const Vec3 seen = camera.ToViewport(position);
    const auto inside = [&](float v) { return v >= -additionalOffset && v <= 1 + additionalOffset; };
    return inside(seen.x) && inside(seen.y);
}

}  // namespace city::CameraExtension
