/*
 * Drives the input of one player by hand and steps frames to see what is pressed, held, typed or
 * reported. Presses and releases last until the end of the frame in which they happen, so tests
 * look first and call Frames after. The later tests put a map of named actions on top and compare
 * what its listeners heard in a frame.
 */
#include "engine/input/Input.h"

#include "engine/base/Peer.h"
#include "engine/input/Actions.h"
#include "engine/input/KeyNames.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "tests/engine/scene/TestContent.h"

#include <gmock/gmock.h>

namespace engine {

// Filled from an asset file, where a line such as "enter E" gives the field's name and then the
// key's.
struct Hotkeys : SettingsAsset {
    Key turn = Key::None, enter = Key::None;
};
ASSET(Hotkeys) {
    field("turn", &Hotkeys::turn);
    field("enter", &Hotkeys::enter);
}

namespace {

using testing::ElementsAre;

// The order of the members matters: the scope makes the player the current peer before the stage
// is built and before Input::Current is asked for. They are destroyed in the opposite order.
struct Playing : testing::Test {
    Peer Player{"Player"};
    Peer::Scope As{Player};
    Stage Game;
    Input& Hands = Input::Current();

    void Frames(int count) {
        for (int i = 0; i < count; ++i) Game.Frame();
    }
};

TEST_F(Playing, ATapWithinOneFrameIsNotLost) {
    for (const DeviceButton button :
         {DeviceButton(Key::Shift), DeviceButton(MouseButton::Right), DeviceButton(PadButton::North)}) {
        Hands.Press(button);
        Hands.Release(button);
        // Even when press and release fall into the same frame, the button counts as held until
        // that frame ends.
        EXPECT_TRUE(Hands.WasPressed(button) && Hands.WasReleased(button) && Hands.IsHeld(button));
        Frames(1);
        EXPECT_FALSE(Hands.WasPressed(button) || Hands.WasReleased(button) || Hands.IsHeld(button));
    }
    Hands.Press(Key::Space);
    Frames(1);
    Hands.Press(Key::Space);
    EXPECT_FALSE(Hands.WasPressed("Jump")) << "the keyboard only repeats it";
    EXPECT_TRUE(Hands.IsHeld("Jump"));
    // The repeated press is no new press of the button, but it is a keystroke, as a text field
    // needs it. That of the first press went with its frame.
    EXPECT_EQ(Hands.Keystrokes().size(), 1u);
    EXPECT_THROW(Hands.IsHeld("Fly"), std::invalid_argument);
}

// A pad button stands for a key, and for some buttons it is another one while a menu is open: East
// is R in play and Escape in menus, and Up is X in play and nothing in menus.
TEST_F(Playing, APadDoesWhatTheKeysDo) {
    const struct {
        PadButton Button;
        Key InPlay, InMenus;
    } cases[] = {{PadButton::Start, Key::Escape, Key::Escape},
                 {PadButton::West, Key::E, Key::E},
                 {PadButton::East, Key::R, Key::Escape},
                 {PadButton::Up, Key::X, Key::None}};
    for (const auto& [button, inPlay, inMenus] : cases) {
        for (const bool isInMenu : {false, true}) {
            const Key key = isInMenu ? inMenus : inPlay;
            if (isInMenu) Hands.NoteMenu();
            Hands.Press(button);
            EXPECT_EQ(Hands.WasPressed(key) && Hands.IsHeld(key), key != Key::None) << NameOf(key);
            Frames(1);
            Hands.Release(button);
            // NoteMenu held for the frame before only, so East would mean R by now. The release
            // still has to let go of Escape, which the press had set, or that key would stay down.
            EXPECT_FALSE(Hands.IsHeld(key)) << NameOf(key) << ": the menu has closed meanwhile";
            Frames(1);
        }
    }
    Hands.TakeKeyboard(Game.Create("Field"));
    Hands.Press(PadButton::West);
    EXPECT_FALSE(Hands.IsHeld(Key::E)) << "whoever types has no hand for it";
}

TEST_F(Playing, ThePedalsOfAPadAreItsTriggers) {
    Hands.Tilt(PadStick::Left, {0.5f, 1});
    EXPECT_EQ(Hands.Axis("Pedals"), 0) << "who steers by it does not drive off";
    Hands.Pull(PadButton::RightTrigger, 0.5f);
    EXPECT_NEAR(Hands.Axis("Pedals"), 0.5f, 0.05f);
    // A press counts as a trigger pulled all the way, so with the other one let go the axis is at
    // -1.
    Hands.Press(PadButton::LeftTrigger);
    Hands.Pull(PadButton::RightTrigger, 0);
    EXPECT_EQ(Hands.Axis("Pedals"), -1);
    // Unplugging must also let go of the left trigger, which is still pressed. Otherwise it would
    // work against W.
    Hands.ConnectPad(false);
    Hands.Press(Key::W);
    EXPECT_EQ(Hands.RawAxis("Pedals"), 1);
}

TEST_F(Playing, ScreensNameTheControlsOfWhatIsInHand) {
    // Keys stand in braces. Where a bar divides them, the part before it is for keyboard and
    // mouse, and the part after it for the pad. Other groups are translated by what the keys do.
    const std::string text = "{E F} uses, {W A S D} walks, {Mouse|LeftTrigger RightTrigger} shoots, {T} talks";
    const std::string ofKeys = "E F uses, W A S D walks, Mouse shoots, T talks";
    EXPECT_EQ(WithKeysInHand(text), ofKeys);
    // Connecting a pad does not put it in hand, nor does a tilt of 0.1. It takes a real press, and
    // to go back to the keys a mouse movement of 20, not of 1. Placing the cursor from outside
    // never counts as movement.
    Hands.ConnectPad(true, PadSigns::Shapes);
    Hands.Tilt(PadStick::Left, {0.1f, 0});
    EXPECT_EQ(WithKeysInHand(text), ofKeys) << "it lies on the table";
    Hands.Press(PadButton::South);
    EXPECT_EQ(WithKeysInHand(text), "□ uses, Left stick walks, L2 R2 shoots, ← talks");
    Hands.MoveMouse({1, 0});
    Frames(1);
    EXPECT_TRUE(Hands.IsPadInHand()) << "somebody bumped against the table";
    Hands.PlaceMouse(Vec2(300, 200));
    EXPECT_TRUE(Hands.IsPadInHand()) << "a window opened, and the cursor is free again";
    Hands.MoveMouse({20, 0});
    Frames(1);
    EXPECT_EQ(WithKeysInHand(text), ofKeys);
    Hands.Press(PadButton::West);
    Hands.ConnectPad(false);
    EXPECT_FALSE(Hands.IsPadInHand() || Hands.IsHeld(Key::E)) << "it was pulled out";
    // A brace that is never closed stays as it is.
    EXPECT_EQ(WithKeysInHand("{E"), "{E");
}

TEST_F(Playing, AnAxisTakesAThirdOfASecondAndTurnsAtOnce) {
    Hands.Press(Key::D);
    EXPECT_EQ(Hands.RawAxis("Horizontal"), 1);
    // An axis gains 0.05 a frame, so 10 frames give 0.5 and 20 the full 1. The 21st below leaves
    // room for rounding.
    Frames(10);
    EXPECT_NEAR(Hands.Axis("Horizontal"), 0.5f, 1e-4f);
    Frames(11);
    EXPECT_EQ(Hands.Axis("Horizontal"), 1);
    Hands.Release(Key::D);
    Hands.Press(Key::Left);
    Frames(1);
    // Turning round starts from zero at once: one frame gives -0.05, where sliding back from 1
    // would give 0.95.
    EXPECT_NEAR(Hands.Axis("Horizontal"), -0.05f, 1e-4f);
}

TEST_F(Playing, ATextFieldKeepsAllKeysButReturnAndEscape) {
    SceneObject& field = Game.Create("Field");
    Hands.Press(Key::W);
    Hands.Type("w");
    Hands.TakeKeyboard(field);
    // Taking the keyboard lets go of W and drops the "w" typed before, so that the field does not
    // get it.
    EXPECT_TRUE(Hands.WasReleased(Key::W) && Hands.Keystrokes().empty());
    for (const Key key : {Key::A, Key::Space, Key::Shift, Key::Return, Key::Escape}) Hands.Press(key);
    EXPECT_FALSE(Hands.WasPressed(Key::A) || Hands.IsHeld("Jump") || Hands.IsHeld(Key::Shift));
    EXPECT_EQ(Hands.RawAxis("Horizontal"), 0);
    // Shift does not count as held for the game, yet the keystroke of Escape knows that it was
    // down.
    EXPECT_TRUE(Hands.WasPressed(Key::Return) && Hands.WasPressed(Key::Escape) && Hands.Keystrokes().back().Shift);

    DestroyNow(&field);
    Hands.Press(Key::D);
    // A is still down from the typing. If it counted now, it would cancel D and the axis would be
    // 0.
    EXPECT_EQ(Hands.RawAxis("Horizontal"), 1) << "A was typed, and waits for a new press";
}

TEST_F(Playing, LosingTheFocusCancelsAllPointers) {
    Hands.Press(MouseButton::Left);
    Hands.Touch(0, {10, 10});
    // Clears the reports of the two presses, so that the two counted below are those of
    // ReleaseAll.
    Frames(1);
    Hands.ReleaseAll();
    ASSERT_EQ(Hands.PointerReports().size(), 2u);
    for (const PointerReport& report : Hands.PointerReports()) EXPECT_EQ(report.What, PointerReport::Kind::Cancel);
    Frames(1);
    EXPECT_TRUE(Hands.Fingers().empty());
}

TEST_F(TestContent, CallsKeysByName) {
    Write("Keys.asset", "Hotkeys\n  turn CapsLock\n  enter E\n");
    const Hotkeys& keys = *Assets::Load<Hotkeys>("Keys");
    EXPECT_EQ(keys.turn, Key::CapsLock);
    EXPECT_EQ(keys.enter, Key::E);
}

// Holds a map with three actions whose listeners write into one list. The map is optional so that
// a test can destroy it, and Frame empties the list, so a result covers one frame only.
struct Actions : Playing {
    std::optional<ActionMap> Map{
        std::in_place, std::vector<ActionBindings>{
                           {.Name = "Move",
                            .Vectors = {{KeyVector{{Key::W, Key::Up}, {Key::S}, {Key::A}, {Key::D}}},
                                        {.Source = PadStick::Left, .DeadZone = true}}},
                           {.Name = "Look", .Vectors = {{.Source = MouseVector(), .InvertY = true, .Scale = Vec2(0.5f)}}},
                           {.Name = "Jump", .Buttons = {Key::Space, PadButton::South}}}};
    std::vector<std::string> Heard;

    Actions() {
        for (const std::string name : {"Move", "Look", "Jump"}) {
            (*Map)[name].Performed.Add(
                [=, this](Vec2 value) { Heard.push_back(fmt::format("{} {:g} {:g}", name, value.x, value.y)); });
            (*Map)[name].Canceled.Add([=, this](Vec2) { Heard.push_back(name + " ends"); });
        }
        Map->Enable();
    }
    std::vector<std::string> Frame() {
        Game.Frame();
        return std::exchange(Heard, {});
    }
};

TEST_F(Actions, VectorsReportEachNewValue) {
    Hands.Tilt(PadStick::Left, {0.1f, 0});
    EXPECT_THAT(Frame(), ElementsAre());
    for (const Key key : {Key::W, Key::Up, Key::A}) Hands.Press(key);
    Hands.MoveMouse({20, 40});
    // W and Up together still give 1 and not 2, and the diagonal is not shortened. For the mouse,
    // 20 and 40 become 1 and -2: half comes from Scale, another tenth is not part of the binding,
    // and InvertY turns the sign.
    EXPECT_THAT(Frame(), ElementsAre("Move -1 1", "Look 1 -2"));
    // The keys are still held, but Move is silent because its value has not changed. The mouse
    // rests, so Look ends.
    EXPECT_THAT(Frame(), ElementsAre("Look ends"));
    Map->Disable();
    EXPECT_THAT(Frame(), ElementsAre("Move ends"));
    Hands.Press(Key::Space);
    Frame();
    Map->Enable();
    EXPECT_THAT(Frame(), ElementsAre("Move -1 1")) << "the button waits for a new press";
}

TEST_F(Actions, AButtonIsPerformedOncePerPress) {
    Hands.Press(Key::Space);
    Hands.Release(Key::Space);
    EXPECT_THAT(Frame(), ElementsAre("Jump 1 0")) << "who asks what is held sees it for a frame";
    Hands.Press(Key::Space);
    Hands.Release(Key::Space);
    // A second tap in the frame after the first has to end the first before it is performed, or
    // the two would look like one.
    EXPECT_THAT(Frame(), ElementsAre("Jump ends", "Jump 1 0"));
    EXPECT_THAT(Frame(), ElementsAre("Jump ends"));
    Hands.Press(Key::Space);
    EXPECT_THAT(Frame(), ElementsAre("Jump 1 0"));
    Hands.Press(PadButton::South);
    // The other button for the same action adds nothing while the first is held.
    EXPECT_THAT(Frame(), ElementsAre());
    Hands.ReleaseAll();
    Hands.Press(Key::Space);
    EXPECT_THAT(Frame(), ElementsAre("Jump ends", "Jump 1 0"));
}

TEST_F(Actions, AListenerMayDestroyTheMap) {
    (*Map)["Move"].Performed.Add([this](Vec2) { Map.reset(); });
    Hands.Press(Key::W);
    Hands.Press(Key::Space);
    // The recording listener was added first, so Move is still heard. Then the map is gone, and
    // Jump must not be reported although Space is down. The frame after shows that nothing still
    // calls into the destroyed map.
    EXPECT_THAT(Frame(), ElementsAre("Move 0 1"));
    Frame();
}

}  // namespace
}  // namespace engine
