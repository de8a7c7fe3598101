#include "game/bots/BotSpawner.h"

#include "engine/base/Log.h"
#include "engine/net/Network.h"
#include "engine/net/NetworkPlace.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"
#include "game/bots/PlayerAI.h"
#include "game/vehicles/VehicleSync.h"
#include "game/world/Instance.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(BotSpawner) {
    field("playerPrefab", &BotSpawner::playerPrefab).Help("A character with a PlayerAI");
    field("parkingPlace", &BotSpawner::parkingPlace).Help("A vehicleSpawnPoint of the instance: the bot drives that vehicle");
    field("targetedWaypoint", &BotSpawner::targetedWaypoint).Help("Where a bot without a vehicle goes first");
}

void BotSpawner::OnStart() {
    const Instance* instance = Owner().GetInParents<Instance>();
    const bool hasPrefab = playerPrefab && playerPrefab->Get<PlayerAI>();
    if (!instance || !hasPrefab)
        Log::Error("{} must lie in an Instance, and needs a playerPrefab with a PlayerAI", PathInScene(*this));
    if (!instance || !hasPrefab || !instance->isServer()) return SetEnabled(false);
    if (!parkingPlace) return;
    const std::vector<VehicleSync*> vehicles = instance->Place()->FindAll<VehicleSync>();
    const auto away = [&](const VehicleSync* each) { return Distance(each->Owner().Position(), parkingPlace->Position()); };
    if (!vehicles.empty()) targetedVehicle = **std::ranges::min_element(vehicles, {}, away);
}

void BotSpawner::OnFrame() {
    if (spawnedBot_) return;
    Instance& instance = *Owner().GetInParents<Instance>();
    SceneObject& made = instance.Make(*playerPrefab, Owner().Position(), Owner().Rotation());
    if (NetPlayer* player = made.Get<NetPlayer>()) player->instance = instance;
    NetworkServer::Spawn(made);
    PlayerAI& bot = *made.Get<PlayerAI>();
    spawnedBot_ = bot;
    bot.SetAsBot();
    if (targetedVehicle) bot.GetInTheVehicle(*targetedVehicle);
    else if (targetedWaypoint) bot.SetWaypoint(*targetedWaypoint);
    Log::Detail("{} has instantiated '{}'", Name(), made.Name());
}

}  // namespace game
