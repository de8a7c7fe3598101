// The pause of who plays a map alone, where there is no MPMenu.
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/PersonalControls.h"
#include "game/match/MPPlayer.h"
#include "game/matchview/menu/MPMenu.h"
#include "game/screens/Dialogs.h"

namespace game {

struct SoloPause : UIPause {
    Ref<ui::Button> quit;

    void OnCreate() override {
        UIPause::OnCreate();
        quit->Clicked.Add(this, [] { Application::Current().AskToQuit(); });
    }
    void OnStart() override {
        if (GetStage().FindFirst<MPMenu>()) SetEnabled(false);
    }
    // Who has opened the map alone finds nobody to play, and nothing to pause.
    void Show() override {
        if (MPLocalPlayer::Instance()) UIPause::Show();
        else Scenes::Load(Scenes::StartMenu);
    }
};
COMPONENT(SoloPause) {}

SCREEN(SoloPause) {
    const ui::Box pause = screen.Dialog("Pause");
    self.panel = pause.Panel();
    self.cancelButton = pause.Button("Resume");
    self.cancelButton->isMain = true;
    ui::AddPersonalControls(pause);
    self.quit = pause.Button("Quit the game", "power_settings_new");
    self.quit->leadsOut = true;
}

}  // namespace game
