/*
 * Shows the player's health, the direction of hits and warnings of fire, and ends the game when
 * health runs out. OnFrame reads the health of the selected player's character; the first value of
 * zero or less sets hasEnded_, picks the reason and starts the End routine, which opens the
 * dialog. After that OnFrame only answers Escape there. fireWarning_ holds the warning last given,
 * and PoliceSquadPresenter can have it repeated.
 */
#include "city/core/HarmToPlayer.h"
#include "city/core/Trackers.h"
#include "city/player/GameplayScreen.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"
#include "city/player/ScreenControls.h"
#include "city/player/cars/NearestCar.h"
#include "city/start/SceneService.h"
#include "city/vehicles/CarDamage.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/input/Input.h"
#include "engine/render/SceneCamera.h"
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
    // Forgetting comes before the load, so that the scene does not start from the old session.
    // Without a scene service nothing is loaded.
    PlayerSession::Forget();
    if (sceneService_) sceneService_->LoadScene(Owner().GetScene()->Name());
}

// PoliceSquadPresenter explains a shot.
void PlayerLifePresenter::Explain() {
    switch (CauseOfPlayersDeath()) {
        case DamageCause::Shot:
            // The text stays as it is: the note set when the screen was built, or what
            // PoliceSquadPresenter puts there.
            break;
        case DamageCause::Blast:
            reason->text = "A car has burst beside you. Keep away from one that burns.";
            break;
        case DamageCause::Fire:
            reason->text = "You have burnt in your car. Get out of one that burns.";
            break;
        case DamageCause::RunOver:
            reason->text = "A car has run you over.";
            break;
    }
}

static constexpr const char* OfSmoke = "Your engine smokes. A few more hits, and it burns: get away, or get out.";

const char* PlayerLifePresenter::FindFire(EntityManager& entities) {
    const Entity car = playerSession_->LastCar, player = playerActorTracker_->PlayerEntity();
    const bool isDriving = entities.Exists(car) && entities.Has<PlayerTag>(car);
    // Remembered beyond the ride, so that on foot his own burning car can be told from a
    // stranger's.
    if (isDriving) drivenCar_ = car;
    if (isDriving && IsEngineBurning(entities, car))
        return "Your engine burns. Get out and run, or keep driving: if you stop, you burn.";
    if (isDriving && IsEngineAboutToBurn(entities, car)) return OfSmoke;
    const SceneObject* actor = playerActorTracker_->Actor();
    const bool isOnFoot = actor && entities.Exists(player) && !entities.Has<CarTag>(player);
    // The query is built once, at the first call that gets here, and kept for later frames.
    if (!fuses_) fuses_.emplace(entities);
    if (!isOnFoot || !IsBesideFuse(entities, *fuses_, actor->Position())) return nullptr;
    // The session also has a car that was parked for him, and that he may never have seen.
    const bool isHis = entities.Exists(drivenCar_) && entities.Has<CarFuseComponent>(drivenCar_);
    return isHis ? "Your car is about to burst. Run!" : "The car beside you is about to burst. Run!";
}

// For as long as it burns, however much else there is to say. Smoke may last for minutes, and is told of once.
void PlayerLifePresenter::WarnOfFire() {
    World* world = World::FindDefault();
    // After death there is no warning, so the one given before is taken back below.
    const char* warning = world && !hasEnded_ ? FindFire(world->Entities()) : nullptr;
    const auto* screen = Owner().Get<UIManagerCity>();
    if (!screen) return;
    // Warnings are compared by address, not by text. FindFire returns the same literal for the
    // same case, and OfSmoke has a name so that isBrief can recognise it.
    const char* before = std::exchange(fireWarning_, warning);
    if (before && before != warning) screen->TakeBack(before);
    const bool isBrief = warning == OfSmoke;
    // A lasting warning is told again when the screen no longer has it. The one of smoke is not:
    // once its time is up, it stays away until the warning changes.
    if (!warning || (before == warning && (isBrief || screen->Tells(warning)))) return;
    screen->Tell(warning, "whatshot", isBrief ? UIManagerCity::ToRead : INFINITY);
}

// Clearing fireWarning_ makes the next WarnOfFire take the warning for a new one, so even smoke is
// told a second time. The old one is taken back first, or it could stand there twice.
void PlayerLifePresenter::RepeatWarning() {
    const auto* screen = Owner().Get<UIManagerCity>();
    if (screen && fireWarning_) screen->TakeBack(fireWarning_);
    fireWarning_ = nullptr;
}

// Also the hits that only the player's car has felt.
void PlayerLifePresenter::ShowHits() {
    if (const std::optional<Vec3> way = WayToShooterOfPlayer()) hits_.Add(*way);
    if (const SceneCamera* camera = SceneCamera::Main(GetStage())) hits_.Show(*camera, GetStage().Time.Now().Delta);
}

void PlayerLifePresenter::OnFrame() {
    if (end->IsShown() && Input::Current().WasPressed(Key::Escape)) SceneService::LeaveToMenu();
    const CharacterSessionData* player =
        playerSession_ ? playerSession_->CurrentSessionData().CurrentSelectedPlayer() : nullptr;
    // Once hasEnded_ is set the frame stops here, which is why Explain and End run a single time.
    if (!player || !player->WorldNpcRef || hasEnded_) return;
    const int left = player->WorldNpcRef->CurrentHealth();
    health->text = std::to_string(left);
    hurt_.Watch(left, GetStage().Time.Now().Delta);
    ShowHits();
    // Set before WarnOfFire, which then withdraws a standing warning in this last pass; later
    // frames no longer reach it.
    hasEnded_ = left <= 0;
    WarnOfFire();
    if (!hasEnded_) return;
    Explain();
    StartRoutine(End());
}

// The body soon returns to its pool. Until the camera stands still it is followed.
Routine PlayerLifePresenter::End() {
    constexpr float UntilStill = 1.5f;  // seconds
    co_await Seconds(UntilStill);
    playerActorTracker_->SetActor(nullptr);
    // Escape belongs to the dialog from here on and is answered in OnFrame.
    if (auto* asksToLeave = Owner().Get<ResetManager>()) asksToLeave->SetEnabled(false);
    end->Show();
}

}  // namespace city
