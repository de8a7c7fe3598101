/*
 * Plays the main menu like a player would, with short scripts of clicks, keys and pad buttons, and
 * checks the assets, the stored preferences and the active scene. The fixture writes the menu's
 * entries as small asset files and restarts the game to have them read. From then on a Restart
 * stands for leaving and coming back: edits survive it only through Preferences. Restart with a
 * scene name goes straight to that scene, without the menu. The slider test at the end needs no
 * game.
 */
#include "StartedGame.h"

#include "city/start/ConfigItems.h"
#include "city/start/MainMenuSceneSelectionController.h"
#include "engine/base/Log.h"
#include "engine/input/Input.h"
#include "engine/input/Look.h"
#include "engine/net/Friends.h"
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/storage/Preferences.h"
#include "engine/ui/OnScreen.h"

namespace city {
namespace {

// The menu shows the names as words, LightRain as "Light rain", and does not offer Custom. That
// leaves Referee a single choice, and so it gets no row at all.
enum class Weather { Dry, LightRain, Custom };
enum class Referee { BuiltIn, Custom };

struct RaceRules : SettingsAsset {
    int cars = 20, winners = 3;
    float grip = 0.1f, boost = 2, ice = 0;
    bool hasBoost = false, secret = false;
    Weather weather = Weather::Dry;
    Referee referee = Referee::BuiltIn;

    // Only ever lowers the number: with 2 cars 3 winners become 2, and more cars later do not
    // bring the third one back.
    void LimitWinners() { winners = std::min(winners, cars); }
};
// The names given here are the keys for ShowIf and for the stored edits, while a label changes
// only what is on screen: "Turbo" is stored as hasBoost.
ASSET(RaceRules) {
    field("cars", &RaceRules::cars).Range(2, 50).Help("How many start").OnChange<&RaceRules::LimitWinners>();
    field("winners", &RaceRules::winners).Range(1, 3);
    field("grip", &RaceRules::grip).Range(0, 1);
    field("ice", &RaceRules::ice).Range(0, 0.25).Unit("share");
    field("hasBoost", &RaceRules::hasBoost).Label("Turbo");
    field("boost", &RaceRules::boost).Unit("s").ShowIf("hasBoost");
    field("weather", &RaceRules::weather);
    field("referee", &RaceRules::referee);
    field("secret", &RaceRules::secret).Hidden();
}

struct StartMenu : StartedGame {
    StartMenu() {
        for (const char* name : {"Day.asset", "Night.asset", "Practice.asset"}) Write(name, "RaceRules\n");
        // Has no scene name and stands between the two usable entries on purpose: Yard is the
        // second that can be chosen but the third in the list, so mixing up the two ways of
        // counting shows.
        Write("Unnamed.asset", "LoadSceneDataConfig\n");
        Write("Race.asset", R"(LoadSceneDataConfig
  sceneName "RaceTrack"
  configDataDictionary
    - "Day" = @Day.asset
    - "Night" = @Night.asset
)");
        Write("Yard.asset", R"(LoadSceneDataConfig
  sceneName "Yard"
  description "A place to practise"
  configDataDictionary
    - "Practice" = @Practice.asset
)");
        WriteMenu("loadSceneDataConfigs @Race.asset @Unnamed.asset @Yard.asset");
        Restart();
    }

    static RaceRules& Rules(std::string_view path = "Day") { return *Assets::Load<RaceRules>(path); }
    // Finds the row by its label as shown, unit included, like "Ice (%)". Return makes the typed
    // text count.
    bool Type(std::string_view row, std::string_view text) {
        return Game->Play(fmt::format("type \"{}\" \"{}\"\npress Return", row, text));
    }
};

TEST_F(StartMenu, EditsOutlastARestartAndResetTakesBackOneTab) {
    // Cars is edited twice so that Reset has to find the 20 from before the first edit, not the 12
    // in between. The long fraction must come back as exactly the same float.
    ASSERT_TRUE(Type("Cars", "12") && Type("Cars", "10") && Type("Grip", "0.33333334"));
    ASSERT_TRUE(Game->Play("click \"Weather\"\nclick \"Light rain\"\nclick \"Night\"\nclick \"Turbo\"\nclick \"Day\""));

    Restart();
    EXPECT_EQ(Rules().cars, 10);
    EXPECT_EQ(Rules().grip, 0.33333334f);
    EXPECT_EQ(Rules().weather, Weather::LightRain);
    EXPECT_TRUE(Rules("Night").hasBoost) << "also of a tab that is not shown";
    ASSERT_TRUE(Game->Play("see \"Day is edited\"\nclick \"Reset\"\ngone \"Day is edited\"\nsee \"Night is edited\""));
    EXPECT_EQ(Rules().cars, 20);
    EXPECT_EQ(Rules().grip, 0.1f);
    EXPECT_EQ(ui::WhyNotClickable(*ui::FindElement("Reset")), "is disabled");
    // After the reset of Day only Night's edit is stored, together with the value it had before.
    EXPECT_EQ(Preferences::GetText("PlayerMenuSettingsKey"),
              R"({"SelectedSceneIndex":0,"SelectedToolbarIndex":0,"Params":{"keys":["Night:hasBoost"],"values":[{"ConfigName":)"
              R"("Night","ParamName":"hasBoost","InitialValue":"false","Value":"true"}]},"ConfigKeys":["Night"]})");

    Restart("Yard");
    EXPECT_FALSE(Rules("Night").hasBoost) << "edits count only after the menu has run";
    Restart();
    // A second click on Turbo brings back the initial value, and with it the tab no longer counts
    // as edited.
    EXPECT_TRUE(Game->Play("see \"Night is edited\"\nclick \"Night\"\nclick \"Turbo\"\ngone \"Night is edited\""));
}

TEST_F(StartMenu, JoinsAFriendOnlyInTheGameWhereThatWasChosen) {
    // Static, so each entry is made once and lasts until the program ends.
    static const SharedGameEntry relay({"RelayRace", "relay", 1}), duel({"Duel", "duel", 2});
    for (const char* scene : {"RelayRace", "Duel"})
        Write(fmt::format("{}.asset", scene), fmt::format("LoadSceneDataConfig\n  sceneName \"{}\"\n", scene));
    WriteMenu("loadSceneDataConfigs @RelayRace.asset @Duel.asset");
    Restart();
    // Each game keeps its own choice: Duel does not show the line, and it is back on return to the
    // relay race.
    EXPECT_TRUE(Game->Play(R"script(
        gone "Friend's line"
        click "Join a friend"
        see "Friend's line"
        click "Duel"
        gone "Friend's line"
        click "Relay race"
        see "Friend's line"
        click "Play here"
        gone "Friend's line")script"));
}

TEST_F(StartMenu, RowsFollowTheirDescriptions) {
    EXPECT_TRUE(Game->Play(R"script(
        gone "Secret"
        gone "Boost (s)"
        click "Turbo"
        see "Boost (s)"
        mouse "Cars"
        see "How many start"
        gone "Referee"
        click "Weather"
        see "Light rain"
        gone "Custom"
        press Escape)script"));
    // Typed numbers are rounded and brought into the range 2 to 50: 999 gives 50, 7.2 gives 7 and
    // -3 gives 2. The last must stay last, as its 2 cars are what lowers the winners to 2.
    for (const auto& [typed, cars] : {std::pair{"999", 50}, {"7.2", 7}, {"-3", 2}}) {
        ASSERT_TRUE(Type("Cars", typed));
        EXPECT_EQ(Rules().cars, cars);
    }
    EXPECT_EQ(Rules().winners, 2);
    // A share is typed in percent: 30 means 0.3 and is cut to the limit of 0.25, while 7 gives
    // 0.07.
    ASSERT_TRUE(Type("Ice (%)", "30"));
    EXPECT_EQ(Rules().ice, 0.25f);
    ASSERT_TRUE(Type("Ice (%)", "7") && Game->Play("see \"7\""));
    EXPECT_EQ(Rules().ice, 0.07f);
    ASSERT_TRUE(Game->Play("click \"Reset\""));
    EXPECT_EQ(Rules().winners, 3) << "what a rule has changed comes back too";
}

TEST_F(StartMenu, ThePlayersOwnSettingsHoldInEveryScene) {
    Write("Settings.asset", "PersonalSettings\n");
    Write("Yard.asset", "LoadSceneDataConfig\n  sceneName \"Yard\"\n  configDataDictionary\n    - \"You\" = @Settings.asset\n");
    Restart();
    ASSERT_TRUE(Game->Play("click \"Yard\""));
    ASSERT_TRUE(Type("Mouse speed (%)", "200") && Type("Volume (%)", "50") && Game->Play("click \"Invert look\""));
    ASSERT_TRUE(Game->Play("click \"Quality: Beautiful\"\nsee \"Quality: Fantastic\""));
    // The menu does not run here, and still the settings hold, unlike the race rules, whose edits
    // wait for the menu.
    Restart("RaceTrack");
    Input::Current().MoveMouse({3, 1});
    // At 200 % a step of the mouse counts 0.2, so 3 and 1 give 0.6 and 0.2, the second turned
    // round by the inverted look.
    EXPECT_LT(glm::distance(LookMotion(Input::Current()), Vec2(0.6f, -0.2f)), 1e-5f);
    EXPECT_EQ(Preferences::GetFloat("MasterVolume"), 0.5f);

    Restart();
    ASSERT_TRUE(Game->Play("click \"Yard\"\nsee \"You is edited\"\nclick \"Reset\"\ngone \"You is edited\""));
    EXPECT_EQ(Preferences::GetFloat("MasterVolume"), 1);
    // The menu has no edit of its own for this, so it must notice by the value that the volume
    // differs, and Reset must still lead to 1.
    Preferences::SetFloat("MasterVolume", 0.3f);  // in the middle of a game
    Restart();
    EXPECT_TRUE(Game->Play("see \"You is edited\"\nclick \"Reset\""));
    EXPECT_EQ(Preferences::GetFloat("MasterVolume"), 1);
    EXPECT_EQ(Preferences::GetInt("QualityLevel"), 4);
}

TEST_F(StartMenu, LeadsFromTheListToLoadByKeys) {
    // Two steps down lead to Yard, whose only tab is Practice. Return chooses it and moves the
    // focus on to Load.
    EXPECT_TRUE(Game->Play("press Down\npress Down\npress Return\nsee \"Practice\""));
    EXPECT_TRUE(ui::FindElement("Load")->Get<ui::Button>()->HasFocus());
}

// With a pad, coming to an entry is enough to show it, and South starts it without a way over
// Load.
TEST_F(StartMenu, APadShowsEachEntryThatItComesToAndStartsIt) {
    EXPECT_TRUE(Game->Play("see \"Cars\"\npad Down\npad Down\nsee \"Practice\"\npad South\nsee \"Loading\""));
}

TEST_F(StartMenu, LoadsTheChosenEntryBehindAnUnnamedOne) {
    // Night is the second tab of its entry, but Yard has only one. The rows seen after the restart
    // show that a remembered tab does no harm there.
    ASSERT_TRUE(Game->Play("click \"Night\"\nsee \"A place to practise\"\nclick \"Yard\""));
    Restart();
    EXPECT_TRUE(Game->Play("see \"Cars\"\nclick \"Load\"\nsee \"Loading\"\ngone \"Loading\""));
    ASSERT_EQ(Game->Stage.Find("Menu"), nullptr);
    EXPECT_EQ(Game->Stage.ActiveScene().Name(), "Yard");
}

TEST_F(StartMenu, EscapeAsksBeforeTheGameEndsAndLeadsBackFromALoad) {
    EXPECT_TRUE(Game->Play("press Escape\nsee \"Leave the game?\"\npress Escape\ngone \"Leave the game?\""));
    // Escape during a load leads back to the menu instead of asking about leaving the game.
    EXPECT_TRUE(Game->Play(R"(
        click "Load"
        see "Loading"
        press Escape
        see "Back to the menu"
        see "Reset"
        gone "Loading")"));
    EXPECT_NE(Game->Stage.Find("Menu"), nullptr);
}

TEST_F(StartMenu, OpensWhateverWasStored) {
    const LogCapture log;
    // Broken text, wrong types, indices beyond both ends, the index of the unnamed entry, and
    // edits with a value that is no number or a field that does not exist. In each case the menu
    // opens with 20 cars and logs no error.
    for (const char* stored :
         {"{", "[]", R"({"SelectedSceneIndex":"two"})", R"({"SelectedSceneIndex":9,"SelectedToolbarIndex":9})",
          R"({"SelectedSceneIndex":-1,"SelectedToolbarIndex":-1})", R"({"SelectedSceneIndex":1})",
          R"({"Params":{"keys":["Day:cars","Day:gone"],"values":[{"Value":"many"},{"Value":"1"}]}})"}) {
        Preferences::SetText("PlayerMenuSettingsKey", stored);
        Restart();
        EXPECT_TRUE(ui::IsOnScreen("Race track") && ui::IsOnScreen("Cars")) << stored;
        EXPECT_EQ(Rules().cars, 20) << stored;
    }
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

TEST(SliderRange, ReachesBothEndsAndTheSmallValuesOfAWideRange) {
    // On an even scale the step from 100 to 200 would take a thousandth of the slider; here it
    // must take more than a twentieth. The values start at 0, for which a plain logarithm has no
    // place, and each has to come back exactly.
    const SliderRange cars{.Min = 0, .Max = 100'000, .WholeNumbers = true, .IsLogarithmic = true};
    for (const float value : {0.0f, 1.0f, 7.0f, 200.0f, 1500.0f, 100'000.0f})
        EXPECT_EQ(cars.ValueAt(cars.PlaceOf(value)), value);
    EXPECT_GT(cars.PlaceOf(200) - cars.PlaceOf(100), cars.PlaceOf(cars.Max) / 20);
    // Without whole numbers a range from 0 to 1 is rounded to hundredths.
    EXPECT_EQ((SliderRange{.Min = 0, .Max = 1}.ValueAt(0.4321f)), 0.43f);
    EXPECT_EQ((SliderRange{.Min = 1, .Max = 3, .WholeNumbers = true}.ValueAt(2.2f)), 2);
}

}  // namespace
}  // namespace city
