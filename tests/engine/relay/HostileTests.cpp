/*
 * Lets hand-driven clients share a service with honest peers, and checks what their messages do to
 * the others. Such a client has no frame loop of its own, so the helpers that run the game also
 * receive and flush its line, inside the peer under which it was made. Outcomes are read from the
 * reason for which a line was closed, from the honest players' diaries, from the log, and from the
 * room lists. The later tests ask which rooms are listed, and to whom, when one address opens,
 * fills or idles in them.
 */
#include "engine/base/Log.h"
#include "engine/net/Loopback.h"
#include "engine/relay/ChatClient.h"
#include "tests/engine/relay/RoomFuzzer.h"

#include <gmock/gmock.h>

namespace engine {
namespace {

using namespace relay;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The same hash names the call in a message, so a message made by hand can aim at Push without
// going through a view.
constexpr int32_t PushCall = FunctionHash(FullTypeName<Crate>, "Push");

// Ann decides in the room where Ben plays. Eve comes to them.
struct HostileRooms : testing::Test, CrateGame {
    // The order matters: Ann joins first and so is the master client. Eve's peer is merely added,
    // without diary or crate, since a bare client speaks for her.
    TestPeer &ann = Join("Ann"), &ben = Join("Ben"), &den = Add("Eve");
    std::optional<BareRoomClient> eve;
    LogCapture log;

    // The client was made inside Eve's peer and has to go there too, while the game that owns the
    // peer still exists.
    ~HostileRooms() override {
        den.Do([&] { eve.reset(); });
    }
    // Replaces an earlier client, so each call is a new visit. With an empty room name she is
    // connected but not yet admitted. The diaries are emptied at the end, so that the next Read
    // holds just what she causes afterwards.
    void Come(const std::string& room = "Dock") {
        den.Do([&] {
            eve.emplace(room);
            eve->Line.Connect({.Port = RoomServiceSettings::UsualPort, .TakesAnyKey = true});
        });
        Play(0.25f);
        Read(ann), Read(ben);
    }
    // Sixty frames make a second: 0.25 gives 15 frames, 0.1 gives 6. Her line moves after the
    // game's frame, so what a test has her say is flushed one frame later at the earliest.
    void Play(float seconds) {
        for (long frame = std::lround(seconds * 60); frame > 0; --frame) {
            Frame();
            den.Do([&] { eve->Line.Receive(), eve->Line.Flush(); });
        }
    }
    // The 0 stands where an honest client gives the server's time.
    static SendMessage CallOf(int32_t view, int32_t code, Bytes arguments) {
        return {{RoomTarget::All}, 0, {view, code, {std::move(arguments)}}};
    }
};

// Each name in the list is also the text that the closing reason must contain, apart from the
// chat's. Every lie gets a connection of its own, since the one before it has been closed.
TEST_F(HostileRooms, ALieClosesOnlyTheLiarsConnection) {
    RoomTable large;
    // 90 values of 100 letters are 9000 bytes before any keys, too much for one player's
    // properties.
    for (int i = 0; i < 90; ++i) large.Set(i, std::string(100, 'a'));
    const std::pair<std::string, std::function<void()>> lies[] = {
        {"hello twice",
         [&] {
             eve->Line.Send(HelloMessage{"crates", "1"});
         }},
        {"a name is too long", [&] { eve->Say(SetPlayerMessage{std::string(201, 'a')}); }},
        {"names too many", [&] { eve->Say(JoinMessage{.ExpectedUsers = std::vector<std::string>(21)}); }},
        {"take too much",
         [&] {
             eve->Say(SetPlayerMessage{"Eve", large});
         }},
        {"a state is too long", [&] { eve->Say(eve->States(3001, Bytes(1001))); }},
        {"ends too early",
         [&] {
             eve->Say(SendLastStatesMessage{0, {Bytes{7, 99, 1}}});
         }},
        {"500 messages",
         [&] {
             // All 520 are said within one frame, so they arrive as a burst.
             for (int i = 0; i < 520; ++i) eve->Say(LoadingMessage());
         }},
        {"in the chat",
         [&] {
             eve->Line.Send(ChatSayMessage{"Global", "", "hello"});
         }},
    };
    for (const auto& [reason, lie] : lies) {
        Come();
        den.Do(lie);
        Play(0.1f);
        // A line that is still open yields "it is open", which makes a failure readable.
        EXPECT_THAT(eve->ClosedFor.value_or("it is open"), HasSubstr(reason == "in the chat" ? "entered the chat" : reason));
        // Ben's diary shows that he is still connected, and that Ann still leads.
        EXPECT_THAT(Read(ben), Contains("Bare dropped out, Ann decides"));
    }
    Come("");
    den.Do([&] { eve->Line.Send(JoinMessage{.Room = "Dock"}); });
    Play(0.1f);
    EXPECT_THAT(eve->ClosedFor.value_or(""), HasSubstr("before it is admitted"));
}

// Unlike the lies above, these messages can be dropped one by one, and Eve's connection stays
// open. Ann's crate, the room and both diaries must look as if she had said nothing but goodbye.
TEST_F(HostileRooms, NobodyActsForOthersOrHarmsThemByWhatTheyRead) {
    Come();
    // A value other than 0, so that a forged state or a reset would show.
    ann.Do([] { Crate::At(Shared).X = 5; });
    Play(0.5f);
    den.Do([&] {
        const Bytes forged{1, 1, 0, 0, 0};
        // None of these views is Eve's to move.
        for (const int32_t view : {Shared, 1001, 2001, -1}) eve->Line.Send(eve->States(view, forged));
        for (const int32_t view : {Shared, 1001}) eve->Say(SendLastStatesMessage{0, eve->States(view, forged).States});
        RoomTable table;
        table.Set("s", "a level of Eve's");
        eve->Say(SetRoomMessage{.IsOpen = false, .Changed = table});
        // Three bytes are too few for Push's first argument. The next two name a call that does
        // not exist and a view that nobody has.
        eve->Say(CallOf(Shared, PushCall, {1, 2, 3}));
        eve->Say(CallOf(Shared, 1234, {}));
        eve->Say(CallOf(12345, PushCall, {}));
        eve->Say(CallOf(0, 155, Bytes(40, 7)));  // a table in a table, forty deep
        NetWriter nowhere;
        // Burn compares with 1e30, which is false for NaN, so a call that got through would note
        // "it burns a bit". The exact match on the diaries below rules that out.
        nowhere.Write(std::numeric_limits<float>::quiet_NaN());
        eve->Say(CallOf(Shared, FunctionHash(FullTypeName<Crate>, "Burn"), nowhere.Take()));
        eve->Say(LeaveMessage());
        // She has just left, so this call comes from outside the room.
        eve->Say(CallOf(Shared, PushCall, Bytes(8)));
    });
    Play(0.5f);
    EXPECT_FALSE(eve->ClosedFor);
    for (TestPeer* peer : {&ann, &ben}) {
        EXPECT_THAT(Read(*peer), ElementsAre("Bare left, Ann decides"));
        peer->Do([] {
            EXPECT_EQ(Crate::At(Shared).X, 5);
            EXPECT_TRUE(RoomClient::CurrentRoom()->IsOpen && RoomClient::CurrentRoom()->Properties.Size() == 0);
        });
    }
    EXPECT_TRUE(log.Contains("sends what can't be read"));
    // What a stranger sends may be worth a warning, but must not count as an error of the game.
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

// They have long answers, and all who look for a room hear of each change.
TEST_F(HostileRooms, QuestionsInABurstHoldUpNobody) {
    // Both bursts stay below the 520 messages that close a connection in the first test: 401 here,
    // 400 after a second's pause. So what is tested is how answers are held back, not how a line
    // is closed.
    Come();
    int lists = 0, joins = 0, refusals = 0;
    den.Do([&] {
        eve->Line.Handle<RoomListMessage>(nullptr, [&](const auto&) { ++lists; });
        eve->Line.Handle<JoinedMessage>(nullptr, [&](const auto&) { ++joins; });
        eve->Line.Handle<JoinFailedMessage>(nullptr, [&](const auto&) { ++refusals; });
        eve->Say(LeaveMessage());
        for (int i = 0; i < 400; ++i) eve->Say(EnterLobbyMessage());
    });
    Play(1);
    // 400 requests get a handful of lists, as one list can answer many. At least two must come, or
    // she would not hear of changes.
    EXPECT_TRUE(lists >= 2 && lists <= 5) << lists;
    den.Do([&] {
        for (int i = 0; i < 200; ++i) eve->Say(JoinMessage{.Room = "Eve's", .MayCreate = true}), eve->Say(LeaveMessage());
    });
    Play(0.5f);
    // Of 200 joins a part is refused rather than queued, so the others need not wait for them.
    EXPECT_TRUE(joins < 130 && refusals > 50) << joins;
    EXPECT_FALSE(eve->ClosedFor);
}

// She comes without a room, since a room's client that talks in the chat is thrown out anyway.
// Ben's id is known to others, so knowing it must not be enough to speak as him.
TEST_F(HostileRooms, NobodyTalksUnderTheNameOfAnother) {
    Come("");
    const std::string bensId = ben.Do([] { return RoomClient::UserId(); });
    den.Do([&] { eve->Line.Send(ChatHelloMessage{"crates", "1", bensId}); });
    Play(0.2f);
    EXPECT_THAT(eve->ClosedFor.value_or(""), HasSubstr("no token of a user"));
}

// A stranger has opened room after room, also under the name that Ann's would have. A class behind one router has not.
TEST(RoomPlaces, OfOneStrangerKeepNobodyApart) {
    // Ann, Ben and Cem come from this machine's address, the stranger and the class from one
    // address each.
    CrateGame game;
    TestPeer& den = game.Add("Eve");
    // A list keeps each client where it is while others are added or the first is removed.
    std::list<BareRoomClient> rooms;
    const auto play = [&](int frames) {
        for (; frames > 0; --frames) {
            game.Frame();
            den.Do([&] {
                for (BareRoomClient& each : rooms) each.Line.Receive(), each.Line.Flush();
            });
        }
    };
    const auto enterLobby = [&](const std::string& name) -> TestPeer& {
        TestPeer& peer = game.Come(name);
        peer.Do([] { RoomClient::JoinLobby(); });
        play(30);
        return peer;
    };
    den.Do([&] {
        // Read when a line connects, so it is set before each group: nine rooms from the first
        // address, twelve players in one room from the second.
        Loopback::OwnAddress() = "10.0.0.66";
        for (int number = 1; number <= 9; ++number) {
            rooms.emplace_back(std::to_string(number))
                .Line.Connect({.Port = RoomServiceSettings::UsualPort, .TakesAnyKey = true});
        }
        Loopback::OwnAddress() = "10.0.0.77";
        for (int pupil = 1; pupil <= 12; ++pupil)
            rooms.emplace_back("Class").Line.Connect({.Port = RoomServiceSettings::UsualPort, .TakesAnyKey = true});
    });
    play(60);
    TestPeer& ann = enterLobby("Ann");
    // An entry is name, players, properties. Four of the stranger's nine rooms are listed, while
    // the class counts as one room however many share its address.
    EXPECT_THAT(game.Read(ann), Contains("rooms: Class:12:0 1:1:0 2:1:0 3:1:0 4:1:0"));
    // The stranger holds "9", and Ann's list does not show it. She gets a room of her own instead,
    // which Ben sees as "9+" with one player.
    ann.Do([] { RoomClient::JoinOrCreateRoom("9", {.MaxPlayers = 8}); });
    play(60);
    TestPeer& ben = enterLobby("Ben");
    EXPECT_THAT(game.Read(ben), Contains("rooms: 9+:1:0 Class:12:0 1:1:0 2:1:0 3:1:0 4:1:0"));
    // A room that is not listed can still be joined by name. With Ben in it, "8" has two players
    // and appears in Cem's list beside the stranger's four.
    ben.Do([] { RoomClient::JoinRoom("8"); });  // he has seen it before the stranger had many
    play(60);
    TestPeer& cem = enterLobby("Cem");
    EXPECT_THAT(game.Read(cem), Contains("rooms: 8:2:0 9+:1:0 Class:12:0 1:1:0 2:1:0 3:1:0 4:1:0"));
    den.Do([&] { rooms.pop_front(); });
    play(60);
    // With "1" gone one of the four places is free, and "5" moves up. Cem hears the difference
    // alone, not the whole list.
    EXPECT_THAT(game.Read(cem), ElementsAre("rooms: -1 5:1:0"));
    den.Do([&] { rooms.clear(); });
}

// Eve does nothing in hers, and leaves the first one herself. To others she may be an honest host.
TEST(RoomPlaces, OfWhoeverDidNothingAreNotOfferedAgain) {
    CrateGame game;
    const auto join = [&](const std::string& name, const std::string& room) -> TestPeer& {
        // The first three letters are the address, so "Eve" and "Eve/2" share one.
        game.NextAddress = name.substr(0, 3);
        TestPeer& peer = game.Come(name);
        peer.Do([&] { RoomClient::JoinOrCreateRoom(room, {}); });
        game.Run(0.5f);
        return peer;
    };
    // Leaves the current room first and then asks for a fresh list, which is the last line of the
    // diary. The order of the calls below matters, as each one also takes its player out of a
    // room.
    const auto roomsFor = [&](TestPeer& peer) {
        peer.Do([] { RoomClient::LeaveRoom(); });
        game.Run(0.5f);
        peer.Do([] { RoomClient::JoinLobby(); });
        game.Run(0.5f);
        return game.Read(peer).back();
    };
    TestPeer &eve = join("Eve", "1"), &ann = join("Ann", "1");
    join("Eve/2", "2"), join("Ben", "3");
    TestPeer &cem = join("Cem", "2"), &dan = join("Dan", "2");
    // Long enough for the masters' idleness to count when Ann and Cem complain of it.
    game.Run(8);
    for (TestPeer* peer : {&ann, &cem}) peer->Do([] { RoomClient::MissLead(); });
    game.Run(0.5f);
    eve.Do([] { RoomClient::LeaveRoom(); });
    game.Run(0.5f);
    EXPECT_EQ(roomsFor(ann), "rooms: 2:3:0 3:1:0");  // where others are
    // Ann saw three in "2". Cem's own leaving makes it two, and Dan's below makes it one.
    EXPECT_EQ(roomsFor(cem), "rooms: 2:2:0 3:1:0");
    EXPECT_EQ(roomsFor(dan), "rooms: 2:1:0 3:1:0");
    game.Run(2);
    // Dan was the last one there besides Eve's second player, of whom Cem has complained. Dan
    // himself has not, and was still offered the room.
    EXPECT_EQ(game.Read(cem).back(), "rooms: -2");

    const auto idOf = [](TestPeer& peer) { return peer.Do([] { return RoomClient::UserId(); }); };
    eve.Do([&] { RoomClient::JoinOrCreateRoom("Kept", {}, {idOf(ann), idOf(dan)}); });
    game.Run(0.5f);
    EXPECT_EQ(roomsFor(ann), "rooms: 3:1:0") << "anybody can expect her";
    EXPECT_EQ(roomsFor(dan), "rooms: 3:1:0 2:1:0 Kept:2:0") << "a place that is kept makes a room no better";
    // A stay in a room of her own ends Ann's complaint: Eve's rooms are listed for her again.
    ann.Do([] { RoomClient::JoinOrCreateRoom("Own", {}); });
    game.Run(0.5f);
    EXPECT_EQ(roomsFor(ann), "rooms: 3:1:0 2:1:0 Kept:2:0") << "Eve may have been away for a moment";

    dan.Do([] { RoomClient::JoinRoom("2"); });
    game.Run(0.5f);
    // Dan is back in "2", so Cem is offered it once more. After Dan's own complaint he no longer
    // counts as company.
    EXPECT_EQ(roomsFor(cem), "rooms: 2:2:0 3:1:0");
    dan.Do([] { RoomClient::MissLead(); });
    game.Run(0.5f);
    EXPECT_EQ(roomsFor(cem), "rooms: 3:1:0") << "he waits there, too";
}

// Nine ask for eight places, seven of them from one address. Ben comes last and must still be
// among eight players, himself included.
TEST(RoomPlaces, OfAMatchForEightAreLeftForAFriend) {
    CrateGame game;
    const auto come = [&](const std::string& name) -> TestPeer& {
        game.NextAddress = name.substr(0, 3);
        TestPeer& peer = game.Come(name);
        peer.Do([] { RoomClient::JoinOrCreateRoom("Dock", {.MaxPlayers = 8}); });
        game.Run(0.2f);
        return peer;
    };
    come("Ann");
    for (int number = 1; number <= 7; ++number) come(fmt::format("Eve/{}", number));
    EXPECT_EQ(come("Ben").Do([] { return RoomClient::Players().size(); }), 8);
}

// Asks the rule itself, on a room made by hand, without service or connections.
TEST(RoomPlaces, AreNotAllTakenFromOneAddress) {
    Room room{.OpenedFrom = "10.0.0.1", .Options = {.MaxPlayers = 8}};
    const auto fill = [&](const std::string& address) {
        int32_t number = static_cast<int32_t>(room.Members.size());
        // No reason means that the player may join. Members are added until there is one, and the
        // number reached is returned.
        while (!WhyNotJoin(room, std::to_string(number + 1), {}, address)) {
            ++number;
            room.Members[number] = {.Player = {.Number = number, .UserId = std::to_string(number)}, .Address = address};
        }
        return number;
    };
    // With four expected friends the player asks for five places, one more than his address gets
    // in the next line.
    EXPECT_NE(WhyNotJoin(room, "1", {"a", "b", "c", "d"}, "10.0.0.2"), std::nullopt);  // friends whom it made up
    EXPECT_EQ(fill("10.0.0.2"), 4);
    // User 1 is a member already, so he takes no new place although his address has used up its
    // four.
    EXPECT_EQ(WhyNotJoin(room, "1", {}, "10.0.0.2"), std::nullopt);  // comes back
    // The address that opened the room is not held to four: it takes the remaining places, 4 + 4 =
    // 8.
    EXPECT_EQ(fill("10.0.0.1"), 8);                                  // friends behind one router
}

// Players at addresses of their own, of whom the first one leads. The others miss her lead each second.
struct ImpatientPlayers : testing::Test {
    TestRooms Rooms;
    TestPeer* Den = nullptr;
    // A deque does not move its elements when one is added at the end.
    std::deque<BareRoomClient> Players;

    // The first call also starts the service. A second of play after each arrival lets the players
    // be numbered in the order of the calls.
    void Come(const char* name) {
        if (!Den) Rooms.Serve(), Den = &Rooms.Add("Bare");
        Den->Do([&] {
            Loopback::OwnAddress() = name;
            Players.emplace_back("Dock").Line.Connect({.Port = RoomServiceSettings::UsualPort, .TakesAnyKey = true});
        });
        Play(1);
    }
    void Play(int seconds) {
        for (int frame = 0; frame < 60 * seconds; ++frame) {
            Rooms.Run(1 / 60.0f);
            Den->Do([&] {
                for (BareRoomClient& player : Players) {
                    // True once a second. Number 1 is the leader, and 0 has not joined yet; both
                    // keep silent.
                    const bool misses = frame % 60 == 0 && player.Number > 1;
                    if (misses) player.Say(MissLeadMessage{.Master = 1});
                    player.Line.Receive(), player.Line.Flush();
                }
            });
        }
    }
    // The leader says that she loads, lets the others wait, and says that she is done. She does
    // nothing else in any test.
    void LoadALevel(int seconds) {
        Den->Do([&] { Players[0].Say(LoadingMessage{.IsLoading = true}); });
        Play(seconds);
        Den->Do([&] { Players[0].Say(LoadingMessage{.IsLoading = false}); });
    }
    // Takes the second player to the lobby and tells whether the whole list has any room in it.
    // Lists of changes do not count.
    bool SecondFindsARoom() {
        bool isFound = false;
        Den->Do([&] {
            Players[1].Line.Handle<RoomListMessage>(
                nullptr, [&](const RoomListMessage& list) { isFound |= list.IsWhole && !list.Changed.empty(); });
            Players[1].Say(LeaveMessage());
            Players[1].Say(EnterLobbyMessage());
        });
        Play(1);
        return isFound;
    }
    void TearDown() override {
        Den->Do([&] { Players.clear(); });
    }
};

// Thirty seconds of loading are not held against her. The patience of the others starts
// afterwards, and runs out between five and ten seconds later.
TEST_F(ImpatientPlayers, HearThatNobodyLeadsOnceALevelIsLoaded) {
    for (const char* name : {"Ann", "Ben", "Cem"}) Come(name);
    bool isToldToGo = false;
    Den->Do([&] { Players[1].Line.Handle<MissLeadMessage>(nullptr, [&](const auto&) { isToldToGo = true; }); });
    LoadALevel(30);
    Play(5);
    EXPECT_FALSE(isToldToGo);
    Play(5);
    EXPECT_TRUE(isToldToGo) << "she does nothing";
}

// Ben has complained each second, but while Ann was loading, so her room is still offered to him.
TEST_F(ImpatientPlayers, FindAFriendAgainWhoLoadsSlowly) {
    for (const char* name : {"Ann", "Ben"}) Come(name);
    LoadALevel(30);
    EXPECT_TRUE(SecondFindsARoom());
}

// Eve has done nothing but load, and then opens "Next". That room must not lead Ben back to her.
TEST_F(ImpatientPlayers, AreNotHeldAgainByWhoeverOnlyLoads) {
    for (const char* name : {"Eve", "Ben"}) Come(name);
    LoadALevel(30);
    Den->Do([&] {
        Players[0].Say(LeaveMessage());
        Players[0].Say(JoinMessage{.Room = "Next", .MayCreate = true});
    });
    Play(1);
    EXPECT_FALSE(SecondFindsARoom());
}

// The third player shares Eve's address and stays in "Dock". Once Ben leaves, nobody but her is
// there, and the room must not be offered to him.
TEST_F(ImpatientPlayers, AreNotHeldAgainByWhoeverFillsTheirRoom) {
    for (const char* name : {"Eve", "Ben", "Eve"}) Come(name);
    Den->Do([&] { Players[0].Say(LeaveMessage()); });
    Play(2);
    Den->Do([&] { Players[1].Say(MissLeadMessage{.Master = 2}); });  // he leads by now
    EXPECT_FALSE(SecondFindsARoom());
}

TEST(RoomFuzzing, TheOthersPlayOn) {
    RoomFuzzer fuzzer(1);
    for (int frame = 0; frame < 600; ++frame) fuzzer.Frame();
    fuzzer.Finish();
    // Five liars act at most 3000 times in 600 frames. The lower bound shows that they did get in
    // and lie, as the test would prove nothing otherwise.
    EXPECT_GT(fuzzer.Messages, 500);
}

}  // namespace
}  // namespace engine
