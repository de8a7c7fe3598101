#pragma once

#include "engine/base/Maths.h"

#include <optional>

namespace engine {

struct ViewRay {
    Vec3 Origin;
    Vec3 Direction;  // 1 m long
};

// From where, and how, the world is looked at.
struct Camera {
    Vec3 Position{0, 0, 0};
    Quat Rotation = Identity;  // looks along its z
    float FieldOfView = 60;    // degrees from the lower to the upper border
    float Aspect = 16 / 9.0f;  // width by height
    float Near = 0.3f, Far = 1000;
    std::optional<float> OrthographicSize;  // no perspective: metres from the middle to the upper border

    // Metres from the middle to the upper border, at a distance along the view.
    float HalfHeightAt(float distance) const {
        return OrthographicSize ? *OrthographicSize : distance * std::tan(FieldOfView * DegreesToRadians / 2);
    }

    // x and y go from 0 at the lower left to 1 at the upper right; z is the distance in metres along the view,
    // negative behind the camera.
    Vec3 ToViewport(const Vec3& point) const {
        const Vec3 seen = Conjugate(Rotation) * (point - Position);
        const float halfHeight = HalfHeightAt(seen.z);
        return {0.5f + seen.x / (2 * halfHeight * Aspect), 0.5f + seen.y / (2 * halfHeight), seen.z};
    }
    // It begins on the near plane.
    ViewRay RayThrough(Vec2 viewport) const;

    // From the world to clip space, where what is seen lies between -1 and 1 on each axis.
    Mat4 ViewProjection() const;
};

constexpr bool HasLayer(uint32_t mask, int layer) { return layer >= 0 && layer < 32 && (mask >> layer & 1); }

}  // namespace engine
