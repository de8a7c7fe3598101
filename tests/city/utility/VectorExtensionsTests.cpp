/*
 * Checks the plane and space geometry used for roads and cars: crossings of segments, squares and
 * circles, nearest points, angles and sides. Crossings come in two kinds, one that returns an
 * optional and one that returns zero for "none", and the tests set them side by side because a
 * crossing at the origin looks like none in the second kind. Many cases sit on a border, such as a
 * shared end, a touching line or an equal distance, where a small change of a comparison would
 * alter the answer.
 */
#include "city/utility/VectorExtensions.h"

#include <gtest/gtest.h>

namespace city::VectorExtensions {
namespace {

void ExpectNear(const Vec3& actual, const Vec3& expected, const char* what = "") {
    EXPECT_LT(Distance(actual, expected), 1e-4f) << what << ": " << actual.x << ", " << actual.y << ", " << actual.z
                                                 << " is not " << expected.x << ", " << expected.y << ", " << expected.z;
}

TEST(VectorExtensions, SegmentsCross) {
    // The end of a segment belongs to it, but the start of the first one does not: lines that meet
    // at (2, 0, 2) cross in the second case and miss in the third.
    const struct {
        const char* What;
        Vec3 A1, A2, B1, B2;
        std::optional<Vec3> Expected;
    } cases[] = {
        {"a cross", {0, 0, 0}, {4, 0, 4}, {0, 0, 4}, {4, 0, 0}, Vec3(2, 0, 2)},
        {"at the ends of both", {0, 0, 0}, {2, 0, 2}, {4, 0, 0}, {2, 0, 2}, Vec3(2, 0, 2)},
        {"at the start of one", {2, 0, 2}, {4, 0, 4}, {0, 0, 4}, {4, 0, 0}, {}},
        {"too short", {0, 0, 0}, {1, 0, 1}, {0, 0, 4}, {4, 0, 0}, {}},
        {"parallel", {0, 0, 0}, {4, 0, 0}, {0, 0, 1}, {4, 0, 1}, {}},
        {"at the origin", {-2, 0, -2}, {2, 0, 2}, {-2, 0, 2}, {2, 0, -2}, Vec3(0, 0, 0)},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(FindSegmentCrossing(c.A1, c.A2, c.B1, c.B2), c.Expected) << c.What;
        EXPECT_EQ(GetIntersectionPointCoordinates3DSpaceWithCheckIntersection(c.A1, c.A2, c.B1, c.B2),
                  c.Expected.value_or(Zero))
            << c.What;
    }
    // Not flat: the height is that of the second line.
    EXPECT_EQ(FindSegmentCrossing({0, 9, 0}, {4, 9, 4}, {0, 0, 4}, {4, 6, 0}, false), Vec3(2, 3, 2));
}

// What covers the road around the origin: 2 wide along x, 4 long along z.
Square CarAt(const Vec3& place) {
    // A square is given by its two long sides, both running towards positive z; the short sides
    // are implied between their ends.
    return {{place + Vec3(-1, 0, -2), place + Vec3(-1, 0, 2)}, {place + Vec3(1, 0, -2), place + Vec3(1, 0, 2)}};
}

TEST(VectorExtensions, LinesAndSquaresCross) {
    const Square car = CarAt({10, 5, 0});
    const Line across({8, 0, 1}, {14, 0, 1}), along({10, 0, -9}, {10, 0, 9});
    // The line passes x = 9 and x = 11 and the first is returned. The car's height of 5 plays no
    // part.
    EXPECT_EQ(FindCrossing(across, car), Vec3(9, 0, 1));
    EXPECT_EQ(FindCrossing(along, car), std::nullopt);  // only the long sides count, unless asked
    EXPECT_EQ(FindCrossing(along, car, true), Vec3(10, 0, -2));
    EXPECT_EQ(LineWithSquareIntersect(along, car), Zero);
    EXPECT_EQ(LineWithSquareClosestPointIntersect(along, car), Vec3(10, 0, -2));
    // The line cuts the side x = 9 at z = 0.5, yet the answer is the point of that side nearest to
    // the line's start, (8, 0, 0).
    ExpectNear(LineWithSquareClosestPointIntersect({{8, 0, 0}, {10, 0, 1}}, car), {9, 0, 0});

    EXPECT_TRUE(PointInRectangle3D(car, {10.9f, 7, -1.9f}));
    EXPECT_FALSE(PointInRectangle3D(car, {11, 7, 0}));  // on its edge

    // Two cars whose sides meet at the origin and elsewhere: whoever reads zero as "none" still learns of it.
    const Square turned{{{-2, 0, 0}, {3, 0, 0}}, {{-2, 0, 1}, {3, 0, 1}}};
    // The sides meet at x = 0 and x = 2, each with z = 0 and z = 1. The optional reports the
    // origin; the other function passes over it and returns the next crossing.
    EXPECT_EQ(FindCrossing(CarAt({1, 0, 0}), turned), Vec3(0, 0, 0));
    EXPECT_EQ(SquareWithSquareIntersect(CarAt({1, 0, 0}), turned), Vec3(0, 0, 1));
    EXPECT_EQ(FindCrossing(car, turned, true), std::nullopt);
}

TEST(VectorExtensions, LinesCrossCircles) {
    const struct {
        const char* What;
        Vec2 Point1, Point2;
        int Count;
        Vec2 First, Second;
    } cases[] = {
        {"through", {0, -5}, {0, 5}, 2, {0, 2}, {0, -2}},
        {"touches", {2, -5}, {2, 5}, 1, {2, 0}, {0, 0}},
        {"misses", {3, -5}, {3, 5}, 0, {0, 0}, {0, 0}},
        {"no line", {0, 0}, {0, 0}, 0, {0, 0}, {0, 0}},
    };
    for (const auto& c : cases) {
        // Values that no case expects show that both results are written even on a miss, where
        // they become zero.
        Vec2 first(9, 9), second(9, 9);
        EXPECT_EQ(BetweenLineAndCircle(Vec2(0, 0), 2, c.Point1, c.Point2, first, second), c.Count) << c.What;
        EXPECT_EQ(first, c.First) << c.What;
        EXPECT_EQ(second, c.Second) << c.What;
    }
}

TEST(VectorExtensions, LinesInSpaceMeet) {
    Vec3 meeting;
    // Each line is a point and a direction.
    EXPECT_TRUE(LineLineIntersection({0, 1, 0}, {1, 0, 0}, {3, 0, 0}, {0, 2, 0}, meeting));
    ExpectNear(meeting, {3, 1, 0});
    EXPECT_FALSE(LineLineIntersection({0, 1, 0}, {1, 0, 0}, {3, 0, 2}, {0, 2, 0}, meeting));
    // Moved to z = 2, the lines pass each other. The call fails but still fills in the middle
    // between their nearest points, (3, 1, 0) and (3, 1, 2).
    ExpectNear(meeting, {3, 1, 1});
}

TEST(VectorExtensions, NearestAndClosest) {
    EXPECT_EQ(NearestPointOnLine({1, 0, 0}, Zero, {5, 5, 5}), Vec3(1, 0, 0));
    const std::vector<Vec3> road{{0, 0, 0}, {10, 0, 0}, {10, 0, 10}};
    // The second leg is 1 away and the first is 4, so the point lands on the second.
    ExpectNear(FindNearestPointOnLine(road, {9, 0, 4}), {10, 0, 4});
    EXPECT_EQ(FindNearestPointOnLine(std::span(road).first(1), {9, 0, 4}), Zero);
    const std::vector<Vec3> bentBack{{0, 0, 0}, {100, 0, 0}, {100, 0, 40}, {0, 0, 40}};
    // The answer is the index at the end of the nearest leg, not of the nearest point: (20, 0, 1)
    // is closest to point 0 but gets 1.
    EXPECT_EQ(FindPointAhead(bentBack, {20, 0, 39}), 3);
    EXPECT_EQ(FindPointAhead(bentBack, {20, 0, 1}), 1);
    EXPECT_EQ(FindClosestTarget(road, {10, 1, 6}), road[2]);
    // On a tie the list keeps its first entry, while the form with two targets below returns the
    // second.
    EXPECT_EQ(FindClosestTarget(std::vector<Vec3>{{1, 0, 0}, {-1, 0, 0}}, Zero), Vec3(1, 0, 0));
    EXPECT_EQ(FindClosestTarget(Zero, {1, 0, 0}, {-1, 0, 0}), Vec3(-1, 0, 0));
    EXPECT_EQ(FindClosestTarget(std::vector<Vec3>{}, {1, 2, 3}), Zero);
}

TEST(VectorExtensions, AnglesAndSides) {
    // 50 degrees is nearer to 90 than to 0, and a quarter turn takes forward to the right.
    ExpectNear(RoundAngle(AngleAxis(50, Up), 90) * Forward, Right);
    EXPECT_NEAR(AngleOffAroundAxis(Right, Forward, Up), 90, 1e-4f);
    ExpectNear(GetParallelPointAtSourceRelativeTargetLine({0, 1, 0}, {0, 1, 9}, 2), {2, 1, 0}, "to the right");
}

}  // namespace
}  // namespace city::VectorExtensions
