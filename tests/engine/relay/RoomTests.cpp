/*
 * Plays whole sessions in the relay's rooms and its chat with several peers of one process, in
 * simulated time. A test acts as one player inside Do, lets messages travel with Run or Frame, and
 * compares the lines that Read returns. Read hands over what was noted since the last Read, so its
 * place decides what the next check sees. Kill takes a peer away without a goodbye, so the others
 * learn of it later than after LeaveRoom. The last test needs no peers and checks the ids in the
 * content files.
 */
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/relay/ChatClient.h"
#include "tests/engine/relay/CrateGame.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <set>

namespace engine {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

// Both bases have a Run, and the one of testing::Test is private. Without this line a plain
// Run(0.5f) in a test would be ambiguous.
struct Rooms : testing::Test, CrateGame {
    using CrateGame::Run;
};

// Has to be called inside a peer's Do, because the view is looked up for the peer that is current.
// The null player is what makes the notes end in "for nobody".
void Push(RoomTarget target, int x) { Ref(RoomClient::FindView(CrateGame::Shared))->Call<&Crate::Push>(target, x, nullptr); }

TEST_F(Rooms, LeadThroughTheLobbyIntoARoomAndBack) {
    TestPeer &ann = Come("Ann"), &ben = Come("Ben"), &cem = Come("Cem");
    for (TestPeer* peer : {&ann, &ben}) peer->Do([] { RoomClient::JoinLobby(); });
    Run(0.5f);
    EXPECT_THAT(Read(ann), ElementsAre("connected", "at the door", "in the lobby", "rooms:"));
    // Drops Ben's notes from his way into the lobby, so that the next check sees nothing but the
    // new list of rooms.
    Read(ben);
    ann.Do([] {
        // Only "m" is named for the lobby. "s" is an ordinary property of the room, which Ben
        // reads once he is inside.
        RoomOptions options{.MaxPlayers = 2, .LobbyProperties = {"m"}};
        options.Properties.Set("m", "Dock");
        options.Properties.Set("s", "DockScene");
        EXPECT_TRUE(RoomClient::JoinOrCreateRoom("Dock Duel (1)", options));
        EXPECT_TRUE(RoomClient::IsConnected());
    });
    Run(0.5f);
    // The first number counts the players, here Ann alone.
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
    // Ann and Ben fill the two places. Cem has noted his connecting too and nobody has read it,
    // hence Contains instead of ElementsAre.
    cem.Do([] { RoomClient::JoinRoom("Dock Duel (1)"); });
    Run(0.5f);
    EXPECT_THAT(Read(cem), Contains("refused: the room is full"));
    ann.Do([] { RoomClient::LeaveRoom(); });
    Run(0.5f);
    // The number includes the one who leaves: Ann and Ben make 2 here, and Ben alone makes 1
    // below.
    EXPECT_THAT(Read(ann), ElementsAre("left with 2", "at the door"));
    EXPECT_THAT(Read(ben), ElementsAre("Ann left, Ben decides"));
    ben.Do([] { RoomClient::Disconnect(); });
    // There is no Run before this check: leaving and disconnecting are noted within the call
    // itself.
    EXPECT_THAT(Read(ben), ElementsAre("left with 1", "disconnected"));
    // The service has to hear that Ben is gone. With him the last player has left, so the room
    // ends and Ann is refused.
    Run(0.5f);
    ann.Do([] { RoomClient::JoinRoom("Dock Duel (1)"); });
    Run(0.5f);
    EXPECT_THAT(Read(ann), ElementsAre("refused: there is no such room"));
}

TEST_F(Rooms, KeepPlacesForFriends) {
    TestPeer &ann = Come("Ann"), &ben = Come("Ben"), &cem = Come("Cem");
    // Each peer has a user id of its own, so Ben's has to be asked for inside his Do before Ann
    // can name him.
    const std::string friends = ben.Do([] { return RoomClient::UserId(); });
    // A kept place counts as taken. Ann and the place for Ben make 2 of 2, so Cem is refused
    // although only one player is inside.
    ann.Do([&] { RoomClient::JoinOrCreateRoom("Dock", {.MaxPlayers = 2}, {friends}); });
    Run(0.5f);
    cem.Do([] { RoomClient::JoinRoom("Dock"); });
    Run(0.5f);
    ben.Do([] { RoomClient::JoinRoom("Dock"); });
    Run(0.5f);
    EXPECT_THAT(Read(cem), Contains("refused: the room is full"));
    EXPECT_THAT(Read(ben), Contains("joined as 2"));
}

TEST_F(Rooms, AreOneOnlyForThoseWhoWantTheSameInTheSameMoment) {
    // Found is the name of the room in which the guest ends up, which may differ from the Name he
    // asks for.
    struct Wish {
        std::string Name, Found;
        RoomOptions Options;
    };
    // Ben asks for the same as Ann and lands in her room in spite of his own name for it. A
    // different MaxPlayers or a hidden room is a different wish, so the last two guests get rooms
    // of their own.
    Wish wishes[] = {{"Ann's", "Ann's", {.MaxPlayers = 8}},
                     {"Ben's", "Ann's", {.MaxPlayers = 8}},
                     {"Duel", "Duel", {.MaxPlayers = 2}},
                     {"Secret", "Secret", {.MaxPlayers = 8, .IsVisible = false}}};
    for (Wish& wish : wishes) {
        TestPeer& peer = Come("Guest");
        wish.Options.Properties.Set("m", "Dock");
        wish.Options.LobbyProperties = {"m"};
        peer.Do([&] { RoomClient::JoinOrCreateRoom(wish.Name, wish.Options); });
        Run(0.2f);
        peer.Do([&] { EXPECT_EQ(RoomClient::CurrentRoom()->Name, wish.Found); });
    }
}

TEST_F(Rooms, OfAnotherVersionAreNotListedButKnown) {
    TestPeer &ann = Come("Ann"), &ben = Come("Ben");
    // Asked three times: with Ben merely connected, with him in a room, and after he has left it.
    // Only the second gives true, so it is the room of another version that counts and not the
    // connection.
    const auto isKnown = [&] { return ann.Do([] { return RoomClient::SeesOtherVersions(); }); };
    ann.Do([] { RoomClient::JoinLobby(); });
    ben.Do([] {
        RoomServiceSettings& newer = Settings();
        newer.version = "2";
        // Ben is connected already by Come and connects anew, now with another version than Ann's.
        RoomClient::Connect(newer);
    });
    Run(0.5f);
    EXPECT_FALSE(isKnown());
    ben.Do([] { RoomClient::JoinOrCreateRoom("Dock", {}); });
    Run(0.5f);
    EXPECT_TRUE(isKnown());
    // Looks for the name anywhere in a note, since a listed room would appear as part of a longer
    // "rooms:" line.
    EXPECT_THAT(Read(ann), testing::Not(Contains(testing::HasSubstr("Dock"))));
    ben.Do([] { RoomClient::LeaveRoom(); });
    Run(0.5f);
    EXPECT_FALSE(isKnown());
}

TEST_F(Rooms, CarryCallsEventsAndPropertiesInOneOrder) {
    // The two lines differ in delay and one loses packets, so the order at Ann's end cannot come
    // from equal timing.
    TestPeer &ann = Join("Ann", {.Delay = 0.1f, .Loss = 0.05f}), &ben = Join("Ben", {.Delay = 0.03f, .Seed = 2});
    Read(ann), Read(ben);
    ben.Do([] {
        RoomView& crate = *RoomClient::FindView(Shared);
        RoomPlayer& ann = *RoomClient::MasterClient();
        // Ben is number 2 and not the master client, so the targets differ: All reaches both,
        // Others and MasterClient reach Ann alone, and the call to a given player goes to her as
        // well.
        crate.Call<&Crate::Push>(RoomTarget::All, 1, RoomClient::LocalPlayer());
        crate.Call<&Crate::Push>(RoomTarget::Others, 2, nullptr);
        RoomClient::RaiseEvent(155, 3, RoomTarget::All);
        crate.Call<&Crate::Push>(RoomTarget::MasterClient, 4, &ann);
        // Infinity has to survive the journey as an argument. Ann notes it as "it burns a lot".
        crate.Call<&Crate::Burn>(ann, std::numeric_limits<float>::infinity());
        RoomClient::SetNickName("Ben (1)");
        RoomTable ping;
        ping.Set("Ping", 60);
        RoomClient::SetPlayerProperties(ping);
        RoomClient::SetRoomProperties(ping);  // only the master client may
    });
    // Read before any Run, so these are the effects that Ben has on himself at once. The calls 2
    // and 4 and the burning are missing because they are not meant for him.
    EXPECT_THAT(Read(ben),
                ElementsAre("Ben pushes by 1 for Ben", "event 155 of Ben: 3", "Ben (1) has 0 new", "Ben (1) has 1 new"));
    Run(1);
    // Ann gets everything in the order in which Ben sent it, although calls, an event, a new name
    // and properties are mixed. The name counts as 0 new properties and the ping as 1.
    EXPECT_THAT(Read(ann), ElementsAre("Ben pushes by 1 for Ben", "Ben pushes by 2 for nobody", "event 155 of Ben: 3",
                                       "Ben pushes by 4 for Ann", "it burns a lot", "Ben (1) has 0 new", "Ben (1) has 1 new"));
    ann.Do([] {
        EXPECT_EQ(RoomClient::FindPlayer(2)->Properties().Get<int32_t>("Ping"), 60);
        EXPECT_EQ(RoomClient::CurrentRoom()->Properties.Size(), 0u);
    });
    // The clocks agree within 0.02 s even though Ann's line alone has a delay of 0.1 s.
    EXPECT_NEAR(ann.Do([] { return RoomClient::ServerTime(); }), ben.Do([] { return RoomClient::ServerTime(); }), 0.02);
}

TEST_F(Rooms, CarryStatesThatAreSilentAtRestAndNeverCrossACall) {
    const LinkConditions bad{.Delay = 0.05f, .Jitter = 0.03f, .Loss = 0.1f};
    TestPeer &ann = Join("Ann", bad), &ben = Join("Ben", {.Delay = 0.05f, .Jitter = 0.03f, .Loss = 0.1f, .Seed = 2});
    // Ten seconds at 60 frames each. Every seventh frame sends the same x as a state and as a
    // call, 85 times and last with 595, which gives the crate pairs by which it can notice that
    // one has overtaken the other.
    for (int x = 1; x <= 600; ++x) {
        ann.Do([&] {
            Crate::At(Shared).X = x;
            if (x % 7 == 0) Push(RoomTarget::Others, x);
        });
        Frame();
    }
    Run(1);
    const auto read = [&] { return ben.Do([] { return Crate::At(Shared).StatesRead; }); };
    const int whileMoving = read();
    // Not each of the 600 values has to arrive, as states may be lost or left out. The last one
    // must, which is checked below.
    EXPECT_GT(whileMoving, 100);
    ben.Do([] {
        EXPECT_EQ(Crate::At(Shared).X, 600);
        EXPECT_EQ(Crate::At(Shared).Disorders, 0);
    });
    Run(2);
    // X has not changed for two seconds, so not a single further state may have been read.
    EXPECT_EQ(read(), whileMoving);

    // A newcomer gets it too, even if its copy is made later.
    TestPeer& cem = Join("Cem");
    EXPECT_EQ(cem.Do([] { return Crate::At(Shared).X; }), 600);
    // This view exists at Ann's end alone for now. Its state reaches the others before they have
    // an object that could take it.
    const int32_t id = ann.Do([] {
        const int32_t own = RoomClient::AllocateViewId(1);
        Crate::Make(own).X = 5;
        return own;
    });
    Run(1);
    TestPeer& dan = Join("Dan");
    // Ben was in the room when the state was sent and Dan came afterwards, so both ways of getting
    // it are tried.
    for (TestPeer* peer : {&ben, &dan}) {
        peer->Do([&] { Crate::Make(id); });
        // Only this peer takes a frame, while Ann and the service stand still. The state must
        // therefore have been waiting for the copy.
        peer->Frame();
        peer->Do([&] {
            EXPECT_EQ(Crate::At(id).X, 5);
            EXPECT_EQ(RoomClient::FindView(id)->OwnerPlayer()->NickName(), "Ann");
            // The allocation of the others has to go on behind Ann's id, or two views would share
            // one.
            EXPECT_GT(RoomClient::AllocateViewId(1), id);
        });
    }
}

// Who goes on to another room brings the states along.
TEST_F(Rooms, ForgetNothingOnTheWayIntoTheNextOne) {
    TestPeer& ann = Join("Ann");
    ann.Do([] { Crate::At(Shared).X = 5; });
    Run(0.5f);
    ann.Do([] { RoomClient::LeaveRoom(); });
    Run(0.5f);
    // Ann was alone, so the first room ended with her leaving. X is not touched again, and yet the
    // new room has to learn the 5 from her.
    ann.Do([] { RoomClient::JoinOrCreateRoom("Dock", {}); });
    Run(0.5f);
    EXPECT_EQ(Join("Ben").Do([] { return Crate::At(Shared).X; }), 5);
}

TEST_F(Rooms, GiveWhoComesLaterTheBufferedCallsOfThoseWhoAreThere) {
    TestPeer &ann = Join("Ann"), &ben = Join("Ben");
    ann.Do([] { Push(RoomTarget::AllBuffered, 1); });
    // Lets the first call reach the service before Ben sends his, which fixes the order that Cem
    // is to see.
    Run(0.1f);
    ben.Do([] { Push(RoomTarget::OthersBuffered, 2); });
    Run(0.1f);
    ann.Do([] {
        Push(RoomTarget::AllBuffered, 3);
        Push(RoomTarget::All, 4);
    });
    TestPeer& cem = Join("Cem");
    // Cem gets 1, 2 and 3 in the order of sending and across both senders. The 4 went to All
    // without a buffer, so he never hears of it.
    EXPECT_THAT(Read(cem), ElementsAre("connected", "at the door", "joined as 3", "Ann pushes by 1 for nobody",
                                       "Ben pushes by 2 for nobody", "Ann pushes by 3 for nobody"));
    ann.Do([] { RoomClient::LeaveRoom(); });
    Run(0.1f);
    // Ann's buffered calls go with her while Ben's stay, and they come exactly once.
    EXPECT_THAT(Read(Join("Dan")), Contains("Ben pushes by 2 for nobody").Times(1));
    EXPECT_THAT(Read(Join("Eva")), testing::Not(Contains("Ann pushes by 1 for nobody")));
    // Ben cannot say goodbye, so his calls stay until he counts as dropped out. Six seconds are
    // enough for that, as RememberWhoDropsOut sees it happen within 5.1.
    Kill(ben);
    Run(6);  // he may still come back
    EXPECT_THAT(Read(Join("Fay")), testing::Not(Contains("Ben pushes by 2 for nobody")));
}

TEST_F(Rooms, HoldAllThatArrivesWhileALevelLoads) {
    TestPeer &ann = Join("Ann", {.Delay = 0.1f}), &ben = Join("Ben", {.Delay = 0.1f});
    // Turns work on a view into a function without parameters, as Do wants it. View 9 is looked up
    // when that function runs and not here, so the level has to be there by then.
    const auto crane = [](const auto& work) { return [work] { work(*Ref(RoomClient::FindView(9))); }; };
    for (TestPeer* peer : {&ann, &ben}) peer->Do([] { RoomClient::LoadLevel("Dock"); });
    for (int frame = 0; frame < 60; ++frame) Frame();
    ben.Do([] {
        RoomClient::LoadLevel("Dock");  // once more, and for 20 s
        EXPECT_EQ(RoomClient::LevelProgress(), 0);
    });
    // Longer than the delay of 0.1 s, so the service knows that Ben is loading before he falls
    // silent.
    Run(0.15f);
    Read(ben);
    // Ben gets no frames for 20 s, like a game that is blocked by loading. Ann's call falls into
    // frame 100, in the midst of his silence, and has to be kept for him.
    for (int frame = 0; frame < 20 * 60; ++frame) {
        for (TestPeer* peer : {&service, &ann}) peer->Frame();
        if (frame == 100) ann.Do(crane([](RoomView& view) { view.Call<&Crate::Push>(RoomTarget::All, 1, nullptr); }));
    }
    // Silence of this length would make a player drop out, but not one who is known to be loading.
    EXPECT_THAT(Read(ann), testing::Not(Contains("Ben dropped out, Ann decides")));
    // One single frame that lasts as long as the whole loading.
    ben.Frame(20);
    EXPECT_THAT(Read(ben), IsEmpty());  // its start hooks run in this frame
    Run(0.3f);
    EXPECT_THAT(Read(ben), ElementsAre("Ann pushes by 1 for nobody"));
    Run(10);
    ben.Do([] { EXPECT_TRUE(RoomClient::IsConnected() && RoomClient::LevelProgress() == 1); });
}

TEST_F(Rooms, RememberWhoDropsOut) {
    std::string folder = std::filesystem::temp_directory_path() / "rooms-XXXXXX";
    // mkdtemp writes the real name over the six X, so the string must be writable and is the
    // folder's path from here on.
    ASSERT_TRUE(::mkdtemp(folder.data()));
    TestPeer& ann = Join("Ann", {}, folder);
    TestPeer &ben = Join("Ben"), &cem = Join("Cem");
    const std::string user = ann.Do([] { return RoomClient::UserId(); });
    Read(ben), Read(cem);
    Kill(ann);
    // Just over the five seconds of silence after which a killed player counts as dropped out.
    Run(5.1f);
    EXPECT_THAT(Read(cem), ElementsAre("Ann dropped out, Ben decides"));
    Run(50);
    TestPeer& back = Join("Ann", {}, folder);
    // About 55 s after the kill the place is still hers. The folder makes her the same user, so
    // she is number 1 again and not 4.
    EXPECT_THAT(Read(back), ElementsAre("connected", "at the door", "joined as 1"));
    EXPECT_THAT(Read(cem), ElementsAre("Ann came"));

    // Killed and back at once, before anybody has noticed. Its place is free only for itself.
    ben.Do([] { RoomClient::SetRoomAccess(/*isOpen=*/false, /*isVisible=*/false, 3); });
    Run(0.1f);
    Read(cem);
    Kill(back);
    TestPeer& again = Come("Ann", {}, folder);
    // No wait of five seconds lies before this: when the same user connects again, the old
    // connection is given up.
    EXPECT_THAT(Read(cem), ElementsAre("Ann dropped out, Ben decides"));
    again.Do([&] {
        EXPECT_EQ(RoomClient::UserId(), user);
        RoomClient::JoinLobby();
    });
    Run(0.5f);
    // The hidden room is listed for Ann because a place in it is hers. The 2 are Ben and Cem.
    EXPECT_THAT(Read(again), Contains("rooms: Dock:2:0"));
    again.Do([] { RoomClient::JoinRoom("Dock"); });
    Run(0.5f);
    EXPECT_THAT(Read(again), Contains("joined as 1"));

    // A second process on the same folder is somebody else.
    const LogCapture log;
    TestPeer& twin = Come("Twin", {}, folder);
    // The folder is still in use by the running Ann, so the twin gets another id and does not push
    // her out.
    EXPECT_NE(twin.Do([] { return RoomClient::UserId(); }), user);
    EXPECT_TRUE(again.Do([] { return RoomClient::IsConnected(); }));

    Kill(again);
    Run(70);
    EXPECT_EQ(cem.Do([] { return RoomClient::Players().size(); }), 2u);
    Kill(service);
    Run(11);
    // With the service gone Cem finds out by himself. The 2 are Ben and he, as Ann's place has
    // been given up.
    EXPECT_THAT(Read(cem), testing::IsSupersetOf({"left with 2", "disconnected"}));
    std::filesystem::remove_all(folder);
}

// Who has just come back knows little of what happened.
TEST_F(Rooms, AreLedByWhoHasBeenThereForLongest) {
    std::string folder = std::filesystem::temp_directory_path() / "rooms-XXXXXX";
    ASSERT_TRUE(::mkdtemp(folder.data()));
    TestPeer& ann = Join("Ann", {}, folder);
    TestPeer &ben = Join("Ben"), &cem = Join("Cem");
    Kill(ann);
    TestPeer& back = Join("Ann", {}, folder);
    EXPECT_THAT(Read(back), Contains("joined as 1"));
    Read(cem);
    Kill(ben);
    Run(6);
    // Ann has the lowest number but came back after Cem had joined. Time in the room since the
    // last coming decides, not the number.
    EXPECT_THAT(Read(cem), ElementsAre("Ben dropped out, Cem decides"));

    TestPeer& dan = Join("Dan");
    back.Do([] { RoomClient::LoadLevel("Dock"); });
    Frame(), Frame();  // the service knows it
    Kill(back);        // and is patient
    Kill(cem);
    Run(6);
    // Ann came back before Dan joined, but she has been silent since she was killed while loading,
    // so the lead goes to Dan.
    EXPECT_THAT(Read(dan), Contains("Cem dropped out, Dan decides"));
    std::ofstream(folder + "/rooms/127.0.0.1-5240.token") << std::string(100'000, '\xFF');
    // Ann, Ben, Cem and Dan had the numbers 1 to 4. A user that nobody knows gets 5, as numbers
    // are not given out again.
    EXPECT_THAT(Read(Join("Ann", {}, folder)), Contains("joined as 5")) << "a damaged file makes another user";
    std::filesystem::remove_all(folder);
}

// Players come, leave and are killed at random. In the end all know the same room.
TEST(RoomsOfManyPlayers, AreTheSameForAllWhateverHappens) {
    for (int seed = 1; seed <= 10; ++seed) {
        CrateGame game(/*longestAbsence=*/5);
        // The seed fixes the whole course of a game, so a failure can be repeated with the seed in
        // its message.
        RandomGenerator random = RandomGenerator::FromIndex(seed);
        std::vector<TestPeer*> players;
        for (int turn = 1; turn <= 60; ++turn) {
            const LinkConditions line{
                .Delay = random.NextFloat(0, 0.2f), .Jitter = 0.02f, .Loss = 0.05f, .Seed = random.NextUInt()};
            // Used as an index into players, so the upper bound must not be drawn itself.
            const int who = players.empty() ? 0 : random.NextInt(0, static_cast<int>(players.size()));
            const int what = random.NextInt(0, 6);
            // Fewer than three players always get a new one, whatever was drawn. With seven, a 0
            // falls through to the properties below.
            if (players.size() < 3 || (what == 0 && players.size() < 7)) {
                players.push_back(&game.Join(fmt::format("Player {}", turn), line));
            } else if (what == 1) {
                game.Kill(*players[who]);
                players.erase(players.begin() + who);
            } else {
                players[who]->Do([&] {
                    RoomTable changed;
                    changed.Set("turn", turn);
                    if (what == 2) RoomClient::LeaveRoom();
                    else if (what == 3) RoomClient::JoinOrCreateRoom("Dock", {});
                    else RoomClient::SetPlayerProperties(changed), RoomClient::SetRoomProperties(changed);
                    // Asked after the change above, so one who has just left does not move the
                    // crate as the former master client.
                    if (RoomClient::IsMasterClient()) Crate::At(CrateGame::Shared).X = turn;
                });
            }
            game.Run(random.NextFloat(0, 1));
        }
        // Time for the killed to drop out and for the last changes to reach everybody, even over
        // lossy lines.
        game.Run(15);
        std::set<std::string> rooms;
        for (TestPeer* player : players) {
            player->Do([&] {
                const RoomInfo* room = RoomClient::CurrentRoom();
                // Whoever has left and not come back sees no room and has no say in the
                // comparison.
                if (!room) return;
                std::string seen =
                    fmt::format("{} decides, turn {}, crate at {}:", RoomClient::MasterClient()->NickName(),
                                room->Properties.Get<int32_t>("turn").value_or(0), Crate::At(CrateGame::Shared).X);
                for (const Ref<RoomPlayer>& other : RoomClient::Players()) {
                    seen += fmt::format(" {} {} {}", other->ActorNumber(), other->NickName(),
                                        other->Properties().Get<int32_t>("turn").value_or(0));
                }
                rooms.insert(seen);
            });
        }
        // Equal views fall together in the set. It may be empty when nobody is in a room, but two
        // entries mean that two players disagree.
        EXPECT_LE(rooms.size(), 1u) << "seed " << seed << ": " << testing::PrintToString(rooms);
    }
}

TEST_F(Rooms, ArePlayedOfflineByOne) {
    TestPeer& ann = AddPlayer("Ann");
    ann.Do([] {
        // AddPlayer makes a bare peer that never meets the service, so the test adds the diary and
        // the crate itself.
        Stage::Current().Create("Diary").Add<Diary>();
        Crate::Make(Shared);
        RoomClient::StartOffline();
        EXPECT_TRUE(RoomClient::IsMasterClient() && !RoomClient::IsConnected());
        EXPECT_TRUE(RoomClient::FindView(Shared)->IsMine());
        EXPECT_EQ(RoomClient::LocalPlayer()->ActorNumber(), 1);
        Push(RoomTarget::All, 1);
        Push(RoomTarget::Others, 2);
        Push(RoomTarget::MasterClient, 3);
        RoomClient::RaiseEvent(156, 4, *RoomClient::LocalPlayer());
    });
    Run(1);
    ann.Do([] { RoomClient::Disconnect(); });
    // The call to Others is missing as there are none. The names are empty because nobody has set
    // a nickname.
    EXPECT_THAT(Read(ann), ElementsAre(" pushes by 1 for nobody", " pushes by 3 for nobody", "event 156 of : 4", "left with 1",
                                       "disconnected"));
}

TEST_F(Rooms, LetPlayersTalk) {
    struct Talker {
        ChatClient Chat;
        std::vector<std::string> Heard;
    };
    TestPeer &ann = Come("Ann"), &ben = Come("Ben");
    std::map<TestPeer*, std::unique_ptr<Talker>> talkers;
    // A chat client works only when Service is called, so each frame does this first, inside the
    // peer that owns the client. Half a second makes 30 frames.
    const auto run = [&](float seconds) {
        for (long frame = std::lround(seconds * 60); frame > 0; --frame) {
            for (const auto& [peer, talker] : talkers) peer->Do([&, who = talker.get()] { who->Chat.Service(); });
            Frame();
        }
    };
    for (TestPeer* peer : {&ann, &ben}) {
        peer->Do([&] {
            // The callbacks below keep a reference to the talker, so it lives on the heap, where
            // its address stays the same.
            Talker& talker = *(talkers[peer] = std::make_unique<Talker>());
            talker.Chat.OnConnected.Add([&] { talker.Chat.Subscribe({"friends", "Global"}); });
            talker.Chat.OnMessage.Add([&](const auto& channel, const auto& sender, const auto& text) {
                talker.Heard.push_back(fmt::format("{} {}: {}", channel, sender == RoomClient::UserId() ? "me" : "you", text));
            });
            talker.Chat.OnPrivateMessage.Add([&](const auto& sender, const auto& text) {
                talker.Heard.push_back(fmt::format("{}: {}", sender == RoomClient::UserId() ? "me" : "you", text));
            });
            EXPECT_TRUE(talker.Chat.Connect(Settings()));
        });
    }
    run(1);
    const std::string bensId = ben.Do([] { return RoomClient::UserId(); });
    ann.Do([&] {
        ChatClient& chat = talkers[&ann]->Chat;
        EXPECT_TRUE(chat.CanChat());
        chat.Publish("Global", "hello");
        chat.Publish("secret", "nobody subscribed to it");
        chat.SendPrivate(bensId, "pwfReq/" + bensId);
    });
    run(0.5f);
    // The sender hears her own words too, in the channel as well as in private. What went to
    // "secret" reaches neither, as both subscribed to the other two channels.
    EXPECT_THAT(talkers[&ann]->Heard, ElementsAre("Global me: hello", "me: pwfReq/" + bensId));
    EXPECT_THAT(talkers[&ben]->Heard, ElementsAre("Global you: hello", "you: pwfReq/" + bensId));
    // Each client is destroyed as its own peer, before the peers themselves go.
    for (TestPeer* peer : {&ann, &ben}) peer->Do([&] { talkers[peer].reset(); });
}

// Designers write them by hand, and two scenes need not be open at the same time.
TEST(SceneIds, AreOddAndUniqueInAllOfTheContent) {
    std::map<int, std::string> files;
    // The path is relative, so the test has to be started in the folder that holds the content.
    // Otherwise the iterator throws.
    for (const auto& entry : std::filesystem::recursive_directory_iterator("content")) {
        if (entry.path().extension() != ".scene" && entry.path().extension() != ".template") continue;
        std::ifstream file(entry.path());
        for (std::string line; std::getline(file, line);) {
            const size_t at = line.find("ceneId ");  // also the "SceneId" of a match's mode
            if (at == std::string::npos) continue;
            // The searched text has 7 characters, so the number begins right behind it: in
            // "sceneId 9" it is found at 1 and read from 8. Without a number atoi gives 0, which
            // fails as even.
            const int id = std::atoi(line.c_str() + at + 7);
            EXPECT_EQ(id % 2, 1) << entry.path();
            // emplace refuses an id that is there already, and files[id] then still names the
            // first file.
            EXPECT_TRUE(files.emplace(id, entry.path()).second) << id << " is in " << entry.path() << " and in " << files[id];
        }
    }
}

}  // namespace
}  // namespace engine
