#pragma once

#include "city/run/HillTile.h"

#include <array>

namespace city {

// A triangle that has been cut by some lines.
class FacetPart {
public:
    FacetPart() = default;
    explicit FacetPart(const FlatTriangle& triangle) {
        for (const Vec2 corner : triangle) Add(corner);
    }

    size_t size() const { return count_; }
    const Vec2* begin() const { return corners_.data(); }
    const Vec2* end() const { return corners_.data() + count_; }
    Vec2 operator[](size_t index) const { return corners_[index]; }

    // What lies to the left of the line: one step of Sutherland and Hodgman's clipping.
    FacetPart CutOff(Vec2 from, Vec2 to) const {
        const auto leftOf = [&](Vec2 place) {
            return (to.x - from.x) * (place.y - from.y) - (to.y - from.y) * (place.x - from.x);
        };
        FacetPart left;
        for (size_t i = 0; i < count_; ++i) {
            const Vec2 here = corners_[i], next = corners_[i + 1 < count_ ? i + 1 : 0];
            const float side = leftOf(here), nextSide = leftOf(next);
            if (side >= 0) left.Add(here);
            if ((side > 0 && nextSide < 0) || (side < 0 && nextSide > 0))
                left.Add(here + (next - here) * (side / (side - nextSide)));
        }
        return left;
    }

private:
    void Add(Vec2 corner) {
        if (count_ < corners_.size()) corners_[count_++] = corner;
    }

    std::array<Vec2, 20> corners_;  // five cuts, of which rounding can make each add half as many again
    size_t count_ = 0;
};

inline Vec3 RaisedTo(const Facet& facet, Vec2 place) {
    const Vec3 normal = Cross(facet[1] - facet[0], facet[2] - facet[0]);
    const Vec2 away = place - FromAbove(facet[0]);
    return AtHeight(place, facet[0].y - (normal.x * away.x + normal.z * away.y) / normal.y);
}

}  // namespace city
