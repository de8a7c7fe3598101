/*
 * Draws random points in a box or a turned rectangle, and projects points onto a line. Both draws
 * work outwards from the centre, so the sizes are full edge lengths.
 */
#include "city/utility/BriselMathematicsExtension.h"

namespace city::BriselMathematicsExtension {

Vec3 RandomPointInBox(const Vec3& center, const Vec3& size, RandomGenerator random) {
    Vec3 point = center;
    for (int i = 0; i < 3; ++i) point[i] += size[i] * (random.NextFloat() - 0.5f);
    return point;
}

Vec3 GetRandomPointInRectangle(RandomGenerator random, const Vec3& center, const Quat& rotation, float width, float height) {
    // x is drawn before z; swapping them would change the point that a given generator yields.
    const float x = random.NextFloat(-width / 2, width / 2);
    const float z = random.NextFloat(-height / 2, height / 2);
    return center + rotation * Vec3(x, 0, z);
}

Vec3 NearestPointOnLine(const Vec3& startLinePoint, const Vec3& endLinePoint, const Vec3& sourcePoint) {
    const Vec3 direction = NormalizedSafe(endLinePoint - startLinePoint);
    // The distance along the line is not clamped: from (0,0,0) to (2,0,0), the source (5,3,0)
    // gives (5,0,0).
    return startLinePoint + direction * Dot(sourcePoint - startLinePoint, direction);
}

}  // namespace city::BriselMathematicsExtension
