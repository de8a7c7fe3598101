#include "engine/base/Random.h"
#include "engine/physics/Solid.h"

#include <gtest/gtest.h>

#include <glm/common.hpp>

#include <limits>

namespace engine {
namespace {

constexpr float Far = std::numeric_limits<float>::infinity();

void ExpectNear(const Vec3& actual, const Vec3& expected, const char* what) {
    EXPECT_LT(Distance(actual, expected), 1e-4f) << what << ": " << actual.x << ", " << actual.y << ", " << actual.z
                                                 << " is not " << expected.x << ", " << expected.y << ", " << expected.z;
}

TEST(Solid, IsTouchedWhereItShouldBe) {
    const Solid box{.Center = {10, 0, 0}, .Half = {1, 2, 3}};
    const Solid turned{.Center = {10, 0, 0}, .Rotation = AngleAxis(90, Up), .Half = {1, 2, 3}};
    const Solid sphere{.Center = {10, 0, 0}, .Radius = 2};
    const Solid capsule{.Center = {10, 0, 0}, .Half = {0, 1, 0}, .Radius = 0.5f};
    const auto point = [](const Vec3& at) { return Probe{at, at, 0}; };
    const struct {
        const char* What;
        Solid Target;
        Probe Moving;
        Vec3 Direction;
        float Distance;  // below 0: a miss
        Vec3 Point, Normal;
    } cases[] = {
        {"ray, box", box, point({0, 0, 0}), {5, 0, 0}, 9, {9, 0, 0}, {-1, 0, 0}},
        {"ray, box from the far side", box, point({10, 1, 9}), {0, 0, -1}, 6, {10, 1, 3}, {0, 0, 1}},
        {"ray, turned box", turned, point({0, 0, 0}), {1, 0, 0}, 7, {7, 0, 0}, {-1, 0, 0}},
        {"ray past a box", box, point({0, 0, 3.01f}), {1, 0, 0}, -1, {}, {}},
        {"ray away from a box", box, point({0, 0, 0}), {-1, 0, 0}, -1, {}, {}},
        {"ray to an edge, askew", box, point({8, 0, -4}), {1, 0, 1}, std::sqrt(2.0f), {9, 0, -3}, {-0.70711f, 0, -0.70711f}},
        {"ray, sphere", sphere, point({0, 0, 0}), {1, 0, 0}, 8, {8, 0, 0}, {-1, 0, 0}},
        {"ray, capsule's round end", capsule, point({10, 9, 0}), {0, -1, 0}, 7.5f, {10, 1.5f, 0}, {0, 1, 0}},
        {"ray, capsule's side", capsule, point({0, 1, 0}), {1, 0, 0}, 9.5f, {9.5f, 1, 0}, {-1, 0, 0}},
        {"ball, box", box, {{0, 0, 0}, {0, 0, 0}, 1}, {1, 0, 0}, 8, {9, 0, 0}, {-1, 0, 0}},
        {"ball past a box's edge", box, {{0, 0, 4.01f}, {0, 0, 4.01f}, 1}, {1, 0, 0}, -1, {}, {}},
        {"ball that touches already", sphere, {{8, 0, 0}, {8, 0, 0}, 1}, {0, 0, 1}, 0, {8, 0, 0}, {0, 0, -1}},
        {"lying capsule, box", box, {{0, 0, -9}, {0, 0, 9}, 0.5f}, {1, 0, 0}, 8.5f, {9, 0, 0}, {-1, 0, 0}},
        {"upright capsule lands on a box", box, {{10, 9, 0}, {10, 11, 0}, 0.5f}, {0, -1, 0}, 6.5f, {10, 2, 0}, {0, 1, 0}},
        {"crossed capsules", capsule, {{0, 0, -1}, {0, 0, 1}, 0.5f}, {1, 0, 0}, 9, {9.5f, 0, 0}, {-1, 0, 0}},
        {"no direction", box, point({0, 0, 0}), {0, 0, 0}, -1, {}, {}},
    };
    for (const auto& c : cases) {
        const auto touch = Sweep(c.Target, c.Moving, c.Direction, Far);
        ASSERT_EQ(touch.has_value(), c.Distance >= 0) << c.What;
        if (!touch) continue;
        EXPECT_NEAR(touch->Distance, c.Distance, 1e-4f) << c.What;
        // Where a whole line touches, any point of it will do.
        if (c.Moving.End1 == c.Moving.End2 || c.Target.Half.x == 0) ExpectNear(touch->Point, c.Point, c.What);
        ExpectNear(touch->Normal, c.Normal, c.What);
        EXPECT_TRUE(Sweep(c.Target, c.Moving, c.Direction, touch->Distance)) << c.What << ", just as far";
        EXPECT_EQ(Sweep(c.Target, c.Moving, c.Direction, c.Distance - 0.001f).has_value(), c.Distance == 0) << c.What;
    }
}

// Walks each way in small steps and compares.
TEST(Solid, SweepsAgreeWithOverlaps) {
    RandomGenerator random(7);
    const auto vector = [&](float reach) {
        const float x = random.NextFloat(-reach, reach), y = random.NextFloat(-reach, reach);
        return Vec3(x, y, random.NextFloat(-reach, reach));
    };
    int touched = 0;
    for (int i = 0; i < 3000; ++i) {
        const Solid solid{.Center = vector(3),
                          .Rotation = FromEuler(vector(180)),
                          .Half = i % 3 ? glm::abs(vector(2)) : Zero,
                          .Radius = i % 2 ? random.NextFloat(0.1f, 1) : 0};
        const Vec3 start = vector(8);
        const Probe probe{start, i % 4 ? start + vector(2) : start, i % 5 ? random.NextFloat(0.1f, 1) : 0.05f};
        const Vec3 way = Normalized(vector(1) - start * 0.2f);
        const auto touch = Sweep(solid, probe, way, 20);
        const auto overlaps = [&](float went) {
            return Overlap(solid, {probe.End1 + way * went, probe.End2 + way * went, probe.Radius});
        };
        const float end = touch ? touch->Distance : 20;
        for (float went = 0; went < end - 0.001f; went += 0.1f) ASSERT_FALSE(overlaps(went)) << i << " at " << went;
        if (!touch) continue;
        ++touched;
        ASSERT_TRUE(overlaps(touch->Distance + 0.0001f) || overlaps(touch->Distance + 0.01f)) << i;
    }
    EXPECT_GT(touched, 500);
}

}  // namespace
}  // namespace engine
