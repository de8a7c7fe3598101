/*
 * Turns points of the viewport into rays and builds the matrix that takes the world to clip space,
 * with or without perspective.
 */
#include "engine/render/Camera.h"

namespace engine {

ViewRay Camera::RayThrough(Vec2 viewport) const {
    const Vec2 offset = (viewport * 2.0f - 1.0f) * Vec2(Aspect, 1);
    const Vec3 direction = OrthographicSize ? Forward : Normalized(Vec3(offset * HalfHeightAt(1), 1));
    return {Position + Rotation * Vec3(offset * HalfHeightAt(Near), Near), Rotation * direction};
}

Mat4 Camera::ViewProjection() const {
    const Quat back = Conjugate(Rotation);
    const Vec3 x = back * Right, y = back * Up, z = back * Forward, origin = -(back * Position);
    const Mat4 view(Vec4(x, 0), Vec4(y, 0), Vec4(z, 0), Vec4(origin, 1));
    // Depth goes from -1 at Near to 1 at Far. In perspective w is the distance z: with Near 1 and
    // Far 3, z = 3 gives (2 * 3 - 3) / 3 = 1.
    const float scale = 1 / HalfHeightAt(1), depth = Far - Near;
    const Vec4 along = OrthographicSize ? Vec4(0, 0, 2 / depth, 0) : Vec4(0, 0, (Far + Near) / depth, 1);
    const Vec4 shift = OrthographicSize ? Vec4(0, 0, -(Far + Near) / depth, 1) : Vec4(0, 0, -2 * Far * Near / depth, 0);
    return Mat4(Vec4(scale / Aspect, 0, 0, 0), Vec4(0, scale, 0, 0), along, shift) * view;
}

}  // namespace engine
