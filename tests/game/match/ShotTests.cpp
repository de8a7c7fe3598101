#include "engine/physics/Colliders.h"
#include "game/character/NetworkInfo.h"
#include "game/character/Respawner.h"
#include "game/match/MPDamageZone.h"
#include "game/match/MPSinglePlayerTest.h"
#include "game/rig/Aim.h"
#include "tests/game/match/TestShooters.h"

#include <gtest/gtest.h>

namespace game {
namespace {

constexpr Vec3 Chest{0, 1.2f, 0};

// Ann decides, Ben shoots at Cem.
struct Shots : testing::Test, TestShooters {
    using TestShooters::Run;
    static constexpr int32_t Ann = 1, Ben = 2, Cem = 3;

    Shots() : TestShooters({"Ann", "Ben", "Cem"}) {
        Put(Ann, {-4, 0, 4});
        Put(Ben, {0, 0, 0});
        Put(Cem, {0, 0, 10});
        Run(1);
    }
    template <typename Work>
    void OnEach(const Work& work) {
        for (TestPeer* peer : Players) peer->Do(work);
    }
};

TEST_F(Shots, OfAPlayerWhoDoesNotDecideKill) {
    std::vector<std::string> kills;
    Players[0]->Do([&] {
        EventBus::Listen(*GameModes::Instance(), "ReportMPKill",
                         [&](const std::string& killer, const std::string& weapon, const std::string& killed) {
                             kills.push_back(killer + " " + weapon + " " + killed);
                         });
    });
    AimAt(Ben, Vec3(0, 0, 10) + Chest);
    for (int shot = 1; shot <= 3; ++shot) {
        PullTrigger(Ben);
        Run(0.5);
        OnEach([&] {
            EXPECT_EQ(HealthOf(Cem), 100 - 25 * shot);
            EXPECT_EQ(Player(Ben).Shots, shot);
            EXPECT_EQ(Shooting(Ben).Rounds(), 6 - shot);
        });
    }
    PullTrigger(Ben);
    Run(0.5);
    OnEach([] {
        EXPECT_EQ(HealthOf(Cem), 0);
        EXPECT_EQ(Player(Ben).Stats()->Get("Frags"), RoomValue(1));
        EXPECT_EQ(Player(Ben).Stats()->Get("Score"), RoomValue(10));
        EXPECT_EQ(Player(Cem).Stats()->Get("Deaths"), RoomValue(1));
        EXPECT_EQ(Player(Cem).Stats()->Get("Score"), RoomValue(-10));
    });
    EXPECT_EQ(kills, std::vector<std::string>{"Ben Pistol Cem"});

    // Two rounds are left. The next click loads, and who is back has all of them.
    PullTrigger(Ben), Run(0.4), PullTrigger(Ben), Run(0.4), PullTrigger(Ben), Run(1);
    OnEach([] { EXPECT_EQ(Shooting(Ben).Rounds(), 0); });
    Run(2);
    OnEach([] {
        EXPECT_EQ(Shooting(Ben).Rounds(), 6);
        EXPECT_EQ(Shooting(Ben).SpareRounds(), 24);
        EXPECT_EQ(HealthOf(Cem), 100);
    });
}

TEST_F(Shots, LeaveTheDeadWhereTheyFellThoughTheyPlayOn) {
    Players[Ann - 1]->Do([] { Player(Cem).PlayerHealth()->ImmediateDeath(Chest, Forward, 1.5f); });
    Run(5);
    for (TestPeer* peer : {Players[Ann - 1], Players[Ben - 1]}) {
        peer->Do([] {
            EXPECT_GT(HealthOf(Cem), 0);
            const SceneObject* body = Stage::Current().Find("Body of " + Player(Cem).Name());
            ASSERT_TRUE(body);
            EXPECT_LT(Distance(body->Position(), {0, 0, 10}), 0.5f);
        });
    }
}

TEST_F(Shots, OfARocketHurtEverybodyAroundIt) {
    Players[1]->Do([] { Input::Current().Press(Key::Digit3); });
    Run(1);
    Players[1]->Do([] { Input::Current().Release(Key::Digit3); });
    Put(Ann, {4, 0, 10});
    AimAt(Ben, Vec3(0, 0, 10) + Chest);
    PullTrigger(Ben);
    Run(2);
    const float left = Players[0]->Do([] { return HealthOf(Ann); });
    EXPECT_GT(left, 0);
    EXPECT_LT(left, 80);
    EXPECT_EQ(Players[1]->Do([] { return Shooting(Ben).Hits(); }), 1);
    OnEach([&] {
        EXPECT_EQ(HealthOf(Cem), 0);
        EXPECT_EQ(HealthOf(Ann), left);
        EXPECT_EQ(Player(Ben).Stats()->Get("Frags"), RoomValue(1));
    });
}

// Dan comes late and sees the rifle. Ann decides no more, and Ben's shots still count.
TEST_F(Shots, CountForNewcomersAndForTheNextMasterClient) {
    Players[1]->Do([] { Input::Current().Press(Key::Digit2); });
    Run(1);
    TestPeer& dan = Join("Dan", 0, {.Delay = 0.1f});
    Run(2);
    dan.Do([] { EXPECT_EQ(Ref(Shooting(Ben).Held())->displayName, "Rifle"); });
    Kill(*Players[0]);
    Run(8);
    AimAt(Ben, Vec3(0, 0, 10) + Chest);
    PullTrigger(Ben, 0.3f);
    Run(0.5);
    const float left = dan.Do([] { return HealthOf(Cem); });
    EXPECT_LT(left, 100);
    for (TestPeer* peer : {Players[1], Players[2]}) peer->Do([&] { EXPECT_EQ(HealthOf(Cem), left); });
}

// Ben's peer says what the game would not. Each time Cem must be as before.
TEST_F(Shots, ThatCannotBeAreDropped) {
    const auto say = [&](int32_t shooter, int32_t weapon, int hits, const Vec3& point = {0, 1, 10}) {
        Players[1]->Do([&] {
            RoomView& view = *Player(shooter).Owner().Get<RoomView>();
            const int32_t target = RoomView::IdOf(&Player(Cem).Owner());
            view.Call<&CharacterShooting::Fire>(RoomTarget::MasterClient, weapon, 100, point);
            for (int i = 0; i < hits; ++i)
                view.Call<&CharacterShooting::ReportHit>(RoomTarget::MasterClient, HitReport{weapon, target, 0, point});
        });
        Run(0.3);
        return Players[0]->Do([] { return HealthOf(Cem); });
    };
    constexpr int32_t Pistol = 0, Rounds = 1;
    EXPECT_EQ(say(Ann, Pistol, 1), 100) << "for another player";
    EXPECT_EQ(say(Ben, Rounds, 1), 100) << "with what is no weapon";
    EXPECT_EQ(say(Ben, 99, 1), 100) << "with what doesn't exist";
    EXPECT_EQ(say(Ben, Pistol, 1, {0, 1, 1e30f}), 100) << "from another world";
    EXPECT_EQ(say(Ben, Pistol, 5), 75) << "five hits of one shot";

    Players[1]->Do([&] {
        RoomView& view = *Player(Ben).Owner().Get<RoomView>();
        const int32_t target = RoomView::IdOf(&Player(Cem).Owner());
        for (int i = 0; i < 20; ++i) {
            view.Call<&CharacterShooting::Fire>(RoomTarget::MasterClient, Pistol, i, Vec3(0, 1, 10));
            view.Call<&CharacterShooting::ReportHit>(RoomTarget::MasterClient, HitReport{Pistol, target, 0, {0, 1, 10}});
        }
        view.Call<&MPRemotePlayer::RespawnRPC>(RoomTarget::Others, Zero, Identity, true);
    });
    Run(0.3);
    Players[0]->Do([] { EXPECT_EQ(HealthOf(Cem), 50) << "faster than the weapon fires"; });

    // It does itself some harm, and would be healed by a respawn.
    Players[1]->Do([] { MPLocalPlayer::Damage({.Amount = 60}); });
    Run(0.3);
    Players[1]->Do([] {
        Player(Ben).Owner().Get<RoomView>()->Call<&MPRemotePlayer::RespawnRPC>(RoomTarget::Others, Zero, Identity, true);
    });
    Run(0.3);
    Players[0]->Do([] { EXPECT_EQ(HealthOf(Ben), 40); });

    Players[1]->Do([] { MPLocalPlayer::Damage({.Amount = 60}); });
    Run(0.3);
    EXPECT_EQ(say(Ben, Pistol, 1), 50) << "by a dead player";
    Players[1]->Do([] {  // a second character would begin without his death
        Ref(MPMaster::Instance()->Owner().Get<RoomView>())
            ->Call<&MPMaster::RequestInitialSpawnInfo>(RoomTarget::MasterClient, 0, -1);
    });
    Run(0.3);
    Players[0]->Do([] { EXPECT_EQ(Player(Ben).Stats()->Get("Deaths"), RoomValue(1)); });
}

TEST_F(Shots, AreLoadedEarlyWhileThereAreMore) {
    const auto shootAndPressR = [&] {
        PullTrigger(Ben);
        Run(0.5);
        Players[1]->Do([] {
            Input::Current().Press(Key::R);
            Input::Current().Release(Key::R);
        });
    };
    shootAndPressR();
    Run(2);
    OnEach([] { EXPECT_EQ(Shooting(Ben).Rounds(), 6); });
    OnEach([] {
        auto* carried = Player(Ben).Owner().Get<CharacterInventory>();
        carried->Remove(*Ref(Shooting(Ben).Held()->rounds), Shooting(Ben).SpareRounds());
    });
    shootAndPressR();
    PullTrigger(Ben);  // the last ones can be shot at once
    Run(0.5);
    OnEach([] { EXPECT_EQ(Shooting(Ben).Rounds(), 4); });
}

TEST_F(Shots, GoOnAfterADeathWithTheWeaponThatWasInHand) {
    Players[1]->Do([] { Input::Current().Press(Key::Digit2); });
    Run(0.1);
    Players[1]->Do([] {
        Input::Current().Release(Key::Digit2);
        MPLocalPlayer::Damage({.Amount = 200});
    });
    Run(0.3);
    Players[0]->Do([] { EXPECT_EQ(HealthOf(Ben), 0); });
    Run(5);
    OnEach([] {
        EXPECT_EQ(HealthOf(Ben), 100);
        EXPECT_EQ(Ref(Shooting(Ben).Held())->displayName, "Rifle");
    });
}

// Each loadout comes with all its rounds.
TEST_F(Shots, AreNotWonByTakingAnotherLoadout) {
    PullTrigger(Ben, 0.3f);
    Run(0.5);
    Players[1]->Do([] { Player(Ben).Owner().Get<CharacterInventory>()->ChooseLoadout(0); });
    Run(0.5);
    Players[0]->Do([] {
        EXPECT_EQ(Player(Ben).Shots, 1);
        EXPECT_EQ(Player(Ben).Owner().Get<CharacterInventory>()->ChosenLoadout(), CharacterInventory::DefaultLoadout);
    });
}

// Ben kills Cem, or Cem itself. "Both" have that team.
TEST_F(Shots, CountByTeams) {
    struct Case {
        const char* Name;
        int32_t Killer;
        int Both, Bonus;
        int32_t Frags, Score, Deaths, ScoreOfCem;
    };
    for (const Case& each : {Case{"an enemy", Ben, 0, 0, 1, 10, 1, -10}, Case{"with a bonus", Ben, 0, 10, 1, 20, 1, -10},
                             Case{"a friend", Ben, 1, 10, 0, -10, 0, 0}, Case{"itself", Cem, 1, 0, 0, 0, 1, -10}}) {
        OnEach([&] {
            for (const int32_t id : {Ben, Cem}) {
                Player(id).Stats()->FullReset();
                Player(id).SetTeamNumber(each.Both);
            }
        });
        Players[0]->Do([&] {
            Player(Ben).Stats()->Set("BonusScore", each.Bonus);
            const DamageData deadly{.Amount = 500, .Source = {.Owner = Player(each.Killer).Owner()}};
            SceneObject& victim = Player(Cem).Owner();
            Player(Cem).PlayerHealth()->Damage(deadly);
            EventBus::Raise("TransmitDamage", &victim, &deadly);  // a late report of the same death
        });
        Run(0.3);
        OnEach([&] {
            const std::array seen{Player(Ben).Stats()->Get("Frags"), Player(Ben).Stats()->Get("Score"),
                                  Player(Cem).Stats()->Get("Deaths"), Player(Cem).Stats()->Get("Score")};
            EXPECT_EQ(seen, (std::array<RoomValue, 4>{each.Frags, each.Score, each.Deaths, each.ScoreOfCem})) << each.Name;
        });
        Run(4.5);
    }
}

TEST_F(Shots, AreNotNeededWhereAZoneHarms) {
    Players[2]->Do([] {
        SceneObject& fire = Stage::Current().Create("Fire");
        fire.SetPosition({0, 0, 10});
        fire.Add<SphereCollider>().SetTrigger(true);
        fire.Add<MPDamageZone>();
    });
    Run(2.9);
    OnEach([] {
        EXPECT_EQ(HealthOf(Cem), 0);
        EXPECT_EQ(Player(Cem).Stats()->Get("Deaths"), RoomValue(1));
        EXPECT_EQ(Player(Cem).Stats()->Get("Score"), RoomValue(-10));
    });
}

// The second time, who decides leaves meanwhile.
TEST(Things, ComeBackForEverybody) {
    TestShooters game({"Ann", "Ben"});
    TestPeer &ann = *game.Players[0], &ben = *game.Players[1];
    for (TestPeer* peer : game.Players) {
        peer->Do([] {
            SceneObject& crate = Stage::Current().Create("Crate");
            crate.SetPosition({0, 0, 6});
            crate.Add<RoomView>().SetId(97);
            crate.Add<NetworkInfo>();
            crate.Add<AttributeManager>().attributes.emplace_back("Health");
            crate.Add<Respawner>();
            crate.Add<MPHealth>().deactivateOnDeath = true;
        });
    }
    const auto isThere = [](TestPeer& peer) {
        return peer.Do([] {
            const SceneObject& crate = RoomClient::FindView(97)->Owner();
            return crate.IsActive() && crate.Get<MPHealth>()->HealthValue() == 100;
        });
    };
    const auto destroy = [&] {
        ann.Do([] { RoomClient::FindView(97)->Owner().Get<MPHealth>()->Damage(1000); });
        game.Run(0.5);
        EXPECT_FALSE(isThere(ann) || isThere(ben));
    };
    destroy();
    game.Run(3);
    EXPECT_TRUE(isThere(ann) && isThere(ben));
    destroy();
    game.Kill(ann);
    game.Run(8);
    EXPECT_TRUE(isThere(ben));
}

TEST(Crosshair, ShowsWhatTheCameraLooksPastAndTheShotMeets) {
    Stage stage;
    SceneObject& camera = stage.Create("Camera");
    camera.SetTag("MainCamera");
    camera.Add<SceneCamera>();
    camera.SetPosition({0.55f, 1.6f, -1.7f});
    const Aim& aim = stage.Create("Shooter").Add<Aim>();
    SceneObject& wall = stage.Create("Container");
    wall.Add<BoxCollider>().SetSize({4, 6, 1});
    for (const auto& [place, isBlocked] : {std::pair(Vec3(-1.75f, 0, 3), true), {{-2.5f, 0, 3}, false}, {{0, 0, 3}, false}}) {
        wall.SetPosition(place);
        stage.Frame(1 / 60.0f);
        EXPECT_EQ(aim.IsWayBlocked(), isBlocked) << place.x;
    }
}

TEST(SinglePlayerTest, LetsOnePlayerShootWithoutAService) {
    TestMatch match;
    TestPeer& ann = match.AddPlayer("Ann");
    ann.Do([] {
        Stage& stage = Stage::Current();
        stage.LoadScene("Scenes/Dock");
        auto& alone = stage.Create("Alone").Add<MPSinglePlayerTest>();
        alone.character = Assets::LoadTemplate("Match/Character");
        alone.spawnMode = MPSinglePlayerTest::SpawnMode::Template;
        alone.addAllItemsToCharacter = true;
    });
    match.Run(1);
    ann.Do([] {
        ASSERT_TRUE(MPLocalPlayer::Instance());
        EXPECT_TRUE(MPLocalPlayer::Instance()->Locomotion()->IsLocal());
        Input::Current().Press(MouseButton::Left);
        Input::Current().Release(MouseButton::Left);  // within one frame
    });
    match.Run(1);
    ann.Do([] {
        const MPLocalPlayer& player = *MPLocalPlayer::Instance();
        EXPECT_EQ(player.Shots, 1);
        EXPECT_EQ(player.Owner().Get<CharacterShooting>()->Rounds(), 5);
        EXPECT_EQ(player.Owner().Get<CharacterShooting>()->SpareRounds(), 45);
    });
}

}  // namespace
}  // namespace game
