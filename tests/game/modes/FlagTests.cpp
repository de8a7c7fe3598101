/*
 * Follows the flag from its home through taking, dropping and capture, and checks that the peers
 * agree on its carrier, its place and the points. FlagGame adds questions that are put to one
 * peer's own stage, and IsCarriedBy runs the game until the given peers give the same answer.
 * Players are moved by Put, so a test takes the flag by placing someone on it and scores by
 * placing him in his team's camp.
 */
#include "engine/physics/Colliders.h"
#include "game/modes/MPDMObjectiveCTF.h"
#include "tests/game/modes/TeamGame.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// Where a carrier scores: Ben, who is red, in the first and Carl, who is blue, in the second.
constexpr Vec3 RedCamp{-45, 0, 0}, BlueCamp{31, 0, -12};

struct FlagGame : TeamGame {
    FlagGame() : TeamGame("Capture the flag") {}

    // Looks in the current stage, so call it inside Do, as CarrierOn and PlaceOn show; there it
    // means that peer's copy of the flag.
    static MPDMObjectiveCTF& Flag() { return *Ref(Stage::Current().FindFirst<MPDMObjectiveCTF>()); }
    // Gives a player's number, 2 for Ben and 3 for Carl, or 0 while nobody has the flag.
    static int32_t CarrierOn(TestPeer& peer) {
        return peer.Do([] { return Flag().Carrier(); });
    }
    static Vec3 PlaceOn(TestPeer& peer) {
        return peer.Do([] { return Flag().Owner().Position(); });
    }
    // The peers must agree at the same moment, within three seconds. On a timeout it gives false,
    // so callers have to check the result.
    bool IsCarriedBy(int32_t number, std::initializer_list<TestPeer*> peers) {
        return RunUntil(3,
                        [&] { return std::ranges::all_of(peers, [&](TestPeer* peer) { return CarrierOn(*peer) == number; }); });
    }
};

struct FlagMatch : testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(, FlagMatch, testing::Bool(),
                         [](const auto& info) { return info.param ? "WithoutItsMaster" : "AsPlanned"; });

TEST_P(FlagMatch, EndsWithTheThirdCapture) {
    FlagGame game;
    std::vector<TestPeer*> peers{&game.Ann, &game.Ben, &game.Carl};
    game.Put(game.Ben, game.PlaceOn(game.Ben));
    ASSERT_TRUE(game.IsCarriedBy(2, {&game.Ann, &game.Ben, &game.Carl}));
    game.Put(game.Ben, {-20, 2, 18});
    game.Run(0.5);
    game.Shoot(game.Ben, game.Carl);
    ASSERT_TRUE(game.IsCarriedBy(0, {&game.Ann, &game.Ben, &game.Carl}));
    game.Run(1);
    for (TestPeer* peer : peers) EXPECT_LT(Distance(game.PlaceOn(*peer), {-20, 1, 18}), 2);  // where he fell
    ASSERT_TRUE(game.RunUntil(10, [&] { return game.IsAlive(game.Ben); }));
    game.Run(0.5);

    for (int capture = 1; capture <= 3; ++capture) {
        game.Put(game.Ben, game.PlaceOn(game.Ben));
        ASSERT_TRUE(game.IsCarriedBy(2, {&game.Ben, &game.Carl})) << capture;
        if (capture == 1 && GetParam()) {
            game.Kill(game.Ann);
            // No more questions can go to Ann, and the loop at the end goes through this list.
            peers.erase(peers.begin());
            ASSERT_TRUE(game.RunUntil(6, [&] { return game.Ben.Do(RoomClient::IsMasterClient); }));
            // The new master must take over the flag as it is, with Ben still carrying it.
            ASSERT_EQ(game.CarrierOn(game.Carl), 2);
        }
        game.Put(game.Ben, BlueCamp);  // which is no place for him
        game.Run(0.5);
        EXPECT_EQ(game.CarrierOn(game.Carl), 2);
        game.Put(game.Ben, RedCamp);
        ASSERT_TRUE(game.IsCarriedBy(0, {&game.Ben, &game.Carl})) << capture;
        // Looked at frame by frame, since one look after a pause would miss a flag that slides
        // home or jumps back for a moment.
        for (int frame = 0; frame < 20; ++frame, game.Frame())  // it is back at once, and stays
            ASSERT_LT(Distance(game.PlaceOn(game.Carl), {-5, 0, 0}), 0.5f) << capture << " " << frame;
    }
    game.Run(0.5);
    for (TestPeer* peer : peers) {
        // Three captures at 60 make Ben's 180, though he took the flag four times, counting the
        // one he dropped. Carl's 20 come from his one shot.
        EXPECT_EQ(game.Points(*peer), "Ben 180, Carl 20; red 180, blue 20");
        EXPECT_EQ(game.Heard(*peer, "OnStopGame").size(), 1u);
    }
}

// Run it with --gtest_repeat for more.
TEST(Flag, HasOneCarrierWhenTwoComeAtOnce) {
    FlagGame game;
    // Set out of reach on each peer, or the match would end long before the twenty rounds are
    // over.
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) peer->Do([] { FlagGame::Flag().capturesToWin = 1000; });
    const Vec3 home = game.PlaceOn(game.Ben);
    std::map<int32_t, int> wins;
    for (int i = 0; i < 20; ++i) {
        game.Put(game.Ben, home);
        // Gives Ben a head start of 0, 1 or 2 frames in turn, so that close races are tried as
        // well as moves in the same frame.
        for (int frame = 0; frame < i % 3; ++frame) game.Frame();
        game.Put(game.Carl, home);
        game.Run(0.6);
        const int32_t carrier = game.CarrierOn(game.Ann);
        ASSERT_TRUE(carrier == 2 || carrier == 3) << carrier;
        ++wins[carrier];
        for (TestPeer* peer : {&game.Ben, &game.Carl}) ASSERT_EQ(game.CarrierOn(*peer), carrier);
        // The loser has to leave first: if he still stood at home when the flag came back, he
        // would take it at once.
        game.Put(carrier == 2 ? game.Carl : game.Ben, {0, 0, -18});
        game.Put(carrier == 2 ? game.Ben : game.Carl, carrier == 2 ? RedCamp : BlueCamp);
        ASSERT_TRUE(game.IsCarriedBy(0, {&game.Ann, &game.Ben, &game.Carl}));
    }
    const std::string points = game.Points(game.Ann);
    // Each win pays 60 to the player and his team, so 12 wins for Ben and 8 for Carl would read
    // 720 and 480.
    EXPECT_EQ(points, fmt::format("Ben {0}, Carl {1}; red {0}, blue {1}", wins[2] * 60, wins[3] * 60));
    EXPECT_EQ(game.Points(game.Carl), points);
}

TEST(Flag, MakesFragsAroundItsCarrierCountMore) {
    FlagGame game;
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) {
        peer->Do([] {
            auto& around = FlagGame::Flag().Owner().Add<SphereCollider>();
            around.SetRadius(6);
            around.SetTrigger(true);
            // Begins switched off. Carl will stand 4 from the flag's home, inside the radius of 6,
            // and must still have no bonus until Ben takes the flag; once Ben has carried it far
            // away the bonus must be gone again.
            around.SetEnabled(false);
            FlagGame::Flag().bonusCollider = around;
        });
    }
    const auto bonusOfCarl = [&] { return game.Ben.Do([] { return MPPlayer::Get(3)->Stats()->Get("BonusScore"); }); };
    const Vec3 home = game.PlaceOn(game.Ben);
    game.Put(game.Carl, home + Vec3(0, 0, 4));
    game.Run(0.5);
    EXPECT_EQ(bonusOfCarl(), RoomValue(0));
    game.Put(game.Ben, home);
    game.Run(1);
    EXPECT_EQ(bonusOfCarl(), RoomValue(10));
    game.Put(game.Ben, {-20, 2, 18});
    game.Run(1);
    EXPECT_EQ(bonusOfCarl(), RoomValue(0));
}

// A map may have several.
TEST(Flag, CountsTogetherWithTheOthersOfItsMap) {
    FlagGame game;
    const std::vector<TestPeer*> peers{&game.Ann, &game.Ben, &game.Carl};
    const auto carrierOf = [&](size_t flag) {
        return game.Carl.Do([&] { return Stage::Current().FindAll<MPDMObjectiveCTF>().at(flag)->Carrier(); });
    };
    for (TestPeer* peer : peers) {
        peer->Do([] {
            MPDMObjectiveCTF& flag = FlagGame::Flag();
            // The test makes one capture with each flag, so the game ends only if the two are
            // added up.
            flag.capturesToWin = 2;
            flag.Owner().Get<RoomView>()->sceneId = 97;  // of the copy
            Stage::Current().Copy(flag.Owner()).SetPosition({-5, 0, 2});
        });
    }
    // Halfway between the two flags, 1 from each, so both are within his reach. Which one he gets
    // is left open, and first records it.
    game.Put(game.Ben, {-5, 0, 1});
    game.Run(2);
    const int first = carrierOf(0) == 2 ? 0 : 1;
    EXPECT_EQ(carrierOf(first), 2);
    EXPECT_EQ(carrierOf(1 - first), 0);  // he has one already
    for (int flag : {first, 1 - first}) {
        // Asked before each capture, so it also shows that the first one alone has not ended the
        // game.
        EXPECT_TRUE(game.Heard(game.Carl, "OnStopGame").empty());
        game.Put(game.Ben, flag == 0 ? Vec3(-5, 0, 0) : Vec3(-5, 0, 2));
        ASSERT_TRUE(game.RunUntil(3, [&] { return carrierOf(0) == 2 || carrierOf(1) == 2; }));
        game.Put(game.Ben, RedCamp);
        ASSERT_TRUE(game.RunUntil(3, [&] { return carrierOf(0) == 0 && carrierOf(1) == 0; }));
    }
    game.Run(0.5);
    EXPECT_EQ(game.Heard(game.Carl, "OnStopGame").size(), 1u);
}

TEST(Flag, IsWhereItIsForWhoeverComesLate) {
    FlagGame game;
    game.Put(game.Ben, game.PlaceOn(game.Ben));
    ASSERT_TRUE(game.IsCarriedBy(2, {&game.Ann}));
    game.Put(game.Ben, RedCamp);
    ASSERT_TRUE(game.IsCarriedBy(0, {&game.Ann}));
    game.Put(game.Ben, game.PlaceOn(game.Ann));
    ASSERT_TRUE(game.IsCarriedBy(2, {&game.Ann}));
    TestPeer& dora = game.Join("Dora", 0, game.Line(4));
    game.Run(3);
    EXPECT_EQ(game.CarrierOn(dora), 2);
    EXPECT_LT(Distance(game.PlaceOn(dora), game.PlaceOn(game.Ben)), 0.5f);
    EXPECT_EQ(dora.Do([] { return FlagGame::Flag().Captures(FlagGame::Red); }), 1);
    // The capture gave 60 and taking the flag a second time 10 more; Dora has to learn both though
    // she saw neither.
    EXPECT_EQ(game.Points(dora), "Ben 70, Carl 0; red 70, blue 0");
    game.Kill(game.Ben);  // what he carried stays
    ASSERT_TRUE(game.RunUntil(8, [&] { return game.CarrierOn(dora) == 0; }));
}

}  // namespace
}  // namespace game
