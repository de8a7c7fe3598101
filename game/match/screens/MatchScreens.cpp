// What players see around a match: the page that leads into one, and during it the clock and what happens.
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/character/EventBus.h"
#include "game/match/Gameplay.h"
#include "game/match/MPConnection.h"
#include "game/match/MPMaster.h"
#include "game/match/MPPlayer.h"
#include "game/screens/Attention.h"

namespace game {

// In the scene of the menu.
struct MatchEntryScreen : Component {
    // The SCREEN block must fill these before OnCreate and OnFrame run, since both use their
    // widgets unchecked.
    Ref<ui::Label> choice, waiting, trouble;
    Ref<ui::Button> connect, quit;

    void OnCreate() override {
        connect->Clicked.Add(this, [] { MPConnection::Instance()->TryJoinRoom(); });
        quit->Clicked.Add(this, [] { Application::Current().Quit(); });
    }
    void OnFrame() override {
        const MPConnection& connection = *Ref(MPConnection::Instance());
        choice->text = fmt::format("{} in {}", connection.GameModeDisplayName, connection.MapDisplayName);
        // Chosen even when no search runs, but shown only during one: "Connecting" until
        // RoomClient is connected, then "Looking for players".
        const std::string step = RoomClient::IsConnected() ? "Looking for players" : "Connecting";
        waiting->text = connection.IsLookingForRoom() ? step : "";
        trouble->text = connection.Trouble;
        // Off during a search, so a click cannot start a second one. It comes back by itself once
        // the search ends.
        connect->interactable = !connection.IsLookingForRoom();
    }
};
COMPONENT(MatchEntryScreen) {}

SCREEN(MatchEntryScreen) {
    const ui::Box page = screen.Page("Play a match");
    self.choice = page.Text({});
    self.waiting = page.Waiting();
    self.trouble = page.Error();
    self.quit = page.BackButton("Quit");
    self.connect = page.MainButton("Connect");
}

// In the scene of a map.
struct MatchScreen : Component {
    Ref<ui::Label> phase;
    Ref<ui::Panel> clock;
    Ref<ui::ToastColumn> news;
    Ref<ui::Button> leave;
    Ref<ui::Panel> leaving;

    void OnCreate() override {
        leave->Clicked.Add(this, [] { MPConnection::Instance()->LeaveRoomAndGoToMenu(); });
        EventBus::Listen(*this, "ChatMessage", [this](const std::string& line, bool) { news->Say(line); });
        EventBus::Listen(*this, "OnPlayerLeftRoom", [this](RoomPlayer* player, SceneObject*) {
            const bool isHere = RoomClient::State() == RoomClientState::Joined;  // else this player has left all others
            if (isHere && !player->IsLocal()) news->Say(fmt::format("{} left the game", MPPlayer::GetName(*player)));
        });
        // The end of a match takes the same way out as the button, without asking the player.
        EventBus::Listen(*this, "OnMatchEnd", [] { MPConnection::Instance()->LeaveRoomAndGoToMenu(); });
    }
    void OnFrame() override {
        phase->text = PhaseInWords();
        // An empty text means that there is no phase to show, so the panel goes too.
        clock->SetShown(!phase->text.empty());
        leaving->SetShown(!Attention::IsFree());  // Escape has freed the mouse
    }

    static std::string PhaseInWords() {
        // Rounded up, so 0.2 seconds left still count as 1, and 0 appears only when the time is
        // up. A negative rest, such as -1.5, becomes 0.
        const int seconds = std::max(0, static_cast<int>(std::ceil(MPClock::TimeLeft())));
        // 75 seconds give "1:15", and 65 give "1:05" thanks to the padding to two digits.
        const std::string time = fmt::format("{}:{:02}", seconds / 60, seconds % 60);
        switch (MPMaster::Phase()) {
            case GamePhase::WaitingForPlayers: {
                const MPMaster* master = MPMaster::Instance();
                // With 4 needed and 1 here, 3 are missing. Without a master the need counts as 0,
                // so the result is 0 or less.
                const int missing = (master ? master->minStartPlayers : 0) - static_cast<int>(MPPlayer::Players().size());
                // The singular needs its own sentence. More players than needed give a negative
                // number, which is shown as 0.
                return missing == 1 ? "Waiting for another player"
                                    : fmt::format("Waiting for {} more players", std::max(missing, 0));
            }
            case GamePhase::RoundStarting:
                return fmt::format("The match begins in {}", seconds);
            case GamePhase::Playing:
                // The time is added only if the clock has a duration: round 2 with 75 seconds left
                // reads "Round 2   1:15", and without a duration just "Round 2".
                return fmt::format("Round {}{}", MPMaster::CurrentRound(), MPClock::Duration() > 0 ? "   " + time : "");
            case GamePhase::BetweenGames:
                return fmt::format("Round {} is over", MPMaster::CurrentRound());
            // Leaves the switch for the empty text below, by which OnFrame hides the clock.
            case GamePhase::NotStarted:
                break;
        }
        return {};
    }
};
COMPONENT(MatchScreen) {}

SCREEN(MatchScreen) {
    const ui::Box top = screen.Corner(ui::Corner::Top);
    self.phase = top.Plate().Heading({});
    self.clock = top.Panel();
    self.news = screen.ToastColumn(ui::Corner::TopLeft, "chat");

    const ui::Box way = screen.Corner(ui::Corner::TopRight);
    self.leave = way.Button("Leave the match");
    self.leaving = way.Panel();
    // Hidden from the start, so it cannot flash up before the first OnFrame decides.
    self.leaving->Owner().SetActive(false);

    const ui::Box keys = screen.Keys(ui::Corner::BottomRight);
    keys.KeyHint("W A S D", "Walk");
    keys.KeyHint("Shift", "Run");
    keys.KeyHint("Space", "Jump");
    keys.KeyHint("Right button", "Aim");
    keys.KeyHint("Left button", "Shoot");
    keys.KeyHint("R", "Reload");
    keys.KeyHint("1 2 3", "Choose a weapon");
    keys.KeyHint("Esc", "Free the mouse");
}

}  // namespace game
