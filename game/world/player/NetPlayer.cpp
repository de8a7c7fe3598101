#include "game/world/player/NetPlayer.h"

#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/net/Network.h"
#include "engine/net/Networked.h"
#include "engine/ui/Elements.h"
#include "game/world/bots/PlayerAI.h"
#include "game/world/combat/Health.h"
#include "game/world/items/PlayerInventoryModule.h"
#include "game/world/player/ExperienceManager.h"
#include "game/world/player/Nameplate.h"
#include "game/world/player/TPController.h"
#include "game/world/session/Instance.h"
#include "game/world/session/MSClient.h"
#include "game/world/session/PlayerText.h"

namespace game {

COMPONENT(NetPlayer) {
    field("playerInventory", &NetPlayer::playerInventory);
    field("nameplate", &NetPlayer::nameplate);
}
NETWORKED(NetPlayer, "NetPlayer") {
    net.Variable(&NetPlayer::id);
    net.Variable(&NetPlayer::username);
    net.Variable(&NetPlayer::status);
    net.Variable(&NetPlayer::funds);
    net.Variable(&NetPlayer::experiencePoints);
    net.Command<&NetPlayer::CmdSend>();
    net.Call<&NetPlayer::RpcReceive>();
}

namespace {

// The account may be back already with a new player, and a bot may have any id.
bool IsListed(const std::map<int32_t, Ref<NetPlayer>>& players, const NetPlayer& player) {
    const auto found = players.find(player.id);
    return found != players.end() && (found->second == &player || !found->second);
}

}  // namespace

// Life

void NetPlayer::OnStartLocalPlayer() {
    *LocalNetPlayer = this;
    MSClient::SetState(MSClient::NetworkState::InGame);
    TPCameraController::LockCursor(true);
}

void NetPlayer::OnStart() {
    const Health* health = Owner().Get<Health>();
    isDead_ = health && health->isDeath;
    if (!IsBot()) SetUpAsPlayer();
    else if (playerInventory) playerInventory->SetEnabled(false);
    Log::Information("Is Dead:{}", isDead_ ? "True" : "False");

    if (nameplate && isClient()) nameplate->Write(username, status == DeveloperStatus);
    ShowFloatingUI(isClient());  // a host also has the players of other instances
}

bool NetPlayer::IsBot() const {
    const PlayerAI* ai = Owner().Get<PlayerAI>();
    return ai && ai->isSetAsAi;
}

void NetPlayer::SetUpAsPlayer() {
    (*onlinePlayers)[id] = this;
    if (!isLocalPlayer()) return Destroy(Owner().Get<TPCharacterController>());

    if (nameplate) Destroy(&nameplate->Owner());
    if (PlayerAI* ai = Owner().Get<PlayerAI>(); ai && !username->empty()) ai->SetEnabled(false);
    const ExperienceManager* experience = Owner().Get<ExperienceManager>();
    if (experience && experience->ExperienceUI) experience->ExperienceUI->SetActive(true);
}

void NetPlayer::ShowFloatingUI(bool shows) {
    if (const Health* health = Owner().Get<Health>(); health && health->HealthCanvas) health->HealthCanvas->SetActive(shows);
    if (nameplate) nameplate->Owner().SetActive(shows && !IsBot());
}

void NetPlayer::OnDestroy() {
    if (IsListed(*onlinePlayers, *this)) onlinePlayers->erase(id);
    if (*LocalNetPlayer == this) *LocalNetPlayer = nullptr;
    if (isLocalPlayer()) TPCameraController::LockCursor(false);
    if (instance && NetworkServer::IsActive() && IsListed(instance->players, *this)) instance->RemovePlayer(id);
}

void NetPlayer::SetDead(bool isDead) {
    if (std::exchange(isDead_, isDead) == isDead) return;
    if (isDead) Log::Information("You have died");
    ShowFloatingUI(!isDead && isClient());
}

void NetPlayer::SetExperience(int32_t xp) {
    if (isServer())
        experiencePoints = static_cast<int32_t>(std::clamp<int64_t>(int64_t{xp} + experiencePoints, INT32_MIN, INT32_MAX));
}

// Chat

void NetPlayer::CmdSend(const std::string& message) {
    const std::string line = AsChatLine(message);
    if (!line.empty() && chatLimit_.Take({}, Uptime())) Send<&NetPlayer::RpcReceive>(line);
}

void NetPlayer::RpcReceive(const std::string& message) { OnMessage->Raise(*this, ui::Harmless(message)); }

}  // namespace game
