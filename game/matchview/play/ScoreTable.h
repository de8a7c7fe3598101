#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

// What the scoreboard says, whoever draws it.
namespace game {

struct ScoreRow {
    std::vector<std::string> Cells;  // the name, and then the statistics
    bool IsLocal = false;
    bool IsEven = false;  // by the order in which the players came, for the colour
    friend bool operator==(const ScoreRow&, const ScoreRow&) = default;
};

// The players of a team, or all of them where there are no teams.
struct ScoreTable {
    std::string Team;  // in capitals; empty without teams
    int32_t TeamNumber = 0;
    std::optional<int32_t> Score;  // of the team, in scored modes
    std::string Standing;          // what decides in place of points, as "2 of 3 flags"; empty where those do
    Color TeamColor{1, 1, 1, 1};
    std::vector<ScoreRow> Rows;
    friend bool operator==(const ScoreTable&, const ScoreTable&) = default;
};

// The best first, and of equals who came last.
std::vector<size_t> OrderOfScores(std::span<const int32_t> scores);

// The statistics are those of MPPlayerStats, and "Ping".
std::vector<ScoreTable> ScoreTables(const std::vector<std::string>& statNames, const std::string& orderBy);

// Of a round or a match: a team or a player.
struct Winner {
    std::string Name;  // empty if nobody has won
    bool IsSelf = false;
    std::string By;                                    // "3 to 0 flags", where that had to decide
    std::string InWords(std::string_view what) const;  // "You have won the round"
};

// Of each team, or of each player without a team.
using Counts = std::vector<std::pair<Winner, int32_t>>;

struct RoundResult {
    game::Winner Winner;
    Counts Points;
    Counts Achieved;      // what the mode is about; none where that is points
    std::string Counted;  // "flags"
};

// None where nobody counts.
std::optional<RoundResult> ResultOfRound();

// Whoever has won most rounds. Between those who have won equally many, what they have achieved in all rounds decides, and then
// their points.
Winner WinnerOfMatch(std::span<const RoundResult> rounds);

std::string GetFormattedTime(float seconds);  // "09", "01:15", "1:00:05"

}  // namespace game
