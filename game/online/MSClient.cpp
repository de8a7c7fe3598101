#include "game/online/MSClient.h"

#include "engine/scene/Describe.h"
#include "game/world/CustomNetManager.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(MSClient) {}

void MSClient::OnCreate() {
    NetPlayer::OnLocalPlayerStarted->Add(this, [] { SetState(NetworkState::InGame); });
    CustomNetManager::OnClientStopped->Add(this, [] { SetState(NetworkState::Lobby); });
}

void MSClient::SetState(NetworkState state) {
    *state_ = state;
    OnStateChanged->Raise();
}

}  // namespace game
