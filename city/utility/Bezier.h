#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <vector>

// Curved stretches of roads. The names count control points in an old way: "Cube" takes three, "Quad" four.
namespace city::Bezier {

inline constexpr int SEGMENT_COUNT = 10;

Vec3 CalculateCubeBezierPoint(float t, const Vec3& p0, const Vec3& p1, const Vec3& p2);
Vec3 CalculateQuadBezierPoint(float t, const Vec3& p0, const Vec3& p1, const Vec3& p2, const Vec3& p3);

// `segmentCount` points from p0 on; p2 itself is not among them.
std::vector<Vec3> GetCurvePoints(const Vec3& p0, const Vec3& p1, const Vec3& p2, int segmentCount = SEGMENT_COUNT);
Vec3 GetCurvePoint(const Vec3& p0, const Vec3& p1, const Vec3& p2, int index, int segmentCount = SEGMENT_COUNT);
Vec3 GetCurvePoint(const Vec3& p0, const Vec3& p1, const Vec3& p2, const Vec3& p3, int index, int segmentCount = SEGMENT_COUNT);

}  // namespace city::Bezier
