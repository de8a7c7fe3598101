#pragma once

#include "engine/base/Peer.h"
#include "engine/hosting/RateLimit.h"
#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

#include <map>

namespace game {

class Instance;
class Nameplate;
class PlayerInventoryModule;

// Who a character of the open world is, a player's or a bot's, and what it says.
class NetPlayer final : public NetworkComponent {
public:
    static constexpr uint8_t DeveloperStatus = 100;

    static inline PerPeer<Ref<NetPlayer>> LocalNetPlayer;
    static inline PerPeer<std::map<int32_t, Ref<NetPlayer>>> onlinePlayers;  // those that this peer has, by id; no bots
    // On clients, for each line of chat. The text is ready for a label with colour marks.
    static inline PerPeer<Event<NetPlayer&, const std::string&>> OnMessage;

    SyncVar<int32_t> id;  // of the account
    SyncVar<std::string> username;
    SyncVar<uint8_t> status;
    SyncVar<int32_t> funds;
    SyncVar<int32_t> experiencePoints;

    Ref<PlayerInventoryModule> playerInventory;
    Ref<Nameplate> nameplate;  // the local player's is destroyed
    Ref<Instance> instance;    // on the server

    void SetExperience(int32_t xp);  // adds it, on the server only

    void CmdSend(const std::string& message);  // at most five lines in five seconds are passed on
    void RpcReceive(const std::string& message);

    bool IsDead() const { return isDead_; }
    void SetDead(bool isDead);

    void OnStartLocalPlayer() override;
    void OnStart() override;
    void OnDestroy() override;

private:
    bool IsBot() const;
    void SetUpAsPlayer();
    void ShowFloatingUI(bool shows);

    bool isDead_ = false;
    RateLimit chatLimit_{{.Tries = 5, .Seconds = 5}};
};

}  // namespace game
