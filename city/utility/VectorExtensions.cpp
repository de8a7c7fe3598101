/*
 * Answers questions of plane and space geometry: crossings, containment, nearest points, snapped
 * and signed angles. Crossings build on one another: CrossingAlong solves for two endless lines,
 * FindSegmentCrossing limits the answer to both segments, and the local FirstCrossing tries a
 * square's sides in turn. The public functions for squares differ in whether a crossing at the
 * origin counts. Nothing here holds state.
 */
#include "city/utility/VectorExtensions.h"

#include "engine/scene/SceneObject.h"

namespace city::VectorExtensions {

void SetY(SceneObject& target, float y) { target.SetPosition(SetY(target.Position(), y)); }

Vec3 PositionOf(const SceneObject& target) { return target.Position(); }
Vec3 PositionOf(const Component& target) { return target.Owner().Position(); }

bool PointInRectangle2D(Vec2 x, Vec2 y, Vec2 z, Vec2 w, Vec2 point) {
    // Inside means left of all four edges. In the unit square (0,0), (1,0), (1,1), (0,1) the point
    // (0.5,0.5) gives 0.5 for each edge. With clockwise corners no point passes.
    return isLeft(x, y, point) > 0 && isLeft(y, z, point) > 0 && isLeft(z, w, point) > 0 && isLeft(w, x, point) > 0;
}
bool PointInRectangle3D(const Vec3& x, const Vec3& y, const Vec3& z, const Vec3& w, const Vec3& point) {
    return PointInRectangle2D(ToVector2_2DSpace(x), ToVector2_2DSpace(y), ToVector2_2DSpace(z), ToVector2_2DSpace(w),
                              ToVector2_2DSpace(point));
}
bool PointInRectangle3D(const Square& square, const Vec3& point) {
    // The corners run counter-clockwise only if Line2 lies to the right of Line1, seen along their
    // direction. With the two swapped, every point is outside.
    const auto corners = square.Corners();
    return PointInRectangle3D(corners[0], corners[1], corners[2], corners[3], point);
}

namespace {

// How far along b, as a part of it, the endless lines cross.
std::optional<float> CrossingAlong(Vec2 a1, Vec2 a2, Vec2 b1, Vec2 b2) {
    const Vec2 a = a2 - a1, b = b2 - b1;
    // Comes from a1 + s * a = b1 + t * b, solved for t by crossing both sides with a. For a from
    // (0,0) to (2,0) and b from (1,-1) to (1,3) the determinant is -8 and the numerator -2, so t
    // is 0.25 and the lines meet at (1,0). The determinant is also 0 when one of the lines has no
    // length.
    const float determinant = a.y * b.x - a.x * b.y;
    if (determinant == 0) return std::nullopt;
    return (a.y * (a1.x - b1.x) - a.x * (a1.y - b1.y)) / determinant;
}

// Compares squares, so anything shorter than about 0.00001 counts as zero.
bool IsZero(const Vec3& v) { return LengthSquared(v) < 9.9999994e-11f; }
Vec3 ZeroIfNone(const std::optional<Vec3>& point) { return point && !IsZero(*point) ? *point : Zero; }

std::array<Line, 4> SidesOf(const Square& square) {
    // The square's own lines must stay in front: callers without the full check take just the
    // first two entries.
    return {square.Line1, square.Line2, Line(square.Line1.A1, square.Line2.A1), Line(square.Line1.A2, square.Line2.A2)};
}

// Callers that read the zero vector as "none" prefer any other crossing to one at the origin.
enum class AtOrigin { Counts, Skipped };

// The first hit in list order wins, not the one nearest to the line's start. `crossed` points into
// `sides`, so the caller's array must outlive its use.
std::optional<Vec3> FirstCrossing(const Line& line, std::span<const Line> sides, AtOrigin origin,
                                  const Line** crossed = nullptr) {
    for (const Line& side : sides) {
        const auto point = FindSegmentCrossing(line.A1, line.A2, side.A1, side.A2);
        if (!point || (origin == AtOrigin::Skipped && IsZero(*point))) continue;
        if (crossed) *crossed = &side;
        return point;
    }
    return std::nullopt;
}

std::optional<Vec3> FirstCrossing(const Line& line, const Square& square, bool isFullCheck, AtOrigin origin) {
    const auto sides = SidesOf(square);
    return FirstCrossing(line, std::span(sides).first(isFullCheck ? 4 : 2), origin);
}

std::optional<Vec3> FirstCrossing(const Square& square1, const Square& square2, bool isFullCheck, AtOrigin origin) {
    const auto sides = SidesOf(square1);
    // The full check widens the sides of square1 alone, so swapping the squares can change the
    // answer.
    for (const Line& side : std::span(sides).first(isFullCheck ? 4 : 2))
        if (const auto point = FirstCrossing(side, square2, false, origin)) return point;
    return std::nullopt;
}

}  // namespace

std::optional<Vec2> FindLineCrossing(Vec2 a1, Vec2 a2, Vec2 b1, Vec2 b2) {
    const auto along = CrossingAlong(a1, a2, b1, b2);
    if (!along) return std::nullopt;
    return b1 + (b2 - b1) * *along;
}

std::optional<Vec3> FindLineCrossing(const Vec3& a1, const Vec3& a2, const Vec3& b1, const Vec3& b2, bool flat) {
    const auto along =
        CrossingAlong(ToVector2_2DSpace(a1), ToVector2_2DSpace(a2), ToVector2_2DSpace(b1), ToVector2_2DSpace(b2));
    if (!along) return std::nullopt;
    const Vec3 point = Lerp(b1, b2, *along);
    return flat ? Flat(point) : point;
}

std::optional<Vec3> FindSegmentCrossing(const Vec3& a1, const Vec3& a2, const Vec3& b1, const Vec3& b2, bool flat) {
    const auto point = FindLineCrossing(a1, a2, b1, b2, flat);
    // The limits are tested in x and z, so `flat` has no influence on whether there is a crossing.
    return point && IsBetween3DSpace(a1, a2, *point) && IsBetween3DSpace(b1, b2, *point) ? point : std::nullopt;
}

std::optional<Vec3> FindCrossing(const Line& line, const Square& square, bool isFullCheck) {
    return FirstCrossing(line, square, isFullCheck, AtOrigin::Counts);
}
std::optional<Vec3> FindCrossing(const Square& square1, const Square& square2, bool isFullCheck) {
    return FirstCrossing(square1, square2, isFullCheck, AtOrigin::Counts);
}

Vec2 GetIntersectionPointCoordinates(Vec2 a1, Vec2 a2, Vec2 b1, Vec2 b2) {
    return FindLineCrossing(a1, a2, b1, b2).value_or(Vec2(0, 0));
}
Vec3 GetIntersectionPointCoordinates3DSpace(const Vec3& a1, const Vec3& a2, const Vec3& b1, const Vec3& b2, bool flat) {
    return FindLineCrossing(a1, a2, b1, b2, flat).value_or(Zero);
}
Vec3 GetIntersectionPointCoordinates3DSpaceWithCheckIntersection(const Vec3& a1, const Vec3& a2, const Vec3& b1, const Vec3& b2,
                                                                 bool flat) {
    return ZeroIfNone(FindSegmentCrossing(a1, a2, b1, b2, flat));
}
// Passes over a crossing at the origin and goes on to the next side, since a zero result would
// read as "none".
Vec3 LineWithSquareIntersect(const Line& line, const Square& square, bool isFullCheck) {
    return FirstCrossing(line, square, isFullCheck, AtOrigin::Skipped).value_or(Zero);
}
Vec3 LineWithSquareClosestPointIntersect(const Line& line, const Square& square) {
    const auto sides = SidesOf(square);
    const Line* crossed = nullptr;
    // Returns the foot of the line's start on the crossed side, not the crossing. In x and z, a
    // line from (0,0) to (4,4) crosses a side along x = 2 at (2,2), but the result is (2,0). The
    // foot may lie beyond the side's ends.
    return FirstCrossing(line, sides, AtOrigin::Skipped, &crossed) ? NearestPointOnLine(*crossed, line.A1) : Zero;
}
Vec3 SquareWithSquareIntersect(const Square& square1, const Square& square2, bool isFullCheck) {
    return FirstCrossing(square1, square2, isFullCheck, AtOrigin::Skipped).value_or(Zero);
}

bool LineLineIntersection(const Vec3& origin1, const Vec3& dir1, const Vec3& origin2, const Vec3& dir2, Vec3& intersection) {
    const Vec3 normal = Cross(dir1, dir2);
    const float squared = LengthSquared(normal);
    intersection = Zero;
    // The squared normal grows with the lengths of both directions, so short ones fail here as
    // parallel ones do. For unit vectors the limit is an angle of about 0.6 degrees.
    if (squared <= 0.0001f) return false;
    const Vec3 between = origin2 - origin1;
    // The common normal gives the nearest point on each line. The x axis and a line through
    // (3,1,0) along z yield (3,0,0) and (3,1,0): they do not meet, and `intersection` becomes
    // (3,0.5,0).
    const Vec3 point1 = origin1 + dir1 * (Dot(Cross(between, dir2), normal) / squared);
    const Vec3 point2 = origin2 + dir2 * (Dot(Cross(between, dir1), normal) / squared);
    const bool meet = DistanceSquared(point1, point2) < 0.000001f;
    intersection = meet ? point1 : (point1 + point2) * 0.5f;
    return meet;
}

// Puts the line point1 + t * direction into the circle's equation and solves the quadratic for t.
// With radius 5 around the origin and the points (0,3) and (1,3), a is 1, b is 0 and the
// determinant 64, so t is 4 and -4: first (4,3), then (-4,3). The first result is the one farther
// along the direction. Unused results stay (0,0), so go by the returned count.
int BetweenLineAndCircle(Vec2 circleCenter, float circleRadius, Vec2 point1, Vec2 point2, Vec2& intersection1,
                         Vec2& intersection2) {
    intersection1 = intersection2 = Vec2(0, 0);
    const Vec2 direction = point2 - point1, toPoint = point1 - circleCenter;
    const float a = Dot(direction, direction);
    if (a <= 1e-7) return 0;
    const float b = 2 * Dot(toPoint, direction);
    const float determinant = b * b - 4 * a * (Dot(toPoint, toPoint) - circleRadius * circleRadius);
    if (determinant <= -1e-7) return 0;
    if (determinant < 1e-7) {
        intersection1 = point1 + direction * (-b / (2 * a));
        return 1;
    }
    const float root = std::sqrt(determinant);
    intersection1 = point1 + direction * ((root - b) / (2 * a));
    intersection2 = point1 + direction * ((-b - root) / (2 * a));
    return 2;
}
int BetweenLineAndCircle(const Vec3& circleCenter, float circleRadius, const Vec3& point1, const Vec3& point2,
                         Vec2& intersection1, Vec2& intersection2) {
    return BetweenLineAndCircle(ToVector2_2DSpace(circleCenter), circleRadius, ToVector2_2DSpace(point1),
                                ToVector2_2DSpace(point2), intersection1, intersection2);
}

Vec3 NearestPointOnLine(const Vec3& linePoint, const Vec3& lineDirection, const Vec3& sourcePoint) {
    const Vec3 direction = Normalized(lineDirection);
    return linePoint + direction * Dot(sourcePoint - linePoint, direction);
}
Vec3 NearestPointOnLine(const Line& line, const Vec3& sourcePoint) {
    return NearestPointOnLine(line.A1, line.A2 - line.A1, sourcePoint);
}
Vec3 FindNearestPointOnLine(std::span<const Vec3> points, const Vec3& targetPoint) {
    Vec3 nearest = Zero;
    float shortest = std::numeric_limits<float>::max();
    for (size_t i = 1; i < points.size(); ++i) {
        const Vec3 foot = NearestPointOnLine(points[i - 1], points[i] - points[i - 1], targetPoint);
        const float distance = DistanceSquared(foot, targetPoint);
        // Of equally near feet the one on the earlier stretch stays.
        if (distance >= shortest) continue;
        shortest = distance;
        nearest = foot;
    }
    return nearest;
}

// Where the line bends back, the place may be as far along another stretch, on the far leg. The nearest one counts.
int FindPointAhead(std::span<const Vec3> points, const Vec3& place) {
    int ahead = -1;
    float shortest = std::numeric_limits<float>::max();
    for (size_t i = 1; i < points.size(); ++i) {
        // The start of a stretch does not belong to it but its end does, so a place exactly on an
        // inner corner gets the index of that corner, and the very first point belongs to no
        // stretch that starts there.
        if (!IsBetween3DSpace(points[i - 1], points[i], place)) continue;
        const float distance = LengthSquared(
            Flat(NearestPointOnLine(Flat(points[i - 1]), Flat(points[i] - points[i - 1]), Flat(place)) - Flat(place)));
        if (distance >= shortest) continue;
        shortest = distance;
        ahead = static_cast<int>(i);
    }
    return ahead;
}

Quat RoundAngle(const Quat& rotation, float roundAngle) {
    // Zero means no snapping, and would be a division by zero below.
    if (roundAngle == 0) return rotation;
    Vec3 angles = ToEuler(rotation);
    // With steps of 45, an angle of 100 is 2.2 steps, rounds to 2 and becomes 90.
    for (int i = 0; i < 3; ++i) angles[i] = Round(angles[i] / roundAngle) * roundAngle;
    return FromEuler(angles);
}
void RoundAngle(SceneObject& target, float roundAngle) { target.SetRotation(RoundAngle(target.Rotation(), roundAngle)); }

float AngleOffAroundAxis(const Vec3& v, const Vec3& forward, const Vec3& axis) {
    // The two cross products build a frame at right angles to the axis, so whatever part of `v` or
    // `forward` runs along the axis drops out. The result lies between -180 and 180 and is
    // positive towards Cross(axis, forward).
    const Vec3 right = Normalized(Cross(axis, forward));
    return std::atan2(Dot(v, right), Dot(v, Normalized(Cross(right, axis)))) * RadiansToDegrees;
}
float TestAngle(const Vec3& targetDirection, const Vec3& forward) {
    // This is the sine of the angle in x and y only if both vectors have unit length there. The
    // arcsine cannot tell an angle from its supplement, so 150 degrees come out as 30.
    const float sine = targetDirection.x * forward.y - targetDirection.y * forward.x;
    // Rounding can push the sine slightly past 1, where asin would give NaN.
    return std::asin(std::clamp(sine, -1.0f, 1.0f)) * RadiansToDegrees;
}

Vec3 GetParallelPointAtSourceRelativeTargetLine(const Vec3& sourcePoint, const Vec3& targetPoint, float sideOffset) {
    return GetParallelPointAtSourceRelativeForward(sourcePoint, Normalized(targetPoint - sourcePoint), sideOffset);
}
Vec3 GetParallelPointAtSourceRelativeForward(const Vec3& sourcePoint, const Vec3& forward, float sideOffset) {
    // The cross product is level and as long as the horizontal part of `forward`, so a slope
    // shortens the offset: (0,0.6,0.8) with an offset of 2 moves the point by 1.6.
    return sourcePoint + Cross(Up, forward) * sideOffset;
}

}  // namespace city::VectorExtensions
