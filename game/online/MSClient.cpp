/*
 * Signs a player in at the master server and keeps the shared state in step with that. Connect
 * starts Reach, which finds the server; the opened line leads to Introduce, and the reply to
 * TakeAnswer, which enters the lobby or fails. Failures and lost lines come together in Ended,
 * which tries again, tells the player or stays silent, depending on the flags set before. Packets
 * and the time limit depend on OnFrame being called.
 */
#include "game/online/MSClient.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/base/Uptime.h"
#include "engine/base/Version.h"
#include "engine/hosting/Servers.h"
#include "engine/net/Friends.h"
#include "engine/net/Network.h"
#include "engine/scene/Describe.h"
#include "game/online/AccountRules.h"
#include "game/online/KeptSignIns.h"
#include "game/screens/FriendsNote.h"
#include "game/world/CustomNetAuthenticator.h"
#include "game/world/CustomNetManager.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(MSClient) {}

bool MSClient::ServesOnlyThisMachine() { return !*Master && !SharesServer("worldmaster"); }

// Compares the server's key with the public part of the one in this machine's own data folder. A
// set address or a friend's server gives false here, since MarkOfServer counts those as someone
// else's anyway.
static bool IsOfAnotherGame(const std::string& serverKey) {
    const std::string& folder = Peer::Current().DataFolder();
    if (*MSClient::Master || Friends::ServerOfFriend("worldmaster") || folder.empty()) return false;
    const std::optional<std::string> own = LocalServers::KeyIn(folder + "/servers");
    return own && ServerKey{*own}.Public() != serverKey;
}

std::string MSClient::MarkOfServer() const {
    const bool isOthers = *Master || Friends::ServerOfFriend("worldmaster") || isGuest_;
    return isOthers ? " " + serverKey_.substr(0, 16) : "";
}

// The state is stored before the event, so listeners that ask for it get the new one.
void MSClient::SetState(NetworkState state) {
    *state_ = state;
    OnStateChanged->Raise();
}

void MSClient::OnCreate() {
    *state_ = NetworkState::Idle;
    NetPlayer::OnLocalPlayerStarted->Add(this, [] { SetState(NetworkState::InGame); });
    CustomNetManager::OnClientStopped->Add(this, [this] {
        // Still signed in, the player is back in the lobby. If the master server was lost during
        // the game, a kept token signs him in anew; without one he has to do it himself, and is
        // told why.
        if (isAuthenticated_) return SetState(NetworkState::Lobby);
        if (!KeptSignIns::TokenFor(serverKey_).empty()) return Return();
        SetState(NetworkState::Idle);
        OnConnectionFailed->Raise("it went away while you played");
    });

    handlers_.Add<AuthResponsePacket>([this](auto&, const AuthResponsePacket& packet) { TakeAnswer(packet); });
    handlers_.Add<InstancesPacket>([this](auto&, const InstancesPacket& packet) {
        last_instances = packet.Instances();
        OnInstancesAction->Raise();
    });
    handlers_.Add<ConnectionInfoPacket>([this](auto&, const ConnectionInfoPacket& packet) {
        lastConnectionInfoPacket = packet;
        // The game server beside the master server is where that is, as seen from here.
        std::optional<ServerAddress> world = ServerAddress::Parse(packet.Address);
        // This address would lead a player on another machine back to his own, so the host at
        // which the master server was reached takes its place.
        if (world && world->Host == "127.0.0.1") {
            world->Host = line_.Connection()->Address();
            lastConnectionInfoPacket.Address = world->Text();
        }
        OnConnectionInfoAction->Raise();
    });
    handlers_.Add<QuickJoinPacket>(
        [](auto&, const QuickJoinPacket& packet) { OnQuickJoinAction->Raise(packet.InstanceUniqueName); });
    handlers_.Add<StaySignedInPacket>(
        [this](auto&, const StaySignedInPacket& packet) { KeptSignIns::Keep(serverKey_, packet.Token); });
    line_.Handle<MasterDatagram>(nullptr,
                                 [this](const MasterDatagram& datagram) { handlers_.Run(*line_.Connection(), datagram); });
    line_.OnOpened.Add([this](NetworkConnection& master) { Introduce(master); });
    line_.OnClosed.Add([this](const NetworkConnection& master) { Ended(master.CloseReason().value_or("")); });
}

// Receiving comes before the time limit, so an answer that is already here still counts. Flushing
// comes last, so that what the handlers have sent goes out in the same frame.
void MSClient::OnFrame() {
    constexpr double Patience = 10;
    line_.Receive();
    if (State() == NetworkState::Pending && Uptime() > askedAt_ + Patience) Fail("it doesn't answer");
    line_.Flush();
}

// Signing in

void MSClient::Connect() {
    // Until this is set again, a line that closes while Pending is reported as a failed
    // connection.
    isAnswered_ = false;
    // The master server sees only a hash, which says nothing about the password's letters.
    if (localAuthRequestType == AuthRequestType::AccountCreation && !AccountRules::IsValidPassword(localPassword))
        return OnAuthResponse->Raise(AuthResponsePacket::BadPassword, {});
    line_.Stop();
    way_.Stop();
    // The first time stays the same over repeated tries and limits them as a whole; the other is
    // renewed by Reach, so the search doesn't use up the time for the answer.
    firstAskedAt_ = askedAt_ = Uptime();
    SetState(NetworkState::Pending);
    way_ = StartRoutine(Reach());
}

void MSClient::Return() {
    localAuthRequestType = AuthRequestType::Return;
    Connect();
}

Routine MSClient::Reach() {
    std::optional<ServerAddress> master = Friends::ServerOfFriend("worldmaster") ? std::nullopt : *Master;
    if (!master) {
        std::string answer;
        co_await Friends::FindServer("worldmaster", MasterServerSettings::UsualPort, answer);
        master = ServerAddress::Parse(answer);
    }
    // OnFrame may have given up during the search. Going on would open a line for a sign-in that
    // has already been reported as failed.
    if (State() != NetworkState::Pending) co_return;
    askedAt_ = Uptime();
    serverKey_ = master ? master->Key : "";
    isGuest_ = master && IsOfAnotherGame(serverKey_);
    const bool returns = localAuthRequestType == AuthRequestType::Return;
    // Without a kept token there is nothing to send, so the player gets the same answer as for a
    // refused one, without a connection.
    if (returns && master && KeptSignIns::TokenFor(serverKey_).empty()) {
        SetState(NetworkState::Idle);
        co_return OnAuthResponse->Raise(AuthResponsePacket::WrongCredentials, {});
    }
    // The version has to be tested before connecting, because Introduce uses the number without a
    // check.
    if (!AccountRules::VersionNumber(ProgramVersion)) Fail("this program has no proper version");
    else if (!master) Fail("it has not started");
    else if (!line_.Connect({.Address = master->Host, .Port = master->Port, .Key = master->Key, .PingInterval = 3}))
        Fail("its address is wrong");
}

// The servers notice after ten seconds that a player's last game was killed.
Routine MSClient::AskAgain() {
    OnAccountInUse->Raise();
    co_await Seconds(1);
    // The state stays Pending during the pause, unless the attempt was given up meanwhile; then no
    // new one may start.
    if (State() == NetworkState::Pending) co_await Reach();
}

void MSClient::Introduce(NetworkConnection& master) {
    Log::Detail("[MS] Connected");
    const MasterServerSettings& settings = MasterServerSettings::Current();
    // When returning, the kept token travels in the field that otherwise holds the password's
    // hash.
    const bool returns = localAuthRequestType == AuthRequestType::Return;
    master.Send(ConnectMessage{settings.connectionKey});
    SendPacket(AuthRequestPacket{.ClientVersion = *AccountRules::VersionNumber(ProgramVersion),
                                 .Type = localAuthRequestType,
                                 .Username = localUsername,
                                 .Email = localEmail,
                                 .EncryptedPassword = returns
                                                          ? KeptSignIns::TokenFor(serverKey_)
                                                          : AccountRules::PBKDF2Hash(localPassword, settings.passwordSalt)});
}

void MSClient::TakeAnswer(const AuthResponsePacket& answer) {
    Log::Detail("OnAuthResponsePacket: {}", answer.Code);
    constexpr double Patience = 14;
    // If the first try was at 100 s, an account in use at 108 s leads to another one, but at 115 s
    // that answer is final. For another try, Fail closes the line below and Ended starts it; until
    // then the password is kept and no listener hears of the answer.
    asksAgain_ = answer.Code == AuthResponsePacket::InUse && Uptime() < firstAskedAt_ + Patience;
    if (!asksAgain_) {
        isAnswered_ = true;
        localPassword.clear();
        OnAuthResponse->Raise(answer.Code, answer.Token);
    }
    const bool returns = localAuthRequestType == AuthRequestType::Return;
    // A refused token would be refused again at the next return, so it is forgotten. Other
    // refusals leave it in place.
    if (returns && answer.Code == AuthResponsePacket::WrongCredentials) KeptSignIns::Keep(serverKey_, "");
    if (!AuthResponsePacket::IsSuccess(answer.Code)) return Fail("the sign-in was refused");
    // After a sign-in with a password, the server is asked for a token, or an older one is dropped
    // if the player doesn't want to stay. A return leaves the kept token as it is.
    if (localStays && !returns) SendPacket(StaySignedInPacket());
    else if (!returns) KeptSignIns::Keep(serverKey_, "");
    *CustomNetAuthenticator::local_token = answer.Token;
    isAuthenticated_ = true;
    SetState(NetworkState::Lobby);
}

void MSClient::SignOut() {
    // The token has to be read before Keep erases it, and sent before Disconnect closes the line.
    if (const std::string token = KeptSignIns::TokenFor(serverKey_); !token.empty()) SendPacket(StaySignedInPacket{token});
    KeptSignIns::Keep(serverKey_, "");
    Disconnect();
}

void MSClient::Disconnect() {
    way_.Stop();
    // Together with isAnswered_ this keeps Ended quiet: it neither tries again nor reports a
    // failure that the player has chosen himself.
    isAuthenticated_ = asksAgain_ = false;
    isAnswered_ = true;  // by the player, who waits no longer
    Fail("signed out");
}

// An existing connection is closed, and its OnClosed handler calls Ended with the reason. Without
// one, as when no server was found, Ended is called directly.
void MSClient::Fail(const std::string& why) { line_.Connection() ? line_.Connection()->Close(why) : Ended(why); }

// Whoever is in a world, or on the way into one, plays on, and signs in anew afterwards.
void MSClient::Ended(const std::string& why) {
    Log::Detail("[MS] Disconnected: {}", why);
    // The flag is cleared as it is read, so one answer gives one new try. Returning here leaves
    // the state Pending and the password in place, which that try needs.
    if (std::exchange(asksAgain_, false)) return void(way_ = StartRoutine(AskAgain()));
    // Worth reporting are a line lost before any answer, and one lost in the lobby. After a
    // refusal the player already knows from OnAuthResponse, and in a world he hears of it only
    // once that ends.
    const bool hasFailed = State() == NetworkState::Pending ? !isAnswered_ : State() == NetworkState::Lobby && isAuthenticated_;
    isAuthenticated_ = false;
    localPassword.clear();
    if (!NetworkClient::IsActive()) SetState(NetworkState::Idle);
    if (hasFailed) OnConnectionFailed->Raise(why);
}

}  // namespace game
