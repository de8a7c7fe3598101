/*
 * Checks that what a component builds in code during loading joins its scene, wakes with it and
 * goes with it. VillageBuilder makes a Well and an asset, then loads Huts below its own object.
 * Recorder notes calls in one shared list, so the tests compare the order of building, waking and
 * other events directly.
 */
#include "engine/scene/SceneBuilder.h"

#include "Recorder.h"
#include "TestContent.h"
#include "engine/scene/Describe.h"

namespace engine {

struct VillageSettings : SettingsAsset {};
ASSET(VillageSettings) {}

struct VillageBuilder : SceneBuilder {
    bool fails = false;
    Ref<VillageSettings> Settings;

    void BuildScene() override {
        GetStage().Create("Well").Add<Recorder>();
        Settings = Assets::Create<VillageSettings>("Village");
        // The throw comes when the Well exists but the huts do not, so the failure test expects a
        // Well that wakes and no Hut.
        if (fails) throw std::runtime_error("no water");
        GetStage().LoadBelow("Huts", Owner());
        Recorder::Calls.push_back("built");
    }
};
COMPONENT(VillageBuilder) { field("fails", &VillageBuilder::fails); }

namespace {

using testing::ElementsAre;

struct SceneBuilding : TestContent {
    SceneBuilding() : TestContent(StageMode::Playing) {
        // Of the three builders in these two files one may build: the first test expects a single
        // "built", so Ruin's inactive one and the Hut's, which comes through LoadBelow, must stay
        // quiet.
        Write("Village.scene",
              "object \"Village\"\n  Recorder\n  VillageBuilder\nobject \"Ruin\" inactive\n  VillageBuilder\n");
        Write("Huts.scene", "object \"Hut\"\n  Recorder\n  VillageBuilder\n");
        Recorder::TakeCalls();
    }
};

TEST_F(SceneBuilding, WhatIsBuiltWakesWithItsSceneAndGoesWithIt) {
    Scene& menu = stage->CreateScene("Menu");
    stage->OnSceneBuilt.Add([](Scene&) { Recorder::Calls.push_back("baked"); });
    Scene* village = stage->LoadScene("Village");
    EXPECT_THAT(Recorder::TakeCalls(), ElementsAre("built", "baked", "create Village", "enable Village", "create Hut",
                                                   "enable Hut", "create Well", "enable Well"));
    EXPECT_EQ(stage->Find("Well")->GetScene(), village);
    EXPECT_EQ(&stage->ActiveScene(), &menu);

    const LogCapture log;
    // A file with both the Well and its builder would give two Wells on the next load.
    EXPECT_FALSE(stage->SaveScene(*village, "Twice"));

    const Ref<VillageSettings> settings = stage->FindFirst<VillageBuilder>()->Settings;
    ASSERT_TRUE(settings);
    stage->UnloadSceneNow(*village);
    EXPECT_FALSE(stage->Find("Well"));
    EXPECT_FALSE(settings);
}

TEST_F(SceneBuilding, AFailureIsLoggedAndTheStagePlaysOn) {
    Write("Dry.scene", "object \"Dry\"\n  VillageBuilder\n    fails true\n");
    const LogCapture log;
    EXPECT_TRUE(stage->LoadScene("Dry"));
    EXPECT_EQ(log.Count(LogLevel::Error), 1);
    EXPECT_TRUE(stage->IsPlaying());
    EXPECT_THAT(Recorder::TakeCalls(), ElementsAre("create Well", "enable Well"));
}

}  // namespace
}  // namespace engine
