#pragma once

#include "engine/base/Maths.h"

namespace engine {

// From where, and how, the world is looked at.
struct Camera {
    Vec3 Position{0, 0, 0};
    Quat Rotation = Identity;  // looks along its z
    float FieldOfView = 60;    // degrees from the lower to the upper border
    float Aspect = 16 / 9.0f;  // width by height
    float Near = 0.3f, Far = 1000;

    // x and y go from 0 at the lower left to 1 at the upper right; z is the distance in metres along the view,
    // negative behind the camera.
    Vec3 ToViewport(const Vec3& point) const {
        const Vec3 seen = Conjugate(Rotation) * (point - Position);
        const float halfHeight = seen.z * std::tan(FieldOfView * DegreesToRadians / 2);
        return {0.5f + seen.x / (2 * halfHeight * Aspect), 0.5f + seen.y / (2 * halfHeight), seen.z};
    }

    // From the world to clip space, where what is seen lies between -1 and 1 on each axis.
    Mat4 ViewProjection() const {
        const Quat back = Conjugate(Rotation);
        const Vec3 x = back * Right, y = back * Up, z = back * Forward, origin = -(back * Position);
        const Mat4 view(Vec4(x, 0), Vec4(y, 0), Vec4(z, 0), Vec4(origin, 1));
        const float scale = 1 / std::tan(FieldOfView * DegreesToRadians / 2);
        const float depth = Far - Near;
        const Mat4 projection(scale / Aspect, 0, 0, 0, 0, scale, 0, 0, 0, 0, (Far + Near) / depth, 1, 0, 0,
                              -2 * Far * Near / depth, 0);
        return projection * view;
    }
};

}  // namespace engine
