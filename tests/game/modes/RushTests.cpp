/*
 * Plays rounds of the tank mode with three connected peers and compares what each of them sees.
 * Damage is dealt in Ann's peer, because she is the master client, while arming and disarming
 * start in the peer of the player who does it. The outcome is read back as short texts, so news
 * that hasn't travelled yet shows up as a wrong text. That is why an action is followed by some
 * simulated time, often 0.3 s, before the next check.
 */
#include "engine/animation/Animator.h"
#include "engine/ui/OnScreen.h"
#include "game/match/Gameplay.h"
#include "game/modes/MPDMObjectiveRush.h"
#include "tests/game/match/TestShooters.h"
#include "tests/game/modes/TeamGame.h"

#include <gtest/gtest.h>

namespace game {
namespace {

struct RushGame : TeamGame {
    explicit RushGame(int rounds = 1) : TeamGame("Rush", rounds) {}

    // Looks on the stage of the peer whose Do is running, so the reference is of use only inside
    // that same Do.
    static MPDMObjectiveRush& Tank(const std::string& name) {
        return *Ref(Ref(Stage::Current().Find("Tank " + name))->Get<MPDMObjectiveRush>());
    }
    // Each peer has its own copies of the players, so the shooter crosses over to Ann as a number
    // and is looked up again there. The 0.3 s at the end exceed the 0.1 s that news takes from one
    // peer to another.
    void Hit(const std::string& tank, float damage, TestPeer& shooter) {
        const int32_t number = NumberOf(shooter);
        Ann.Do([&] { Tank(tank).Damage({.Amount = damage, .Source = {.Owner = MPPlayer::Get(number)->Owner()}}); });
        Run(0.3);
    }
    static void Interact(TestPeer& peer, const std::string& tank) {
        peer.Do([&] { Tank(tank).Interact(*MPLocalPlayer::Instance()); });
    }
    // "A 70, B waits", as this peer sees it.
    static std::string Tanks(TestPeer& peer) {
        return peer.Do([] {
            std::string seen;
            for (const char* name : {"A", "B"}) {
                const MPDMObjectiveRush& tank = Tank(name);
                // A destroyed tank still counts as having had its turn, so it reads "A 0" and not
                // "A waits". Health is rounded to whole points.
                const std::string state =
                    !tank.IsItsTurn() ? "waits" : fmt::format("{:.0f}{}", tank.Health(), tank.IsArmed() ? " armed" : "");
                seen += fmt::format("{}{} {}", seen.empty() ? "" : ", ", name, state);
            }
            return seen;
        });
    }
};

// The parameter tells whether Ann is killed while the charge burns, which leaves the rest of the
// round to another master client.
struct RushMatch : testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(, RushMatch, testing::Bool(),
                         [](const auto& info) { return info.param ? "WithoutItsMaster" : "AsPlanned"; });

TEST_P(RushMatch, EndsWithTheLastTarget) {
    RushGame game;
    game.Hit("B", 100, game.Ben);  // it isn't its turn
    game.Hit("A", 30, game.Ben);
    EXPECT_EQ(game.Tanks(game.Carl), "A 70, B waits");
    // Red has no more than Ben as long as A stands. The gap is 50 once A is gone (260 - 210) and
    // 100 after B (375 - 275), so the team earns something of its own with each tank.
    EXPECT_EQ(game.Points(game.Carl), "Ben 40, Carl 0; red 40, blue 0");
    game.Hit("A", 70, game.Ben);
    game.Hit("A", 70, game.Ben);  // nothing is left of it
    EXPECT_EQ(game.Tanks(game.Carl), "A 0, B 100");
    EXPECT_EQ(game.Points(game.Carl), "Ben 210, Carl 0; red 260, blue 0");

    game.Put(game.Ben, {32, 0, -10});
    game.Run(1);
    game.Interact(game.Ben, "B");  // much too early
    // Together with the second before it, this makes 5.2 s beside the tank, which is enough for
    // the next attempt to count.
    game.Run(4.2);
    EXPECT_EQ(game.Tanks(game.Ben), "A 0, B 100");
    game.Interact(game.Ben, "B");
    // The second call leaves before the answer to the first is back. It must neither undo the
    // arming nor start the ten seconds again.
    game.Interact(game.Ben, "B");
    const double armed = game.Now;
    game.Run(0.4);
    std::vector<TestPeer*> peers{&game.Ann, &game.Ben, &game.Carl};
    for (TestPeer* peer : peers) EXPECT_EQ(game.Tanks(*peer), "A 0, B 100 armed");
    // She goes only after all three have seen the charge armed, so whoever takes over has to
    // finish a countdown that Ann began.
    if (GetParam()) {
        game.Kill(game.Ann);
        peers.erase(peers.begin());
    }
    game.Put(game.Carl, {32, 0, -14});
    const auto placeOfCarl = [&] { return game.Carl.Do([] { return MPLocalPlayer::Instance()->Owner().Position(); }); };
    const Vec3 before = placeOfCarl();
    ASSERT_TRUE(game.RunUntil(15, [&] { return !game.Heard(game.Carl, "OnStopGame").empty(); }));
    // Ten seconds of burning, 0.1 s for the request to reach Ann and 0.1 s for the news to reach
    // Carl make 10.2 s. The tolerance leaves room for a change of the master client.
    EXPECT_NEAR(game.Now - armed, 10.2, 0.2);
    game.Run(0.3);
    EXPECT_LT(placeOfCarl().z, before.z - 0.3f) << "it throws him back";
    for (TestPeer* peer : peers) {
        EXPECT_EQ(game.Points(*peer), "Ben 275, Carl 0; red 375, blue 0") << "he has stayed beside it, and is dead";
        // Exactly one, also after a change of the master client: the end must not be announced
        // twice.
        EXPECT_EQ(game.Heard(*peer, "OnStopGame").size(), 1u);
    }
}

TEST(Rush, IsPlayedWithKeyAndTrigger) {
    RushGame game;
    game.Put(game.Ben, {5, 0, -1});  // before the tank
    for (int frame = 0; frame < 60; ++frame) {
        game.Ben.Do([] { TurnViewTo({5, 1.2f, 1}); });
        game.Frame();
    }
    // The half second after the release lets the game notice it and lets the news reach the
    // others.
    const auto hold = [&](DeviceButton button, float seconds) {
        game.Ben.Do([&] { Input::Current().Press(button); });
        game.Run(seconds);
        game.Ben.Do([&] { Input::Current().Release(button); });
        game.Run(0.5);
    };
    hold(Key::F, 3);
    // Two times 3 s would be enough if they were added up, as the unbroken 5.1 s below are. The
    // tank stays unarmed, so letting go starts the count afresh.
    hold(Key::F, 3);
    EXPECT_EQ(game.Tanks(game.Carl), "A 100, B waits");  // he has let go in between
    const auto reads = [](TestPeer& peer, std::string_view text) { return peer.Do([&] { return ui::IsOnScreen(text); }); };
    EXPECT_TRUE(reads(game.Ben, "Arm (hold)"));
    game.Ben.Do([] { Input::Current().Press(Key::F); });
    game.Run(1);
    // Ben is player 2, and it is Carl's copy of him that must show the work, not just his own
    // screen.
    game.Carl.Do(
        [] { EXPECT_TRUE(Ref(MPPlayer::Get(2)->Owner().Get<Animator>())->CurrentState(/*layer=*/2).IsName("Tinker")); });
    game.Run(4.1f);
    EXPECT_FALSE(reads(game.Ben, "Arm")) << "the master client's answer is on the way";
    // F has been down since the Press above, and this lets it go at last. The 0.6 s that pass
    // meanwhile bring the master client's answer to everybody.
    hold(Key::F, 0.1f);
    EXPECT_EQ(game.Tanks(game.Carl), "A 100 armed, B waits");
    EXPECT_TRUE(reads(game.Carl, "Disarm the charge: 10 s"));
    EXPECT_TRUE(reads(game.Ben, "The charge goes off in 10"));
    game.Ben.Do([] { Input::Current().Press(MouseButton::Right); });
    game.Run(0.5);
    // The right button is still down during this shot. It costs the tank 25 and leaves the charge
    // armed.
    hold(MouseButton::Left, 0.05f);
    EXPECT_EQ(game.Tanks(game.Carl), "A 75 armed, B waits");
    EXPECT_EQ(game.Points(game.Carl), "Ben 60, Carl 0; red 60, blue 0");
}

// Both tanks are there from the beginning, and the round ends once neither is left.
TEST(Rush, WaitsForAllTargetsOfASet) {
    RushGame game;
    const std::vector<TestPeer*> peers{&game.Ann, &game.Ben, &game.Carl};
    for (TestPeer* peer : peers) {
        // Every peer has its own stage, so the new wiring has to be made in each of them. A no
        // longer unlocks a following set, B belongs to the first one, and each names the other as
        // the one to wait for. The event comes last, so that the reset finds all of this in place.
        peer->Do([] {
            MPDMObjectiveRush &a = RushGame::Tank("A"), &b = RushGame::Tank("B");
            b.isPartOfFirstSet = true;
            a.nextObjectiveSet.clear();
            a.dependentObjectives = {b};
            b.dependentObjectives = {a};
            a.destroyOnDeath = {Stage::Current().Create("Fence")};
            EventBus::Raise("OnResetGame");
        });
    }
    game.Run(2);
    game.Hit("A", 100, game.Ben);
    game.Hit("B", 50, game.Ben);
    // Healing is done by the master client, like damage: 100 - 50 + 30 gives the 80 that everyone
    // must see.
    game.Ann.Do([] { EXPECT_TRUE(RushGame::Tank("B").Heal(30)); });
    game.Run(0.3);
    for (TestPeer* peer : peers) {
        EXPECT_EQ(game.Tanks(*peer), "A 0, B 80");
        EXPECT_FALSE(peer->Do([] { return Stage::Current().Find("Fence"); }));
        EXPECT_TRUE(game.Heard(*peer, "OnStopGame").empty());
    }
    game.Hit("B", 80, game.Ben);
    for (TestPeer* peer : peers) EXPECT_EQ(game.Heard(*peer, "OnStopGame").size(), 1u);
}

TEST(Rush, LastsUntilABurningChargeIsDecided) {
    RushGame game;
    game.Put(game.Ben, {5, 0, -1.5f});
    game.Run(5.2);
    // The clock is changed on all peers alike, and only after the 5.2 s that Ben needs beside the
    // tank.
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) peer->Do([] { MPClock::Set(1, 300); });
    game.Interact(game.Ben, "A");
    // Long enough for ten seconds of burning and the news of it, so A is gone everywhere while the
    // round is still on. Its end must follow within the next 0.6 s, although B is untouched.
    game.Run(10.3);
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) {
        EXPECT_EQ(game.Tanks(*peer), "A 0, B 100");
        EXPECT_TRUE(game.Heard(*peer, "OnStopGame").empty());
    }
    game.Run(0.6);
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) EXPECT_EQ(game.Heard(*peer, "OnStopGame").size(), 1u);
}

// Dora comes late.
TEST(Rush, IsPlayedFromTheOtherSideInTheNextRound) {
    RushGame game(/*rounds=*/2);
    game.Ann.Do([] { MPMaster::Instance()->StopGame(); });
    ASSERT_TRUE(game.RunUntil(5, [&] { return game.Carl.Do(MPMaster::CurrentRound) == 2; }));
    TestPeer& dora = game.Join("Dora", 0, game.Line(4));
    game.Run(2);
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl, &dora}) {
        peer->Do([] {
            // Blue defends in the first round, where Ben of the red team does the arming. Dora has
            // missed the change and must know of it all the same.
            EXPECT_EQ(RushGame::Tank("A").defendingTeamNumber, TeamGame::Red);
            for (const MPPlayer* player : MPPlayer::Players()) {
                const bool isInWest = player->Owner().Position().x < 0;
                EXPECT_EQ(isInWest, player->TeamNumber() == TeamGame::Blue) << MPPlayer::GetName(player->ID);
            }
        });
    }
    // Carl could only disarm in the first round. Now his team attacks, and the same steps arm the
    // tank.
    game.Put(game.Carl, {5, 0, -1.5f});
    game.Run(5.2);
    game.Interact(game.Carl, "A");
    game.Run(0.3);
    EXPECT_EQ(game.Tanks(dora), "A 100 armed, B waits");
}

TEST(Rush, LetsTwoDefendersDisarmOnce) {
    RushGame game;
    game.Put(game.Ben, {5, 0, -1.5f});
    game.Run(5.2);
    game.Interact(game.Ben, "A");
    game.Run(0.3);
    ASSERT_EQ(game.Tanks(game.Carl), "A 100 armed, B waits");
    game.Put(game.Carl, {3, 0, -1.5f});
    game.Put(game.Ann, {7, 0, -1.5f});
    // She joins after the arming, so she can know of the charge only from what a newcomer is told.
    TestPeer& dora = game.Join("Dora", 0, game.Line(4));
    game.Run(5.3);
    EXPECT_EQ(game.Tanks(dora), "A 100 armed, B waits");
    game.Interact(game.Carl, "A");
    // Both requests are under way at once. The later one finds no charge and must not arm the tank
    // or earn anything.
    game.Interact(game.Ann, "A");
    game.Run(0.3);
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl, &dora}) EXPECT_EQ(game.Tanks(*peer), "A 100, B waits");
    // Which of the two comes first doesn't matter, so the scores of Ann (1) and Carl (3) are
    // added. Two rewards would make 50.
    EXPECT_EQ(game.Ann.Do([] {
        const auto score = [](int32_t number) { return std::get<int32_t>(MPPlayer::Get(number)->Stats()->Get("Score")); };
        return score(1) + score(3);
    }),
              25);
}

}  // namespace
}  // namespace game
