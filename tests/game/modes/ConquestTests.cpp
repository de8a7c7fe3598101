/*
 * Checks who leads at a pole in Conquest, how the pole changes hands and what it pays. A table
 * covers the count of heads by itself; the other tests put players near the middle pole, let time
 * run and compare owner, flag height and points on several peers. Height and team score change
 * with time, so the lengths of the runs belong to the expected numbers.
 */
#include "engine/render/MeshRenderer.h"
#include "game/modes/MPDMObjectiveConquest.h"
#include "tests/game/modes/TeamGame.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TEST(ConquestZone, IsLedByWhoHasMost) {
    const struct {
        // Indexed by team number. Lead is the margin over the strongest other team, not the count
        // itself: {0, 1, 1, 3} gives team 3 a lead of 3 - 1 = 2. A tie at the top gives team -1
        // and lead 0 like an empty zone, and is told from it by IsTied.
        std::vector<int> Heads;
        int Team, Lead;
        bool IsTied;
    } cases[] = {
        {{}, -1, 0, false},       {{0, 0, 0}, -1, 0, false}, {{0, 2, 0}, 1, 2, false}, {{0, 1, 3}, 2, 2, false},
        {{0, 3, 1}, 1, 2, false}, {{0, 2, 2}, -1, 0, true},  {{1, 0, 0}, 0, 1, false}, {{0, 1, 1, 3}, 3, 2, false},
    };
    for (const auto& [heads, team, count, isTied] : cases) {
        const ZoneLead lead = LeadIn(heads);
        EXPECT_EQ(std::tuple(lead.Team, lead.Heads, lead.IsTied), std::tuple(team, count, isTied))
            << testing::PrintToString(heads);
    }
}

// The pole in the middle: owner, height, colour.
std::string PoleOn(TestPeer& peer) {
    return peer.Do([] {
        const SceneObject& pole = *Ref(Stage::Current().Find("Middle pole"));
        const auto& objective = *Ref(pole.Get<MPDMObjectiveConquest>());
        const Color color = Ref(pole.FindChild("Flag")->Get<MeshRenderer>())->tint;
        // One decimal lets peers be compared as text despite tiny differences. The owner stands
        // first, so a test can compare just the beginning.
        return fmt::format("{} {:.1f} {:.1f}", objective.defendingTeamNumber, pole.FindChild("Flag")->Position().y, color.R);
    });
}

TEST(Conquest, BelongsToWhoeverIsMore) {
    TeamGame game("Conquest");
    constexpr Vec3 Pole{1, 0, -2}, Away{0, 0, -18};
    game.SetTeam(game.Carl, game.Red);
    game.Run(0.2);
    game.Put(game.Ben, Pole + Right * 2.0f);
    game.Put(game.Carl, Pole - Right * 2.0f);
    const auto isOwned = [&] {
        return game.Ann.Do([] {
            return Ref(Stage::Current().Find("Middle pole")->Get<MPDMObjectiveConquest>())->defendingTeamNumber;
        }) == TeamGame::Red;
    };
    const double begin = game.Now;
    ASSERT_TRUE(game.RunUntil(4, isOwned));
    EXPECT_NEAR(game.Now - begin, 2.1, 0.2);  // they are seen 0.1 s later
    game.Run(0.3);
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) EXPECT_EQ(game.Points(*peer), "Ben 60, Carl 60; red 220, blue 0");
    // Waits until six seconds after begin, however long the capture took, so that the score is the
    // same in each run. Red gains 100 meanwhile, while Ben and Carl keep their 60.
    game.Run(6 - (game.Now - begin));
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) EXPECT_EQ(game.Points(*peer), "Ben 60, Carl 60; red 320, blue 0");

    game.Put(game.Carl, Away);
    game.Put(game.Ann, Pole + Forward);  // one against one
    game.Run(2);
    EXPECT_EQ(PoleOn(game.Ben), "1 5.0 0.9");
    TestPeer& dora = game.Join("Dora", 0, game.Line(4));
    game.Run(3);
    EXPECT_EQ(PoleOn(dora), "1 5.0 0.9");
    game.SetTeam(dora, game.Blue);
    game.Run(0.2);
    game.Put(dora, Pole - Forward);  // two against one
    game.Run(2.2);
    const std::string lowered = PoleOn(game.Ben);
    // Blue's lead of one has brought the flag down from 5.0 to three point something, but red
    // still owns it. The decimals are left out, as they depend on when Dora's move was seen.
    EXPECT_EQ(lowered.substr(0, 3), "1 3");
    game.Put(dora, Away);
    game.Run(0.5);
    // With Dora gone it is one against one again and the flag halts partway. Eve must be told this
    // height, for neither a fresh pole nor a full one has it.
    TestPeer& eve = game.Join("Eve", 0, game.Line(5));
    game.Run(3);
    EXPECT_EQ(PoleOn(eve), PoleOn(game.Ann));
    game.Kill(game.Ann);
    game.Run(9);  // Ben is alone with his pole
    for (TestPeer* peer : {&game.Ben, &dora, &eve}) EXPECT_EQ(PoleOn(*peer), "1 5.0 0.9");
}

TEST(Conquest, OnlyTheTeamThatHoldsThePoleScoresThere) {
    TeamGame game("Conquest");
    game.SetTeam(game.Carl, game.Red);
    game.Run(0.2);
    const auto scores = [](TestPeer& peer) {
        return peer.Do([] {
            std::vector<int32_t> all;
            for (const int32_t player : {1, 2, 3})
                all.push_back(std::get<int32_t>(MPPlayer::Get(player)->Stats()->Get("Score")));
            for (const int team : {TeamGame::Red, TeamGame::Blue}) all.push_back(MPTeamManager::Instance()->Teams[team].Score);
            return all;
        });
    };
    game.Put(game.Ben, {3, 0, -2});
    game.Put(game.Carl, {-1, 0, -2});
    game.Run(0.5);
    game.Put(game.Ann, {1, 0, 0});  // the only blue one among them
    game.Run(10);
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) {
        const std::vector<int32_t> now = scores(*peer);
        // The order is Ann, Ben, Carl, red, blue. Ann stands at the pole too and gets nothing, and
        // red must have more than its two players together, since holding the pole also pays the
        // team itself.
        EXPECT_TRUE(now[0] == 0 && now[1] > 0 && now[2] == now[1] && now[3] > now[1] + now[2] && now[4] == 0)
            << testing::PrintToString(now);
    }
}

// The others see a player there until they hear of the respawn.
TEST(Conquest, GivesNothingForWhereTheLastRoundHasEnded) {
    // The long delay widens the span in which the others still see Ben at the pole though a new
    // round has begun. Points given for that old place would spoil the zeros below.
    TeamGame game("Conquest", /*rounds=*/2, /*delay=*/0.3f);
    game.Put(game.Ben, {1, 0, -1});
    game.Run(6);
    EXPECT_EQ(PoleOn(game.Ann).substr(0, 1), "1");
    game.Ann.Do([] { MPMaster::Instance()->StopGame(); });
    ASSERT_TRUE(game.RunUntil(5, [&] { return game.Ann.Do(MPMaster::CurrentRound) == 2; }));
    game.Run(3);
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) EXPECT_EQ(game.Points(*peer), "Ben 0, Carl 0; red 0, blue 0");
}

}  // namespace
}  // namespace game
