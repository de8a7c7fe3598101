#pragma once

#include "engine/net/Wire.h"
#include "engine/relay/RoomClient.h"

// What players and the service say to each other. All of it is reliable and comes in its order, besides the two messages that
// carry passing states. Both sides count the reliable ones, and a passing state says how many were sent before it: so it can
// wait for one that got lost, and is dropped when it comes too late.
namespace engine::relay {

// A view's id is its owner's number times this, and something. Those of scene objects begin with a 0.
inline constexpr int32_t ViewsOfAPlayer = 1000;
constexpr int32_t OwnerOf(int32_t view) { return view / ViewsOfAPlayer; }

inline constexpr size_t LongestName = 200, LongestChatText = 1000;  // bytes
inline constexpr size_t MostObjects = 200, LongestObject = 500;     // of one player, or of the room; bytes of its creation

// Ends behind a whole letter.
inline std::string Shortened(std::string text, size_t mostBytes) {
    if (text.size() <= mostBytes) return text;
    while (mostBytes > 0 && (text[mostBytes] & 0xC0) == 0x80) --mostBytes;
    text.resize(mostBytes);
    return text;
}

// All bytes up to the end of a message.
struct Content {
    Bytes Data;
    void WriteTo(NetWriter& out) const { out.WriteBytes(Data); }
    void ReadFrom(NetReader& in) {
        const ByteView rest = in.ReadBytes(in.Remaining());
        Data.assign(rest.begin(), rest.end());
    }
};

// States of several views: each one's id as a varint, then the state with its length. An empty state says that the view is
// gone.
inline void WriteState(NetWriter& out, int32_t view, ByteView state) {
    out.WriteVarint(static_cast<uint32_t>(view));
    out.WriteSized(state);
}
template <typename Take>
void ReadStates(ByteView states, const Take& take) {
    for (NetReader in(states); in.Remaining() > 0;) {
        const auto view = static_cast<int32_t>(in.ReadVarint());
        take(view, in.ReadSized());
    }
}

struct PlayerRecord {
    int32_t Number = 0;
    std::string UserId, NickName;
    RoomTable Properties;
    bool IsInactive = false;
};

// From a player

struct HelloMessage {
    static constexpr std::string_view WireName = "relay.Hello";
    std::string Application, Version;
    std::string Token;  // that the service gave out, or empty: it makes a new user
};

struct EnterLobbyMessage {
    static constexpr std::string_view WireName = "relay.EnterLobby";
    std::string Name;
};

struct JoinMessage {
    static constexpr std::string_view WireName = "relay.Join";
    std::string Room;
    bool MayCreate = false;
    RoomOptions Options;  // of a room that it creates
    std::vector<std::string> ExpectedUsers;
    std::string NickName;
    RoomTable Properties;
};

struct LeaveMessage {
    static constexpr std::string_view WireName = "relay.Leave";
};

// The master client does nothing that the player waits for. The service answers with the same, unless it still loads a level.
struct MissLeadMessage {
    static constexpr std::string_view WireName = "relay.MissLead";
    int32_t Master = 0;
};

struct SetPlayerMessage {
    static constexpr std::string_view WireName = "relay.SetPlayer";
    std::string NickName;
    RoomTable Changed;
};

struct SetRoomMessage {
    static constexpr std::string_view WireName = "relay.SetRoom";
    bool IsOpen = true, IsVisible = true;
    uint8_t MaxPlayers = 0;
    RoomTable Changed;
};

struct Recipient {
    RoomTarget Target = RoomTarget::Others;
    int32_t Player = 0;  // instead: only this one
};

// A call on a view, or an event of the room: its view is 0.
struct Signal {
    int32_t View = 0;
    int32_t Code = 0;  // the method's hash
    Content What;      // the arguments, or a RoomValue
};

struct SendMessage {
    static constexpr std::string_view WireName = "relay.Send";
    Recipient To;
    double SentAt = 0;
    Signal What;
};

struct SendStatesMessage {  // passing ones
    static constexpr std::string_view WireName = "relay.SendStates";
    uint32_t After = 0;  // the number of reliable messages before it
    double SentAt = 0;
    Content States;
};

struct SendLastStatesMessage {
    static constexpr std::string_view WireName = "relay.SendLastStates";
    double SentAt = 0;
    Content States;
};

// Whoever loads a level is silent for a long time. The service answers with the same.
struct LoadingMessage {
    static constexpr std::string_view WireName = "relay.Loading";
    bool IsLoading = false;
};

// Both ways: somebody makes an object, and the others get it. Its view says whose it is.
struct CreateMessage {
    static constexpr std::string_view WireName = "relay.Create";
    int32_t View = 0;
    std::string Template;
    Vec3 Position{0};
    Quat Rotation = Identity;
    RoomArray Data;
};

struct DestroyMessage {
    static constexpr std::string_view WireName = "relay.Destroy";
    int32_t View = 0;
};

// From the service

struct WelcomeMessage {
    static constexpr std::string_view WireName = "relay.Welcome";
    std::string UserId, Token;
};

struct CountsMessage {
    static constexpr std::string_view WireName = "relay.Counts";
    int32_t Players = 0, Rooms = 0;
};

// The name of a closed room that stands for all those of the same game in other versions.
inline constexpr const char* OtherVersions = "\n";

struct RoomListMessage {
    static constexpr std::string_view WireName = "relay.RoomList";
    bool IsWhole = false;  // the answer to an EnterLobbyMessage
    std::vector<RoomInfo> Changed;
};

struct JoinedMessage {
    static constexpr std::string_view WireName = "relay.Joined";
    int32_t Number = 0, Master = 0;
    RoomInfo Room;
    std::vector<PlayerRecord> Players;  // by number, the receiver included
};

struct JoinFailedMessage {
    static constexpr std::string_view WireName = "relay.JoinFailed";
    std::string Reason;
};

struct LeftMessage {
    static constexpr std::string_view WireName = "relay.Left";
};

struct PlayerEnteredMessage {
    static constexpr std::string_view WireName = "relay.PlayerEntered";
    PlayerRecord Player;
};

struct PlayerLeftMessage {
    static constexpr std::string_view WireName = "relay.PlayerLeft";
    int32_t Number = 0;
    bool MayReturn = false;
    int32_t Master = 0;
};

struct PlayerChangedMessage {
    static constexpr std::string_view WireName = "relay.PlayerChanged";
    int32_t Number = 0;
    std::string NickName;
    RoomTable Changed;
};

struct RoomChangedMessage {
    static constexpr std::string_view WireName = "relay.RoomChanged";
    bool IsOpen = true, IsVisible = true;
    uint8_t MaxPlayers = 0;
    RoomTable Changed;
};

struct SignalMessage {
    static constexpr std::string_view WireName = "relay.Signal";
    int32_t Sender = 0;
    double SentAt = 0;
    bool IsOld = false;  // it was sent before the receiver came
    Signal What;
};

struct StatesMessage {  // passing ones
    static constexpr std::string_view WireName = "relay.States";
    uint32_t After = 0;  // first, so that the service can write it anew for each receiver
    int32_t Sender = 0;
    double SentAt = 0;
    Content States;
};

struct LastStatesMessage {
    static constexpr std::string_view WireName = "relay.LastStates";
    int32_t Sender = 0;
    double SentAt = 0;
    Content States;
};

}  // namespace engine::relay
