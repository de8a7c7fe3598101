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
        const LogCapture log;  // they warn of what can't be read
        game.Frame();
        liar.Frame();
        for (const LogLine& line : log.Lines()) ASSERT_NE(line.Level, LogLevel::Error) << line.Text;
    }
    game.Run(0.5);
    EXPECT_TRUE(liar.IsThere());
    EXPECT_GT(liar.Calls, 2000);
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) EXPECT_EQ(Spoils(*peer), before);
}

TEST_P(TeamMode, BeginsAnewWithEachRound) {
    TeamGame game(GetParam(), /*rounds=*/2);
    const std::string before = Spoils(game.Ann);
    for (const Vec3 place : {Vec3(-5, 0, 0), Vec3(1, 0, -4), Vec3(5, 0, -1)}) {  // the flag, a pole, a tank
        game.Put(game.Ben, place);
        game.Run(0.5);
    }
    game.Ann.Do([] {
        for (MPDMObjectiveRush* tank : Stage::Current().FindAll<MPDMObjectiveRush>())
            tank->Damage({.Amount = 100, .Source = {.Owner = MPPlayer::Get(2)->Owner()}});
    });
    game.Run(0.5);
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) EXPECT_NE(Spoils(*peer), before);
    game.Ann.Do([] { MPMaster::Instance()->StopGame(); });
    ASSERT_TRUE(game.RunUntil(5, [&] { return game.Carl.Do(MPMaster::CurrentRound) == 2; }));
    game.Run(0.5);
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) EXPECT_EQ(Spoils(*peer), before);
}

TEST(Rounds, BeginAtTheSpawnPointsOfOnesOwnTeam) {
    TeamGame game("Conquest", /*rounds=*/2);
    const std::array players{&game.Ann, &game.Ben, &game.Carl};
    for (TestPeer* player : players) game.Put(*player, {0, 0, -18});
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
                return Distance(point->Owner().Position(), me.Owner().Position()) < 0.3f;
            };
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

}  // namespace
}  // namespace game
