/*
 * Evaluates curves of three or four control points and cuts the three-point kind into a list of
 * points. GetCurvePoints asks GetCurvePoint for each index, which turns the index into a fraction
 * t and passes it to the matching polynomial.
 */
#include "city/utility/Bezier.h"

namespace city::Bezier {

Vec3 CalculateCubeBezierPoint(float t, const Vec3& p0, const Vec3& p1, const Vec3& p2) {
    // The weights of the points add up to 1 for every t; t = 0 gives p0 and t = 1 gives p2.
    const float s = 1 - t;
    return s * s * p0 + 2 * s * t * p1 + t * t * p2;
}

Vec3 CalculateQuadBezierPoint(float t, const Vec3& p0, const Vec3& p1, const Vec3& p2, const Vec3& p3) {
    const float s = 1 - t;
    return s * s * s * p0 + 3 * s * s * t * p1 + 3 * s * t * t * p2 + t * t * t * p3;
}

std::vector<Vec3> GetCurvePoints(const Vec3& p0, const Vec3& p1, const Vec3& p2, int segmentCount) {
    std::vector<Vec3> points;
    // With ten segments t runs from 0 to 0.9, so a following stretch can begin at p2 without
    // doubling it.
    for (int i = 0; i < segmentCount; ++i) points.push_back(GetCurvePoint(p0, p1, p2, i, segmentCount));
    return points;
}

Vec3 GetCurvePoint(const Vec3& p0, const Vec3& p1, const Vec3& p2, int index, int segmentCount) {
    // The cast comes before the division, since whole numbers would give 0 for every index below
    // the count. A count of 0 yields p0.
    return CalculateCubeBezierPoint(segmentCount ? static_cast<float>(index) / segmentCount : 0, p0, p1, p2);
}

Vec3 GetCurvePoint(const Vec3& p0, const Vec3& p1, const Vec3& p2, const Vec3& p3, int index, int segmentCount) {
    return CalculateQuadBezierPoint(segmentCount ? static_cast<float>(index) / segmentCount : 0, p0, p1, p2, p3);
}

}  // namespace city::Bezier
