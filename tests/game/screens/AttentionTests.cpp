/*
 * Checks who gets the keys and the mouse when several windows are open. Each window holds an
 * Attention, the one taken last goes first, and play gets the keys when none is held. This state
 * is static and outlives a test's Stage, so tests that start playing also end it, and each
 * Attention is given back by the end of its test.
 */
#include "engine/input/Input.h"
#include "engine/scene/Stage.h"
#include "game/screens/Attention.h"

#include <gtest/gtest.h>

namespace game {
namespace {

struct Windows : testing::Test {
    Stage stage;

    // BeginFrame comes last, so that the checks after this call see the key as pressed in the
    // current frame, although it is already up again.
    void Press(Key key) {
        stage.Frame();
        Input::Current().Press(key);
        Input::Current().Release(key);
        Input::Current().BeginFrame(0);
    }
};

TEST_F(Windows, OneEscapeClosesOneWindow) {
    Attention::SetPlaying(true);
    EXPECT_TRUE(Input::Current().CursorLocked);
    Attention shop = Attention::Take(), question = Attention::Take();
    EXPECT_TRUE(!Attention::IsFree() && !Input::Current().CursorLocked && Input::Current().CursorVisible);

    Press(Key::Escape);
    EXPECT_FALSE(shop.WasPressed(Key::Escape) || Attention::WasPressedInPlay(Key::Escape));
    ASSERT_TRUE(question.WasPressed(Key::Escape));
    question.GiveBack();
    // It is still the same press. If the shop saw it now that it is on top, one Escape would close
    // both windows.
    EXPECT_FALSE(shop.WasPressed(Key::Escape));

    Press(Key::Escape);
    ASSERT_TRUE(shop.WasPressed(Key::Escape));
    // Assigning an empty Attention gives the old one back, just as GiveBack does.
    shop = {};
    EXPECT_TRUE(Attention::IsFree() && Input::Current().CursorLocked);
    EXPECT_FALSE(Attention::WasPressedInPlay(Key::Escape));
    Press(Key::E);
    EXPECT_TRUE(Attention::WasPressedInPlay(Key::E));
    shop = Attention::Take();  // the key that opens a window doesn't close it
    EXPECT_FALSE(shop.WasPressed(Key::E));
    Attention::SetPlaying(false);
}

TEST_F(Windows, WhoBuildsHasTheKeysAndStillLooksRound) {
    Attention::SetPlaying(true);
    const Attention building = Attention::Take(Attention::Mouse::TurnsView);
    EXPECT_TRUE(!Attention::IsFree() && Attention::MouseTurnsView() && Input::Current().CursorLocked);
    {
        // The menu lies on top and frees the cursor. The end of the scope gives it back, and the
        // builder's view turns with the mouse again.
        const Attention menu = Attention::Take();
        EXPECT_FALSE(Attention::MouseTurnsView() || Input::Current().CursorLocked);
    }
    EXPECT_TRUE(Input::Current().CursorLocked);
    Attention::SetPlaying(false);
}

TEST_F(Windows, WhoSeesOnlyAPageStandsStill) {
    int changes = 0;
    const int listener = Attention::OnChanged->Add([&] { ++changes; });
    const Attention chat = Attention::Take();
    EXPECT_TRUE(Attention::LetsWalk());
    const Attention inventory = Attention::TakeScreen();
    EXPECT_FALSE(Attention::LetsWalk() || Attention::IsScreenFree());
    EXPECT_EQ(changes, 2);
    // The listener refers to a local variable, while OnChanged outlives the test. It has to go
    // before the two windows are given back at the end.
    Attention::OnChanged->Remove(listener);
}

}  // namespace
}  // namespace game
