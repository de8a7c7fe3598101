/*
 * Checks rules that the team modes share: false calls change nothing, a new round starts from a
 * clean state, players begin at fitting places, and the right team is named as winner. Several
 * tests take Spoils, a peer's view of the game as text, and compare it before and after. Rounds
 * are ended on Ann's peer, and the game then has to run on until the others have heard of it,
 * before they are asked anything.
 */
#include "engine/physics/Queries.h"
#include "engine/scene/Layers.h"
#include "engine/ui/OnScreen.h"
#include "game/character/Respawner.h"
#include "game/character/SpawnPoint.h"
#include "tests/game/modes/TeamLiar.h"

#include <gtest/gtest.h>

namespace game {
namespace {

struct TeamMode : testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(, TeamMode, testing::Values("Capture the flag", "Conquest", "Rush"));

TEST_P(TeamMode, CantBeWonByLies) {
    TeamGame game(GetParam());
    const std::string before = Spoils(game.Ann);
    for (TestPeer* peer : {&game.Ben, &game.Carl}) EXPECT_EQ(Spoils(*peer), before);
    TeamLiar liar(game, GetParam());
    for (int frame = 0; frame < 400; ++frame) {
        // Made anew for each frame, so the lines below belong to this frame alone. Warnings are
        // expected here, and just errors fail the test.
        const LogCapture log;  // they warn of what can't be read
        game.Frame();
        liar.Frame();
        for (const LogLine& line : log.Lines()) ASSERT_NE(line.Level, LogLevel::Error) << line.Text;
    }
    game.Run(0.5);
    // Equal views would prove little if the liar had been thrown out or had kept quiet. More than
    // 2000 calls in 400 frames means over five a frame on average.
    EXPECT_TRUE(liar.IsThere());
    EXPECT_GT(liar.Calls, 2000);
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) EXPECT_EQ(Spoils(*peer), before);
}

TEST_P(TeamMode, BeginsAnewWithEachRound) {
    TeamGame game(GetParam(), /*rounds=*/2);
    const std::string before = Spoils(game.Ann);
    // Ben visits all three places in each mode, so the same steps serve whichever objective the
    // mode has.
    for (const Vec3 place : {Vec3(-5, 0, 0), Vec3(1, 0, -4), Vec3(5, 0, -1)}) {  // the flag, a pole, a tank
        game.Put(game.Ben, place);
        game.Run(0.5);
    }
    game.Ann.Do([] {
        for (MPDMObjectiveRush* tank : Stage::Current().FindAll<MPDMObjectiveRush>())
            tank->Damage({.Amount = 100, .Source = {.Owner = MPPlayer::Get(2)->Owner()}});
    });
    game.Run(0.5);
    // Shows that there was something to undo; otherwise the last comparison would pass even if a
    // new round reset nothing.
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) EXPECT_NE(Spoils(*peer), before);
    game.Ann.Do([] { MPMaster::Instance()->StopGame(); });
    ASSERT_TRUE(game.RunUntil(5, [&] { return game.Carl.Do(MPMaster::CurrentRound) == 2; }));
    game.Run(0.5);
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) EXPECT_EQ(Spoils(*peer), before);
}

TEST(Rounds, BeginAtTheSpawnPointsOfOnesOwnTeam) {
    TeamGame game("Conquest", /*rounds=*/2);
    const std::array players{&game.Ann, &game.Ben, &game.Carl};
    for (TestPeer* player : players) {
        // Takes them away from where they began, so that nobody is found at a spawn point just
        // because he never left it.
        game.Put(*player, {0, 0, -18});
        // A choice from the old round. It must not decide where the new one begins, as the
        // grouping is compared with the player's own below.
        player->Do([] { Ref(MPLocalPlayer::Instance()->Owner().Get<Respawner>())->chosenGrouping = 21; });  // a pole
    }
    game.Run(0.5);
    game.Ann.Do([] { MPMaster::Instance()->StopGame(); });
    ASSERT_TRUE(game.RunUntil(5, [&] { return game.Carl.Do(MPMaster::CurrentRound) == 2; }));
    game.Run(0.5);
    std::set<int> teams;
    std::set<const SpawnPoint*> taken;
    for (TestPeer* player : players) {
        player->Do([&] {
            const MPLocalPlayer& me = *MPLocalPlayer::Instance();
            const auto isBelow = [&](const SpawnPoint* point) {
                return Length(Flat(point->Owner().Position() - me.Owner().Position())) < 0.3f;
            };
            // Taken from Ann's stage even while another peer is asked. Each peer has its own spawn
            // point objects, so taken could not notice two players at one point if the pointers
            // came from different stages.
            const std::vector<SpawnPoint*> points = game.Ann.Do([] { return Stage::Current().FindAll<SpawnPoint>(); });
            const auto point = std::ranges::find_if(points, isBelow);
            ASSERT_NE(point, points.end());
            EXPECT_EQ((*point)->grouping, me.Grouping());
            EXPECT_TRUE(taken.insert(*point).second) << "two stand at one";
            teams.insert(me.Grouping());
        });
    }
    EXPECT_EQ(teams, (std::set{1, 2}));
}

TEST(Rounds, DealThePlayersAnewWhereATeamHasLeft) {
    TeamGame game("Conquest", /*rounds=*/2);
    // Ann and Carl are the two who remain, and they must be enough for another round.
    game.Ann.Do([] { MPMaster::Instance()->minStartPlayers = 2; });
    game.Ben.Do([] { MPConnection::Instance()->LeaveRoomAndGoToMenu(); });
    game.Run(0.5);
    game.Ann.Do([] { MPMaster::Instance()->StopGame(); });
    ASSERT_TRUE(game.RunUntil(5, [&] { return game.Carl.Do(MPMaster::CurrentRound) == 2; }));
    game.Run(0.5);
    for (TestPeer* peer : {&game.Ann, &game.Carl}) {
        peer->Do([] {
            // Ben was the only red one, which leaves Ann and Carl both blue. Ann has to change
            // sides, and both peers must know it.
            EXPECT_EQ(MPPlayer::Get(1)->TeamNumber(), TeamGame::Red);
            EXPECT_EQ(MPPlayer::Get(3)->TeamNumber(), TeamGame::Blue);
            const MPLocalPlayer& me = *MPLocalPlayer::Instance();
            const bool isInTheWest = me.Owner().Position().x < 0;
            EXPECT_EQ(isInTheWest, me.TeamNumber() == TeamGame::Red) << "each begins on his team's side";
        });
    }
}

TEST(Newcomers, BeginFarFromTheirEnemies) {
    // Carl stands once on either side, so a fixed choice of spawn point would fail in one of the
    // two games.
    for (const float side : {-1.0f, 1.0f}) {
        TeamGame game("Team deathmatch");
        game.Put(game.Carl, {-45, 1.9f, 15.5f * side});  // at half of red's spawn points
        game.Run(0.5);
        game.Ann.Do([] { MPPlayer::RefreshPlayers(); });  // they had other teams
        TestPeer& dora = game.Join("Dora", 0, game.Line(4));
        game.Run(2);
        dora.Do([&] {
            EXPECT_EQ(MPLocalPlayer::Instance()->TeamNumber(), TeamGame::Red);
            // The product is negative when Dora is on the other side: with Carl at 15.5 her z must
            // be below zero, with Carl at -15.5 above it.
            EXPECT_LT(MPLocalPlayer::Instance()->Owner().Position().z * side, 0);
        });
    }
}

// Where those who appear at a spawn point may stand.
std::vector<Vec3> GroundOf(const SpawnPoint& point) {
    std::vector<Vec3> places;
    const QueryFilter ground{.Layers = Layers::MaskOf("Ground"), .Triggers = false};
    for (const Vec3 aside : {Zero, Right, -Right, Forward, -Forward}) {
        const Vec3 above = point.Owner().Position() + aside * point.radius + Up;
        // The ray starts 1 above the point and is 5 long, so it finds ground down to 4 below.
        // Places without any are left out, and the list may be shorter than five or empty.
        if (const std::optional<Hit> hit = CastRay(above, -Up, 5, ground)) places.push_back(hit->Point);
    }
    return places;
}

// By those who appear there.
bool CanBeShot(const Vec3& target, const SpawnPoint& from) {
    constexpr float Chest = 1.2f;
    const QueryFilter things{.Layers = ~Layers::MaskOf({"Character", "Enemy"}), .Triggers = false};
    return std::ranges::any_of(GroundOf(from), [&](const Vec3& place) {
        const Vec3 chest = place + Up * Chest, way = target - chest;
        // The ray ends at the target, so what lies behind it doesn't count as cover. Characters
        // don't either, as they may move away.
        return !CastRay(chest, way, Length(way), things);
    });
}

TEST_P(TeamMode, IsNotDecidedFromWhereTeamsAppear) {
    TestMatch match({.Countdown = -1, .Round = 600, .Mode = GetParam()});
    TestPeer& ann = match.Open("Ann");
    ann.Do([] { MPConnection::Instance()->PlayAlone(); });
    match.Run(3);
    ann.Do([] {
        std::vector<SpawnPoint*> points = Stage::Current().FindAll<SpawnPoint>();
        // Points with a negative grouping belong to neither team and are left out, so the test
        // below can treat another grouping as the enemy's.
        std::erase_if(points, [](const SpawnPoint* point) { return point->grouping < 0; });
        ASSERT_GE(points.size(), 16);
        for (const SpawnPoint* from : points) {
            const auto expectHidden = [&](const Vec3& target) {
                EXPECT_FALSE(CanBeShot(target, *from)) << fmt::format("({}, {}) from ({}, {})", target.x, target.z,
                                                                      from->Owner().Position().x, from->Owner().Position().z);
            };
            for (const SpawnPoint* other : points) {
                if (other->grouping == from->grouping) continue;
                for (const Vec3& place : GroundOf(*other))
                    for (const float height : {0.4f, 1.6f}) expectHidden(place + Up * height);
            }
            for (const MPDMObjectiveRush* tank : Stage::Current().FindAll<MPDMObjectiveRush>()) {
                // A team doesn't attack the tank it defends, so it may see that one from where it
                // appears.
                if (tank->defendingTeamNumber == from->grouping) continue;
                for (const Vec3 aside : {Right, -Right, Forward, -Forward})  // a rocket harms what is 6 m away
                    for (const float height : {0.2f, 2.4f}) expectHidden(tank->Owner().Position() + aside * 5.0f + Up * height);
            }
        }
    });
}

TEST(Rounds, CanBeTriedAlone) {
    TestMatch match({.Countdown = -1, .Round = 600, .Mode = "Rush"});
    TestPeer& ann = match.Open("Ann");
    ann.Do([] { MPConnection::Instance()->PlayAlone(); });
    match.Run(3);
    ann.Do([] {
        ASSERT_EQ(MPMaster::Phase(), GamePhase::Playing);
        EXPECT_EQ(MPLocalPlayer::Instance()->TeamNumber(), TeamGame::Red) << "nobody is there to guard against";
        SceneObject& self = MPLocalPlayer::Instance()->Owner();
        for (MPDMObjectiveRush* tank : Stage::Current().FindAll<MPDMObjectiveRush>()) {
            tank->Damage({.Amount = 100, .Source = {.Owner = self}});
            // No frame passes inside this loop, so the tank is given its own by hand before the
            // next one is harmed.
            tank->OnFrame();  // the next one's turn comes
        }
    });
    match.Run(0.2);
    EXPECT_TRUE(ann.Do([] { return ui::IsOnScreen("You have won the round"); }));
}

// Whoever has more points.
struct TeamWinner : testing::Test {
    // The two peers must read different texts: friendly is told that he has won, other gets the
    // name of the winning team. Each text has three seconds to appear, and the second wait starts
    // when the first is over.
    static void ExpectWinner(TeamGame& game, const std::string& winner, TestPeer& friendly, TestPeer& other) {
        const auto sees = [&](TestPeer& peer, const std::string& text) {
            return game.RunUntil(3, [&] { return peer.Do([&] { return ui::IsOnScreen(text); }); });
        };
        EXPECT_TRUE(sees(friendly, "You have won the round"));
        EXPECT_TRUE(sees(other, winner + " has won the round"));
    }
};

TEST_F(TeamWinner, HasBroughtMoreFlagsHome) {
    TeamGame game("Capture the flag");
    game.Ann.Do([] {
        // Far more than the 60 that a capture brings. Ann is blue, so a winner chosen by the
        // players' own scores would be Blue, but Red must win by its one flag.
        MPLocalPlayer::Instance()->Stats()->Set("Score", 500);
        Ref(Stage::Current().FindFirst<MPDMObjectiveCTF>())->capturesToWin = 1;
        MPMaster::Instance()->TransmitGameState();
    });
    game.Put(game.Ben, {-5, 0, 0});
    game.Run(1);
    game.Put(game.Ben, {-45, 0, 0});
    ExpectWinner(game, "Red", game.Ben, game.Carl);
}

TEST_F(TeamWinner, HasSavedATank) {
    TeamGame game("Rush");
    game.Ann.Do([] {
        const DamageData hit{.Amount = 100, .Source = {.Owner = MPPlayer::Get(2)->Owner()}};
        Ref(Stage::Current().Find("Tank A"))->Get<MPDMObjectiveRush>()->Damage(hit);
        // Stops the round after a single tank has fallen to Ben of red. That is not enough for the
        // attackers, so the defenders win.
        MPMaster::Instance()->StopGame();
    });
    ExpectWinner(game, "Blue", game.Carl, game.Ben);
}

}  // namespace
}  // namespace game
