/*
 * Tests the way from one scene to the next: by the menu, whose bootstrapper injects settings into
 * the new scene, and by a SceneService. The fixture writes small scene and asset files, and
 * Restart runs the game on them. The tests then step frames and look at the open scenes, at the
 * log and at what the probe components have recorded.
 */
#include "StartedGame.h"

#include "city/core/ConfigInject.h"
#include "city/core/SceneBootstrap.h"
#include "city/start/MainMenuSceneSelectionController.h"
#include "city/start/SceneService.h"
#include "city/start/loading/LoadingScreen.h"
#include "engine/base/Log.h"
#include "engine/entities/EntityManager.h"
#include "engine/scene/Describe.h"

#include <gmock/gmock.h>

namespace city {
namespace {

// Its start-up takes ten frames.
struct SlowBootstrap : SceneBootstrapBase {
    int starts = 0, frames = 0;

    void StartInitilization() override { ++starts; }
    float Progress() const override { return static_cast<float>(frames) / 10; }
    // Stays at 0 until started; a second start would make it grow by 2 a frame.
    void OnFrame() override { frames += starts; }
};
COMPONENT(SlowBootstrap) { field.Order(-10000); }

struct Purse : Component, IConfigInject, Installer {
    std::vector<std::string> calls;

    void InjectConfig(SettingsAsset& config) override {
        // Thrown before the call is recorded, so a refused config leaves no trace in calls.
        if (config.Name() == "Forged") throw std::runtime_error("this money is forged");
        calls.push_back(config.Name());
    }
    void InstallBindings(Services&) override { calls.push_back("bind"); }
};
COMPONENT(Purse) {}

struct SceneChanges : StartedGame {
    SceneChanges() {
        for (const char* name : {"Desktop.asset", "Phone.asset", "Forged.asset"}) Write(name, "GameConfig\n");
        std::string entry = "LoadSceneDataConfig\n  sceneName \"RaceTrack\"\n  configDataDictionary\n";
        int order = 0;
        // Three orders that must fail come before the one that must work, so a failure that
        // stopped the rest would show. Only the fourth has settings for mobile.
        for (const auto& [target, config] :
             {std::pair{"Nobody", "Desktop"}, {"DataSaver", "Desktop"}, {"Purse", "Forged"}, {"Purse", "Desktop"}}) {
            ++order;
            Write(fmt::format("Order{}.asset", order),
                  fmt::format("ConfigInjectorData\n  TargetScript \"{}\"\n  ConfigPC @{}.asset\n", target, config) +
                      (order == 4 ? "  ConfigMobile @Phone.asset\n" : ""));
            entry += fmt::format("    - \"Tab {0}\" = @Order{0}.asset\n", order);
        }
        Write("Race.asset", entry);
        WriteMenu("loadSceneDataConfigs @Race.asset");
    }

    std::vector<std::string> OpenScenes() const {
        std::vector<std::string> names;
        // The names come in the order of this list, not in that of opening.
        for (const char* name : {"StartMenu", "Loading", "RaceTrack", "Yard"})
            if (Scenes::FindOpen(name)) names.push_back(name);
        return names;
    }
    // Needs a running game, so Restart comes first.
    SceneService& AddService() { return Game->Stage.Create("Door").Add<SceneService>(); }

    LogCapture Log;
};

using testing::ElementsAre;

TEST_F(SceneChanges, TheMenuInjectsBeforeInstallersBindAndFollowsTheStartUp) {
    Write("Scenes/RaceTrack.scene", "object \"Track\"\n  Purse\n  SlowBootstrap\n");
    Restart();
    ASSERT_TRUE(Game->Play("click \"Load\"\nsee \"Loading\""));
    std::vector<float> bar;
    // A screen that never closes ends the loop after 100 frames; "Loading" is then still among the
    // open scenes and fails the test below.
    for (int frame = 0; frame < 100 && LoadingScreen::Instance(); ++frame, Game->Frames(1))
        bar.push_back(LoadingScreen::Instance()->sliderImage->fill);
    EXPECT_TRUE(std::ranges::is_sorted(bar));
    EXPECT_THAT(bar, testing::Contains(testing::FloatEq(0.8f)));
    EXPECT_THAT(OpenScenes(), ElementsAre("RaceTrack"));
    EXPECT_EQ(Game->Stage.Find("Bootstrapper"), nullptr);
    EXPECT_EQ(Game->The<SlowBootstrap>().starts, 1);
    EXPECT_THAT(Game->The<Purse>().calls, ElementsAre("Desktop", "bind"));
    EXPECT_TRUE(Log.Contains("GameBootstrapper. Config type not found. Target: Nobody"));
    EXPECT_TRUE(Log.Contains("GameBootstrapper. Config not found. Target: DataSaver"));
    EXPECT_TRUE(Log.Contains("this money is forged"));
}

TEST_F(SceneChanges, ASceneWithoutABootstrapGetsTheMobileSettingsOnce) {
    Write("Scenes/RaceTrack.scene", "object \"Track\"\n  Purse\n");
    WriteMenu("forceMobileConfigs true\n    loadSceneDataConfigsMobile @Race.asset");
    Restart();
    ASSERT_TRUE(Game->Play("click \"Load\"\nsee \"Loading\"\ngone \"Loading\""));
    // Without a bootstrap in the scene, the settings arrive after the binding. Phone comes from
    // Order4, the only one with a ConfigMobile.
    EXPECT_THAT(Game->The<Purse>().calls, ElementsAre("bind", "Phone"));
}

TEST_F(SceneChanges, AnUnknownSceneChangesNothing) {
    Write("Race.asset", "LoadSceneDataConfig\n  sceneName \"Nowhere\"\n");
    Restart();
    SceneService& service = AddService();
    service.LoadScene("Nowhere");
    service.LoadScene(-1);
    service.LoadScene(99);
    Game->The<MainMenuSceneSelectionController>().OnSceneLoad(*Assets::Load<LoadSceneDataConfig>("Race"));
    Game->Frames(60);
    // One for each request: an unknown name, two numbers outside the list of four scenes, and the
    // menu's own entry.
    EXPECT_EQ(Log.Count(LogLevel::Error), 4);
    EXPECT_THAT(OpenScenes(), ElementsAre("StartMenu"));

    // A refused request must not block the next one.
    service.LoadScene("Yard");
    Game->Frames(60);
    EXPECT_THAT(OpenScenes(), ElementsAre("Yard"));
}

TEST_F(SceneChanges, ACityThatCannotBeBuiltLeadsBackToTheMenu) {
    Write("Scenes/RaceTrack.scene", "object \"City\"\n  CityBuilder\n");
    Restart();
    ASSERT_TRUE(Game->Play("click \"Load\""));
    Game->Frames(120);
    EXPECT_TRUE(Log.Contains("it names no plan"));
    EXPECT_THAT(OpenScenes(), ElementsAre("StartMenu"));
}

TEST_F(SceneChanges, ADoorRenewsTheWorldOnceAndEndsAPause) {
    Restart("Yard");
    const Entity old = World::Default().Entities().Create();
    Game->Stage.Time.Scale = 0;
    const Ref<SceneService> door = AddService();
    int unloads = 0;
    // Counts only calls made while the old entity exists, so 1 means that the event came before
    // the world was renewed.
    door->OnSceneUnloaded.Add([&] { unloads += World::Default().Entities().Exists(old); });
    door->LoadScene("RaceTrack");
    Game->Frames(2);
    // The change to RaceTrack is under way, so this request and the next are dropped, without an
    // error in the log.
    door->LoadScene(0);
    AddService().LoadScene("Yard");
    Game->Frames(60);
    EXPECT_EQ(unloads, 1);
    EXPECT_THAT(OpenScenes(), ElementsAre("RaceTrack"));
    EXPECT_FALSE(World::Default().Entities().Exists(old));
    // The Ref is empty because the door went with its scene.
    EXPECT_FALSE(door);
    EXPECT_EQ(Game->Stage.Time.Scale, 1);
    EXPECT_EQ(Log.Count(LogLevel::Error), 0);
}

TEST_F(SceneChanges, ALoadingSceneWithoutItsBarOnlyDelays) {
    // Replaces the loading screen that the fixture copied. The lack of a bar costs one error, and
    // the menu still opens.
    Write("Scenes/Loading.scene", "object \"Nothing\"\n");
    Restart("Yard");
    SceneService::LeaveToMenu();
    Game->Frames(6 * 60);
    EXPECT_EQ(Log.Count(LogLevel::Error), 1);
    EXPECT_THAT(OpenScenes(), ElementsAre("StartMenu"));
}

}  // namespace
}  // namespace city
