#pragma once

#include "city/core/EntityPools.h"
#include "city/core/Trackers.h"
#include "city/pedestrians/Components.h"
#include "city/player/Components.h"
#include "city/player/PlayerCarSpawner.h"
#include "city/player/PlayerCars.h"
#include "city/sound/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

// Serves the player's wish to get into the nearest car, or out of this one. Its initializer hands it the services.
class PlayerInteractCarSystem : public System {
public:
    void Initialize(IPlayerInteractCarService& playerInteractCarService, ICarConverter& carConverter);
    void OnCreate() override { Enabled = false; }
    void OnUpdate() override;

private:
    void Enter(CommandBuffer& commands);
    Entity TakeOver(CommandBuffer& commands, Entity car, SceneObject& character);  // null: nothing has changed
    void StartEngine(CommandBuffer& commands, Entity car, Entity oldCar);
    bool IsTooFastToLeave() const;
    bool PassHarmOn();  // to those in the car: shots that it did not stop, and its fire. True: the driver is dead
    bool DoFlamesReachDriver(Entity car);
    void Leave(CommandBuffer& commands);
    void SendBandTo(Entity car);
    void RecallBand();
    void Announce(CommandBuffer& commands, PlayerInteractCarState state);

    Singleton<PlayerEnterCarStateComponent> request_;
    Singleton<PlayerInteractCarStateComponent> state_;
    Singleton<SoundEventQueue> sounds_;
    MaybeSetting<CarSharedDataConfigReference> models_;
    MaybeSetting<CarIgnitionConfigReference> ignition_;
    Query<On<PlayerTag>> players_{Required};
    Query<const PlayerNpcComponent, On<PlayerTag>> characters_;
    Query<PlayerMobNpcComponent> band_;
    float secondsInFlames_ = 0;  // while the car stands; seconds of driving are taken off
    IPlayerInteractCarService* playerInteractCarService_ = nullptr;
    ICarConverter* carConverter_ = nullptr;
};

}  // namespace city
