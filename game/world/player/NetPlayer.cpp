/*
 * Keeps a character's identity, money and chat in step between the server and its clients. Restore
 * fills the networked variables from an account, OnStart lists the player by id, and OnDestroy
 * takes him off the lists again. Funds and experience change on the server alone, and Save copies
 * them back. A line of chat goes through CmdSend on the server, which either passes it to
 * RpcReceive or answers its sender through TargetRefuse.
 */
#include "game/world/NetPlayer.h"

#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/net/NetworkManager.h"
#include "engine/net/NetworkTransform.h"
#include "engine/net/Networked.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Elements.h"
#include "game/screens/Attention.h"
#include "game/screens/PlayerText.h"
#include "game/screens/WorldLabel.h"
#include "game/world/Instance.h"
#include "game/world/Water.h"

namespace game {

COMPONENT(NetPlayer) { field("nameplate", &NetPlayer::nameplate); }
NETWORKED(NetPlayer, "NetPlayer") {
    net.Variable(&NetPlayer::id);
    net.Variable(&NetPlayer::username);
    net.Variable(&NetPlayer::status);
    net.Variable(&NetPlayer::funds);
    net.Variable(&NetPlayer::experiencePoints);
    net.Command<&NetPlayer::CmdSend>();
    net.Call<&NetPlayer::RpcReceive>();
    net.Call<&NetPlayer::RpcJoined>();
    net.Call<&NetPlayer::RpcLeft>();
    net.CallToOne<&NetPlayer::TargetRefuse>();
}

namespace {

// The account may be back already with a new player.
bool IsListed(const std::map<int32_t, Ref<NetPlayer>>& players, const NetPlayer& player) {
    const auto found = players.find(player.id);
    // An entry whose player is gone counts as this one's and may be erased. One that holds another
    // living player is left alone.
    return found != players.end() && (found->second == &player || !found->second);
}

// What several players of one address write. Whoever comes and goes would else begin anew each time.
RateLimit& LinesOfAddresses() {
    constexpr int ConnectionsForALine = 8;
    static const PerPeer<std::optional<RateLimit>> lines;
    // Made at the first line of chat, so a later change of maxOfOneAddress has no effect. 64
    // connections allow 64 / 8 = 8 lines in ten seconds; below 48 it is five.
    if (!*lines) lines->emplace(Rate{std::max(5, NetworkManager::Active()->maxOfOneAddress / ConnectionsForALine), 10});
    return **lines;
}

// Stops at the ends of the type's range.
int32_t Sum(int32_t a, int32_t b) { return static_cast<int32_t>(std::clamp<int64_t>(int64_t{a} + b, INT32_MIN, INT32_MAX)); }

}  // namespace

// Life

void NetPlayer::OnStartLocalPlayer() {
    *LocalNetPlayer = this;
    Attention::SetPlaying(true);
    // Raised last, so that listeners find LocalNetPlayer set.
    OnLocalPlayerStarted->Raise();
}

void NetPlayer::OnStart() {
    // Replaces an entry that the same account may still have, which is why OnDestroy checks whose
    // it is.
    if (!IsBot()) (*onlinePlayers)[id] = this;
    if (!nameplate) return;
    if (isLocalPlayer()) return Destroy(&nameplate->Owner());
    const char* const developer = status == DeveloperStatus ? "\n<color=#6ab04c><developer></color>" : "";
    nameplate->label->text = ui::Harmless(*username) + developer;
    ShowNameplate();
}

// A host also has the players of other instances.
void NetPlayer::ShowNameplate() {
    if (nameplate) nameplate->Owner().SetActive(isClient() && !IsBot() && !isDead_);
}

// Leaves both lists, by id, but just where the entry is still this player's. Otherwise an account
// that has come back would lose its new player.
void NetPlayer::OnDestroy() {
    if (IsListed(*onlinePlayers, *this)) onlinePlayers->erase(id);
    if (*LocalNetPlayer == this) *LocalNetPlayer = nullptr;
    if (isLocalPlayer()) Attention::SetPlaying(false);
    if (instance && NetworkServer::IsActive() && IsListed(instance->players, *this)) instance->RemovePlayer(id);
}

void NetPlayer::RpcJoined() {
    if (!isLocalPlayer()) OnOtherJoined->Raise(*this);
}

void NetPlayer::RpcLeft() { OnOtherLeft->Raise(*this); }

void NetPlayer::SetDead(bool isDead) {
    // The exchange returns the former state, so setting the same one again does nothing.
    if (std::exchange(isDead_, isDead) == isDead) return;
    if (isDead && isLocalPlayer()) Log::Detail("You have died");
    ShowNameplate();
}

// Whoever sits in a vehicle gets out of it first.
void NetPlayer::StayOnLand() {
    constexpr double Pause = 0.2;   // s
    constexpr float Highest = 0.5;  // metres: on the floor of a car, but neither on a parapet nor in the air
    const double now = GetStage().Time.Now().Elapsed;
    if (now < nextLook_) return;
    // He is looked at no more than five times a second, so onLand_ may lag behind him by 0.2 s.
    nextLook_ = now + Pause;
    NetworkTransform* motion = Owner().Get<NetworkTransform>();
    if (!IsInWater(Owner())) {
        // On land but too high up, the former place is kept, so that he isn't put back into the
        // air.
        if (Owner().Position().y < Highest) onLand_ = Owner().Position();
    } else if (motion && motion->IsActiveAndEnabled() && !isDead_) {
        motion->Teleport(onLand_, Owner().Rotation());
    }
}

void NetPlayer::OnFrame() {
    if (isServer()) StayOnLand();
}

// The account

void NetPlayer::Restore(const Account& account) {
    id = account.Id;
    username = account.Username;
    status = account.Status;
    funds = account.Funds;
    experiencePoints = account.ExperiencePoints;
}

// Writes back what changes in play. The id, the name and the status stay as the account has them.
void NetPlayer::Save(Account& account) const {
    account.Funds = funds;
    account.ExperiencePoints = experiencePoints;
}

void NetPlayer::Earn(int32_t amount) {
    if (isServer() && amount > 0) funds = Sum(funds, amount);
}

bool NetPlayer::Pay(int32_t amount) {
    // A negative amount would add money, so it is refused; 0 succeeds. With funds of 100, Pay(100)
    // leaves 0 and Pay(101) takes nothing.
    if (!isServer() || amount < 0 || amount > funds) return false;
    funds = funds - amount;
    return true;
}

void NetPlayer::SetExperience(int32_t xp) {
    if (isServer()) experiencePoints = Sum(experiencePoints, xp);
}

// Chat

void NetPlayer::CmdSend(const std::string& message) {
    const std::string line = AsChatLine(message);
    if (line.empty()) return;
    // The player's own limit comes first. When that refuses, the address is not asked, so his
    // surplus lines don't use up what others there may write.
    const char* tooMuch = !chatLimit_.Take({}, Uptime())                           ? "You write too fast"
                          : !LinesOfAddresses().Take(Sender().Address(), Uptime()) ? "Too much comes from your address"
                                                                                   : nullptr;
    if (tooMuch) Send<&NetPlayer::TargetRefuse>(fmt::format("{}: nobody got your last line.", tooMuch));
    else Send<&NetPlayer::RpcReceive>(line);
}

void NetPlayer::TargetRefuse(const std::string& why) { OnRefused->Raise(ui::Harmless(why)); }

// Made harmless on arrival, because OnMessage promises text that a label with colour marks can
// show.
void NetPlayer::RpcReceive(const std::string& message) { OnMessage->Raise(*this, ui::Harmless(message)); }

}  // namespace game
