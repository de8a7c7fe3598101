/*
 * Checks the numeric helpers: snapping, curves, projections, random draws, sampled animation
 * curves and the camera's view. Each test feeds fixed values to free or static functions and
 * compares the results with numbers worked out by hand. Degenerate input gets its own cases, such
 * as a step of zero, a segment without length, a curve without keys and a time that is NaN.
 */
#include "city/utility/AnimationCurveBlob.h"
#include "city/utility/Bezier.h"
#include "city/utility/BriselMathematicsExtension.h"
#include "city/utility/CameraExtension.h"
#include "city/utility/Math3d.h"
#include "city/utility/MathUtilMethods.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(MathUtilMethods, Snap) {
    // Halves round to the even multiple, so 2.5 gives 2 but 3.5 gives 4. Flooring goes down and
    // not towards zero: -7 in steps of 5 gives -10. A step of 0 leaves the value alone.
    const struct {
        float Value, Step, Rounded, Floored;
    } cases[] = {{2.5f, 1, 2, 2}, {3.5f, 1, 4, 3}, {-7, 5, -5, -10}, {2.3f, 0, 2.3f, 2.3f}, {0.8f, 0.5f, 1, 0.5f}};
    for (const auto& c : cases) {
        float rounded = c.Value, floored = c.Value;
        MathUtilMethods::CustomRoundValue(rounded, c.Step);
        MathUtilMethods::CustomFloorValue(floored, c.Step);
        EXPECT_EQ(rounded, c.Rounded) << c.Value;
        EXPECT_EQ(floored, c.Floored) << c.Value;
    }
    Vec3 place(1, 1, 1);
    // The offset makes each axis 1.6; x and z end on 2, while the last argument, false, keeps y
    // unrounded.
    MathUtilMethods::CustomRoundOffsetVectorValue(place, {0.6f, 0.6f, 0.6f}, 1, false);
    EXPECT_EQ(place, Vec3(2, 1.6f, 2));
    EXPECT_EQ(MathUtilMethods::Round(2.345678f, 2), 2.35f);
    // Unsigned arithmetic wraps: 1336 lies 1337 steps past the greatest 32-bit value.
    EXPECT_EQ(MathUtilMethods::ModifySeed(4294967295u, 1), 1336u);
}

TEST(Bezier, LeavesOutTheLastPoint) {
    // Ten points stand for t = 0, 0.1 and so on up to 0.9, so the end (10, 0, 0) is missing. At t
    // = 0.5 the middle control point weighs a half and the end a quarter, which gives (5, 0, 2.5).
    const auto points = Bezier::GetCurvePoints({0, 0, 0}, {5, 0, 5}, {10, 0, 0});
    ASSERT_EQ(points.size(), 10u);
    EXPECT_EQ(points[0], Zero);
    EXPECT_EQ(points[5], Vec3(5, 0, 2.5f));
    EXPECT_EQ(points[9], Bezier::CalculateCubeBezierPoint(0.9f, {0, 0, 0}, {5, 0, 5}, {10, 0, 0}));
    EXPECT_EQ(Bezier::GetCurvePoint({0, 0, 0}, {0, 0, 4}, {8, 0, 4}, {8, 0, 0}, 5), Vec3(4, 0, 3));
}

TEST(Math3d, KeepsPointsOnTheSegment) {
    const Vec3 start(0, 0, 0), end(10, 0, 0);
    EXPECT_EQ(Math3d::ProjectPointOnLineSegment(start, end, {4, 3, 0}), Vec3(4, 0, 0));
    EXPECT_EQ(Math3d::ProjectPointOnLineSegment(start, end, {14, 3, 0}), end);
    EXPECT_EQ(Math3d::ProjectPointOnLineSegment(start, end, {-4, 3, 0}), start);
    EXPECT_EQ(Math3d::ProjectPointOnLineSegment(end, end, {4, 3, 0}), end);
}

TEST(BriselMathematicsExtension, DrawsWithinLimitsAndRepeats) {
    using namespace BriselMathematicsExtension;
    RandomGenerator random(3);
    // The loop itself moves the generator on, so that the rounds draw different numbers.
    // RandomPointInBox leaves it where it was, or its two calls below would disagree.
    for (int i = 0; i < 200; ++i, random.NextUInt()) {
        EXPECT_TRUE(ChanceDropped(1, random));
        EXPECT_FALSE(ChanceDropped(0, random));
        // The quarter turn lays the side of 10 along x and the side of 2 along z, hence the limits
        // of 5 and 1 around the centre, with a little slack for rounding.
        const Vec3 point = GetRandomPointInRectangle(random, {100, 7, 0}, AngleAxis(90, Up), 2, 10);
        EXPECT_LE(std::abs(point.x - 100), 5.001f);
        EXPECT_LE(std::abs(point.z), 1.001f);
        EXPECT_NEAR(point.y, 7, 1e-5f);
        EXPECT_EQ(RandomPointInBox(Zero, {2, 2, 2}, random), RandomPointInBox(Zero, {2, 2, 2}, random));
    }
    EXPECT_EQ(NearestPointOnLine({1, 2, 3}, {1, 2, 3}, {9, 9, 9}), Vec3(1, 2, 3));
    EXPECT_EQ(ProjectOnPlane({1, 2, 3}, Up), Vec3(1, 0, 3));
}

TEST(AnimationCurveBlob, ReadsLikeItsCurve) {
    const auto blob = AnimationCurveBlob::Build(Curve::Linear(2, 10, 4, 30), 8);
    // The curve climbs by 10 per unit of time, so 3.1 gives 10 + 1.1 * 10 = 21. Times outside it
    // get the value of the nearer end, and NaN gets the last one.
    const std::pair<float, float> cases[] = {{0, 10}, {2, 10}, {3.1f, 21}, {4, 30}, {9, 30}, {NAN, 30}};
    for (const auto& [time, value] : cases) EXPECT_NEAR(blob.Evaluate(time), value, 1e-4f) << time;
    EXPECT_EQ(AnimationCurveBlob::Build(Curve({{5, 7}}), 4).Evaluate(5), 7);
    EXPECT_EQ(AnimationCurveBlob::Build(Curve(), 4).Evaluate(1), 0);
}

TEST(CameraExtension, SeesALittleBeyondItsBorders) {
    // From 10 away, with a view of 90 degrees, the picture spans -10 to 10 at z = 0, so at() turns
    // 0..1 across the screen into a world position. The margin of 0.1 admits -0.05 but not 1.2.
    const Camera camera{.Position = {0, 0, -10}, .FieldOfView = 90, .Aspect = 1};
    const auto at = [](float x) { return Vec3(x * 20 - 10, 0, 0); };
    EXPECT_TRUE(CameraExtension::InViewOfCamera(camera, at(0.5f)));
    EXPECT_FALSE(CameraExtension::InViewOfCamera(camera, at(-0.05f)));
    EXPECT_TRUE(CameraExtension::InViewOfCamera(camera, at(-0.05f), 0.1f));
    EXPECT_FALSE(CameraExtension::InViewOfCamera(camera, at(1.2f), 0.1f));
}

}  // namespace
}  // namespace city
