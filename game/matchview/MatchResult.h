#pragma once

#include "engine/relay/RoomClient.h"
#include "game/matchview/play/ScoreTable.h"
#include "game/screens/Dialogs.h"

namespace game {

// How the rounds of a match ended, for the screens of its map; whoever leaves then takes nothing away from it. After the last
// round the players find it in the menu, too, and read it for as long as they like.
class MatchResult final : public UIBaseDialog {
public:
    Ref<SceneObject> rounds;
    Ref<ui::Label> winner;
    Ref<ui::Button> again;

    static std::string Winner();  // of the round that is over, in words

    void Show() override;
    void OnCreate() override;
    void OnFrame() override;

private:
    struct Round {
        int Number = 0;
        std::optional<RoundResult> Result;
        std::vector<ScoreTable> Tables;
        std::string InWords() const { return Result ? Result->Winner.InWords("round") : ""; }
    };

    bool HasRound(int number) const { return !results_.empty() && results_.back().Number == number; }
    void Note();
    void PlayAgain();
    std::string WinnerOfAll() const;

    std::vector<Round> results_;
    std::vector<std::string> players_;  // their user ids
    RoomInfo room_;                     // in which the match was
    bool wasAlone_ = false;
    bool isNews_ = false;  // the match is over, and the player has not been in the menu since
};

}  // namespace game
