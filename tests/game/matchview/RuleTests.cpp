#include "game/matchview/MapOutline.h"
#include "game/matchview/play/ScoreTable.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TEST(Scores, PutTheBestPlayerOnTop) {
    const struct {
        std::vector<int32_t> Scores;
        std::vector<size_t> Order;
    } cases[] = {
        {{3, 5, 1, 4}, {1, 3, 0, 2}},
        {{5, 3, 7, 1}, {2, 0, 1, 3}},
        {{2, 2}, {1, 0}},  // the later of two equal ones
        {{-5, 0, -1}, {1, 2, 0}},
        {{}, {}},
    };
    for (const auto& [scores, order] : cases) EXPECT_EQ(OrderOfScores(scores), order);
}

TEST(Scores, GiveTheMatchToWhoeverHasWonMostRounds) {
    const Winner red{"Red"}, blue{"Blue"}, self{"Blue", /*IsSelf=*/true}, nobody;
    const struct {
        std::vector<RoundResult> Rounds;
        const char* Words;
    } cases[] = {
        {{{red}, {blue}, {red}}, "Red has won the match"},
        {{{nobody}, {blue}, {nobody}}, "Blue has won the match"},
        {{{red}, {blue}}, "Nobody has won the match"},
        {{{nobody}, {nobody}}, "Nobody has won the match"},
        {{{nobody, {{red, 9}, {blue, 0}}}, {nobody}}, "Nobody has won the match"},  // all of Red have left in the first
        {{{blue}, {red}, {self}}, "You have won the match"},                        // he was Red before
        {{{red, {{red, 2}, {blue, 0}}}, {blue, {{red, 1}, {self, 0}}}}, "Red has won the match by 3 to 0 points"},
        {{{red, {{red, 1}, {blue, 0}}}, {red, {{red, 0}, {blue, 9}}}}, "Red has won the match"},
        {{{red, {{red, 2}, {blue, 0}}}, {blue, {{red, 0}, {blue, 2}}}}, "Nobody has won the match"},
        {{{red, {{red, 1}, {blue, 5}}, {{red, 2}, {blue, 1}}, "flags"}, {blue, {}, {{red, 0}, {blue, 0}}, "flags"}},
         "Red has won the match by 2 to 1 flags"},
        {{{red, {{red, 375}, {blue, 0}}, {{red, 2}, {blue, 0}}, "targets"},
          {self, {{red, 0}, {self, 400}}, {{red, 0}, {self, 2}}, "targets"}},
         "You have won the match by 400 to 375 points"},
    };
    for (const auto& [rounds, words] : cases) EXPECT_EQ(WinnerOfMatch(rounds).InWords("match"), words);
}

TEST(Scores, TellTheTime) {
    const std::pair<float, const char*> cases[] = {{-3, "00"},     {9.7f, "09"},      {60, "01:00"},    {75, "01:15"},
                                                   {600, "10:00"}, {3605, "1:00:05"}, {3661, "1:01:01"}};
    for (const auto& [seconds, words] : cases) EXPECT_EQ(GetFormattedTime(seconds), words);
}

TEST(MapOutlines, HoldWhatLiesBeyondThem) {
    const std::vector<Vec2> square{{-1, -1}, {-1, 1}, {1, 1}, {1, -1}};
    EXPECT_EQ(FirstCrossing({4, 0}, {0, 0}, square), Vec2(1, 0));
    EXPECT_EQ(FirstCrossing({-2, -2}, {0, 0}, square), Vec2(-1, -1));
    EXPECT_EQ(FirstCrossing({0.5f, 0.5f}, {0, 0}, square), std::nullopt);
    EXPECT_EQ(FirstCrossing({4, 0}, {0, 0}, {}), std::nullopt);
    const std::optional<Vec2> onRing = FirstCrossing({30, 40}, {0, 0}, MapOutline::Round().Corners);
    ASSERT_TRUE(onRing);
    EXPECT_NEAR(onRing->y / onRing->x, 4 / 3.0f, 1e-4f);
}

}  // namespace
}  // namespace game
