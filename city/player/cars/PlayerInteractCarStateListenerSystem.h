#pragma once

#include "city/core/Trackers.h"
#include "city/player/Components.h"
#include "city/player/GameplayScreen.h"
#include "engine/entities/System.h"

namespace city {

// Brings the entity through which others announce what the player can do with cars.
class PlayerInteractCarStateAuthoring : public Component {};

// Tells the screen whether there is a car to get into, or out of.
class PlayerInteractCarStateListenerSystem : public System {
public:
    void Initialize(PlayerEnterCarStatePresenter& presenter);
    void OnCreate() override { Enabled = false; }
    void OnUpdate() override;

private:
    void Show(PlayerInteractCarState state);

    Query<On<PlayerTag>> players_{Required};
    Query<const PlayerNpcComponent, On<PlayerTag>> characters_;
    Singleton<PlayerInteractCarStateComponent> announced_;
    Ref<PlayerEnterCarStatePresenter> presenter_;
    PlayerInteractCarState shown_ = PlayerInteractCarState::Default;
};

}  // namespace city
