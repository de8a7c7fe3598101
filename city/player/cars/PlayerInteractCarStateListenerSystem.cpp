#include "city/player/cars/PlayerInteractCarStateListenerSystem.h"

#include "city/core/Groups.h"
#include "engine/baking/Baker.h"
#include "engine/baking/OnlyOne.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PlayerInteractCarStateAuthoring) {}
ONLY_ONE(PlayerInteractCarStateAuthoring);
BAKER(PlayerInteractCarStateAuthoring) { baker.Add<PlayerInteractCarStateComponent>(baker.Extra()); }

void PlayerInteractCarStateListenerSystem::Initialize(PlayerEnterCarStatePresenter& presenter) {
    presenter_ = presenter;
    shown_ = PlayerInteractCarState::Default;
    Enabled = true;
}

void PlayerInteractCarStateListenerSystem::Show(PlayerInteractCarState state) {
    if (std::exchange(shown_, state) != state && presenter_) presenter_->SwitchPlayerInteractState(state);
}

// What is announced holds until the player is seen on foot, where the cars nearby decide.
void PlayerInteractCarStateListenerSystem::OnUpdate() {
    using enum PlayerInteractCarState;
    if (announced_->PlayerInteractCarState != Default) {
        Show(announced_->PlayerInteractCarState);
        Entities().EditSingle<PlayerInteractCarStateComponent>() = {};
    } else if (characters_.Count() == 1) {
        const auto& player = Entities().Get<PlayerNpcComponent>(characters_.Single());
        Show(player.AvailableCarEntity ? CloseToCar : OutOfCar);
        if (presenter_) presenter_->SayLocked(player.IsAtLockedCar ? "Buses, trams and trains stay locked" : "");
    }
}

SYSTEM(PlayerInteractCarStateListenerSystem).In<MainThreadInitGroup>();

}  // namespace city
