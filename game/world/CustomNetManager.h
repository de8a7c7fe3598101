#pragma once

#include "engine/base/Peer.h"
#include "engine/net/NetworkManager.h"
#include "game/world/Accounts.h"

namespace game {

struct InstanceInfo {
    std::string uniqueName;
    int32_t numberOfPlayers = 0;
    int32_t ping = 0;  // milliseconds between its server and the master server, which who reports it fills in
    // When the player who asks for the list was last at his house there, in s since 1970. 0: he has built nothing there.
    int64_t houseSeenAt = 0;
};

// Somebody has built in a world, which may be closed.
struct HouseInfo {
    std::string World;
    int32_t Owner = 0;
    int64_t SeenAt = 0;  // when the owner was there last, s since 1970

    auto operator<=>(const HouseInfo&) const = default;
};

// Runs the open world's server or client. It lies on the object tagged "NetworkManager", beside a CustomNetAuthenticator.
class CustomNetManager final : public NetworkManager {
public:
    static inline PerPeer<Ref<CustomNetManager>> Instance;

    static inline PerPeer<bool> WillServe;  // the scene is being opened for a server

    Ref<SceneObject> instancePrefab;
    std::string publicAddress = "127.0.0.1";  // under which players reach this server

    Event<NetworkConnection&> NetworkManagerEvent_OnPlayerConnected;  // its player is spawned and in its instance
    // Why the client has stopped, in words for the player. None before its first start, and while it runs.
    const std::optional<std::string>& EndOfClient() const { return endOfClient_; }

    AccountSource* Accounts() const;
    // On the server, every 10 s while somebody plays, and after each visit: what the players had got and paid when their
    // accounts were saved is on a disk. Now whoever keeps other things of theirs may write what they have paid for.
    static inline PerPeer<Event<>> OnAccountsKept;
    void NoticeKept();

    static void SendInstances();  // hands all that live to whoever reports them to the master server
    static inline PerPeer<Event<const std::vector<InstanceInfo>&>> OnSendInstances;
    // All that this server keeps of the players of its accounts, in order. Whoever keeps the houses sets it.
    static inline std::vector<HouseInfo> (*ListHouses)() = [] { return std::vector<HouseInfo>(); };
    static inline PerPeer<Event<>> OnClientStopped;

    void OnCreate() override;
    void OnServerAddPlayer(NetworkConnection& client) override;
    void OnServerDisconnect(NetworkConnection& client) override;
    void OnStopServer() override;
    void OnStartClient() override;
    void OnClientDisconnect(const std::string& reason) override;
    void OnStopClient() override;
    void OnFrame() override;

private:
    void Keep(NetworkConnection& client);  // its account, if that has changed
    void FlushAccounts();

    double lastKept_ = 0, nextFlush_ = 0;
    bool owesFlush_ = false, awaitsKept_ = false;
    std::optional<std::string> refusal_, endOfClient_;
};
using CustomNetworkManager = CustomNetManager;

}  // namespace game
