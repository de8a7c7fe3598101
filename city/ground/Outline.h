#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <vector>

// Shapes on the ground, seen from above: a Vec2 holds x and z. Left and right are meant with x to the right and z up.
namespace city {

// A closed outline that does not repeat its first point. What it encloses lies to the left of its way.
using Ring = std::vector<Vec2>;
// One piece of ground: its outline first, then its holes, which turn the other way.
using Land = std::vector<Ring>;

constexpr Vec2 FromAbove(const Vec3& point) { return {point.x, point.z}; }
constexpr Vec3 AtHeight(Vec2 point, float height = 0) { return {point.x, height, point.y}; }
constexpr Vec2 LeftOf(Vec2 direction) { return {-direction.y, direction.x}; }
inline float LengthOf(Vec2 v) { return std::sqrt(Dot(v, v)); }

// An axis-aligned rectangle; empty until it includes a point.
struct Extent {
    Vec2 Low{INFINITY, INFINITY}, High{-INFINITY, -INFINITY};

    bool IsEmpty() const { return Low.x > High.x; }
    Vec2 Middle() const { return (Low + High) * 0.5f; }
    Extent Grown(float metres) const { return {Low - metres, High + metres}; }
    bool Touches(const Extent& other) const {
        return Low.x <= other.High.x && Low.y <= other.High.y && High.x >= other.Low.x && High.y >= other.Low.y;
    }
    void Include(const Extent& other);
    void Include(Vec2 point) { Include(Extent{point, point}); }
    bool operator==(const Extent&) const = default;
};
Extent ExtentOf(const Ring& ring);

// A straight piece of an outline or of a way.
struct Edge {
    Vec2 From{0, 0}, To{0, 0};

    float Length() const { return LengthOf(To - From); }
    Vec2 Direction() const;  // along x when it has no length
    Vec2 At(float metres) const { return From + Direction() * metres; }
    float MetresTo(Vec2 point) const;  // along the edge to its point that is nearest
    float DistanceTo(Vec2 point) const { return LengthOf(At(MetresTo(point)) - point); }
};
inline Edge EdgeOf(const Ring& ring, size_t index) { return {ring[index], ring[(index + 1) % ring.size()]}; }

// A rectangle that may be turned.
struct Footprint {
    Vec2 Center{0, 0};
    Vec2 Along{1, 0};  // of length 1
    Vec2 Half{0, 0};   // along, and across

    bool operator==(const Footprint&) const = default;
    static Footprint Around(const Edge& edge, float halfWidth);
    // The one of least area around a ring that lies along an edge of it, or along x.
    static Footprint Around(const Ring& ring);

    Vec2 Across() const { return LeftOf(Along); }
    Vec2 At(float along, float across) const { return Center + Along * along + Across() * across; }
    Footprint Grown(float metres) const { return {Center, Along, Half + metres}; }
    Ring Corners() const;
    Extent Bounds() const;
    bool Contains(Vec2 point) const;
    bool Overlaps(const Footprint& other) const;
    bool Overlaps(const Ring& ring) const;
};

float AreaOf(const Ring& ring);
bool IsInside(const Ring& ring, Vec2 point);
bool IsInside(const std::vector<Ring>& outlinesAndHoles, Vec2 point);
// The ring with each edge moved that far to its left, and mitred corners.
Ring Shifted(const Ring& ring, float distance);
// The same, but empty when the area is too narrow for it.
Ring Inset(const Ring& ring, float distance);

}  // namespace city
