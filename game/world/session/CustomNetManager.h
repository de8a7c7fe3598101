#pragma once

#include "engine/base/Peer.h"
#include "engine/net/NetworkManager.h"
#include "game/Game.h"

namespace game {

// Runs the open world's server or client. It lies on the object tagged "NetworkManager", beside a CustomNetAuthenticator.
class CustomNetManager final : public NetworkManager {
public:
    static inline PerPeer<Ref<CustomNetManager>> Instance;

    Ref<SceneObject> instancePrefab;

    Event<NetworkConnection&> NetworkManagerEvent_OnPlayerConnected;  // its player is spawned and in its instance
    // Why the client has stopped, in words for the player. None before its first start, and while it runs.
    const std::optional<std::string>& EndOfClient() const { return endOfClient_; }

    static void SendInstances();  // tells the master server of the live ones

    void OnCreate() override;
    void OnServerAddPlayer(NetworkConnection& client) override;
    void OnServerDisconnect(NetworkConnection& client) override;
    void OnStartClient() override;
    void OnClientDisconnect(const std::string& reason) override;
    void OnStopClient() override;

private:
    std::optional<std::string> refusal_, endOfClient_;
};
using CustomNetworkManager = CustomNetManager;

}  // namespace game
