/*
 * Brings admitted clients into their instances and carries what their players earn back to the
 * accounts. Every ten seconds, and when a client leaves, Keep collects the values of a player's
 * parts and saves them if they differ from those in its admission. That only marks a flush as
 * owed, which a later check in OnFrame or the server's stop carries out. Listeners hear of it once
 * nothing is owed and the source reports that all is kept.
 */
#include "game/world/CustomNetManager.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/world/CustomNetAuthenticator.h"
#include "game/world/Instance.h"

namespace game {

COMPONENT(CustomNetManager) {
    field.Base<NetworkManager>();
    field("instancePrefab", &CustomNetManager::instancePrefab).Help("Is copied for each instance");
}

void CustomNetManager::OnCreate() {
    *Instance = this;
    CustomNetAuthenticator::OnResponseMessageAction->Add(this, [this](const auto& response) {
        if (response.code != CustomNetAuthenticator::Admitted) refusal_ = CustomNetAuthenticator::Explain(response.code);
    });
}

// The server

void CustomNetManager::OnServerAddPlayer(NetworkConnection& client) {
    const Admission* admission = Admission::Of(client);
    if (!admission) throw std::runtime_error("the manager needs a CustomNetAuthenticator beside it");
    game::Instance::Enter(client, admission->Account, admission->InstanceName, instancePrefab.Get());
    NetworkManagerEvent_OnPlayerConnected(client);
}

void CustomNetManager::OnServerDisconnect(NetworkConnection& client) {
    game::Instance::Leave(client);
    // Keep reads the parts of the player, so the client must still have its player object at this
    // point.
    Keep(client);
    if (const Admission* admission = Admission::Of(client))
        Log::Information("{} has left: {}", admission->Account.Username, client.CloseReason().value_or(""));
}

// A server that is killed loses what its players did since the last time.
void CustomNetManager::OnFrame() {
    constexpr double Interval = 10;
    if (Active() != this || !NetworkServer::IsActive()) return;
    const double now = GetStage().Time.Now().UnscaledElapsed;
    if (now >= lastKept_ + Interval) {
        lastKept_ = now;
        for (NetworkConnection* client : NetworkServer::Messages().Admitted()) Keep(*client);
    }
    // Without a failure this is true in each frame, and FlushAccounts returns at once if nothing
    // is owed. After a failure at 40 seconds the next try comes at 50.
    if (now >= nextFlush_) FlushAccounts();
    NoticeKept();
}

void CustomNetManager::OnStopServer() {
    // This does not wait for the pause after a failure, since no later frame would make up for it.
    FlushAccounts();
    NoticeKept();
}

void CustomNetManager::NoticeKept() {
    if (!awaitsKept_ || owesFlush_ || (Accounts() && !Accounts()->IsKept())) return;
    // Cleared before the event is raised, so that a Keep which a listener sets off can ask for a
    // notice of its own.
    awaitsKept_ = false;
    OnAccountsKept->Raise();
}

void CustomNetManager::FlushAccounts() {
    constexpr double PauseAfterFailure = 10;  // the disk may be full
    if (!owesFlush_ || !Accounts()) return;
    owesFlush_ = !Accounts()->Flush();
    nextFlush_ = GetStage().Time.Now().UnscaledElapsed + (owesFlush_ ? PauseAfterFailure : 0);
}

AccountSource* CustomNetManager::Accounts() const {
    const auto* authenticator = Owner().Get<CustomNetAuthenticator>();
    return authenticator ? authenticator->Accounts.get() : nullptr;
}

void CustomNetManager::Keep(NetworkConnection& client) {
    const SceneObject* player = NetworkServer::PlayerOf(client);
    Admission* admission = Admission::Of(client);
    if (!player || !admission || !Accounts()) return;
    // The parts write into a copy of the last known account, so values that no part touches stay,
    // and the comparison below shows whether anything has changed.
    Account account = admission->Account;
    for (const AccountPart* part : player->GetAllInChildren<AccountPart>(/*includeInactive=*/true)) part->Save(account);
    // Set even if nothing has changed, so that listeners get their notice in that case too.
    awaitsKept_ = true;
    if (account == admission->Account) return;
    Accounts()->Save(account);
    // The next comparison starts from what has just been saved.
    admission->Account = std::move(account);
    owesFlush_ = true;
}

void CustomNetManager::SendInstances() {
    std::vector<InstanceInfo> live;
    for (const auto& [name, instance] : *game::Instance::instances)
        live.push_back({name, static_cast<int32_t>(instance->players.size())});
    OnSendInstances->Raise(live);
}

// The client

void CustomNetManager::OnStartClient() { refusal_ = endOfClient_ = std::nullopt; }

// A refusal noted earlier says more than the reason for the disconnect that follows it, so it goes
// first.
void CustomNetManager::OnClientDisconnect(const std::string& reason) { endOfClient_ = refusal_.value_or(reason); }

void CustomNetManager::OnStopClient() { OnClientStopped->Raise(); }

}  // namespace game
