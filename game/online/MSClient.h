#pragma once

#include "engine/net/Endpoints.h"
#include "engine/scene/Component.h"
#include "game/online/MasterServer.h"
#include "game/online/Packets.h"

namespace game {

// A player's line to the master server: signing in, the list of worlds and the way to one. The screens follow its events.
class MSClient final : public Component {
public:
    enum class NetworkState : int32_t { Idle, Pending, Lobby, InGame };

    // None: this machine's own, which is started when somebody first signs in.
    static inline PerPeer<std::optional<ServerAddress>> Master;

    static bool ServesOnlyThisMachine();  // the master server: it is its own, and no friends are invited

    static NetworkState State() { return *state_; }
    static void SetState(NetworkState state);
    static inline PerPeer<Event<>> OnStateChanged;                             // whenever it is set, also to what it was
    static inline PerPeer<Event<uint8_t, const std::string&>> OnAuthResponse;  // a code of AuthResponsePacket, and the token
    static inline PerPeer<Event<const std::string&>> OnConnectionFailed;       // or lost: why, in words
    static inline PerPeer<Event<>> OnAccountInUse;                             // it is asked for again, for a while
    static inline PerPeer<Event<>> OnInstancesAction, OnConnectionInfoAction;
    static inline PerPeer<Event<const std::string&>> OnQuickJoinAction;  // the world in which he meets others; the way follows

    // Of the next sign-in
    AuthRequestType localAuthRequestType = AuthRequestType::Authorization;
    std::string localUsername, localEmail;
    std::string localPassword;  // until it is answered
    bool localStays = false;    // this machine keeps him signed in

    std::vector<InstanceInfo> last_instances;
    ConnectionInfoPacket lastConnectionInfoPacket;

    void Connect();
    void Return();  // by what this machine has kept, if that is of the master server's
    void Disconnect();
    void SignOut();  // the same, and this machine forgets him
    // The master server of this machine belongs to a game with another data folder, which was here first.
    bool IsGuestOfAnotherGame() const { return isGuest_; }
    // What is kept here for a master server has this behind its name, since the same world is another one elsewhere. Empty for
    // the player's own.
    std::string MarkOfServer() const;
    bool isAuthenticated() const { return isAuthenticated_; }
    int32_t Ping() const { return static_cast<int32_t>(line_.RoundTrip() * 1000); }
    template <typename Packet>
    void SendPacket(const Packet& packet) {
        line_.Send(MasterDatagram::Of(packet));
    }

    void OnCreate() override;
    void OnFrame() override;

private:
    Routine Reach();
    Routine AskAgain();
    void Introduce(NetworkConnection& master);
    void TakeAnswer(const AuthResponsePacket& answer);
    void Fail(const std::string& why);
    void Ended(const std::string& why);

    static inline PerPeer<NetworkState> state_;
    PacketHandlers handlers_;
    MessageClient line_;
    RoutineHandle way_;  // to the master server: there is one at a time
    bool isAuthenticated_ = false, isAnswered_ = false, asksAgain_ = false;
    double askedAt_ = 0, firstAskedAt_ = 0;
    std::string serverKey_;  // of the master server that was asked last
    bool isGuest_ = false;   // there
};

}  // namespace game
