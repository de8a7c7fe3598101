#pragma once

#include "city/player/Components.h"
#include "city/traffic/Components.h"
#include "engine/entities/System.h"
#include "engine/scene/SceneObject.h"

// Connect a car of the traffic with the player's choices.
namespace city {

class PlayerSpawnTrafficControlService;

struct PlayerTrafficControlInitSystem : System {
    Query<On<TrafficPlayerSelected>> selected_{Required};

    PlayerTrafficControlInitSystem() { Enabled = false; }
    void Initialize(PlayerSpawnTrafficControlService& service);
    void OnUpdate() override;

private:
    Ref<PlayerSpawnTrafficControlService> playerTrafficControlService_;
    Entity previousEntity_;
};

// The car asks what comes after its next node.
struct PlayerTrafficNextSwitchTargetNodeSystem : System {
    Query<Touch<TrafficNextTrafficNodeRequestTag>, On<TrafficNextTrafficNodeRequestTag, TrafficPlayerControlTag>> cars_{
        Required};

    PlayerTrafficNextSwitchTargetNodeSystem() { Enabled = false; }
    void Initialize(PlayerSpawnTrafficControlService& service);
    void OnUpdate() override;

private:
    Ref<PlayerSpawnTrafficControlService> playerTrafficControlService_;
};

}  // namespace city
