#pragma once

#include "engine/render/SceneCamera.h"
#include "engine/scene/SceneObject.h"

namespace engine {

// How far an arrow on the screen is turned, clockwise from up, that points along a way over the ground.
inline float DegreesOfArrow(const Vec3& way, const SceneCamera& camera) {
    return std::atan2(way.x, way.z) * RadiansToDegrees - camera.Owner().EulerAngles().y;
}

}  // namespace engine
