/*
 * Uses dialogs, key prompts, option lists and the chat as a player would, and looks at what the
 * screen then shows. Most steps are small scripts that see, click, press and type, with a frame of
 * the Stage drawn as they run. Prompts and labels are checked by the area they take on the screen.
 * Dialogs also have to take and give back Attention, which some tests check along with the
 * picture.
 */
#include "engine/base/Random.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Application.h"
#include "engine/scene/Stage.h"
#include "engine/script/Script.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/Theme.h"
#include "game/screens/ChatBox.h"
#include "game/screens/Dialogs.h"
#include "game/screens/KeyPrompt.h"
#include "game/screens/QuitQuestion.h"
#include "game/screens/UICategory.h"
#include "game/screens/WorldLabel.h"

#include <gtest/gtest.h>

namespace game {
namespace {

struct Screens : testing::Test {
    Stage stage;

    void Play(const char* lines) {
        EXPECT_TRUE(Script("test", lines).Run([&] { stage.Frame(); })) << lines;
    }
};

// The darkness of a dialog's shade, as the screen shows it.
float ShadeOf(const UIBaseDialog& dialog) {
    // An inactive panel keeps its colour and opacity, so it has to be counted as dark by nothing
    // here.
    if (!dialog.panel->Owner().IsActive()) return 0;
    // Relies on the shade being the first child of the panel. The panel's opacity dims it too, so
    // a half faded panel shows half its alpha.
    return dialog.panel->Owner().Children()[0]->Get<ui::Image>()->color.A * dialog.panel->Opacity();
}

TEST_F(Screens, AKeyPromptLiesBelowTheMapAndHidesNames) {
    stage.Create("Camera").Add<SceneCamera>().Owner().SetTag("MainCamera");
    ui::ScreenBuilder screen(stage.Create("Screen"));
    SceneObject& map = screen.Corner(ui::Corner::TopRight).RoundPicture().Owner();
    map.Add<PromptsStayBelow>();
    SceneObject &door = stage.Create("Door"), &friendHere = stage.Create("Friend");
    const KeyPrompt& prompt = door.Add<KeyPrompt>();
    prompt.label->text = "Get in";
    prompt.panel->Show();
    WorldLabel& name = friendHere.Add<WorldLabel>();
    name.label->text = "Anna";
    for (const bool isBeside : {true, false}) {
        door.SetPosition({0, 0, 10});
        // Either well to the left of the door or straight in front of it, where the name would lie
        // under the prompt and has to give way.
        friendHere.SetPosition({isBeside ? -5.0f : 0, 0, 9});
        for (int i = 0; i < 3; ++i) stage.Frame(0.5f);
        EXPECT_EQ(ui::IsOnScreen("Anna"), isBeside);
        EXPECT_TRUE(ui::IsOnScreen("Get in"));
    }
    // Up and to the right, where the prompt would fall onto the map. Screen heights grow upwards,
    // so the prompt's top must lie under the map's bottom.
    door.SetPosition({9, 5, 10});
    for (int i = 0; i < 3; ++i) stage.Frame(0.5f);
    EXPECT_LT(ui::ScreenArea(prompt.panel->Owner()).High.y, ui::ScreenArea(map).Low.y);
}

TEST_F(Screens, AKeyPromptFloatsAboveTheListOfKeys) {
    stage.Create("Camera").Add<SceneCamera>().Owner().SetTag("MainCamera");
    ui::ScreenBuilder screen(stage.Create("Help"));
    const ui::Box keys = screen.Keys();
    for (const char* what : {"Jump", "Run", "Build"}) keys.KeyHint("J", what);
    SceneObject& door = stage.Create("Door");
    const KeyPrompt& prompt = door.Add<KeyPrompt>();
    prompt.label->text = "Get in";
    prompt.panel->Show();
    for (const Vec3& place : {Vec3(-9, -5, 10), Vec3(-9.6f, -7, 10), Vec3(-12, -12, 10)}) {
        door.SetPosition(place);
        for (int i = 0; i < 3; ++i) stage.Frame(0.5f);
        const ui::Area own = ui::ScreenArea(prompt.panel->Owner()),
                       list = ui::ScreenArea(*stage.FindFirst<ui::KeyList>()->keys);
        // Empty areas would make the comparisons below meaningless.
        EXPECT_FALSE(own.IsEmpty() || list.IsEmpty());
        EXPECT_GT(own.Low.y, list.High.y) << place.y;
        // The prompt must be lifted just clear of the list, by less than 20, and not sent far away
        // from its door.
        EXPECT_LT(own.Low.y, list.High.y + 20) << place.y;
    }
    // Somebody stands between the door and the camera, so that the door is behind both.
    door.SetPosition({1, 0, -2});
    for (int i = 0; i < 3; ++i) stage.Frame(0.5f);
    EXPECT_FALSE(ui::ScreenArea(prompt.panel->Owner()).IsEmpty());
}

TEST_F(Screens, AreDarkExactlyWhileADialogIsOpen) {
    // A fixed seed repeats the same clicks in each run, so the visit and step in a failure's
    // message lead back to it.
    RandomGenerator random(7);
    for (int visit = 0; visit < 20; ++visit) {
        stage.CreateScene("Visit");
        UIPopup& popup = stage.Create("Popup").Add<UIPopup>();
        UIConfirmation& question = stage.Create("Question").Add<UIConfirmation>();
        for (int i = 0; i < 500; ++i) {
            UIBaseDialog& dialog = random.NextInt(0, 2) ? static_cast<UIBaseDialog&>(popup) : question;
            dialog.IsShown() ? dialog.Hide() : dialog.Show();
            // A frame of random length, then a whole second in which fading can end before the
            // shade is measured.
            stage.Frame(random.NextFloat(0, 0.3f));
            stage.Frame(1);
            ui::Painted();
            const bool isOpen = popup.IsShown() || question.IsShown();
            // With both dialogs open the sum must still be a single shade. If its alpha were 0.6,
            // two full ones would add up to 1.2.
            ASSERT_NEAR(ShadeOf(popup) + ShadeOf(question), isOpen ? ui::Theme::Current().shade.A : 0, 1e-4f)
                << visit << " " << i;
            ASSERT_EQ(Attention::IsFree(), !isOpen);
        }
        // Leaves a dialog open while its scene goes. It must still give back the keys and clear
        // its instance, else the next visit would begin with both taken.
        popup.Show();
        stage.UnloadAllScenesNow();
        ASSERT_TRUE(Attention::IsFree() && !*UIPopup::instance);
    }
}

TEST_F(Screens, AskBeforeSomethingIsDone) {
    stage.Create("Question").Add<UIConfirmation>();
    int done = 0;
    UIConfirmation::Ask("Sell the car?", [&] { ++done; });
    Play("see \"Sell the car?\"\nclick \"Cancel\"\ngone \"Sell the car?\"");
    UIConfirmation::Ask("Sell the car?", [&] { ++done; });
    Play("press Escape\ngone \"Sell the car?\"");
    // Neither Cancel nor Escape may run the action. The counter, unlike a flag, also shows below
    // that Yes runs it just once.
    EXPECT_EQ(done, 0);
    UIConfirmation::Ask("Sell the car?", [&] { ++done; });
    Play("click \"Yes\"\ngone \"Sell the car?\"");
    EXPECT_EQ(done, 1);
}

TEST(Quitting, IsAskedAboutOnceIfAGameOfOthersEnds) {
    // Declared before the Stage, so that the Stage is destroyed while this peer is still the
    // current one.
    Peer peer("Host");
    const Peer::Scope scope(peer);
    Stage stage;
    const auto play = [&](const char* lines) { EXPECT_TRUE(Script("test", lines).Run([&] { stage.Frame(); })) << lines; };
    Application& application = Application::Current();
    // Joined with |=, so that a listener who already holds back the quitting isn't overruled.
    application.OnPlayerQuits.Add([](QuitRequest& request) { request.HoldBack |= QuitQuestion::HoldsBack(); });
    QuitQuestion::OnLookForLoss->Add([](std::string& loss) { loss += "It ends for Anna."; });
    for (const char* no : {"click \"Stay\"", "press Escape"}) {
        application.AskToQuit();
        play(fmt::format("see \"It ends for Anna\"\n{}\ngone \"Anna\"", no).c_str());
        EXPECT_FALSE(application.IsQuitting());
    }
    // Two refusals lie behind him, yet he is asked again: a question that was answered doesn't
    // count as asked.
    application.AskToQuit();
    EXPECT_FALSE(application.IsQuitting());
    // The question is still open this time, so a second wish to quit goes through without an
    // answer.
    application.AskToQuit();  // he closes the window again
    EXPECT_TRUE(application.IsQuitting());
}

TEST(Quitting, IsNoQuestionOfGamesInTheEditingView) {
    Stage stage(StageMode::Editing);
    EXPECT_FALSE(QuitQuestion::HoldsBack());
    EXPECT_FALSE(stage.FindFirst<QuitQuestion>()) << "it would be saved";
}

TEST_F(Screens, ListOptionsAndItems) {
    UICategory& list = stage.Create("List").Add<ui::Canvas>().Owner().Add<UICategory>();
    std::string chosen;
    list.onOptionSelect.Add([&](const std::string& name) { chosen += name + ";"; });
    // The $ tells items from options, so one string shows both what was chosen and in which order.
    list.onItemSelect.Add([&](const std::string& name) { chosen += name + "$;"; });
    list.AddOption("Alpha", "Alpha" + UICategory::EmptySpace(5) + "3/16");
    // The name is taken already, so this option must not appear. Names identify options, and a
    // click on "Alpha     3/16" reports plain "Alpha".
    list.AddOption("Alpha", "a second one");
    list.AddOption("Beta", "Beta");
    list.AddItem("Fence", nullptr, 12);
    Play("see \"$12\"\nclick \"Beta\"\nclick \"Fence\"\nclick \"Alpha     3/16\"\ngone \"a second one\"");
    EXPECT_EQ(chosen, "Beta;Fence$;Alpha;");
    // Selecting nothing must not call the listeners.
    list.SelectOption({});
    EXPECT_EQ(chosen, "Beta;Fence$;Alpha;");
    list.ClearOptions();
    Play("see \"There is nothing here yet\"\ngone \"Beta\"");
}

TEST_F(Screens, ChatWhileTheGameGoesOn) {
    ChatBox& chat = stage.Create("Chat").Add<ChatBox>();
    std::vector<std::string> said;
    chat.OnLine.Add([&](const std::string& line) { said.push_back(line); });
    // One line of all this may be said. The spaces round it are cut off, Return does nothing while
    // the chat is closed, an empty line isn't sent, and Escape throws away what was typed.
    Play(
        "press T\ntype \" to the station \"\npress Return\ngone \"Say something\"\npress Return\n"
        "press T\npress Return\npress T\ntype \"not this\"\npress Escape\ngone \"not this\"");
    EXPECT_EQ(said, std::vector<std::string>{"to the station"});
    EXPECT_TRUE(Attention::IsFree());
    // Whoever picks up the pad in the middle of a line goes on with it.
    Play("press T\ntype \"o\"\npad South\npad to \"k\"\npad South\npad RightTrigger\ngone \"Say something\"");
    // The o came from the keyboard and the k from the pad, and the trigger sent both as one line.
    EXPECT_EQ(said.back(), "ok");
    EXPECT_TRUE(Attention::IsFree());
    for (int i = 1; i <= 301; ++i) chat.AppendMessage(fmt::format("line {}.", i));
    Play("see \"line 301.\"\nsee \"line 2.\"\ngone \"line 1.\"\nwait 9.9\ngone \"line 301.\"");
}

}  // namespace
}  // namespace game
