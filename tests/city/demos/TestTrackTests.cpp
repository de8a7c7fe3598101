#include "city/core/Trackers.h"
#include "city/demos/track/VehicleCustomSpawner.h"
#include "city/traffic/Components.h"
#include "engine/base/Log.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"
#include "engine/input/Input.h"
#include "engine/physics/Components.h"
#include "engine/render/MeshComponents.h"
#include "engine/render/MeshRenderer.h"
#include "engine/storage/Preferences.h"
#include "engine/ui/OnScreen.h"

#include <gtest/gtest.h>

namespace city {
namespace {

struct TestTrack : testing::Test {
    TestTrack() {
        Preferences::Remove("CustomVehicleHint");  // a first visit
        World::CreateDefault();
        Stage.LoadScene("Scenes/TestTrack");
        Loop.Frame();
        Spawner = Stage.FindFirst<VehicleCustomSpawner>();
    }
    ~TestTrack() override { World::DisposeDefault(); }

    EntityManager& Entities() { return World::Default().Entities(); }
    LocalTransform Car() { return Entities().Get<LocalTransform>(Spawner->SpawnedEntity()); }
    void Run(float seconds) {
        for (int i = 0; i < seconds * 60; ++i) Loop.Frame();
    }

    engine::Stage Stage;
    FrameLoop Loop{Stage};
    Ref<VehicleCustomSpawner> Spawner;
};

TEST_F(TestTrack, TheCarDrivesAndGoesBackToItsPlace) {
    const Vec3 start = Spawner->spawnpoints[0]->Position();
    Input& hands = Input::Current();
    hands.Press(Key::W);
    Run(2);
    EXPECT_LT(Distance(Car().Position, start), 0.5f) << "it waits until the greeting is read";
    hands.Press(Key::Return);
    Run(5);
    EXPECT_GT(Distance(Car().Position, start), 20);
    hands.Release(Key::W);
    hands.Press(Key::Backspace);
    Run(0.1f);
    hands.Release(Key::Backspace);
    Run(1);
    EXPECT_LT(Distance(Car().Position, start), 0.5f) << "it stands";
}

TEST_F(TestTrack, CratesStandAgainWhenTheCarGoesBack) {
    const auto places = [&] {
        std::vector<Vec3> crates;
        Query<const LocalTransform, On<BodyVelocity>, Absent<VehicleInputReader>>(Entities())
            .Each([&](const LocalTransform& at) { crates.push_back(at.Position); });
        return crates;
    };
    const auto farthestFrom = [&](const std::vector<Vec3>& before) {
        const std::vector<Vec3> now = places();
        float farthest = 0;
        for (size_t i = 0; i < before.size(); ++i) farthest = std::max(farthest, Distance(now.at(i), before[i]));
        return farthest;
    };
    Run(0.1f);
    const std::vector<Vec3> stacked = places();
    ASSERT_GT(stacked.size(), 10u);
    Input& hands = Input::Current();
    hands.Press(Key::Return);
    Spawner->SpawnNext(4);
    hands.Press(Key::W);
    Run(10);
    EXPECT_GT(farthestFrom(stacked), 3);
    hands.Release(Key::W);
    Spawner->SpawnNext(0);
    Run(2);
    EXPECT_LT(farthestFrom(stacked), 0.1f);
}

TEST_F(TestTrack, EscapeClosesTheGreetingAndOnlyThenLeaves) {
    const auto press = [&] {
        Input::Current().Press(Key::Escape);
        Run(0.1f);
        Input::Current().Release(Key::Escape);
        Run(0.5f);
        return !Spawner;
    };
    Run(0.5f);
    EXPECT_FALSE(press());
    EXPECT_FALSE(ui::IsOnScreen("The test track"));
    EXPECT_TRUE(press());
}

TEST_F(TestTrack, ChangesPlacesAndCarsInTurn) {
    const auto model = [&] { return Entities().Get<MeshReference>(Spawner->SpawnedEntity()).Mesh; };
    const MeshId first = model();
    Spawner->SpawnNext(-1);
    EXPECT_EQ(Car().Position, Spawner->spawnpoints.back()->Position());
    Spawner->SpawnNextVehicle();
    EXPECT_NE(model(), first);
    EXPECT_EQ(Car().Position, Spawner->spawnpoints.back()->Position());
    Loop.Frame();
    EXPECT_EQ((Query<On<VehicleInputReader>>(Entities()).Count()), 1);
    Spawner->SpawnNext(1);
    EXPECT_EQ(Car().Position, Spawner->spawnpoints.front()->Position());
    for (int i = 0; i < 7; ++i) Spawner->SpawnNextVehicle();
    EXPECT_EQ(model(), first);

    Spawner->spawnpoints.clear();
    const LogCapture log;
    Spawner->SpawnNext(1);
    Spawner->SpawnNextVehicle();
    EXPECT_EQ(log.Count(LogLevel::Error), 2);
}

// 3 s at full throttle.
TEST_F(TestTrack, ABusIsSlowerThanASaloon) {
    Input& hands = Input::Current();
    hands.Press(Key::Return);
    Run(0.1f);
    hands.Release(Key::Return);
    const auto speed = [&] {
        Run(0.5f);
        hands.Press(Key::W);
        Run(3);
        hands.Release(Key::W);
        return Entities().Get<SpeedComponent>(Spawner->SpawnedEntity()).Value;
    };
    const float saloon = speed();
    for (int i = 0; i < 7; ++i) Spawner->SpawnNextVehicle();
    EXPECT_GT(saloon, 1.4f * speed());
}

TEST_F(TestTrack, ATreeStopsTheCar) {
    const SceneObject* tree = nullptr;  // of the first row
    for (const MeshRenderer* each : Stage.FindAll<MeshRenderer>()) {
        const SceneObject& one = each->Owner();
        if (each->mesh == "Linden" && (!tree || one.Position().z < tree->Position().z)) tree = &one;
    }
    ASSERT_TRUE(tree);
    Spawner->spawnpoints[0]->SetPosition(tree->Position() - Forward * 20.0f);
    Spawner->SpawnNext(0);
    Input& hands = Input::Current();
    hands.Press(Key::Return);
    hands.Press(Key::W);
    Run(5);
    EXPECT_NEAR(Car().Position.z, tree->Position().z - 3, 2);
}

TEST(TestTrackWithACar, TheCarOfTheSceneIsTakenOver) {
    World::CreateDefault();
    {
        Stage stage;
        FrameLoop loop(stage);
        stage.LoadScene("Scenes/TestTrack");
        EntityManager& entities = World::Default().Entities();
        const Entity car = entities.Create(LocalTransform(), VehicleInputReader(), TrafficTag(), HasSoundTag());
        loop.Frame();
        EXPECT_EQ(stage.FindFirst<VehicleCustomSpawner>()->SpawnedEntity(), car);
        EXPECT_TRUE(entities.Has<PlayerTag>(car) && entities.Has<HasSoundTag>(car));
        EXPECT_FALSE(entities.Has<TrafficTag>(car));
    }
    World::DisposeDefault();
}

}  // namespace
}  // namespace city
