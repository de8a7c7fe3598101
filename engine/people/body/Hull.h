#pragma once

#include "engine/people/Skeleton.h"

#include <functional>

namespace engine::body {

struct Paint {
    engine::Color Color;
    bool TakesTint = false;

    Paint Shaded(float factor) const { return {{Color.R * factor, Color.G * factor, Color.B * factor, 1}, TakesTint}; }
    friend bool operator==(const Paint&, const Paint&) = default;
};

// The bones that a point follows.
struct Binding {
    Bone First = Bone::Hips, Second = First;
    float Share = 0;  // of the second
};

struct Point {
    Vec3 Position;
    Binding Bound;
};

using PointId = uint32_t;
// Points around a limb or the trunk, clockwise from above: from the front over the right to the back.
using Ring = std::vector<PointId>;

// A surface of coloured faces over shared points. Faces that share a point are shaded softly across it, whatever their
// colours; in the mesh the point becomes one vertex for each colour, which keeps the borders sharp.
class Hull {
public:
    // What follows is given for the right side, and made on this one.
    void SetSide(BodySide side) { side_ = side; }

    PointId Add(Point point);
    Ring AddRing(size_t count, const std::function<Point(size_t)>& point);
    Point At(PointId id) const;  // as it was given

    // Corners are clockwise for who sees them.
    void Triangle(PointId a, PointId b, PointId c, const Paint& paint);
    void Quad(PointId a, PointId b, PointId c, PointId d, const Paint& paint);
    // Faces between two rings of as many points. A column lies between a point and the next; without paint it stays open.
    void Band(const Ring& lower, const Ring& upper, const std::function<std::optional<Paint>(size_t column)>& paint);
    void Band(const Ring& lower, const Ring& upper, const Paint& paint);
    // Both return the tip.
    PointId CloseAbove(const Ring& ring, const Point& tip, const Paint& paint);
    PointId CloseBelow(const Ring& ring, const Point& tip, const Paint& paint);
    Ring Crease(const Ring& ring);  // the same points again, shaded by themselves

    // The foremost point of the surface so far at an x and y, or the hindmost; none where there is no surface.
    std::optional<Point> Probe(Vec2 at, bool fromBehind) const;

    PointId Nearest(const Vec3& to) const;  // on either side

    // The far look joins some points of some rings. `columns` picks them, and its last ring may be closed.
    void FarTube(std::span<const Ring> upwards, std::span<const size_t> columns, bool closed = false);
    // The tiny look has single faces, clockwise for who sees them.
    void TinyTriangle(PointId a, PointId b, PointId c) { tinyFaces_.push_back(Wound(a, b, c)); }
    void TinyQuad(PointId a, PointId b, PointId c, PointId d);

    Mesh ToMesh() const;
    // Over the vertices of that mesh.
    std::vector<uint32_t> FarTriangles() const { return TrianglesOf(farFaces_); }
    std::vector<uint32_t> TinyTriangles() const { return TrianglesOf(tinyFaces_); }

private:
    struct Face {
        std::array<PointId, 3> Corners;
        Paint Painted;
    };
    struct Corner {
        PointId Id;
        Paint Painted;
    };
    std::array<PointId, 3> Wound(PointId a, PointId b, PointId c) const;
    Point Mirrored(Point point) const;
    std::vector<Corner> Vertices(std::vector<uint32_t>& triangles) const;
    std::vector<uint32_t> TrianglesOf(std::span<const std::array<PointId, 3>> simpleFaces) const;

    BodySide side_ = BodySide::Right;
    std::vector<Point> points_;
    std::vector<Face> faces_;
    std::vector<std::array<PointId, 3>> farFaces_, tinyFaces_;
};

}  // namespace engine::body
