#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/world/player/NetPlayer.h"
#include "game/world/player/TPController.h"
#include "game/world/rig/InputHandler.h"
#include "game/world/session/CustomNetManager.h"

namespace game {

// The way into the world and out of it: the wait, the keys, the question on Escape, and why it is over.
struct WorldScreen : Component {
    Ref<InputHandler> input;
    Ref<ui::Panel> waiting, keys, leaving, over;
    Ref<ui::Label> reason;
    Ref<ui::Button> stay, leave, quit;

    void OnCreate() override {
        stay->Clicked.Add(this, [this] { input->escapeMenuInput = false; });
        for (const Ref<ui::Button>& button : {leave, quit}) button->Clicked.Add(this, [] { Application::Current().Quit(); });
    }

    void OnFrame() override {
        const bool plays = static_cast<bool>(*NetPlayer::LocalNetPlayer);
        waiting->SetShown(!plays && NetworkClient::IsActive());
        keys->SetShown(plays);
        input->escapeMenuInput &= plays;
        if (input->escapeMenuInput != leaving->IsShown()) {
            leaving->SetShown(input->escapeMenuInput);
            TPCameraController::LockCursor(plays && !input->escapeMenuInput);
        }
        over->SetShown(!NetworkClient::IsActive() && !NetworkServer::IsActive());
        if (over->IsShown()) reason->text = WhyOver();
    }

    static std::string WhyOver() {
        const std::optional<std::string>& end = (*CustomNetManager::Instance)->EndOfClient();
        return end ? fmt::format("The connection has ended: {}.", *end) : "Start with ./run server or ./run join.";
    }
};
COMPONENT(WorldScreen) { field("input", &WorldScreen::input); }

SCREEN(WorldScreen) {
    const ui::Box top = screen.Corner(ui::Corner::Top);
    top.Plate().Waiting("Connecting");
    self.waiting = top.Panel();

    const ui::Box corner = screen.Corner(ui::Corner::BottomRight);
    const ui::Box keys = corner.Plate().Column();
    keys.KeyHint("W A S D", "Walk");
    keys.KeyHint("Shift", "Run");
    keys.KeyHint("Space", "Jump");
    keys.KeyHint("Esc", "Free the mouse");
    self.keys = corner.Panel();

    const ui::Box dialog = screen.Dialog("Leave the world?");
    dialog.Note("It goes on while you decide.");
    self.stay = dialog.BackButton("Play on");
    self.leave = dialog.MainButton("Quit");
    self.leaving = dialog.Panel();

    const ui::Box page = screen.Page("Not connected");
    self.reason = page.Paragraph({});
    self.quit = page.MainButton("Quit");
    self.over = page.Panel();

    for (const Ref<ui::Panel>& panel : {self.waiting, self.keys, self.over}) panel->Owner().SetActive(false);
}

}  // namespace game
