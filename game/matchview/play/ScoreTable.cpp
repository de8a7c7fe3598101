#include "game/matchview/play/ScoreTable.h"

#include "engine/relay/RoomView.h"
#include "engine/scene/Stage.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPPlayerStats.h"
#include "game/match/MPTeamManager.h"
#include "game/match/RoundGoal.h"

#include <numeric>
#include <ranges>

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

// A team without players. Whoever plays alone can lose to one.
bool HasLeft(const Winner& winner) {
    for (int number = 1; number < MPTeamManager::TeamCount() && RoomClient::IsConnected(); ++number) {
        if (MPTeamManager::GetTeamName(number) == winner.Name) return MPTeamManager::Instance()->GetTeamSize(number) == 0;
    }
    return false;
}

int32_t CountOf(const Counts& counts, const Winner& who) {
    const auto known = std::ranges::find(counts, who.Name, [](const auto& one) { return one.first.Name; });
    return known == counts.end() ? 0 : known->second;
}

// The last word on who the player is counts: he may have changed the team.
void AddTo(Counts& counts, const Winner& who, int32_t count) {
    const auto known = std::ranges::find(counts, who.Name, [](const auto& one) { return one.first.Name; });
    if (known == counts.end()) counts.emplace_back(who, count);
    else known->first = who, known->second += count;
}

// Nobody in a draw.
Winner WhoHasMost(const Counts& counts) {
    if (counts.empty()) return {};
    const auto& [winner, most] = *std::ranges::max_element(counts, {}, &Counts::value_type::second);
    return std::ranges::count(counts, most, &Counts::value_type::second) > 1 ? Winner() : winner;
}

Winner WhoHasMost(Counts counts, std::string_view counted) {
    Winner first = WhoHasMost(counts);
    if (first.Name.empty() || counts.size() < 2) return first;
    std::ranges::sort(counts, std::greater(), &Counts::value_type::second);
    first.By = fmt::format("{} to {} {}", counts[0].second, counts[1].second, counted);
    return first;
}

}  // namespace

std::vector<size_t> OrderOfScores(std::span<const int32_t> scores) {
    std::vector<size_t> order(scores.size());
    std::iota(order.rbegin(), order.rend(), 0);
    std::ranges::stable_sort(order, std::greater(), [&](size_t index) { return scores[index]; });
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
    const std::string who = IsSelf ? "You have" : Name.empty() ? "Nobody has" : Name + " has";
    return fmt::format("{} won the {}{}{}", who, what, By.empty() ? "" : " by ", By);
}

std::optional<RoundResult> ResultOfRound() {
    const MPLocalPlayer* self = MPLocalPlayer::Instance();
    const auto team = [&](int number) {
        return Winner{MPTeamManager::GetTeamName(number), self && self->TeamNumber() == number};
    };
    const RoundGoal* goal = Stage::Current().FindFirst<RoundGoal>();
    RoundResult result;
    for (int number = 1; number < MPTeamManager::TeamCount(); ++number) {
        result.Points.emplace_back(team(number), MPTeamManager::Find(number)->Score);
        if (goal) result.Achieved.emplace_back(team(number), goal->CountOf(number));
    }
    if (result.Points.empty()) {
        for (const MPPlayer* player : MPPlayer::Players()) {
            const RoomValue score = StatOf(*player, "Score");
            if (const int32_t* points = score.As<int32_t>())
                result.Points.emplace_back(Winner{MPPlayer::GetName(player->ID), player == self}, *points);
        }
    }
    if (result.Points.empty()) return {};
    if (!goal) result.Winner = WhoHasMost(result.Points);
    else if (const int winner = goal->WinningTeam()) result.Winner = team(winner);
    if (goal) result.Counted = goal->Counted();
    if (HasLeft(result.Winner)) result.Winner = {};
    return result;
}

Winner WinnerOfMatch(std::span<const RoundResult> rounds) {
    Counts won, achieved, points;
    std::string_view counted;
    for (const RoundResult& round : rounds) {
        counted = round.Counted;
        if (!round.Winner.Name.empty()) AddTo(won, round.Winner, 1);
        for (const auto& [who, count] : round.Achieved) AddTo(achieved, who, count);
        for (const auto& [who, count] : round.Points) AddTo(points, who, count);
    }
    const Winner best = WhoHasMost(won);
    if (!best.Name.empty() || won.empty()) return best;
    const int32_t most = std::ranges::max(won | std::views::values);
    const auto hasLost = [&](const auto& one) { return CountOf(won, one.first) < most; };
    std::erase_if(achieved, hasLost);
    std::erase_if(points, hasLost);
    const Winner first = WhoHasMost(achieved, counted);
    return first.Name.empty() ? WhoHasMost(points, "points") : first;
}

std::string GetFormattedTime(float seconds) {
    const int all = static_cast<int>(std::max(seconds, 0.0f)), hours = all / 3600, minutes = all % 3600 / 60;
    if (hours > 0) return fmt::format("{}:{:02}:{:02}", hours, minutes, all % 60);
    return minutes > 0 ? fmt::format("{:02}:{:02}", minutes, all % 60) : fmt::format("{:02}", all % 60);
}

}  // namespace game
