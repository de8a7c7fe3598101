#include "game/matchview/MatchResult.h"

#include "engine/scene/Describe.h"
#include "engine/scene/DestroyChildren.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/character/EventBus.h"
#include "game/match/MPConnection.h"
#include "game/match/MPMaster.h"
#include "game/matchview/menu/MPMenu.h"
#include "game/matchview/play/MPScoreBoard.h"

namespace game {

COMPONENT(MatchResult) { field.Order(-1); }  // before the pause after a round can end, however short it is

SCREEN(MatchResult) {
    const ui::Box dialog = screen.Dialog("The match is over");
    self.winner = dialog.Text({}, ui::Tone::Accent);
    self.rounds = dialog.Column();
    self.cancelButton = dialog.BackButton("Close");
    self.again = dialog.MainButton("Play again");
    self.panel = dialog.Panel();
}

namespace {
const std::vector<std::string> StatNames{"Score", "Frags", "Deaths"};
}

void MatchResult::OnCreate() {
    UIBaseDialog::OnCreate();
    again->Clicked.Add(this, [this] {
        Hide();
        PlayAgain();
    });
    EventBus::Listen(*this, "OnJoinedRoom", [this] {
        results_.clear();
        isNews_ = false;
        Hide();
    });
}

std::string MatchResult::Winner() {
    const MatchResult* result = Stage::Current().FindFirst<MatchResult>();
    return result && result->HasRound(MPMaster::CurrentRound()) ? result->results_.back().InWords() : "";
}

void MatchResult::OnFrame() {
    UIBaseDialog::OnFrame();
    if (MPMaster::Phase() == GamePhase::BetweenGames && !HasRound(MPMaster::CurrentRound())) Note();
    if (isNews_ && Ref(GetStage().FindFirst<MPMenu>())->mainPanel->IsShown()) Show();
}

void MatchResult::Note() {
    const int round = MPMaster::CurrentRound();
    results_.push_back({round, ResultOfRound(), ScoreTables(StatNames, StatNames.front())});
    isNews_ = MPMaster::IsLastRound();
    wasAlone_ = !RoomClient::IsConnected();
    if (const RoomInfo* room = RoomClient::CurrentRoom()) room_ = *room;
    players_.clear();
    for (const Ref<RoomPlayer>& player : RoomClient::Players()) players_.push_back(player->UserId());
}

// The menu may show what friends play by now. Whoever is the first to play again has places kept for the others.
void MatchResult::PlayAgain() {
    MPConnection& connection = *Ref(MPConnection::Instance());
    connection.ChooseMatchOf(room_);
    if (wasAlone_) connection.PlayAlone();
    else if (Ref(GetStage().FindFirst<MPMenu>())->TakeName()) connection.TryJoinRoom(players_);
}

// Who has won the match, if there is more to it than one round. Whoever came later has not seen them all.
std::string MatchResult::WinnerOfAll() const {
    if (results_.size() < 2 || std::cmp_not_equal(results_.size(), results_.back().Number)) return {};
    std::vector<RoundResult> rounds;
    for (const Round& round : results_) {
        if (!round.Result) return {};
        rounds.push_back(*round.Result);
    }
    return WinnerOfMatch(rounds).InWords("match");
}

void MatchResult::Show() {
    isNews_ = false;
    winner->text = WinnerOfAll();
    winner->Owner().SetActive(!winner->text.empty());
    DestroyChildrenNow(*rounds);
    for (const Round& round : results_) {
        const ui::Box title = ui::Box(*rounds).Row();
        ui::Box(title.Text(round.InWords()).Owner()).Wide();
        title.Text(fmt::format("Round {}", round.Number), ui::Tone::Note);
        const ui::Box teams = ui::Box(*rounds).Row();
        teams.Get<ui::Layout>().across = ui::Align::Start;
        for (const ScoreTable& table : round.Tables) {
            const ui::Box plate = teams.Column().Wide();
            plate.Get<ui::Rect>().size.x = ui::Theme::Current().cornerWidth;
            AddScoreTable(plate, table, StatNames);
        }
    }
    UIBaseDialog::Show();
}

}  // namespace game
