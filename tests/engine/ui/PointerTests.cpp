/*
 * Checks which element hears which pointer event, for the mouse, for fingers and when a press is
 * cancelled. Tokens in two corners write down what they hear, and the tests compare the words in
 * their order. Later tests turn to buttons: clicks that a game action must not hear as well, and
 * dialogs that cover what lies below.
 */
#include "Player.h"
#include "engine/base/Log.h"
#include "engine/input/Actions.h"

namespace engine::ui {
namespace {

// Follows a drag, and notes all that it hears.
struct Token final : Component, HoverListener, PressListener, DragListener, DropListener {
    std::string Heard;
    std::function<void()> WhenDragged;

    void OnPointerEnter(const Pointer&) override { Heard += "enter "; }
    void OnPointerExit(const Pointer&) override { Heard += "exit "; }
    void OnPointerDown(const Pointer&) override { Heard += "down "; }
    void OnPointerUp(const Pointer&) override { Heard += "up "; }
    void OnClick(const Pointer&) override { Heard += "click "; }
    void OnBeginDrag(const Pointer&) override { Heard += "begin "; }
    // Leaves no word in Heard, since the number of these calls depends on the frames. Moved sums
    // up the way instead, and WhenDragged lets a test misbehave in the middle of an event.
    void OnDrag(const Pointer& pointer) override {
        Moved += pointer.Motion;
        if (WhenDragged) WhenDragged();
    }
    void OnEndDrag(const Pointer&) override { Heard += "end "; }
    void OnDrop(const Pointer& pointer) override { Heard += "drop " + pointer.Dragged->Name() + " "; }

    Vec2 Moved{0, 0};
};
COMPONENT(Token) {}

struct Pointers : Player {
    Token& AddToken(Corner corner, std::string name) {
        const Box plate = screen.Corner(corner).Plate().Named(std::move(name));
        plate.Icon("star");
        return plate.Object().Add<Token>();
    }
    Token &a = AddToken(Corner::BottomLeft, "A"), &b = AddToken(Corner::BottomRight, "B");
    const Vec2 middle{640, 360};
};

TEST_F(Pointers, ATremblingClickIsAClick) {
    // About 2.2 units of way, sqrt(4 + 1), are too few to begin a drag, so the release still
    // counts as a click.
    Drag(At(a), At(a) + Vec2(2, 1));
    Point(middle);
    EXPECT_EQ(a.Heard, "enter down up click exit ");
    EXPECT_FALSE(IsPointerOverElement());
}

TEST_F(Pointers, DragAndUpStayWithWhatWasPressed) {
    Drag(At(a), At(b));
    // The pointer is over B by now, yet A hears the release. B only learns of the drop, between
    // its enter and the end of the test.
    EXPECT_EQ(a.Heard, "enter down exit begin up end ");
    EXPECT_EQ(b.Heard, "enter drop A ");
    // The whole way counts, also the part that it took to begin the drag.
    EXPECT_EQ(a.Moved, At(b) - At(a));
    EXPECT_TRUE(IsPointerOverElement());
}

TEST_F(Pointers, TwoFingersDragTwoThingsAtOnce) {
    input.Touch(0, At(a));
    input.Touch(1, At(b));
    Frames();
    input.Touch(0, At(a) + Vec2(0, 100));
    input.Touch(1, At(b) + Vec2(-50, 0));
    Frames();
    input.Lift(0);
    // The second finger moves on in the very frame in which the first is lifted: -50 and then -30
    // more make the -80 below.
    input.Touch(1, At(b) + Vec2(-80, 0));
    Frames();
    EXPECT_EQ(a.Moved, Vec2(0, 100));
    EXPECT_EQ(b.Moved, Vec2(-80, 0));
    EXPECT_EQ(a.Heard, "enter down exit begin up end ");
    EXPECT_EQ(b.Heard, "enter down exit begin ");
}

TEST_F(Pointers, APressThatIsCancelledNeitherClicksNorDrops) {
    // Nothing unlocks the cursor again, so that way of cancelling stays last: a round after it
    // would begin with a locked cursor.
    const std::function<void()> cancels[] = {[&] { input.ReleaseAll(); }, [&] { input.CursorLocked = true; }};
    for (const auto& cancel : cancels) {
        input.PlaceMouse(At(a));
        input.Press(MouseButton::Left);
        Point(At(b));
        // Forgets the way here, so that only what the cancelling causes is compared.
        a.Heard = b.Heard = "";
        cancel();
        Frames();
        EXPECT_EQ(a.Heard, "up end ");
        EXPECT_THAT(b.Heard, testing::Not(testing::HasSubstr("drop")));
    }
}

TEST_F(Pointers, AClickWithinOneFrameOnlyClicks) {
    ActionMap play({{.Name = "Shoot", .Buttons = {MouseButton::Left}}});
    int shots = 0;
    play["Shoot"].Performed.Add([&](Vec2) { ++shots; });
    Button& close = screen.Corner(Corner::TopLeft).Button("Close");
    close.Clicked.Add([&] { play.Enable(); });
    Frames();
    const auto click = [&](Vec2 place) {
        input.PlaceMouse(place);
        input.Press(MouseButton::Left);
        input.Release(MouseButton::Left);
        Frames();
    };
    click(At(close));
    // The button is up again by the end of the frame, but the press within it still counts as one
    // on an element.
    EXPECT_TRUE(play.IsEnabled() && IsMousePressingElement());
    EXPECT_EQ(shots, 0) << "the window has closed by it";
    click(middle);
    EXPECT_FALSE(IsMousePressingElement());
    EXPECT_EQ(shots, 1);
}

TEST_F(Pointers, AnElementCanLetThemThrough) {
    // Set on the parent of the plate, and it holds for the token further down too.
    a.Owner().Parent()->Get<Rect>()->letsPointerThrough = true;
    Click(At(a));
    EXPECT_EQ(a.Heard, "");
    EXPECT_FALSE(IsPointerOverElement());
}

TEST_F(Pointers, AListenerMayThrowOrDestroyItsScreen) {
    const LogCapture log;
    a.WhenDragged = [] { throw std::runtime_error("broken"); };
    Drag(At(a), middle);
    EXPECT_TRUE(log.Contains("A: a pointer event failed: broken"));
    // The drag ends in the usual way although its listener has thrown.
    EXPECT_TRUE(a.Heard.ends_with("up end "));

    b.WhenDragged = [&] { DestroyNow(stage.Find("Screen")); };
    // Both places are worked out before the drag begins. By its end the screen is gone, and
    // neither token may be touched any more.
    Drag(At(b), At(a));
    // The one error is that of the exception above, so the destroyed screen has added none.
    EXPECT_EQ(log.Count(LogLevel::Error), 1);
}

TEST_F(Pointers, AButtonUnderADialogCannotBeClicked) {
    Button& button = screen.Corner(Corner::TopLeft).Button("Buy");
    Panel& dialog = screen.Dialog("Sure?").Panel();
    int clicks = 0;
    button.Clicked.Add([&] { ++clicks; });
    // With the focus on the button, Return would press it. The dialog has to stop the keyboard as
    // well as the mouse.
    button.Focus();
    dialog.Show();
    Click(At(button));
    Press({Key::Return});
    EXPECT_EQ(clicks, 0);
    EXPECT_EQ(WhyNotClickable(button.Owner()), "is covered by \"Sure?\"");

    dialog.Hide();
    Click(At(button));
    EXPECT_EQ(clicks, 1);
    button.interactable = false;
    Click(At(button));
    EXPECT_EQ(clicks, 1);
}

}  // namespace
}  // namespace engine::ui
