// The pause of who plays a map alone, where there is no MPMenu.
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/character/EventBus.h"
#include "game/match/MPPlayer.h"
#include "game/matchview/menu/MPMenu.h"
#include "game/screens/Attention.h"

namespace game {

struct SoloPause : Component {
    Ref<ui::Panel> panel;
    Ref<ui::Button> resume, quit;
    Attention Attending;

    void OnCreate() override {
        resume->Clicked.Add(this, [this] { Show(false); });
        quit->Clicked.Add(this, [] { Application::Current().Quit(); });
    }
    void OnStart() override {
        if (GetStage().FindFirst<MPMenu>()) SetEnabled(false);
    }
    void OnFrame() override {
        if (Attending.WasPressed(Key::Escape)) Show(false);
        else if (!Attending && Attention::WasPressedInPlay(Key::Escape)) Show(true);
    }
    void Show(bool isShown) {
        panel->SetShown(isShown);
        Attending = isShown ? Attention::Take() : Attention();
        if (const MPLocalPlayer* local = MPLocalPlayer::Instance())
            EventBus::RaiseOn(local->Owner(), "OnEnableGameplayInput", !isShown);
    }
};
COMPONENT(SoloPause) {}

SCREEN(SoloPause) {
    const ui::Box pause = screen.Dialog("Pause");
    self.panel = pause.Panel();
    self.resume = pause.Button("Resume");
    self.resume->isMain = true;
    self.quit = pause.Button("Quit the game", "power_settings_new");
}

}  // namespace game
