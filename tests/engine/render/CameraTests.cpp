#include "engine/render/Camera.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

TEST(Camera, MapsTheWorldToItsView) {
    // 10 m south of the origin, looking north with a right angle from the lower to the upper border
    const Camera camera{.Position = {0, 0, -10}, .FieldOfView = 90, .Aspect = 2};
    const std::pair<Vec3, Vec3> cases[] = {{{0, 0, 0}, {0.5f, 0.5f, 10}},
                                           {{20, 10, 0}, {1, 1, 10}},
                                           {{-10, -5, 0}, {0.25f, 0.25f, 10}},
                                           {{0, 0, -20}, {0.5f, 0.5f, -10}}};
    for (const auto& [point, expected] : cases) EXPECT_LT(Distance(camera.ToViewport(point), expected), 1e-5f);

    const Camera east{.Rotation = AngleAxis(90, Up)};
    EXPECT_LT(Distance(east.ToViewport({10, 0, 0}), {0.5f, 0.5f, 10}), 1e-5f);
    EXPECT_GT(east.ToViewport({10, 0, -1}).x, 0.5f);  // south is on the right
}

}  // namespace
}  // namespace engine
