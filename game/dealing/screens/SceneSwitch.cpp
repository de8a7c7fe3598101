#include "game/dealing/screens/SceneSwitch.h"

#include "engine/base/Log.h"
#include "engine/relay/RoomClient.h"
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/PersonalControls.h"
#include "game/profile/PlayerCurrencyController.h"
#include "game/screens/FriendsNote.h"

namespace game {

COMPONENT(SceneSwitch) { field("scene", &SceneSwitch::scene).Help("To which it leads from outside a room"); }

SCREEN(SceneSwitch) {
    const ui::Box pause = screen.Dialog("Leave the street?");
    self.panel = pause.Panel();
    pause.Paragraph("What you have here stays behind: cash, goods and people. Coins come to who stays until the time is over.");
    ui::AddPersonalControls(pause);
    AddInvitation(pause, "rooms");
    self.btn = pause.FooterButton("Leave");
    self.btn->leadsOut = true;
    self.cancelButton = pause.MainButton("Stay");

    const ui::Box corner = screen.Corner(ui::Corner::Bottom);
    corner.Plate().Waiting("Connecting");
    self.waiting = corner.Panel();
}

// Whoever leaves on purpose has had his passport's worth, also when he closes the window.
static void EndSkirmish() {
    if (RoomClient::CurrentRoom()) PlayerCurrencyController::EndSkirmish();
}

void SceneSwitch::OnCreate() {
    UIPause::OnCreate();
    btn->Clicked.Add(this, [this] { Click(); });
    Application::Current().OnQuit.Add(this, EndSkirmish);
}

void SceneSwitch::OnFrame() {
    UIPause::OnFrame();
    if (waiting && RoomClient::CurrentRoom()) {
        waiting->Hide();
        waiting = nullptr;
    }
    if (IsShown() && !Attention::IsScreenFree()) Hide();  // the time is over, and the result has come
}

void SceneSwitch::Click() {
    if (!RoomClient::CurrentRoom()) {
        Scenes::Load(scene);
        return;
    }
    Log::Detail("Leaving da room");
    EndSkirmish();
    RoomClient::LeaveRoom();
}

}  // namespace game
