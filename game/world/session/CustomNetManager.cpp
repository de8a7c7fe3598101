#include "game/world/session/CustomNetManager.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "game/world/player/NetPlayer.h"
#include "game/world/session/CustomNetAuthenticator.h"
#include "game/world/session/Instance.h"
#include "game/world/session/MSClient.h"
#include "game/world/vehicles/PlayerInteraction.h"

namespace game {

COMPONENT(CustomNetManager) {
    field.Base<NetworkManager>();
    field("instancePrefab", &CustomNetManager::instancePrefab).Help("Is copied for each instance");
}

namespace {

NetPlayer& MakePlayer(const SceneObject& prefab, const Account& account, Instance& instance) {
    const SceneObject& spawnPoint = instance.FreeSpawnPoint();
    NetPlayer& player =
        *NetworkServer::Make(prefab, instance.Place(), spawnPoint.Position(), spawnPoint.Rotation()).Get<NetPlayer>();
    player.id = account.Id;
    player.username = account.Username;
    player.status = account.Status;
    player.funds = account.Funds;
    player.experiencePoints = account.ExperiencePoints;
    player.instance = instance;
    return player;
}

}  // namespace

void CustomNetManager::OnCreate() {
    *Instance = this;
    CustomNetAuthenticator::OnResponseMessageAction->Add(this, [this](const auto& response) {
        if (response.code != CustomNetAuthenticator::Admitted) refusal_ = CustomNetAuthenticator::Explain(response.code);
    });
}

// The server

void CustomNetManager::OnServerAddPlayer(NetworkConnection& client) {
    const Admission* admission = Admission::Of(client);
    if (!admission || !playerPrefab || !playerPrefab->Get<NetPlayer>())
        throw std::runtime_error("the manager needs a CustomNetAuthenticator beside it, and a playerPrefab with a NetPlayer");
    game::Instance* found = game::Instance::Find(admission->InstanceName);
    const Ref instance = found ? found : game::Instance::Create(admission->InstanceName);

    NetPlayer& player = MakePlayer(*playerPrefab, admission->Account, *instance);
    NetworkServer::AddPlayer(client, player.Owner());
    instance->AddPlayer(player.id, player);
    Log::Information("{} has joined {}", *player.username, instance->uniqueName);
    NetworkManagerEvent_OnPlayerConnected(client);
}

void CustomNetManager::OnServerDisconnect(NetworkConnection& client) {
    const SceneObject* player = NetworkServer::PlayerOf(client);
    if (PlayerInteraction* interaction = player ? player->Get<PlayerInteraction>() : nullptr)
        interaction->PlayerEvent_OnPlayerDisconnects(*interaction);
    if (const Admission* admission = Admission::Of(client))
        Log::Information("{} has left: {}", admission->Account.Username, client.CloseReason().value_or(""));
}

void CustomNetManager::SendInstances() {
    std::vector<InstanceInfo> live;
    for (const auto& [name, instance] : *game::Instance::instances)
        live.push_back({name, static_cast<int32_t>(instance->players.size()), *MSClient::Ping});
    MSClient::OnSendInstances->Raise(live);
}

// The client

void CustomNetManager::OnStartClient() { refusal_ = endOfClient_ = std::nullopt; }

void CustomNetManager::OnClientDisconnect(const std::string& reason) { endOfClient_ = refusal_.value_or(reason); }

void CustomNetManager::OnStopClient() { MSClient::SetState(MSClient::NetworkState::Lobby); }

}  // namespace game
