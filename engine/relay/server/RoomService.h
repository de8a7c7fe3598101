#pragma once

#include "engine/net/Endpoints.h"
#include "engine/relay/server/ChatHall.h"
#include "engine/relay/server/Room.h"

#include <memory>

namespace engine::relay {

struct RoomServiceOptions {
    std::string Host = "127.0.0.1";
    int Port = 0;                // 0: a free one
    ServerKey Key;               // of the connections, and of the tokens that stand for users
    int MostConnections = 2000;  // a player who chats has two
    int MostOfOneAddress = UsualOfOneAddress;
    // Seconds
    double LongestSilence = 5;   // after which a player counts as lost
    double LongestLoading = 60;  // the same while it loads a level
    double LongestAbsence = 60;  // for which a room keeps a place
};

// Somebody who is connected.
struct Guest {
    NetworkConnection& Line;
    std::string User, Application, Realm;
    std::optional<std::string> Lobby;
    bool AwaitsList = false;         // of the lobby's rooms
    bool SeesOtherVersions = false;  // as it was told
    double NextList = 0;             // the uptime from which it may have another one
    Room* In = nullptr;
    int32_t Number = 0;            // there
    uint32_t Heard = 0, Told = 0;  // reliable messages
    // Addresses whose players let it wait in a room, and until when it sees no others where only they are.
    std::map<std::string, double> IdleHosts;
};

// Brings players together in rooms and passes on what they say, stamped with who it was. It needs no stage, and keeps nothing
// on the disk.
class RoomService {
public:
    explicit RoomService(const RoomServiceOptions& options);  // throws a std::runtime_error when it can't listen
    RoomService(const RoomService&) = delete;

    int Port() const { return line_.Port(); }
    MessageServer& Messages() { return line_; }
    void Frame();  // by the peer's uptime
    size_t RoomCount() const { return rooms_.size(); }

private:
    struct PassingStates {
        std::weak_ptr<Guest> From;
        SendStatesMessage Message;
        double Since;
    };
    struct RemovedRoom {
        std::string Realm, Lobby, Name;
    };

    template <NetMessage T>
    void On(void (RoomService::*handler)(Guest&, const T&));
    template <NetMessage T>
    static void Tell(Guest& guest, const T& message);
    static void TellPacked(Guest& guest, ByteView message);
    template <NetMessage T>
    static void TellOthers(Room& room, int32_t sender, const T& message);

    void Greet(NetworkConnection& line, const HelloMessage& hello);
    void End(const NetworkConnection& line);
    void Await(Guest& guest, const LoadingMessage& message);
    bool IsOnItsWay(const Member& member) const;  // into the level, and not for too long

    void EnterLobby(Guest& guest, const EnterLobbyMessage& message);
    void TellRooms(Guest& guest);
    void AddOtherVersions(Guest& guest, RoomListMessage& list) const;  // if that has changed
    void HideCrowds();
    bool HidesFrom(const Guest& guest, const Room& room) const;
    RoomInfo SeenBy(const Guest& guest, const Room& room) const;
    void UpdateLobbies();
    void TellCounts(Guest& guest) const;

    void Join(Guest& guest, const JoinMessage& message);
    std::optional<std::string> CrowdOf(const Guest& guest, const Room& joined, size_t friends) const;
    Room* FindOrCreate(const Guest& guest, const JoinMessage& message);
    Room* FindTwin(const Guest& guest, const Room& wanted, const std::vector<std::string>& expected);
    static void Seat(Guest& guest, Room& room, const std::string& nickName, const RoomTable& properties);
    void Leave(Guest& guest, const LeaveMessage&);
    void MissLead(Guest& guest, const MissLeadMessage& message);
    bool WaitsInVain(const Room& room, const Member& member) const;  // for the master client
    void TakeOut(Guest& guest, bool mayReturn);
    void NoteIdleHosts(const Room& room, int32_t leaving) const;
    void ForgetAbsent();

    void SetPlayer(Guest& guest, const SetPlayerMessage& message);
    void SetRoom(Guest& guest, const SetRoomMessage& message);
    void Create(Guest& guest, const CreateMessage& message);
    void Destroy(Guest& guest, const DestroyMessage& message);
    void Pass(Guest& guest, const SendMessage& message);
    void PassLastStates(Guest& guest, const SendLastStatesMessage& message);
    void PassStates();

    const RoomServiceOptions options_;
    const std::string tokenKey_;
    RateLimit joins_;  // of one address
    MessageServer line_;
    ChatHall chat_;
    std::map<std::string, std::shared_ptr<Guest>> guests_;       // by user
    std::map<std::pair<std::string, std::string>, Room> rooms_;  // by realm and name
    std::vector<PassingStates> passing_;
    std::vector<RemovedRoom> removed_;  // since the lobbies were told
    double nextLobbyUpdate_ = 0;
    std::set<std::string> playedRealms_;  // in which the lobbies show rooms to everybody
};

}  // namespace engine::relay
