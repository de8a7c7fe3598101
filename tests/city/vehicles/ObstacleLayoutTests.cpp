/*
 * The layout of a car on the ground is checked here: its corners and the box around them, then
 * whether two such bodies overlap. Sizes are half extents, so {1, 0.7, 2} is 2 wide and 4 long.
 */
#include "city/vehicles/ObstacleLayout.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(ObstacleLayout, CornersTurnWithTheCar) {
    const ObstacleLayout straight({10, 0, 20}, Identity, {1, 0.7f, 2});
    // Limits holds the lowest and highest x, then the lowest and highest z: 10 ± 1 and 20 ± 2.
    EXPECT_EQ(straight.LeftTopPoint, Vec3(9, 0, 22));
    EXPECT_EQ(straight.Limits, Vec4(9, 11, 18, 22));

    // Turned to face x, the length lies along x. With the margin of 0.5 this gives 10 ± 2.5 and 20
    // ± 1.5.
    const ObstacleLayout turned({10, 0, 20}, AngleAxis(90, Up), {1, 0.7f, 2}, 0.5f);
    EXPECT_LT(Distance(turned.LeftTopPoint, {12.5f, 0, 21.5f}), 1e-4f);
    EXPECT_LT(glm::length(turned.Limits - Vec4(7.5f, 12.5f, 18.5f, 21.5f)), 1e-4f);
}

TEST(ObstacleLayout, FindsBodiesThatOverlap) {
    const ObstacleLayout car(Zero, Identity, {1, 0, 2});
    const struct {
        Vec3 Position;
        float Turn;
        float Length;
        bool Intersects;
    } cases[] = {
        {{0, 0, 0}, 90, 2, true},                                       // a cross, around the origin
        {{0, 0, 0}, 30, 0.2f, true},                                    // one inside the other
        {{2.5f, 0, 0}, 0, 2, false},                                    // beside each other
        {{0, 0, 4.1f}, 0, 2, false},                                    // bumper to bumper
        {{0, 0, 3.9f}, 0, 2, true},  {{2.7f, 0, 3.3f}, -45, 2, false},  // only the boxes around them meet
        {{1.8f, 0, 2}, 45, 2, true}, {{0, 2, 0}, 0, 2, true},           // on a slope
        {{0, 7, 0}, 0, 2, false},                                       // on a bridge
    };
    for (const auto& [position, turn, length, intersects] : cases) {
        const ObstacleLayout other(position, AngleAxis(turn, Up), {1, 0, length});
        // Both directions are asked because the answer must not depend on which car does the
        // asking.
        EXPECT_EQ(car.Intersects(other), intersects) << position.x << " " << position.z << " " << turn;
        EXPECT_EQ(other.Intersects(car), intersects) << position.x << " " << position.z << " " << turn;
    }
}

}  // namespace
}  // namespace city
