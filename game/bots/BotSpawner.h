#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

class PlayerAI;
class VehicleSync;

// Keeps one bot alive in the instance that it lies in. It appears here, and goes to its car or to a waypoint.
class BotSpawner final : public Component {
public:
    Ref<SceneObject> playerPrefab;
    Ref<SceneObject> parkingPlace;      // the vehicle that the instance has put there is the bot's
    Ref<VehicleSync> targetedVehicle;   // wherever that is now
    Ref<SceneObject> targetedWaypoint;  // for a bot without one

    void OnStart() override;
    void OnFrame() override;

private:
    Ref<PlayerAI> spawnedBot_;
};

}  // namespace game
