#pragma once

#include "engine/base/Peer.h"
#include "engine/hosting/RateLimit.h"
#include "engine/net/NetworkComponent.h"
#include "game/world/Accounts.h"

#include <map>

namespace game {

class Instance;
class WorldLabel;

// Who a character of the open world is, what it owns and what it says. Whoever has no account is a bot.
class NetPlayer final : public NetworkComponent, public AccountPart {
public:
    static constexpr uint8_t DeveloperStatus = 100;

    static inline PerPeer<Ref<NetPlayer>> LocalNetPlayer;
    static inline PerPeer<Event<>> OnLocalPlayerStarted;
    static inline PerPeer<std::map<int32_t, Ref<NetPlayer>>> onlinePlayers;  // those that this peer has, by id; no bots
    // On clients, for each line of chat. The text is ready for a label with colour marks.
    static inline PerPeer<Event<NetPlayer&, const std::string&>> OnMessage;
    static inline PerPeer<Event<NetPlayer&>> OnOtherJoined, OnOtherLeft;  // on clients, for players of the same instance
    static inline PerPeer<Event<const std::string&>> OnRefused;           // says why nobody got the local player's last line

    SyncVar<int32_t> id;  // of the account
    SyncVar<std::string> username;
    SyncVar<uint8_t> status;
    SyncVar<int32_t> funds;  // changed by `Earn` and `Pay` alone
    SyncVar<int32_t> experiencePoints;

    Ref<WorldLabel> nameplate;  // the local player's is destroyed
    Ref<Instance> instance;     // on the server
    // On the server, when the connection of a player has ended and all its objects are still there. What it changes is kept.
    Event<NetPlayer&> OnLeaving;

    bool IsBot() const { return id == 0; }
    bool IsDead() const { return isDead_; }
    void SetDead(bool isDead);

    // On the server only; elsewhere they do nothing.
    void Earn(int32_t amount);
    bool Pay(int32_t amount);        // false, and nothing is taken, when the funds don't reach
    void SetExperience(int32_t xp);  // adds it

    void CmdSend(const std::string& message);  // at most five lines in five seconds are passed on
    void RpcReceive(const std::string& message);
    void RpcJoined();
    void RpcLeft();
    void TargetRefuse(const std::string& why);

    void Restore(const Account& account) override;
    void Save(Account& account) const override;

    void OnStartLocalPlayer() override;
    void OnStart() override;
    void OnFrame() override;
    void OnDestroy() override;

private:
    void ShowNameplate();
    void StayOnLand();

    bool isDead_ = false;
    Vec3 onLand_{0, 0, 0};  // on the server: where it last stood, or was driven
    double nextLook_ = 0;   // s
    RateLimit chatLimit_{{.Tries = 5, .Seconds = 5}};
};

}  // namespace game
