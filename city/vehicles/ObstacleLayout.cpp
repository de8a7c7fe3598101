/*
 * Reduces a car to four ground corners and an upright bounding box, then tells whether two such
 * footprints overlap. The constructors fill both, so the test only compares stored values. It runs
 * from cheap to costly: boxes first, then heights, then the edges of both rectangles, and the
 * first gap found settles it. Footprints that merely touch count as overlapping.
 */
#include "city/vehicles/ObstacleLayout.h"

#include <algorithm>

namespace city {

ObstacleLayout::ObstacleLayout(const Vec3& position, const Quat& rotation, const Vec3& extents, float offset)
    : ObstacleLayout(position, rotation * Vec3(extents.x + offset, 0, 0), rotation * Vec3(0, 0, extents.z + offset)) {}

ObstacleLayout::ObstacleLayout(const Vec3& position, const Vec3& side, const Vec3& ahead) {
    LeftBottomPoint = position - side - ahead;
    LeftTopPoint = position - side + ahead;
    RightBottomPoint = position + side - ahead;
    RightTopPoint = position + side + ahead;
    // The absolute values give the box of the turned rectangle: half sizes of 1 and 2 m at 45
    // degrees reach 0.71 + 1.41 = 2.12 m along both x and z.
    const Vec3 reach = glm::abs(side) + glm::abs(ahead);
    Limits = {position.x - reach.x, position.x + reach.x, position.z - reach.z, position.z + reach.z};
}

// Whether all of the other one lies beyond an edge of this one, along the edge's normal.
static bool IsApart(const ObstacleLayout& one, const ObstacleLayout& other, const Vec3& normal) {
    // The normal needs no unit length, since both layouts are measured along the same one.
    const auto reach = [&](const ObstacleLayout& layout) {
        return std::minmax({Dot(layout.LeftBottomPoint, normal), Dot(layout.LeftTopPoint, normal),
                            Dot(layout.RightBottomPoint, normal), Dot(layout.RightTopPoint, normal)});
    };
    const auto [from, to] = reach(one);
    const auto [otherFrom, otherTo] = reach(other);
    return otherFrom > to || otherTo < from;
}

// One is on a bridge, and the other below it.
static bool AreOnTwoLevels(const ObstacleLayout& one, const ObstacleLayout& other) {
    constexpr float Storey = 3;  // metres
    const auto heights = [](const ObstacleLayout& layout) {
        return std::minmax(
            {layout.LeftBottomPoint.y, layout.LeftTopPoint.y, layout.RightBottomPoint.y, layout.RightTopPoint.y});
    };
    const auto [low, high] = heights(one);
    const auto [otherLow, otherHigh] = heights(other);
    // With a highest corner at 0.5 m, another car's lowest must be above 3.5 m.
    return otherLow > high + Storey || low > otherHigh + Storey;
}

bool ObstacleLayout::Intersects(const ObstacleLayout& other) const {
    if (Limits.y < other.Limits.x || Limits.x > other.Limits.y || Limits.w < other.Limits.z || Limits.z > other.Limits.w)
        return false;
    if (AreOnTwoLevels(*this, other)) return false;
    // Overlapping boxes may still hold separate rectangles when cars stand askew, so the edge
    // directions of both are tried.
    for (const ObstacleLayout* layout : {this, &other}) {
        const Vec3 ahead = Flat(layout->LeftTopPoint - layout->LeftBottomPoint);
        const Vec3 aside = {ahead.z, 0, -ahead.x};
        if (IsApart(*this, other, ahead) || IsApart(*this, other, aside)) return false;
    }
    return true;
}

}  // namespace city
