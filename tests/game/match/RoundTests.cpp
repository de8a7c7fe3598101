#include "game/character/CharacterLocomotion.h"
#include "game/match/Gameplay.h"
#include "tests/game/match/TestMatch.h"

#include <gmock/gmock.h>

#include <filesystem>

namespace game {
namespace {

LinkConditions BadLine(uint32_t seed) { return {.Delay = 0.1f, .Loss = 0.02f, .Seed = seed}; }

GamePhase PhaseOf(TestPeer& peer) {
    return peer.Do([] { return MPMaster::Phase(); });
}

struct ThreePlayers : testing::Test, TestMatch {
    using TestMatch::Run;
    TestPeer &ann = Join("Ann", 0, BadLine(1)), &otherAnn = Join("Ann/2", 1, BadLine(2)), &ben = Join("Ben", 2, BadLine(3));

    bool Reach(GamePhase phase, TestPeer& peer) {
        return RunUntil(30, [&] { return PhaseOf(peer) == phase; });
    }
    void ExpectOneEnd(std::initializer_list<TestPeer*> peers) {
        for (TestPeer* peer : peers) {
            ASSERT_EQ(Heard(*peer, "OnMatchEnd").size(), 1u);
            EXPECT_NEAR(Heard(*peer, "OnMatchEnd")[0], Heard(**peers.begin(), "OnMatchEnd")[0], 0.1);
            EXPECT_EQ(Heard(*peer, "OnResetGame").size(), 1u);
            EXPECT_EQ(Heard(*peer, "OnStopGame").size(), 2u);
        }
    }
};

TEST_F(ThreePlayers, PlayTwoRounds) {
    ASSERT_TRUE(Reach(GamePhase::RoundStarting, ann));
    const double began = Now;
    Run(1);
    for (TestPeer* peer : {&ann, &otherAnn, &ben}) EXPECT_EQ(FiguresOf(*peer), "Ann 0 0 | Ann (1) 2 1 | Ben 4 2");
    Run(17.5);
    ExpectOneEnd({&ann, &otherAnn, &ben});
    EXPECT_NEAR(Heard(ann, "OnMatchEnd")[0], began + 17, 0.1);
}

TEST_F(ThreePlayers, BeginNoRoundWithoutTheThird) {
    ASSERT_TRUE(Reach(GamePhase::Playing, ann));
    ben.Do([] { MPConnection::Instance()->LeaveRoomAndGoToMenu(); });
    ASSERT_TRUE(Reach(GamePhase::BetweenGames, ann));
    Run(4);
    for (TestPeer* peer : {&ann, &otherAnn}) EXPECT_EQ(PhaseOf(*peer), GamePhase::WaitingForPlayers);
    Join("Cleo");
    EXPECT_TRUE(Reach(GamePhase::Playing, otherAnn));
}

// When the master client dies. It asks that one.
struct Moment {
    const char* Name;
    bool (*HasCome)();
};
void PrintTo(const Moment& moment, std::ostream* out) { *out << moment.Name; }
bool IsNearEnd(GamePhase phase) { return MPMaster::Phase() == phase && MPClock::TimeLeft() < 1; }

struct LostMaster : ThreePlayers, testing::WithParamInterface<Moment> {};
INSTANTIATE_TEST_SUITE_P(
    , LostMaster,
    testing::Values(Moment{"while it loads", [] { return RoomClient::Players().size() == 3; }},
                    Moment{"in the countdown", [] { return MPMaster::Phase() == GamePhase::RoundStarting; }},
                    Moment{"in a round", [] { return MPMaster::Phase() == GamePhase::Playing && MPClock::TimeLeft() < 3; }},
                    Moment{"1 s before a round ends", [] { return IsNearEnd(GamePhase::Playing); }},
                    Moment{"1 s before an interval ends", [] { return IsNearEnd(GamePhase::BetweenGames); }}));

TEST_P(LostMaster, LeavesAMatchThatGoesOn) {
    ASSERT_TRUE(RunUntil(30, [&] { return ann.Do(GetParam().HasCome); }));
    Kill(ann);
    TestPeer& cleo = Join("Cleo", 0, BadLine(4));
    // Whoever loads a level may be silent for a minute.
    ASSERT_TRUE(RunUntil(100, [&] { return !Heard(ben, "OnMatchEnd").empty() && !Heard(cleo, "OnMatchEnd").empty(); }));
    Run(0.2);
    for (TestPeer* peer : {&otherAnn, &ben}) {
        EXPECT_EQ(Heard(*peer, "OnMatchEnd").size(), 1u);
        EXPECT_EQ(Heard(*peer, "OnResetGame").size(), 1u);
        EXPECT_EQ(Heard(*peer, "OnStopGame").size(), 2u);
    }
}

TEST(Match, WaitsForPlayersThoughItsMasterHasDied) {
    TestMatch match;
    TestPeer &ann = match.Join("Ann", 0, BadLine(1)), &ben = match.Join("Ben", 0, BadLine(2));
    match.Run(4);
    EXPECT_EQ(PhaseOf(ben), GamePhase::WaitingForPlayers);
    match.Kill(ann);
    TestPeer &cleo = match.Join("Cleo", 0, BadLine(3)), &dora = match.Join("Dora", 0, BadLine(4));
    ASSERT_TRUE(match.RunUntil(40, [&] { return !match.Heard(ben, "OnMatchEnd").empty(); }));
    match.Run(0.1);
    for (TestPeer* peer : {&ben, &cleo, &dora}) EXPECT_EQ(match.Heard(*peer, "OnMatchEnd").size(), 1u);
}

// A player whose program was killed is started again.
TEST(Match, IsLeftWhenWhoeverLeadsItDoesNothing) {
    TestMatch match({.Players = 1, .Countdown = -1, .Round = 1e5f});
    TestPeer& ann = match.Join("Ann");
    match.Run(3);
    ann.Do([] { DestroyNow(MPPlayerSpawner::Instance()); });
    TestPeer& ben = match.Join("Ben");
    const auto roomOf = [](TestPeer& peer) {
        return peer.Do([] { return RoomClient::CurrentRoom() ? RoomClient::CurrentRoom()->Name : ""; });
    };
    match.Run(24);
    EXPECT_EQ(roomOf(ben), roomOf(ann)) << "her game may only stand still for a moment";
    match.Run(12);
    EXPECT_TRUE(FiguresOf(ben).starts_with("Ben")) << "he plays in a room of his own";

    for (const bool isVisible : {false, true}) {  // the lobby tells of another room
        ann.Do([&] { RoomClient::SetRoomAccess(/*isOpen=*/true, isVisible, 8); });
        match.Run(2);
    }
    ben.Do([] { MPConnection::Instance()->LeaveRoomAndGoToMenu(); });
    match.Run(2);
    ben.Do([] { MPConnection::Instance()->TryJoinRoom(); });
    match.Run(3);
    EXPECT_NE(roomOf(ben), roomOf(ann));
}

// Else whoever has closed a match behind him could hold him there for ever.
TEST(Match, IsLeftWhenWhoeverLeadsItHasNoCharacter) {
    TestMatch match({.Players = 2, .Countdown = -1, .Round = 1e5f});
    TestPeer& eve = match.Join("Eve");
    match.Run(3);
    eve.Do([] { DestroyNow(&Ref(MPLocalPlayer::Instance())->Owner()); });
    TestPeer& ben = match.Join("Ben");
    match.Run(20);
    EXPECT_EQ(FiguresOf(ben), "Ben 0 0") << "he waits for a second player";
    const auto isWithEve = [] { return RoomClient::Players().size() == 2; };
    EXPECT_TRUE(ben.Do(isWithEve));
    match.Run(20);
    EXPECT_FALSE(ben.Do(isWithEve));
}

// Strangers have closed a match behind each of two friends, and gone.
TEST(Match, ThatNeverBeganLetsNobodyWaitAlone) {
    TestMatch match({.Players = 2, .Countdown = -1, .Round = 1e5f});
    std::vector<TestPeer*> strangers, friends;
    for (const int number : {1, 2}) {
        TestPeer& stranger = *strangers.emplace_back(&match.Join(fmt::format("Eve {}", number)));
        match.Run(3);
        stranger.Do([] { DestroyNow(MPPlayerSpawner::Instance()); });
        friends.push_back(&match.Join(fmt::format("Ann {}", number)));
        match.Run(3);
        stranger.Do([] { RoomClient::SetRoomAccess(/*isOpen=*/false, /*isVisible=*/false, 8); });
        match.Run(0.5f);
    }
    for (TestPeer* stranger : strangers) stranger->Do([] { MPConnection::Instance()->LeaveRoomAndGoToMenu(); });
    match.Run(20);
    for (TestPeer* each : friends) EXPECT_EQ(PhaseOf(*each), GamePhase::Playing);
    EXPECT_EQ(FiguresOf(*friends[0]), FiguresOf(*friends[1]));
}

TEST(Match, IsNotLeftWhileSomebodyStillLoadsIt) {
    TestMatch match({.Players = 2, .Countdown = -1, .Round = 1e5f});
    TestPeer& eve = match.Join("Eve");
    match.Run(3);
    TestPeer& ann = match.Join("Ann");
    match.Run(0.5f);
    eve.Do([] { MPConnection::Instance()->LeaveRoomAndGoToMenu(); });
    TestPeer& ben = match.Join("Ben");
    ben.Do([] { DestroyNow(MPPlayerSpawner::Instance()); });  // he gets no character for a while
    const auto roomOf = [](TestPeer& peer) {
        return peer.Do([] { return RoomClient::CurrentRoom() ? RoomClient::CurrentRoom()->Name : ""; });
    };
    match.Run(3);
    const std::string room = roomOf(ann);
    match.Run(20);
    EXPECT_EQ(roomOf(ben), room);
    EXPECT_EQ(roomOf(ann), room);
}

TEST(Match, IsNotLeftByWhoeverLoadsItSlowly) {
    TestMatch match({.Players = 2, .Countdown = -1, .Round = 1e5f});
    for (const char* name : {"Ann", "Ben"}) match.Join(name);
    match.Run(12);
    TestPeer& cem = match.Join("Cem");
    ASSERT_TRUE(match.RunUntil(5, [&] { return cem.Do([] { return Stage::Current().ActiveScene().Name() == "Dock"; }); }));
    cem.Frame(30);
    match.Run(2);
    EXPECT_EQ(cem.Do([] { return RoomClient::Players().size(); }), 3);
}

// A stranger leads, and has another one of his in the room.
struct Idling {
    const char* Name;
    int NeededPlayers;  // 0: nobody even gets a character
    float Countdown;
};
struct IdleLeader : testing::TestWithParam<Idling> {};

TEST_P(IdleLeader, IsLeftByFriendsWhoThenPlayTogether) {
    const bool givesCharacters = GetParam().NeededPlayers > 0;
    TestMatch match({.Players = 2, .Countdown = -1, .Round = 1e5f});
    std::vector<TestPeer*> players;
    for (const char* name : {"Eve", "Eve/2", "Ben", "Cem"}) {
        TestPeer& player = match.Open(name);
        player.Do([&] {
            Loopback::OwnAddress() = std::string(name).substr(0, 3);
            if (players.empty()) {
                MPMaster::Instance()->minStartPlayers = GetParam().NeededPlayers;
                MPMaster::Instance()->gameStartDelay = GetParam().Countdown;
            }
            MPConnection::Instance()->TryJoinRoom();
        });
        players.push_back(&player);
        match.Run(3);
        if (players.size() == 1 && !givesCharacters) players[0]->Do([] { DestroyNow(MPPlayerSpawner::Instance()); });
    }
    TestPeer &ben = *players[2], &cem = *players[3];
    EXPECT_EQ(FiguresOf(ben).empty(), !givesCharacters);
    match.Run(40);
    EXPECT_EQ(FiguresOf(ben), "Ben 0 0 | Cem 2 0");
    for (TestPeer* peer : {&ben, &cem}) EXPECT_EQ(PhaseOf(*peer), GamePhase::Playing);
}
INSTANTIATE_TEST_SUITE_P(That, IdleLeader,
                         testing::Values(Idling("GivesNoCharacters", 0, -1), Idling("BeginsNoRound", 100, -1),
                                         Idling("CountsForEver", 2, 3600)),
                         [](const auto& info) { return info.param.Name; });

TEST_F(ThreePlayers, StandWhereTheyStoodWhenTheyComeBack) {
    const std::string folder = testing::TempDir() + "dora";
    std::filesystem::remove_all(folder);
    ann.Do([] { MPMaster::Instance()->roundDuration = 100; });
    TestPeer* dora = &Join("Dora", 0, BadLine(4), folder);
    ASSERT_TRUE(Reach(GamePhase::Playing, *dora));
    dora->Do([] { MPLocalPlayer::Instance()->Locomotion()->SetPositionAndRotation({-20, 3, 9}, AngleAxis(90, Up)); });
    Run(2);
    const Vec3 stood = dora->Do([] { return MPLocalPlayer::Instance()->Owner().Position(); });
    Kill(*dora);
    Run(7);
    EXPECT_EQ(FiguresOf(ben), "Ann 0 0 | Ann (1) 2 1 | Ben 4 2");
    dora = &Join("Dora", 0, BadLine(5), folder);
    Run(2);
    for (TestPeer* peer : {&ann, &ben, dora}) {
        const Vec3 stands = peer->Do([] { return Ref(MPPlayer::Get(4))->Owner().Position(); });
        EXPECT_LT(Distance(stands, stood), 0.1f) << stands.x << " " << stands.y << " " << stands.z;
        EXPECT_EQ(FiguresOf(*peer), "Ann 0 0 | Ann (1) 2 1 | Ben 4 2 | Dora 20 0");
    }
}

}  // namespace
}  // namespace game
