/*
 * Plays the hero's rig with two joined players and a server, and a single test figure without a
 * network. Press sets the input of the first player and lets the world run; what came of it is
 * mostly read at the second player, so walking, aiming and the weapon must have travelled there to
 * pass. Code inside Do runs on the side of that peer or server, which decides what Me, Manager and
 * Input::Current refer to.
 */
#include "engine/animation/Animator.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/input/Input.h"
#include "engine/physics/Colliders.h"
#include "game/combat/Health.h"
#include "game/hero/PlayerInventory.h"
#include "game/hero/PlayerManager.h"
#include "game/hero/TpManagerNew.h"
#include "game/rig/Aim.h"
#include "game/world/Situation.h"
#include "tests/game/world/TestWorld.h"

#include <gtest/gtest.h>

namespace game {
namespace {

struct SecondRig : testing::Test {
    TestWorld world;
    // Declared after world, which must exist before the constructor lets them join. The order of
    // joining makes me player 1 for everybody.
    TestPeer &me, &other;

    SecondRig() : me(JoinAsHero(1)), other(JoinAsHero(2)) {}

    // This program lacks some of the template's components, and would say so.
    TestPeer& JoinAsHero(int account) {
        const LogCapture log;
        // The server must know the hero's prefab before the peer joins, as it is needed for the
        // player that joining creates.
        world.Server.Do([] { Manager().playerPrefab = *Assets::LoadTemplate("World/Hero"); });
        TestPeer& peer = world.Join(account);
        EXPECT_EQ(log.Count(LogLevel::Error), 0);
        return peer;
    }
    void Press(const std::vector<DeviceButton>& buttons, float seconds = 0.5f) {
        me.Do([&] {
            // Letting go of everything first makes the list the complete set of held buttons:
            // Press({}) releases all of them.
            Input::Current().ReleaseAll();
            for (const DeviceButton& button : buttons) Input::Current().Press(button);
        });
        world.Run(seconds);
    }
    bool SeesAim() {
        return other.Do([] { return PlayerNumber(1).Owner().Get<Aim>()->IsAiming(); });
    }
};

int CountHits(const LogCapture& log) {
    return static_cast<int>(std::ranges::count_if(
        log.Lines(), [](const LogLine& line) { return line.Text.find("Hit Wall at position (") != std::string::npos; }));
}

}  // namespace

TEST_F(SecondRig, WalksAndAimsForAll) {
    const Vec3 start = other.Do([] { return PlaceOf(1); });
    Press({Key::W}, 1);
    EXPECT_GT(Distance(other.Do([] { return PlaceOf(1); }), start), 1);
    EXPECT_FALSE(SeesAim());
    Press({MouseButton::Right});
    EXPECT_TRUE(SeesAim());
    Press({});
    EXPECT_FALSE(SeesAim());

    Press({MouseButton::Right});
    // The damage is done on the server while the right button stays down. No Press follows, so
    // aiming again after the eight seconds comes from the button still held.
    world.Server.Do([] { PlayerNumber(1).Owner().Get<Health>()->TakeDamage(100, AttackType::Gun, "P2"); });
    world.Run(0.5f);
    EXPECT_FALSE(SeesAim());
    world.Run(8);
    EXPECT_TRUE(SeesAim());  // he has got up, and holds the button still
}

TEST_F(SecondRig, FiresOnlyWhileItAimsAndHasARound) {
    me.Do([] {
        const Vec3 ahead = Me().Owner().Position() + Me().Owner().Forward() * 5.0f;
        Me().Place()->Copy(Stage::Current().CreateTemplate("Wall"), ahead).Add<BoxCollider>().SetSize({20, 6, 0.2f});
    });
    const auto hitsWith = [&](const std::vector<DeviceButton>& buttons) {
        // The capture starts anew with each call, so just the hits of this one second are counted.
        const LogCapture log;
        Press(buttons, 1);
        return CountHits(log);
    };
    EXPECT_EQ(hitsWith({MouseButton::Left}), 0);
    // Half a second of aiming beforehand, so that the full second after it is spent firing.
    Press({MouseButton::Right});
    EXPECT_NEAR(hitsWith({MouseButton::Right, MouseButton::Left}), 9, 1);  // ten a second, at whole frames
    me.Do([] { Me().Owner().Get<PlayerInventory>()->bulletCount = 0; });
    EXPECT_EQ(hitsWith({MouseButton::Right, MouseButton::Left}), 0);
}

TEST_F(SecondRig, HasNoWeaponInHandInACar) {
    const auto hold = [&](bool isInCar) {
        // Sets the flag at both players by hand, since the weapon is looked up at the other one.
        for (TestPeer* peer : {&me, &other}) peer->Do([&] { PlayerNumber(1).Owner().Get<Situation>()->inCar = isInCar; });
        Press({MouseButton::Right});
        return other.Do([] { return PlayerNumber(1).Owner().Get<Aim>()->Weapon() != nullptr; });
    };
    // hold has to come first in these conditions, as it presses the button that SeesAim then asks
    // about.
    EXPECT_FALSE(hold(true) || SeesAim());
    EXPECT_TRUE(hold(false) && SeesAim());
    me.Do([] {
        PlayerCameras& cameras = *Me().Owner().Get<PlayerCameras>();
        cameras.StickCameraToVehicle(Stage::Current().Create("Car"));
        EXPECT_TRUE(PlayerCameras::GetVehicleCamera()->Enabled() && !PlayerCameras::GetPlayerCamera()->Enabled());
        cameras.StickCameraToPlayer();
        EXPECT_TRUE(!PlayerCameras::GetVehicleCamera()->Enabled() && PlayerCameras::GetPlayerCamera()->Enabled());
    });
}

TEST_F(SecondRig, ListsComponentsByWhatTheyAreFor) {
    me.Do([] {
        PlayerManager& manager = *Me().Owner().Get<PlayerManager>();
        EXPECT_EQ(PlayerManager::GetClass<NetPlayer>(Category::Player, Keys::PlayerBase), &Me());
        EXPECT_EQ(PlayerManager::GetClass<TpManagerNew>(Category::Player, Keys::PlayerBase), nullptr);
        EXPECT_EQ(PlayerManager::GetClass<NetPlayer>(Category::Chat, Keys::PlayerBase), nullptr);
        // Both entries have the same category, and the one wanted is second: the lookup must go by
        // type as well. They name no key and are found under PlayerBase.
        manager.classRef = {{.aClass = Me(), .category = Category::Chat}, {.aClass = manager, .category = Category::Chat}};
        manager.InitializeClasses();
        EXPECT_EQ(PlayerManager::GetClass<PlayerManager>(Category::Chat, Keys::PlayerBase), &manager);
    });
}

TEST(TestFigure, JumpsAndLands) {
    Stage stage;
    stage.LoadScene("Scenes/PlayerTest");
    const SceneObject& figure = *stage.Find("Figure");
    // Returns the greatest height within 90 frames, or one and a half seconds. The first call
    // shows that the figure stays down without a key; the second has to last long enough for the
    // jump and the landing.
    const auto highest = [&] {
        float height = 0;
        for (int frame = 0; frame < 90; ++frame) stage.Frame(1 / 60.0f), height = std::max(height, figure.Position().y);
        return height;
    };
    EXPECT_LT(highest(), 0.05f);
    Input::Current().Press(Key::Space);
    EXPECT_NEAR(highest(), 1.5f, 0.1f);
    EXPECT_LT(figure.Position().y, 0.05f);
    Input::Current().ReleaseAll();
}

}  // namespace game
