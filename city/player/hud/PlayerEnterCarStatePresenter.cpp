/*
 * Keeps in a model how the player stands to cars, and lets buttons, hints and key names on the
 * screen follow it. SwitchPlayerInteractState writes the state and redraws; InteractCar reads it
 * back and raises the same events as the two buttons. Requests are written as a component on one
 * entity that the model creates.
 */
#include "city/player/GameplayScreen.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Controls.h"
#include "engine/ui/KeyWords.h"

namespace city {

COMPONENT(PlayerEnterCarStatePresenter) {}

PlayerInteractCarStateModel::PlayerInteractCarStateModel(EntityManager& entityManager)
    : entityManager_(entityManager), playerEnterCarStateEntity_(entityManager.Create(PlayerEnterCarStateComponent())) {}

// Overwrites the one component, so a second request replaces the first if nobody has read it in
// between.
void PlayerInteractCarStateModel::Request(EnterCarState state) {
    entityManager_.Set(playerEnterCarStateEntity_, PlayerEnterCarStateComponent{state});
}

// Made at the first call, so its entity does not exist until somebody asks for the state.
PlayerInteractCarStateModel& PlayerEnterCarStatePresenter::PlayerStateModel() {
    if (!playerStateModel_) playerStateModel_ = std::make_unique<PlayerInteractCarStateModel>(World::Default().Entities());
    return *playerStateModel_;
}

void PlayerEnterCarStatePresenter::OnCreate() {
    enterCarButton->Clicked.Add(this, [this] { RaiseEnterCar(); });
    exitCarButton->Clicked.Add(this, [this] { RaiseExitCar(); });
}

void PlayerEnterCarStatePresenter::SwitchPlayerInteractState(PlayerInteractCarState state) {
    PlayerStateModel().SetInteractState(state);
    const bool canEnter = state == PlayerInteractCarState::CloseToCar, canExit = state == PlayerInteractCarState::InCar;
    enterCarButton->Owner().SetActive(canEnter);
    exitCarButton->Owner().SetActive(canExit);
    if (enterCarHint) enterCarHint->SetActive(canEnter && namesEnterKey_);
    if (exitCarHint) exitCarHint->SetActive(canExit);
    if (brakeHint) brakeHint->SetActive(canExit);
    if (brakeButton) brakeButton->SetActive(canExit);
    if (moveHint) moveHint->text = canExit ? "Drive" : "Run";
    if (moveKeys) moveKeys->words = canExit ? "{W A S D|RightTrigger LeftTrigger}" : "{W A S D}";
    // In a car the right trigger drives, so shooting moves to the right shoulder.
    if (shootKeys)
        shootKeys->words = canExit ? "{|Left stick + }{Mouse|RightShoulder}" : "{|Left stick + }{Mouse|RightTrigger}";
}

void PlayerEnterCarStatePresenter::NameEnterKey(bool isNamed) {
    if (std::exchange(namesEnterKey_, isNamed) == isNamed) return;
    // Naming the key must not bring up the hint while there is no car to enter.
    if (enterCarHint) enterCarHint->SetActive(isNamed && enterCarButton->Owner().IsActive());
    if (enterCarKey) enterCarKey->SetActive(isNamed);
}

void PlayerEnterCarStatePresenter::SayLocked(std::string_view reason) const {
    if (!lockedNote) return;
    lockedNote->text = reason;
    lockedPlate->SetActive(!reason.empty());
}

void PlayerEnterCarStatePresenter::InteractCar() {
    // Read once: if entering changed the state to InCar at once, a second reading would let the
    // same key press leave the car again.
    const PlayerInteractCarState state = PlayerStateModel().PlayerInteractCarState();
    if (state == PlayerInteractCarState::CloseToCar) RaiseEnterCar();
    if (state == PlayerInteractCarState::InCar) RaiseExitCar();
}

}  // namespace city
