#include "city/core/HarmToPlayer.h"
#include "city/player/GameplayScreen.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"
#include "city/player/ScreenControls.h"
#include "city/start/SceneService.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace city {

COMPONENT(PlayerLifePresenter) { field.Inject<&PlayerLifePresenter::Construct>(); }
SCREEN(PlayerLifePresenter) {
    const ui::Box dialog = screen.Dialog("You are dead");
    self.reason = dialog.Note("The city goes on without you.");
    self.menu = dialog.BackButton("Menu");
    self.again = dialog.MainButton("Begin again");
    self.end = dialog.Panel();
}

void PlayerLifePresenter::Construct(PlayerActorTracker& playerActorTracker, PlayerSession& playerSession,
                                    ISceneService* sceneService) {
    playerActorTracker_ = playerActorTracker;
    playerSession_ = playerSession;
    sceneService_ = sceneService;
}

void PlayerLifePresenter::OnCreate() {
    menu->Clicked.Add(this, [] { SceneService::LeaveToMenu(); });
    again->Clicked.Add(this, [this] { BeginAgain(); });
}

void PlayerLifePresenter::BeginAgain() {
    PlayerSession::Forget();
    if (sceneService_) sceneService_->LoadScene(Owner().GetScene()->Name());
}

// Whoever knows more about a shot says so in its place.
void PlayerLifePresenter::Explain() {
    switch (CauseOfPlayersDeath()) {
        case DamageCause::Shot:
            break;
        case DamageCause::Blast:
            reason->text = "A car has burst beside you. Keep away from one that burns.";
            break;
        case DamageCause::RunOver:
            reason->text = "A car has run you over.";
            break;
    }
}

void PlayerLifePresenter::OnFrame() {
    if (end->IsShown() && Input::Current().WasPressed(Key::Escape)) SceneService::LeaveToMenu();
    const CharacterSessionData* player =
        playerSession_ ? playerSession_->CurrentSessionData().CurrentSelectedPlayer() : nullptr;
    if (!player || !player->WorldNpcRef || hasEnded_) return;
    const int left = player->WorldNpcRef->CurrentHealth();
    health->text = std::to_string(left);
    hurt_.Watch(left, GetStage().Time.Now().Delta);
    hasEnded_ = left <= 0;
    if (!hasEnded_) return;
    Explain();
    StartRoutine(End());
}

// The body soon returns to its pool. Until the camera stands still it is followed.
Routine PlayerLifePresenter::End() {
    constexpr float UntilStill = 1.5f;  // seconds
    co_await Seconds(UntilStill);
    playerActorTracker_->SetActor(nullptr);
    if (auto* asksToLeave = Owner().Get<ResetManager>()) asksToLeave->SetEnabled(false);
    end->Show();
}

}  // namespace city
