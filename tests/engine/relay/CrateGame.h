#pragma once

#include "engine/relay/RoomView.h"
#include "engine/scene/Describe.h"
#include "tests/engine/relay/TestRooms.h"

namespace engine {

// What a player's game notices, in words.
struct Diary : Component, RoomCallbacks {
    std::vector<std::string> Lines;

    template <typename... Arguments>
    void Note(std::string_view format, const Arguments&... arguments) {
        Lines.push_back(fmt::vformat(format, fmt::make_format_args(arguments...)));
    }
    static Diary& Mine() { return *Stage::Current().FindFirst<Diary>(); }

    void OnEnable() override { ListenToRooms(*this); }
    void OnDisable() override { StopListening(); }
    void OnConnected() override { Note("connected"); }
    void OnConnectedToMaster() override { Note("at the door"); }
    void OnDisconnected(const std::string&) override { Note("disconnected"); }
    void OnJoinedLobby() override { Note("in the lobby"); }
    void OnRoomList(const std::vector<RoomInfo>& changed) override {
        std::string rooms;
        for (const RoomInfo& room : changed) {
            rooms += room.WasRemoved ? fmt::format(" -{}", room.Name)
                                     : fmt::format(" {}:{}:{}", room.Name, room.PlayerCount, room.Properties.Size());
        }
        Note("rooms:{}", rooms);
    }
    void OnJoinedRoom() override { Note("joined as {}", RoomClient::LocalPlayer()->ActorNumber()); }
    void OnJoinFailed(const std::string& reason) override { Note("refused: {}", reason); }
    void OnLeftRoom() override { Note("left with {}", RoomClient::Players().size()); }
    void OnPlayerEnteredRoom(RoomPlayer& player) override { Note("{} came", player.NickName()); }
    void OnPlayerLeftRoom(RoomPlayer& player) override {
        Note("{} {}, {} decides", player.NickName(), player.IsInactive() ? "dropped out" : "left",
             RoomClient::MasterClient()->NickName());
    }
    void OnPlayerProperties(RoomPlayer& player, const RoomTable& changed) override {
        Note("{} has {} new", player.NickName(), changed.Size());
    }
    void OnRoomProperties(const RoomTable& changed) override { Note("{} new for the room", changed.Size()); }
    void OnRoomEvent(uint8_t code, const RoomValue& content, const RoomMessage& message) override {
        Note("event {} of {}: {}", code, message.Sender.NickName(), content.As<int32_t>() ? *content.As<int32_t>() : -1);
    }
};

// Something that everybody can push, and that its owner moves.
struct Crate : Component, RoomStream {
    int X = 0, StatesRead = 0;
    int LastPush = 0, Disorders = 0;  // of calls and states, while it is pushed where it is

    void OnCreate() override;
    void Push(int x, RoomPlayer* who, const RoomMessage& message) {
        Disorders += X > x;
        LastPush = x;
        Diary::Mine().Note("{} pushes by {} for {}", message.Sender.NickName(), x, who ? who->NickName() : "nobody");
    }
    void Burn(float heat) { Diary::Mine().Note("it burns {}", heat > 1e30f ? "a lot" : "a bit"); }
    void WriteState(NetWriter& out) override { out.Write(X); }
    void ReadState(NetReader& in, const RoomMessage&) override {
        in.ReadInto(X);
        Disorders += X < LastPush;
        ++StatesRead;
    }

    static Crate& Make(int32_t id);
    static Crate& At(int32_t id);
};

// Players with a diary and a crate, in one room or on the way there.
struct CrateGame : TestRooms {
    static constexpr int32_t Shared = 7;  // the view that all have from the beginning

    explicit CrateGame(double longestAbsence = 60, int mostOfOneAddress = UsualOfOneAddress)
        : service(Serve({.Port = RoomServiceSettings::UsualPort,
                         .MostOfOneAddress = mostOfOneAddress,
                         .LongestAbsence = longestAbsence})) {}
    TestPeer& service;
    std::string NextAddress;  // from which players come; empty: this machine's

    // Has been connected.
    TestPeer& Come(const std::string& name, const LinkConditions& line = {}, const std::string& dataFolder = {});
    // Is in the room "Dock".
    TestPeer& Join(const std::string& name, const LinkConditions& line = {}, const std::string& dataFolder = {});
    static std::vector<std::string> Read(TestPeer& peer) {
        return peer.Do([] { return std::exchange(Diary::Mine().Lines, {}); });
    }
    // Those of the current peer. Players can create a "Box", which is a crate that stands at its first value.
    static RoomServiceSettings& Settings();
};

}  // namespace engine
