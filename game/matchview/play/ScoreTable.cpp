#include "game/matchview/play/ScoreTable.h"

#include "engine/relay/RoomView.h"
#include "engine/scene/Stage.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPPlayerStats.h"
#include "game/match/MPTeamManager.h"
#include "game/match/RoundGoal.h"

namespace game {

namespace {

std::string AsText(const RoomValue& value) {
    if (const int32_t* number = value.As<int32_t>()) return std::to_string(*number);
    if (const float* number = value.As<float>()) return fmt::format("{:.0f}", *number);
    if (const std::string* text = value.As<std::string>()) return *text;
    return {};
}

RoomValue StatOf(const MPPlayer& player, const std::string& name) {
    if (name == "Ping") return player.Ping();
    MPPlayerStats* stats = player.Stats();
    const auto isIt = [&](const PlayerStat& stat) { return stat.Name == name; };
    return stats && std::ranges::any_of(stats->Declared(), isIt) ? stats->Get(name) : RoomValue();
}

std::vector<ScoreRow> RowsOf(std::optional<int> team, const std::vector<std::string>& statNames, const std::string& orderBy) {
    std::vector<ScoreRow> rows;
    std::vector<int32_t> scores;
    for (const MPPlayer* player : MPPlayer::Players()) {
        if (team && player->TeamNumber() != *team) continue;
        const RoomPlayer* owner = RoomClient::FindPlayer(player->ID);
        ScoreRow& row = rows.emplace_back();
        row.IsEven = rows.size() % 2 == 0;
        row.IsLocal = owner && owner->IsLocal();
        row.Cells.push_back(MPPlayer::GetName(player->ID));
        for (const std::string& name : statNames) row.Cells.push_back(AsText(StatOf(*player, name)));
        const RoomValue score = StatOf(*player, orderBy);
        scores.push_back(score.As<int32_t>() ? *score.As<int32_t>() : 0);
    }
    std::vector<ScoreRow> ordered;
    for (const size_t index : OrderOfScores(scores)) ordered.push_back(std::move(rows[index]));
    return ordered;
}

// Points that no player has, so that the team's are the sum of its rows.
void AddTeamRow(std::vector<ScoreRow>& rows, int32_t score, const std::vector<std::string>& statNames) {
    ScoreRow row{.Cells = {"For the team"}, .IsEven = rows.size() % 2 == 1};
    for (const std::string& name : statNames) row.Cells.push_back(name == "Score" ? std::to_string(score) : "");
    rows.push_back(std::move(row));
}

}  // namespace

std::vector<size_t> OrderOfScores(std::span<const int32_t> scores) {
    std::vector<size_t> order;
    int32_t best = 0;
    for (size_t i = 0; i < scores.size(); ++i) {
        const bool isBest = scores[i] >= best;
        order.insert(isBest ? order.begin() : order.end(), i);
        if (isBest) best = scores[i];
    }
    return order;
}

std::vector<ScoreTable> ScoreTables(const std::vector<std::string>& statNames, const std::string& orderBy) {
    if (MPTeamManager::TeamCount() < 2) {
        const std::optional<int> noTeam = MPTeamManager::Exists() ? std::optional(0) : std::nullopt;
        return {{.Rows = RowsOf(noTeam, statNames, orderBy)}};
    }
    const bool isScored = dynamic_cast<const MPDMTeamManager*>(MPTeamManager::Instance());
    const RoundGoal* goal = Stage::Current().FindFirst<RoundGoal>();
    std::vector<ScoreTable> tables;
    for (int number = 1; number < MPTeamManager::TeamCount(); ++number) {
        const MPTeam& team = *MPTeamManager::Find(number);
        tables.push_back({.Team = MPTeamManager::GetTeamNameInCapitals(number),
                          .TeamNumber = number,
                          .Score = isScored ? std::optional(team.Score) : std::nullopt,
                          .Standing = goal ? goal->StandingOf(number) : "",
                          .TeamColor = team.Color,
                          .Rows = RowsOf(number, statNames, orderBy)});
        if (isScored && team.ExtraScore != 0) AddTeamRow(tables.back().Rows, team.ExtraScore, statNames);
    }
    return tables;
}

std::string Winner::InWords(std::string_view what) const {
    if (IsSelf) return fmt::format("You have won the {}", what);
    return fmt::format("{} has won the {}", Name.empty() ? "Nobody" : Name, what);
}

std::optional<Winner> WinnerOfRound() {
    const MPLocalPlayer* self = MPLocalPlayer::Instance();
    const auto team = [&](int number) {
        return Winner{MPTeamManager::GetTeamName(number), self && self->TeamNumber() == number};
    };
    if (const RoundGoal* goal = Stage::Current().FindFirst<RoundGoal>()) {
        const int winner = goal->WinningTeam();
        return winner == 0 ? Winner() : team(winner);
    }
    std::vector<std::pair<int32_t, Winner>> scores;
    for (int number = 1; number < MPTeamManager::TeamCount(); ++number)
        scores.emplace_back(MPTeamManager::Find(number)->Score, team(number));
    if (scores.empty()) {
        for (const MPPlayer* player : MPPlayer::Players()) {
            const RoomValue score = StatOf(*player, "Score");
            if (score.As<int32_t>())
                scores.emplace_back(*score.As<int32_t>(), Winner{MPPlayer::GetName(player->ID), player == self});
        }
    }
    if (scores.empty()) return {};
    const auto& [most, winner] = *std::ranges::max_element(scores, {}, &std::pair<int32_t, Winner>::first);
    const bool isDraw = std::ranges::count(scores, most, &std::pair<int32_t, Winner>::first) > 1;
    return isDraw ? Winner() : winner;
}

Winner WinnerOfMatch(std::span<const Winner> rounds) {
    const auto won = [&](const Winner& winner) {
        return winner.Name.empty() ? 0 : std::ranges::count(rounds, winner.Name, &Winner::Name);
    };
    Winner best;
    for (const Winner& winner : rounds) {
        if (won(winner) >= won(best)) best = winner;  // the last one, which knows the player's team of now
    }
    const bool isDraw =
        std::ranges::any_of(rounds, [&](const Winner& other) { return other.Name != best.Name && won(other) == won(best); });
    return isDraw ? Winner() : best;
}

std::string GetFormattedTime(float seconds) {
    const int all = static_cast<int>(std::max(seconds, 0.0f)), hours = all / 3600, minutes = all % 3600 / 60;
    if (hours > 0) return fmt::format("{}:{:02}:{:02}", hours, minutes, all % 60);
    return minutes > 0 ? fmt::format("{:02}:{:02}", minutes, all % 60) : fmt::format("{:02}", all % 60);
}

}  // namespace game
