#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <algorithm>
#include <array>
#include <limits>
#include <optional>
#include <span>
#include <type_traits>
#include <vector>

namespace engine {
class Component;
class SceneObject;
}  // namespace engine

// Small geometry, most of it on the ground plane: x and z count, y does not.
//
// Crossings come in two forms. `Find...` says whether there is one; the others give the zero vector for "none", so that
// they also miss a crossing at the world's origin. New code takes the first.
namespace city::VectorExtensions {

// On the ground.
struct Line {
    Vec3 A1{0, 0, 0};
    Vec3 A2{0, 0, 0};

    Line() = default;
    Line(const Vec3& a1, const Vec3& a2) : A1(engine::Flat(a1)), A2(engine::Flat(a2)) {}
};

// Two opposite sides that run the same way: what a car covers of the road.
struct Square {
    Line Line1;
    Line Line2;

    // Around the square.
    std::array<Vec3, 4> Corners() const { return {Line1.A1, Line2.A1, Line2.A2, Line1.A2}; }
};

using engine::Flat;
constexpr Vec2 ToVector2(const Vec3& v) { return {v.x, v.y}; }
constexpr Vec2 ToVector2_2DSpace(const Vec3& v) { return {v.x, v.z}; }
constexpr Vec3 ToVector3_3DSpace(Vec2 v) { return {v.x, 0, v.y}; }
constexpr Vec3 SetY(const Vec3& v, float y) { return {v.x, y, v.z}; }
void SetY(SceneObject& target, float y);
// As long as it is, but no longer than that.
inline Vec3 Capped(const Vec3& way, float length) {
    return LengthSquared(way) > length * length ? engine::Normalized(way) * length : way;
}
// The precision is compared with the squared distance.
constexpr bool IsEqual(const Vec3& a, const Vec3& b, float precision) { return DistanceSquared(a, b) < precision; }
constexpr bool IsEqual(Vec2 a, Vec2 b, float precision) { return Dot(a - b, a - b) < precision; }

// Positive when p2 lies left of the line from p0 to p1.
constexpr float isLeft(Vec2 p0, Vec2 p1, Vec2 p2) { return (p1.x - p0.x) * (p2.y - p0.y) - (p1.y - p0.y) * (p2.x - p0.x); }
// c lies on a's side towards b and no farther from a than b. Not at a itself.
constexpr bool IsBetween(Vec2 a, Vec2 b, Vec2 c) { return Dot(b - a, c - a) > 0 && Dot(b - a, b - a) >= Dot(c - a, c - a); }
constexpr bool IsBetween3DSpace(const Vec3& a, const Vec3& b, const Vec3& c) {
    return IsBetween(ToVector2_2DSpace(a), ToVector2_2DSpace(b), ToVector2_2DSpace(c));
}
constexpr bool IsBetween2(Vec2 a, Vec2 b, Vec2 c) { return Dot(b - c, c - a) > 0.98f; }

// Corners counter-clockwise; a point on an edge is outside.
bool PointInRectangle2D(Vec2 x, Vec2 y, Vec2 z, Vec2 w, Vec2 point);
bool PointInRectangle3D(const Vec3& x, const Vec3& y, const Vec3& z, const Vec3& w, const Vec3& point);
bool PointInRectangle3D(const Square& square, const Vec3& point);

// Endless lines on the ground through a1 and a2, b1 and b2. None when they are parallel.
std::optional<Vec2> FindLineCrossing(Vec2 a1, Vec2 a2, Vec2 b1, Vec2 b2);
// With `flat` the result has height 0, else the height of b there.
std::optional<Vec3> FindLineCrossing(const Vec3& a1, const Vec3& a2, const Vec3& b1, const Vec3& b2, bool flat = true);
// The same for segments. They do not cross where one of them starts, but do where both end.
std::optional<Vec3> FindSegmentCrossing(const Vec3& a1, const Vec3& a2, const Vec3& b1, const Vec3& b2, bool flat = true);
// The first crossing with the square's two lines, and with `isFullCheck` with the sides between them.
std::optional<Vec3> FindCrossing(const Line& line, const Square& square, bool isFullCheck = false);
// The lines of both squares; with `isFullCheck` also the other sides of the first one.
std::optional<Vec3> FindCrossing(const Square& square1, const Square& square2, bool isFullCheck = false);

Vec2 GetIntersectionPointCoordinates(Vec2 a1, Vec2 a2, Vec2 b1, Vec2 b2);
Vec3 GetIntersectionPointCoordinates3DSpace(const Vec3& a1, const Vec3& a2, const Vec3& b1, const Vec3& b2, bool flat = true);
Vec3 GetIntersectionPointCoordinates3DSpaceWithCheckIntersection(const Vec3& a1, const Vec3& a2, const Vec3& b1, const Vec3& b2,
                                                                 bool flat = true);
Vec3 LineWithSquareIntersect(const Line& line, const Square& square, bool isFullCheck = false);
// The point nearest to the line's start on the first side that the line crosses.
Vec3 LineWithSquareClosestPointIntersect(const Line& line, const Square& square);
Vec3 SquareWithSquareIntersect(const Square& square1, const Square& square2, bool isFullCheck = false);

// True when two lines in space meet. `intersection` is where they do, or the middle between their nearest points.
bool LineLineIntersection(const Vec3& origin1, const Vec3& dir1, const Vec3& origin2, const Vec3& dir2, Vec3& intersection);
// How often the endless line through two points crosses the circle: 0, 1 or 2.
int BetweenLineAndCircle(Vec2 circleCenter, float circleRadius, Vec2 point1, Vec2 point2, Vec2& intersection1,
                         Vec2& intersection2);
int BetweenLineAndCircle(const Vec3& circleCenter, float circleRadius, const Vec3& point1, const Vec3& point2,
                         Vec2& intersection1, Vec2& intersection2);

// On the endless line; `linePoint` itself when there is no direction.
Vec3 NearestPointOnLine(const Vec3& linePoint, const Vec3& lineDirection, const Vec3& sourcePoint);
Vec3 NearestPointOnLine(const Line& line, const Vec3& sourcePoint);
inline Vec3 FindNearestPointOnLine(const Vec3& origin, const Vec3& direction, const Vec3& point) {
    return NearestPointOnLine(origin, direction, point);
}
// Over the endless lines through neighbouring points. The zero vector for fewer than two.
Vec3 FindNearestPointOnLine(std::span<const Vec3> points, const Vec3& targetPoint);
// The index of the point that somebody who follows the line heads for at this place; -1 before the line, beyond it and outside
// its corners. Heights don't matter.
int FindPointAhead(std::span<const Vec3> points, const Vec3& place);

inline const Vec3& PositionOf(const Vec3& point) { return point; }
Vec3 PositionOf(const SceneObject& target);
Vec3 PositionOf(const Component& target);
template <typename T>
requires requires(const T& reference) { *reference; }
Vec3 PositionOf(const T& reference) { return PositionOf(*reference); }

// Squared; endless for what was destroyed.
template <typename T>
float DistanceTo(const T& target, const Vec3& position) {
    if constexpr (requires { target == nullptr; })
        if (target == nullptr) return std::numeric_limits<float>::infinity();
    return DistanceSquared(PositionOf(target), position);
}
// From points, scene objects or components; the first of equally near ones. A null reference or the zero vector when
// there is none.
template <typename List>
auto FindClosestTarget(const List& targets, const Vec3& position) {
    std::remove_cvref_t<decltype(*std::begin(targets))> closest{};
    float shortest = std::numeric_limits<float>::infinity();
    for (const auto& target : targets) {
        const float distance = DistanceTo(target, position);
        if (distance >= shortest) continue;
        shortest = distance;
        closest = target;
    }
    return closest;
}
// Of two equally near ones the second.
constexpr Vec3 FindClosestTarget(const Vec3& sourcePosition, const Vec3& position1, const Vec3& position2) {
    return DistanceSquared(sourcePosition, position1) < DistanceSquared(sourcePosition, position2) ? position1 : position2;
}
template <typename T>
std::vector<T> SortTargetsByDistance(std::vector<T> targets, const Vec3& position) {
    std::stable_sort(targets.begin(), targets.end(),
                     [&](const T& a, const T& b) { return DistanceTo(a, position) < DistanceTo(b, position); });
    return targets;
}

// Each angle to the nearest multiple.
Quat RoundAngle(const Quat& rotation, float roundAngle);
void RoundAngle(SceneObject& target, float roundAngle);
// Degrees by which `v` is turned from `forward` about `axis`.
float AngleOffAroundAxis(const Vec3& v, const Vec3& forward, const Vec3& axis);
float TestAngle(const Vec3& targetDirection, const Vec3& forward);

// Beside the source; to the right of the direction for a positive offset.
Vec3 GetParallelPointAtSourceRelativeTargetLine(const Vec3& sourcePoint, const Vec3& targetPoint, float sideOffset);
Vec3 GetParallelPointAtSourceRelativeForward(const Vec3& sourcePoint, const Vec3& forward, float sideOffset);

}  // namespace city::VectorExtensions
