/*
 * Feeds made-up SDL events through a hidden window and checks what the game sees as keys, pointer,
 * fingers, pads, pause and quit. An event goes onto SDL's own queue, the window polls it, and the
 * assertions read input, screen or application state. Steps within a test build on each other,
 * since what is held carries over from one poll to the next.
 */
#include "engine/window/Window.h"

#include "engine/base/Peer.h"
#include "engine/base/Screen.h"
#include "engine/input/Input.h"
#include "engine/scene/Application.h"

#include <SDL2/SDL.h>
#include <gtest/gtest.h>

namespace engine {
namespace {

// Members are built from top to bottom, so the peer is in scope before the window is made and the
// current input is looked up.
struct WindowEvents : testing::Test {
    Peer Player{"Player"};
    Peer::Scope As{Player};
    Window Hidden = Window::Hidden();
    Input& Hands = Input::Current();

    void Send(SDL_Event event) {
        SDL_PushEvent(&event);
        Hidden.Poll();
    }
};

TEST_F(WindowEvents, KeysGoByTheirSignOrElseByTheirPlace) {
    // A z sign at the place of Y counts as Z, so the sign wins where it is one the game takes.
    // Otherwise the place decides: the quote on the 4 key gives Digit4, and 0x446 at the place of
    // W gives W.
    const struct {
        SDL_Scancode Place;
        SDL_Keycode Sign;
        Key Expected;
    } cases[] = {{SDL_SCANCODE_W, SDLK_w, Key::W},
                 {SDL_SCANCODE_Y, SDLK_z, Key::Z},
                 {SDL_SCANCODE_W, 0x446, Key::W},
                 {SDL_SCANCODE_4, SDLK_QUOTE, Key::Digit4},
                 {SDL_SCANCODE_0, SDLK_0, Key::Digit0},
                 {SDL_SCANCODE_F3, SDLK_F3, Key::F3},
                 {SDL_SCANCODE_KP_7, SDLK_KP_7, Key::Keypad7},
                 {SDL_SCANCODE_RSHIFT, SDLK_RSHIFT, Key::Shift},
                 {SDL_SCANCODE_GRAVE, 0x451, Key::BackQuote}};
    for (const auto& [place, sign, expected] : cases) {
        Send({.key = {.type = SDL_KEYDOWN, .keysym = {place, sign}}});
        EXPECT_TRUE(Hands.IsHeld(expected)) << NameOf(expected);
        Send({.key = {.type = SDL_KEYUP, .keysym = {place, sign}}});
        EXPECT_TRUE(Hands.WasReleased(expected)) << NameOf(expected);
    }
}

TEST_F(WindowEvents, F11FillsTheScreenAndGivesItBack) {
    // Two presses with no release between them: the first fills the screen, the second gives it
    // back.
    for (const bool isFull : {true, false}) {
        Send({.key = {.type = SDL_KEYDOWN, .keysym = {SDL_SCANCODE_F11, SDLK_F11}}});
        EXPECT_EQ(Screen::IsFullScreen(), isFull);
    }
}

TEST_F(WindowEvents, PointsCountFromTheLowerLeft) {
    // SDL counts y down from the top, the game up from the bottom, and a point lies in the middle
    // of its pixel: with a height of 720, y is 720 - 20 - 0.5 = 699.5.
    Send({.button = {.type = SDL_MOUSEBUTTONDOWN, .button = SDL_BUTTON_RIGHT, .x = 100, .y = 20}});
    EXPECT_EQ(Hands.MousePosition(), Vec2(100.5f, 699.5f));
    EXPECT_TRUE(Hands.IsHeld(MouseButton::Right));
    EXPECT_FALSE(SDL_GetRelativeMouseMode()) << "a click does not take the cursor";

    // Finger positions come as fractions of the window: 0.5 * 1280 = 640 and (1 - 0.25) * 720 =
    // 540. A lifted finger stays listed with Ended set, so two are still counted.
    Send({.tfinger = {.type = SDL_FINGERDOWN, .fingerId = 900, .x = 0.5f, .y = 0.25f}});
    Send({.tfinger = {.type = SDL_FINGERDOWN, .fingerId = 901}});
    Send({.tfinger = {.type = SDL_FINGERUP, .fingerId = 901}});
    ASSERT_EQ(Hands.Fingers().size(), 2u);
    EXPECT_EQ(Hands.Fingers()[0].Position, Vec2(640, 540));
    EXPECT_TRUE(Hands.Fingers()[1].Ended);
}

TEST_F(WindowEvents, OfTwoPadsTheOneInHandIsHeard) {
    // A hidden window has no focus, and without this hint SDL drops pad input that arrives in the
    // background.
    SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
    ASSERT_EQ(SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER), 0);
    const auto attach = [] { return SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_GAMECONTROLLER, 6, 15, 0); };
    // Attaching returns a device index, which can shift when pads come and go; events name a pad
    // by its lasting instance id.
    const SDL_JoystickID first = SDL_JoystickGetDeviceInstanceID(attach()), second = SDL_JoystickGetDeviceInstanceID(attach());
    Hidden.Poll();
    const auto tilt = [&](SDL_JoystickID pad, uint8_t axis, int16_t value) {
        Send({.caxis = {.type = SDL_CONTROLLERAXISMOTION, .which = pad, .axis = axis, .value = value}});
    };
    const auto pullOut = [&](SDL_JoystickID pad) {
        // Detaching moves the later indices down, so the walk starts at the end.
        for (int i = SDL_NumJoysticks() - 1; i >= 0; --i)
            if (SDL_JoystickGetDeviceInstanceID(i) == pad) SDL_JoystickDetachVirtual(i);
        Hidden.Poll();
    };
    // SDL reports a stick pushed up as negative, so -32768 becomes +1. The 2000 of the second pad
    // is about 0.06 of the range, too little to take over.
    tilt(first, SDL_CONTROLLER_AXIS_LEFTY, -32768);
    tilt(first, SDL_CONTROLLER_AXIS_TRIGGERRIGHT, 30000);
    tilt(second, SDL_CONTROLLER_AXIS_LEFTY, 2000);
    EXPECT_EQ(Hands.RawAxis("Vertical"), 1) << "the other one's worn stick counts for nothing";
    EXPECT_TRUE(Hands.IsHeld(PadButton::RightTrigger));

    Send({.cbutton = {.type = SDL_CONTROLLERBUTTONDOWN, .which = second, .button = SDL_CONTROLLER_BUTTON_A}});
    EXPECT_EQ(Hands.RawAxis("Vertical"), 0) << "what the first one held is let go";
    pullOut(first);
    EXPECT_TRUE(Hands.IsHeld("Jump"));
    bool waits = false;
    Application::Current().OnFocusLost.Add([&] { waits = true; });
    pullOut(second);
    EXPECT_FALSE(Hands.IsHeld("Jump")) << "a pad that is pulled out lets go";
    EXPECT_TRUE(waits);
}

TEST_F(WindowEvents, MinimisingPausesAndAQuitIsHeldBackOnce) {
    Application& application = Application::Current();
    std::vector<bool> pauses;
    application.OnPause.Add([&](bool isPaused) { pauses.push_back(isPaused); });
    // The first restore follows no minimising and reports nothing; the later pair gives true and
    // then false.
    for (const uint8_t what : {SDL_WINDOWEVENT_RESTORED, SDL_WINDOWEVENT_MINIMIZED, SDL_WINDOWEVENT_RESTORED})
        Send({.window = {.type = SDL_WINDOWEVENT, .event = what}});
    EXPECT_EQ(pauses, (std::vector{true, false}));
    int turnedAway = 0;
    application.OnFocusLost.Add([&] { ++turnedAway; });
    Send({.window = {.type = SDL_WINDOWEVENT, .event = SDL_WINDOWEVENT_FOCUS_LOST}});
    EXPECT_EQ(turnedAway, 1);

    // The handler holds back every request, yet the second quit goes through: closing can be
    // delayed once, not prevented.
    application.OnQuitAsked.Add([](QuitRequest& request) { request.HoldBack = true; });
    Send({.type = SDL_QUIT});
    EXPECT_FALSE(application.IsQuitting());
    Send({.type = SDL_QUIT});
    EXPECT_TRUE(application.IsQuitting());
}

}  // namespace
}  // namespace engine
