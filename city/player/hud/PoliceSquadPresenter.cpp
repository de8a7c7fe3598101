#include "city/player/GameplayScreen.h"
#include "city/player/PoliceSquad.h"
#include "city/player/ScreenControls.h"
#include "city/start/SceneService.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace city {

COMPONENT(PoliceSquadPresenter) {}
SCREEN(PoliceSquadPresenter) {
    const ui::Box top = screen.Corner(ui::Corner::Top).Plate();
    self.standing = top.Counter("local_police", {});
    self.count = top.Panel();
    const ui::Box dialog = screen.Dialog("You have won");
    dialog.Note("No officer is left standing.");
    self.menu = dialog.BackButton("Menu");
    self.stay = dialog.FooterButton("Play on");
    self.again = dialog.MainButton("Fight again");
    self.victory = dialog.Panel();
}

void PoliceSquadPresenter::OnCreate() {
    menu->Clicked.Add(this, [] { SceneService::LeaveToMenu(); });
    stay->Clicked.Add(this, [this] { Show(false); });
    again->Clicked.Add(this, [this] { player_->BeginAgain(); });
}

void PoliceSquadPresenter::OnStart() {
    squad_ = Owner().Get<PoliceSquad>();
    player_ = GetStage().FindFirst<PlayerLifePresenter>();
}

void PoliceSquadPresenter::OnFrame() {
    if (!squad_ || !player_) return;
    if (victory->IsShown() && Input::Current().WasPressed(Key::Escape)) Show(false);
    const int left = squad_->Standing();
    standing->text = std::to_string(left);
    count->SetShown(left > 0);
    if (squad_->HasCome() && left == 0 && !player_->HasEnded() && !std::exchange(hasWon_, true)) StartRoutine(Win());
}

Routine PoliceSquadPresenter::Win() {
    constexpr float UntilTheLastHasFallen = 2;  // seconds
    co_await Seconds(UntilTheLastHasFallen);
    if (!player_->HasEnded()) Show(true);
}

// Meanwhile Escape is answered here.
void PoliceSquadPresenter::Show(bool isShown) {
    if (auto* asksToLeave = GetStage().FindFirst<ResetManager>()) asksToLeave->SetEnabled(!isShown);
    victory->SetShown(isShown);
}

}  // namespace city
