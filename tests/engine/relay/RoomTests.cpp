#include "engine/relay/RoomCalls.h"
#include "engine/scene/Describe.h"
#include "tests/engine/relay/TestRooms.h"

#include <gmock/gmock.h>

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
        for (const RoomInfo& room : changed)
            rooms += room.WasRemoved ? fmt::format(" -{}", room.Name)
                                     : fmt::format(" {}:{}:{}", room.Name, room.PlayerCount, room.Properties.Size());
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
COMPONENT(Diary) {}

// Something that everybody can push, and that its owner moves.
struct Crate : Component, RoomStream {
    int X = 0, StatesRead = 0;

    void Push(int x, RoomPlayer* who, const RoomMessage& message) {
        Diary::Mine().Note("{} pushes by {} for {}", message.Sender.NickName(), x, who ? who->NickName() : "nobody");
    }
    void Burn(float heat) { Diary::Mine().Note("it burns {}", heat > 1e30f ? "a lot" : "a bit"); }
    void WriteState(NetWriter& out) override { out.Write(X); }
    void ReadState(NetReader& in, const RoomMessage&) override {
        in.ReadInto(X);
        ++StatesRead;
    }

    static Crate& Make(int32_t id) {
        SceneObject& object = Stage::Current().Create("Crate");
        Crate& crate = object.Add<Crate>();
        object.Add<RoomView>().SetId(id);
        object.Get<RoomView>()->FindStreams();
        return crate;
    }
    static Crate& At(int32_t id) { return *Ref(RoomClient::FindView(id))->Owner().Get<Crate>(); }
};
COMPONENT(Crate) {}
ROOM_CALLS(Crate) {
    calls.Add<&Crate::Push>();
    calls.Add<&Crate::Burn>();
}

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Not;

constexpr int32_t SceneCrate = 7;

struct Rooms : testing::Test, TestRooms {
    using TestRooms::Run;
    TestPeer& service = Serve();

    // Connected, with a diary.
    TestPeer& Come(const std::string& name, const LinkConditions& line = {}, const std::string& dataFolder = {}) {
        TestPeer& peer = AddPlayer(name, line, dataFolder);
        peer.Do([&] {
            Stage::Current().Create("Diary").Add<Diary>();
            Crate::Make(SceneCrate);
            RoomServiceSettings settings;
            settings.applicationId = "crates";
            RoomClient::SetNickName(name);
            ASSERT_TRUE(RoomClient::Connect(settings));
        });
        return peer;
    }
    TestPeer& Join(const std::string& name, const LinkConditions& line = {}, const std::string& dataFolder = {}) {
        TestPeer& peer = Come(name, line, dataFolder);
        Run(1);
        peer.Do([] { EXPECT_TRUE(RoomClient::JoinOrCreateRoom("Dock", {})); });
        Run(1);
        return peer;
    }
    static std::vector<std::string> Read(TestPeer& peer) {
        return peer.Do([] { return std::exchange(Diary::Mine().Lines, {}); });
    }
};

TEST_F(Rooms, LeadThroughTheLobbyIntoARoomAndBack) {
    TestPeer &ann = Come("Ann"), &ben = Come("Ben");
    Run(0.5f);
    for (TestPeer* peer : {&ann, &ben}) peer->Do([] { RoomClient::JoinLobby(); });
    Run(0.5f);
    EXPECT_THAT(Read(ann), ElementsAre("connected", "at the door", "in the lobby", "rooms:"));
    Read(ben);
    ann.Do([] {
        RoomOptions options{.MaxPlayers = 2, .LobbyProperties = {"m"}};
        options.Properties.Set("m", "Dock");
        options.Properties.Set("s", "DockScene");
        EXPECT_TRUE(RoomClient::JoinOrCreateRoom("Dock Duel (1)", options));
        EXPECT_TRUE(RoomClient::IsConnected());
    });
    Run(0.5f);
    EXPECT_THAT(Read(ben), ElementsAre("rooms: Dock Duel (1):1:1"));
    ben.Do([] {
        EXPECT_EQ(RoomClient::RoomCount(), 1);
        EXPECT_TRUE(RoomClient::JoinRoom("Dock Duel (1)"));
    });
    Run(0.5f);
    EXPECT_THAT(Read(ann), ElementsAre("joined as 1", "Ben came"));
    EXPECT_THAT(Read(ben), ElementsAre("joined as 2"));
    ben.Do([] {
        EXPECT_EQ(RoomClient::CurrentRoom()->Properties.Get<std::string>("s"), "DockScene");
        EXPECT_EQ(RoomClient::MasterClient()->NickName(), "Ann");
    });

    TestPeer& cem = Come("Cem");
    Run(0.5f);
    cem.Do([] { RoomClient::JoinRoom("Dock Duel (1)"); });
    Run(0.5f);
    EXPECT_THAT(Read(cem), Contains("refused: the room is full"));
    ann.Do([] { RoomClient::LeaveRoom(); });
    Run(0.5f);
    EXPECT_THAT(Read(ann), ElementsAre("left with 2", "at the door"));
    EXPECT_THAT(Read(ben), ElementsAre("Ann left, Ben decides"));
    ben.Do([] { RoomClient::Disconnect(); });
    EXPECT_THAT(Read(ben), ElementsAre("left with 1", "disconnected"));
    ann.Do([] { RoomClient::JoinRoom("Dock Duel (1)"); });
    Run(0.5f);
    EXPECT_THAT(Read(ann), ElementsAre("refused: there is no such room"));
}

TEST_F(Rooms, CarryCallsEventsAndPropertiesInOneOrder) {
    TestPeer &ann = Join("Ann", {.Delay = 0.1f, .Loss = 0.05f}), &ben = Join("Ben", {.Delay = 0.03f, .Seed = 2});
    Read(ann), Read(ben);
    ben.Do([] {
        RoomView& crate = *RoomClient::FindView(SceneCrate);
        RoomPlayer& ann = *RoomClient::MasterClient();
        crate.Call<&Crate::Push>(RoomTarget::All, 1, RoomClient::LocalPlayer());
        crate.Call<&Crate::Push>(RoomTarget::Others, 2, nullptr);
        RoomClient::RaiseEvent(155, 3, RoomTarget::All);
        crate.Call<&Crate::Push>(RoomTarget::MasterClient, 4, &ann);
        crate.Call<&Crate::Burn>(ann, std::numeric_limits<float>::infinity());
        RoomClient::SetNickName("Ben (1)");
        RoomTable ping;
        ping.Set("Ping", 60);
        RoomClient::SetPlayerProperties(ping);
        RoomClient::SetRoomProperties(ping);  // only the master client may
        EXPECT_THAT(Diary::Mine().Lines,
                    ElementsAre("Ben pushes by 1 for Ben", "event 155 of Ben: 3", "Ben (1) has 0 new", "Ben (1) has 1 new"));
    });
    Run(1);
    EXPECT_THAT(Read(ann), ElementsAre("Ben pushes by 1 for Ben", "Ben pushes by 2 for nobody", "event 155 of Ben: 3",
                                       "Ben pushes by 4 for Ann", "it burns a lot", "Ben (1) has 0 new", "Ben (1) has 1 new"));
    ann.Do([] {
        EXPECT_EQ(RoomClient::FindPlayer(2)->Properties().Get<int32_t>("Ping"), 60);
        EXPECT_EQ(RoomClient::CurrentRoom()->Properties.Size(), 0u);
    });
}

}  // namespace
}  // namespace engine
