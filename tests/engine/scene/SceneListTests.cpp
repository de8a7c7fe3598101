/*
 * Checks scene changes requested through Scenes. A request is carried out by a later stage frame
 * and not at once, so the tests call Frame() and compare what was told in it. Usher and the
 * OnSceneLoaded handler add to the shared list told, and Frame() hands it over and empties it.
 */
#include "engine/scene/Scenes.h"

#include "engine/scene/Describe.h"
#include "tests/engine/scene/TestContent.h"

namespace engine {

namespace {
std::vector<std::string> told;
}

struct Usher : Component {
    void OnCreate() override { told.push_back(Name() + " created"); }
    void OnStart() override { told.push_back(Name() + " started"); }
    // Creates an object in the middle of the teardown; it must vanish with the old scene, which
    // the first test checks by looking for Ashes.
    void OnDestroy() override {
        told.push_back(Name() + " destroyed");
        GetStage().Create("Ashes");
    }
};
COMPONENT(Usher) {}

namespace {

using testing::ElementsAre;

struct SceneChanges : TestContent {
    SceneChanges() : TestContent(StageMode::Playing) {
        // Indices count from 0 and include the empty entry: Menu 0, Games/Town 2, Other/Town 4.
        // "Town" fits two entries, and the first test expects 2. Lost is listed but has no file.
        Write("Scenes.asset", "SceneList\n  scenes\n    - Menu\n    - \"\"\n    - Games/Town\n    - Lost\n    - Other/Town\n");
        Write("Menu.scene", "object \"Menu\"\n  Usher\n");
        Write("Games/Town.scene", "object \"Town\"\n  Usher\n");
        stage->LoadScene("Menu");
        // Added after Menu is loaded, so Menu is not told as loaded. The frame that follows lets
        // it start and clears the list, which outlives single tests.
        stage->OnSceneLoaded.Add([](Scene& scene) { told.push_back(scene.Name() + " loaded"); });
        Frame();
    }
    std::vector<std::string> Frame() {
        stage->Frame();
        return std::exchange(told, {});
    }
};

TEST_F(SceneChanges, TheOldSceneIsGoneBeforeTheNewOneWakes) {
    stage->Keep(stage->Create("Session"));
    Scenes::Load("Town")->OnDone.Add([] { told.push_back("done"); });
    EXPECT_THAT(told, ElementsAre());
    EXPECT_THAT(Frame(), ElementsAre("Menu destroyed", "Town created", "Town loaded", "done", "Town started"));
    EXPECT_EQ(Scenes::IndexOf(stage->ActiveScene().Name()), 2);
    EXPECT_TRUE(stage->Find("Session"));
    EXPECT_FALSE(stage->Find("Ashes"));
}

TEST_F(SceneChanges, AHeldLoadWaitsAndTheMenuGoesAfterIt) {
    const auto load = Scenes::Load(2, LoadMode::Beside);
    load->IsHeld = true;
    for (int i = 0; i < 3; ++i) EXPECT_THAT(Frame(), ElementsAre());
    EXPECT_EQ(load->Progress, 0.9f);
    load->IsHeld = false;
    EXPECT_THAT(Frame(), ElementsAre("Town created", "Town loaded", "Town started"));
    EXPECT_TRUE(load->IsDone && load->Progress == 1);
    EXPECT_EQ(stage->ActiveScene().Name(), "Menu");

    std::shared_ptr<SceneChange> second;
    // The second request is made while the first one finishes, so it gets a frame of its own
    // below.
    Scenes::Unload(Scenes::StartMenu)->OnDone.Add([&] { second = Scenes::Unload(Scenes::LoadingScreen); });
    EXPECT_THAT(Frame(), ElementsAre("Menu destroyed"));
    Frame();
    EXPECT_TRUE(second->IsDone) << "although it was not open";
}

TEST_F(SceneChanges, AnUnknownSceneIsOneErrorLine) {
    const LogCapture log;
    // Each call must give nothing for || to reach the next, so all six run and leave six error
    // lines. Names are case-sensitive, 1 is the empty entry and 5 lies one past the end.
    EXPECT_FALSE(Scenes::Load("town") || Scenes::Load("") || Scenes::Load("Lost"));
    EXPECT_FALSE(Scenes::Load(-1) || Scenes::Load(1) || Scenes::Load(5));
    EXPECT_THAT(Frame(), ElementsAre());
    EXPECT_EQ(log.Count(LogLevel::Error), 6);
}

TEST_F(SceneChanges, ALoadEndsWithItsStage) {
    Scenes::Load("Town");
    stage.reset();
    stage = std::make_unique<Stage>();
    // Drops what the old stage told while it went down, so that only a load leaking into the new
    // stage could show up.
    told.clear();
    EXPECT_THAT(Frame(), ElementsAre());
}

}  // namespace
}  // namespace engine
