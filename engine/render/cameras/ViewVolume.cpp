/*
 * Reads the planes of a view, or the axes of a box, straight from the rows of a matrix, scaled to
 * unit normals so that they measure real distances.
 */
#include "engine/render/ViewVolume.h"

namespace engine {

namespace {

Vec4 RowOf(const Mat4& m, int i) { return {m[0][i], m[1][i], m[2][i], m[3][i]}; }
float SteepnessOf(const Vec4& plane) { return std::max(Length(Vec3(plane)), 1e-9f); }

}  // namespace

void FourPlanes::Set(int index, const Vec4& plane) {
    const Vec4 normalized = plane / SteepnessOf(plane);
    X[index] = normalized.x;
    Y[index] = normalized.y;
    Z[index] = normalized.z;
    W[index] = normalized.w;
}

ViewVolume::ViewVolume(const Mat4& m) {
    // Even i adds a row and odd i subtracts it: i = 3 gives w - y, and 4 and 5 fill the first two
    // places of ends_.
    for (int i = 0; i < 6; ++i) (i < 4 ? sides_ : ends_).Set(i % 4, RowOf(m, 3) + RowOf(m, i / 2) * (i % 2 ? -1.0f : 1.0f));
}

ViewBox::ViewBox(const Mat4& m) {
    for (int axis = 0; axis < 3; ++axis) {
        middles_.Set(axis, RowOf(m, axis));
        // A row of length 0.5 reaches 1 after 2 units, so the half size is 2.
        halfSize_[axis] = 1 / SteepnessOf(RowOf(m, axis));
    }
}

}  // namespace engine
