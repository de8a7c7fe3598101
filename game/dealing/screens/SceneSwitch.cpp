#include "game/dealing/screens/SceneSwitch.h"

#include "engine/base/Log.h"
#include "engine/relay/RoomClient.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Blocks.h"

namespace game {

COMPONENT(SceneSwitch) { field("scene", &SceneSwitch::scene).Help("To which it leads from outside a room"); }

SCREEN(SceneSwitch) {
    const ui::Box pause = screen.Dialog("Leave the street?");
    self.panel = pause.Panel();
    pause.Paragraph("What you have here stays behind: cash, goods and people.");
    self.btn = pause.FooterButton("Leave");
    self.resume = pause.MainButton("Stay");
}

void SceneSwitch::OnCreate() {
    resume->Clicked.Add(this, [this] { Show(false); });
    btn->Clicked.Add(this, [this] { Click(); });
}

void SceneSwitch::OnFrame() {
    const bool isTimeOver = attention_ && !Attention::IsScreenFree();  // the result has come
    if (attention_.WasPressed(Key::Escape) || isTimeOver) Show(false);
    else if (!attention_ && Attention::WasPressedInPlay(Key::Escape)) Show(true);
}

void SceneSwitch::Show(bool isShown) {
    panel->SetShown(isShown);
    attention_ = isShown ? Attention::Take() : Attention();
}

void SceneSwitch::Click() {
    if (!RoomClient::CurrentRoom()) {
        Scenes::Load(scene);
        return;
    }
    Log::Information("Leaving da room");
    RoomClient::LeaveRoom();
}

}  // namespace game
