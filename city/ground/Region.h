#pragma once

#include "city/ground/Outline.h"

#include <memory>
#include <span>
#include <vector>

namespace city {

// A part of the ground, seen from above: x and z. It may have any shape, holes, and several pieces.
class Region {
public:
    Region();
    Region(Region&&) noexcept;
    Region& operator=(Region&&) noexcept;
    ~Region();

    static Region Of(std::span<const Ring> rings);  // what lies in any of them
    static Region Of(const Ring& ring) { return Of({&ring, 1}); }
    static Region OfLand(const Land& land);
    static Region Rectangle(Vec2 low, Vec2 high);
    // Everything nearer to the line than half the width; it ends straight. In pieces without holes, where it is a loop.
    static std::vector<Ring> Ribbon(std::span<const Vec3> line, float width);

    Region Grown(float metres) const;  // below 0 it shrinks
    // Gaps narrower than this are filled, and inner corners rounded.
    Region Closed(float metres) const;
    Region With(const Region& other) const;
    Region And(const Region& other) const;
    Region Without(const Region& other) const;
    Region Within(const Extent& rectangle) const;
    Region Filled() const;            // without its holes
    std::vector<Land> Holes() const;  // each without the pieces of the region that lie inside it

    bool IsEmpty() const;
    std::vector<Ring> Pieces() const;  // cut where it has holes, so that none has any
    std::vector<Ring> Rings() const;   // the region lies to the left of their way, where x is right and z is up
    Extent Bounds() const;

private:
    struct Inside;
    explicit Region(std::unique_ptr<Inside> inside);
    std::unique_ptr<Inside> inside_;
};

}  // namespace city
