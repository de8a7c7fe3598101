/*
 * Checks the controls for fingers through the real input: a stick that turns the place of a finger
 * into a direction, and a button that is held. Tilts are given in radii of the stick, so the
 * numbers don't depend on its size.
 */
#include "Player.h"
#include "engine/ui/TouchControls.h"

namespace engine::ui {
namespace {

struct TouchControls : Player {
    FixedJoystick& joystick = AddJoystick(screen.Corner(Corner::BottomLeft), "open_with", "Stick");
    // Needs the joystick above, as middle does, so it has to stay below it.
    const float radius = ScreenArea(joystick.Owner()).Size().x / 2;
    const Vec2 middle = At(joystick);

    Vec2 Tilt(Vec2 by) {
        input.Touch(0, middle + by * radius);
        Frames();
        return joystick.Direction();
    }
    float HandleOff() { return glm::distance(At("Handle"), middle) / radius; }
};

TEST_F(TouchControls, AStickFollowsItsFingerToTheRimAndSpringsBack) {
    joystick.deadZone = 0.2f;
    EXPECT_THAT(Tilt({0.5f, 0}).x, testing::FloatNear(0.5f, 0.01f));
    EXPECT_NEAR(HandleOff(), 0.5f, 0.02f);
    // The tilt is about 0.14 long, which is within the dead zone of 0.2.
    EXPECT_EQ(Tilt({0.1f, 0.1f}), Vec2(0));
    // Five radii out, the direction is cut to length 1: (3, 4) becomes (0.6, 0.8), whose 0.8 is
    // still there below.
    EXPECT_NEAR(glm::length(Tilt({3, 4})), 1, 1e-5f);
    EXPECT_NEAR(HandleOff(), 1, 0.02f);

    // Another finger changes nothing, and neither does lifting it.
    input.Touch(1, middle);
    Frames();
    input.Lift(1);
    Frames();
    EXPECT_NEAR(joystick.Direction().y, 0.8f, 0.01f);
    input.Lift(0);
    Frames();
    EXPECT_EQ(joystick.Direction(), Vec2(0));
    EXPECT_LT(HandleOff(), 0.01f);
}

TEST_F(TouchControls, AStickCanSnapAndKeepToAnAxis) {
    joystick.snapX = joystick.snapY = true;
    EXPECT_EQ(Tilt({0.2f, 0.9f}), Vec2(0, 1));
    EXPECT_EQ(Tilt({0.5f, 0.5f}), Vec2(1, 1));
    EXPECT_EQ(Tilt({0.9f, -0.2f}), Vec2(1, 0));
    joystick.axisOptions = FixedJoystick::Axis::Vertical;
    // With one axis left, x is ignored, and even -0.1 snaps to a full -1, though -0.2 gave 0
    // above.
    EXPECT_EQ(Tilt({0.9f, -0.1f}), Vec2(0, -1));
}

TEST_F(TouchControls, AHoldButtonIsHeldWhileItIsPressed) {
    const HoldButton& brake = AddHoldButton(screen.Corner(Corner::BottomRight), "Brake");
    input.PlaceMouse(At(brake));
    input.Press(MouseButton::Left);
    Frames(3);
    EXPECT_TRUE(brake.IsHeld());
    EXPECT_TRUE(IsMousePressingElement());
    // The press stays with the button although the pointer has left it.
    Point({640, 360});
    EXPECT_TRUE(brake.IsHeld());
    input.Release(MouseButton::Left);
    Frames();
    EXPECT_FALSE(brake.IsHeld());
    EXPECT_FALSE(IsMousePressingElement());
}

}  // namespace
}  // namespace engine::ui
