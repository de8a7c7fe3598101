#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/rig/InputHandler.h"
#include "game/screens/Attention.h"
#include "game/world/CustomNetManager.h"
#include "game/world/NetPlayer.h"

namespace game {

// The way into the world and out of it: the wait, the keys, the question on Escape, and why it is over.
struct WorldScreen : Component {
    Ref<InputHandler> input;
    Ref<ui::Panel> waiting, keys, leaving, over;
    Ref<ui::Label> reason;
    Ref<ui::Button> stay, leave, quit;

    void OnCreate() override {
        stay->Clicked.Add(this, [this] { Ask(false); });
        for (const Ref<ui::Button>& button : {leave, quit}) button->Clicked.Add(this, [] { Application::Current().Quit(); });
    }

    void OnFrame() override {
        const bool plays = static_cast<bool>(*NetPlayer::LocalNetPlayer),
                   wantsMenu = std::exchange(input->escapeMenuInput, false);
        waiting->SetShown(!plays && NetworkClient::IsActive());
        keys->SetShown(plays);
        if (!asking_ && plays && wantsMenu && !ui::Control::TookEscape()) Ask(true);
        else if (asking_ && (!plays || asking_.WasPressed(Key::Escape) || asking_.WasPressed(PadButton::Start))) Ask(false);
        over->SetShown(!NetworkClient::IsActive() && !NetworkServer::IsActive());
        if (over->IsShown()) reason->text = WhyOver();
    }

    void Ask(bool asks) {
        asking_ = asks ? Attention::Take() : Attention();
        leaving->SetShown(asks);
    }

    static std::string WhyOver() {
        const std::optional<std::string>& end = (*CustomNetManager::Instance)->EndOfClient();
        return end ? fmt::format("The connection has ended: {}.", *end) : "Start with ./run server or ./run join.";
    }

private:
    Attention asking_;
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
