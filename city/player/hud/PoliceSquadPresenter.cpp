#include "city/npc/ChaserController.h"
#include "city/player/GameplayScreen.h"
#include "city/player/PlayerActor.h"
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
    const bool isChase = self.Owner().Get<ChaserController>() != nullptr;
    const ui::Box dialog = screen.Dialog(isChase ? "You have got away" : "You have won");
    dialog.Note(isChase ? "No police car is after you any more." : "No officer is left standing.");
    self.menu = dialog.BackButton("Menu");
    self.stay = dialog.FooterButton("Play on");
    self.again = dialog.MainButton(isChase ? "Begin again" : "Fight again");
    self.victory = dialog.Panel();
}

void PoliceSquadPresenter::OnCreate() {
    menu->Clicked.Add(this, [] { SceneService::LeaveToMenu(); });
    stay->Clicked.Add(this, [this] { Show(false); });
    again->Clicked.Add(this, [this] { player_->BeginAgain(); });
}

void PoliceSquadPresenter::OnStart() {
    squad_ = Owner().Get<PoliceSquad>();
    chase_ = Owner().Get<ChaserController>();
    player_ = GetStage().FindFirst<PlayerLifePresenter>();
    cars = GetStage().FindFirst<PlayerEnterCarStatePresenter>();
}

bool PoliceSquadPresenter::HasCome() const { return squad_ ? squad_->HasCome() : chase_->HasBegun(); }
int PoliceSquadPresenter::Left() const { return squad_ ? squad_->Standing() : chase_->CarsLeft(); }

void PoliceSquadPresenter::OnFrame() {
    if ((!squad_ && !chase_) || !player_) return;
    if (victory->IsShown() && Input::Current().WasPressed(Key::Escape)) Show(false);
    const int left = Left();
    const std::string_view whom = squad_ ? "officer" : "police car";
    standing->text = fmt::format("{} {}{}", left, whom, left == 1 ? "" : "s");
    count->SetShown(left > 0 && (squad_ || HasCome()));
    if (cars && StandsAtPoliceCar()) cars->SayLocked("Locked: the police sit in it");
    if (player_->HasEnded() && left > 0 && !std::exchange(hasLost_, true)) ExplainDeath();
    if (HasCome() && left == 0 && !player_->HasEnded() && !std::exchange(hasWon_, true)) StartRoutine(Win());
}

// Metres to the nearest police car that is no wreck.
static float DistanceToPoliceCar(const ChaserController* chase, const Stage& stage) {
    const auto* tracker = stage.FindFirst<PlayerActorTracker>();
    const SceneObject* player = tracker ? tracker->Actor() : nullptr;
    float nearest = INFINITY;
    if (!chase || !player) return nearest;
    for (const Ref<ChasingCarBehaviour>& car : chase->Cars()) {
        if (car && car->IsActiveAndEnabled())
            nearest = std::min(nearest, Distance(car->Owner().Position(), player->Position()));
    }
    return nearest;
}

bool PoliceSquadPresenter::StandsAtPoliceCar() const {
    constexpr float FromItsMiddle = 3;
    return cars->PlayerStateModel().PlayerInteractCarState() == PlayerInteractCarState::OutOfCar &&
           DistanceToPoliceCar(chase_.Get(), GetStage()) < FromItsMiddle;
}

void PoliceSquadPresenter::ExplainDeath() {
    constexpr float WithinRange = 15;
    if (squad_) player_->reason->text = "The police have shot you. Aim at the nearest officer: your band shoots there, too.";
    else if (DistanceToPoliceCar(chase_.Get(), GetStage()) < WithinRange) {
        player_->reason->text =
            "You were shot from police cars. They hit nobody who is more than 10 m away: drive off, or shoot at them first.";
    }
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
