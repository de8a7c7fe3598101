#include "Hands.h"
#include "city/core/WorldInteractView.h"
#include "city/npc/ChaserController.h"
#include "city/pedestrians/Components.h"
#include "city/player/GeneralSettingData.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"
#include "city/player/ScreenControls.h"
#include "city/player/triggers/LevelTriggers.h"
#include "city/player/triggers/PlayerEnterTriggerSystem.h"
#include "city/run/CityRun.h"
#include "city/start/SceneService.h"
#include "engine/base/Screen.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/input/Input.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// How far from the player people are afraid; 0: nowhere.
float FrighteningRadius(CityRun& city) {
    const auto* danger = city.Entities().TrySingle<TriggerComponent>();
    return danger ? std::sqrt(danger->TriggerDistanceSQ) : 0;
}

TEST(Fear, SpreadsAroundAPlayerWhoShootsOrShowsAWeapon) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        CityRun city("Scenes/CityOnFoot", [&](CityPlan& plan) {
            static_cast<CityValues&>(plan) = {.Roads = {.Columns = 3, .Rows = 3}, .Cars = 0};
            dynamic_cast<GeneralSettingData&>(*plan.settings).worldSimulationType = world;
        });
        PlayerSession::Forget();
        int bursts = 0;
        ChaserController::OnStartShooting->Add(&city.Root(), [&] { ++bursts; });
        ASSERT_TRUE(city.Start());
        city.Run(1);
        EXPECT_EQ(FrighteningRadius(city), 0);

        Input& input = Input::Current();
        input.PlaceMouse(Vec2(Screen::Size()) * Vec2(0.7f, 0.5f));
        input.Press(MouseButton::Left);
        city.Run(1);
        EXPECT_FLOAT_EQ(FrighteningRadius(city), 40);
        input.Release(MouseButton::Left);
        city.Run(1.9);
        EXPECT_FLOAT_EQ(FrighteningRadius(city), 40) << "for 2 s after the last shot";
        city.Run(0.2);
        EXPECT_FLOAT_EQ(FrighteningRadius(city), 5) << "it is still in the hand";
        city.Stage().FindFirst<PlayerSession>()->SwitchWeaponHidedState(/*isHided=*/true);
        city.Run(0.1);
        EXPECT_EQ(FrighteningRadius(city), 0);

        EXPECT_EQ(bursts, 1);
        input.Press(MouseButton::Left);
        city.Run(0.1);
        input.Release(MouseButton::Left);
        EXPECT_EQ(bursts, 2);
    }
}

TEST(Fear, NobodyStrollsPastAPlayerWhoShootsForAMinute) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        CityRun city("Scenes/CityOnFoot", [&](CityPlan& plan) {
            static_cast<CityValues&>(plan) = {.Roads = {.Columns = 3, .Rows = 3}, .Cars = 0, .People = 300};
            dynamic_cast<GeneralSettingData&>(*plan.settings).worldSimulationType = world;
        });
        PlayerSession::Forget();
        ASSERT_TRUE(city.Start());
        const SceneObject& player = *city.Stage().FindFirst<PlayerActorTracker>()->Actor();
        Input::Current().PlaceMouse(Vec2(Screen::Size()) * Vec2(0.7f, 0.5f));
        Input::Current().Press(MouseButton::Left);
        int running = 0;
        for (int second = 1; second <= 60; ++second) {
            city.Run(1);
            int calm = 0;
            Query<On<TriggerConsumerTag>, const LocalTransform>(city.Entities())
                .Each([&](Entity one, const LocalTransform& at) {
                    if (Distance(at.Position, player.Position()) > 30) return;
                    const bool flees =
                        city.Entities().IsOn<ScaryRunningTag>(one) || city.Entities().IsOn<ProcessScaryRunningTag>(one);
                    ++(flees ? running : calm);
                });
            EXPECT_EQ(calm, 0) << "after " << second << " s";
        }
        EXPECT_GT(running, 20);
        Input::Current().Release(MouseButton::Left);
    }
}

TEST(Chase, IsSetOffByTheFirstShotAlsoWherePeopleDontFlee) {
    for (const bool hasPeople : {false, true}) {
        CityRun city("Scenes/CityOnFoot", [&](CityPlan& plan) {
            static_cast<CityValues&>(plan) = {.Roads = {.Columns = 2, .Rows = 2}, .Cars = 0};
            auto& settings = dynamic_cast<GeneralSettingData&>(*plan.settings);
            settings.hasPedestrian = hasPeople;
            settings.pedestrianTriggerSystemSupport = false;
        });
        PlayerSession::Forget();
        int firstShots = 0;
        ChaserController::OnStartShooting->Add(&city.Root(), [&] { ++firstShots; });
        ASSERT_TRUE(city.Start());
        Input::Current().PlaceMouse(Vec2(Screen::Size()) * Vec2(0.7f, 0.5f));
        Input::Current().Press(MouseButton::Left);
        city.Run(1);
        Input::Current().Release(MouseButton::Left);
        EXPECT_EQ(firstShots, 1);
        EXPECT_EQ(FrighteningRadius(city), 0);
    }
}

struct Doorway : Hands {
    struct Journeys : ISceneService {
        void LoadScene(int) override {}
        void LoadScene(std::string_view scene) override { Last = scene; }
        std::string Last;
    };

    Doorway() { presenter.worldInteractViewPrefab = Assets::LoadTemplate("City/WorldButton")->Get<WorldInteractView>(); }
    Entity Add(TriggerInteractType interaction, TriggerType type, bool isClosed = false) {
        return world.Entities().Create(LevelTriggerComponent{interaction, type, isClosed}, LocalToWorld{},
                                       LoadSceneDataComponent{"Cellar"});
    }
    bool Offers(std::string_view button) {
        Frames(20);
        return ui::IsOnScreen(button);
    }

    PlayerInteractTriggerPresenter& presenter = stage.Create("Button").Add<PlayerInteractTriggerPresenter>();
    Journeys journeys;
    PlayerEntityTriggerProccesor player{&presenter, stage.Create("Session").Add<PlayerSession>(), journeys};
};

TEST_F(Doorway, OnlyTheLastTriggerHasTheButton) {
    const Entity door = Add(TriggerInteractType::Manual, TriggerType::LoadScene);
    const Entity thing = Add(TriggerInteractType::Manual, TriggerType::Item);
    const Entity closed = Add(TriggerInteractType::Manual, TriggerType::LoadScene, /*isClosed=*/true);
    player.ProcessTrigger(door);
    EXPECT_TRUE(Offers("Enter"));
    player.ProcessTrigger(thing);
    player.ProcessExitTrigger(door);
    EXPECT_TRUE(Offers("Take"));
    player.ProcessExitTrigger(thing);
    EXPECT_FALSE(Offers("Take"));
    player.ProcessTrigger(closed);
    EXPECT_FALSE(Offers("Enter"));
}

TEST_F(Doorway, TheButtonFloatsAboveTheDoorRatherThanTheMiddleOfThePavement) {
    const Entity door = Add(TriggerInteractType::Manual, TriggerType::LoadScene);
    world.Entities().Add(door, BodyCollider{PhysicsShape::Box(Vec3(2.5f), {Vec3(0, 1.2f, -0.8f), Identity})});
    player.ProcessTrigger(door);
    EXPECT_EQ(stage.FindFirst<WorldButton>()->Owner().Position(), Vec3(0, 3, -0.8f));
}

TEST_F(Doorway, AnOpenWayLeadsOnAtOnceButNotWhoAppearsInIt) {
    const Entity way = Add(TriggerInteractType::Auto, TriggerType::LoadScene);
    player.TriggerIsBlocked = true;
    player.ProcessTrigger(way);
    EXPECT_EQ(journeys.Last, "");
    player.ProcessTrigger(way);
    EXPECT_EQ(journeys.Last, "") << "still in it";
    player.ProcessExitTrigger(way);
    player.ProcessTrigger(way);
    EXPECT_EQ(journeys.Last, "Cellar");
}

TEST_F(Doorway, ADoorOpensAtTheFirstPressAlsoForWhoHasJustAppeared) {
    player.TriggerIsBlocked = true;
    player.ProcessTrigger(Add(TriggerInteractType::Manual, TriggerType::LoadScene));
    Frames();
    EXPECT_TRUE(presenter.Press());
    EXPECT_EQ(journeys.Last, "Cellar");
}

TEST_F(Doorway, NobodyOpensADoorFromTheCarThatHeHasTakenThere) {
    const Entity door = Add(TriggerInteractType::Manual, TriggerType::LoadScene);
    const Entity walker = world.Entities().Create(PlayerPhysicsShapeComponent{});
    world.Entities().AddBuffer<StatefulTriggerEvent>(walker).Add({.Other = door, .State = StatefulTriggerEvent::Phase::Enter});
    world.CreateSystem<PlayerEnterTriggerSystem>()->Initialize(player);
    EXPECT_TRUE(Offers("Enter"));
    world.Entities().Destroy(walker);
    EXPECT_FALSE(Offers("Enter"));
}

}  // namespace
}  // namespace city
