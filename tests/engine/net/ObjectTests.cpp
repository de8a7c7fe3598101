/*
 * Checks what networked objects promise the game: roles, calls, shared state, rooms, scenes, the
 * manager's life, the common clock and motion. A TestGame holds the server and its clients as
 * peers, and code handed to Do runs as that peer, with its own stage, manager and diary. Nothing
 * passes between peers until frames are run, so the tests act, call Run or Frame, and then
 * compare. Most results are read from the diary, in which a peer's hooks and calls leave a line
 * each, so the order of events is checked as well as their number.
 */
#include "engine/net/Networked.h"
#include "tests/engine/net/TestGame.h"

#include <gmock/gmock.h>

namespace engine {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

std::vector<std::string> Diary(TestPeer& peer) {
    // Reading empties the diary, so an expectation sees only what happened since the last one.
    return peer.Do([] { return std::exchange(*diary, {}); });
}

size_t PawnsOf(TestPeer& peer) {
    // Crates are pawns too and are counted with the players.
    return peer.Do([] { return Stage::Current().FindAll<Pawn>().size(); });
}

// One letter for each role that holds, in a fixed order: server, client, local player, authority.
// A pawn that is not spawned gives an empty text.
std::string RolesOf(TestPeer& peer, std::string_view name) {
    return peer.Do([&] {
        const Pawn& pawn = ThePawn(name);
        return fmt::format("{}{}{}{}", pawn.isServer() ? "S" : "", pawn.isClient() ? "C" : "", pawn.isLocalPlayer() ? "L" : "",
                           pawn.hasAuthority() ? "A" : "");
    });
}

// Ann and Bob in one room of a dedicated server.
struct Objects : testing::Test, TestGame {
    TestPeer &server = Serve(), &ann = Join("Ann"), &bob = Join("Bob");
    // Throws away what joining has written, so the tests start with empty diaries. Run has to be
    // named below because testing::Test has one of its own, and the call would be ambiguous.
    Objects() { Diary(server), Diary(ann), Diary(bob); }
    using TestGame::Run;
};

TEST_F(Objects, KnowTheirRoles) {
    // The server does not have the authority over Ann's pawn, because that lies with her own
    // client.
    EXPECT_EQ(RolesOf(server, "Ann"), "S");
    EXPECT_EQ(RolesOf(ann, "Ann"), "CLA");
    EXPECT_EQ(RolesOf(bob, "Ann"), "C");
}

TEST_F(Objects, WorkAsPlainOnesUntilTheyAreSpawned) {
    server.Do([] {
        // Added to the stage but never spawned, so its variables work locally while its calls go
        // nowhere and leave no line in the diary.
        Pawn& pawn = Stage::Current().Create("Plain").Add<Pawn>();
        pawn.health -= 10;
        pawn.scores.Add(1);
        pawn.target = &pawn;
        pawn.Send<&Pawn::CmdSay>("hello");
        pawn.Send<&Pawn::RpcWave>();
        EXPECT_EQ(pawn.health, 90);
        EXPECT_EQ(pawn.target->Get(), &pawn);
    });
    Run(0.1f);
    EXPECT_EQ(RolesOf(server, ""), "");
    EXPECT_THAT(Diary(server), IsEmpty());
}

TEST_F(Objects, CommandsNeedOwnershipAndCallsFindTheirAudience) {
    // Bob does not own Ann's pawn, so this never reaches the server's diary, while her own call
    // does.
    bob.Do([] { ThePawn("Ann").Send<&Pawn::CmdSay>("forged"); });
    ann.Do([] { ThePawn("Ann").Send<&Pawn::CmdSay>("hello"); });
    Run(0.1f);
    server.Do([] {
        // RpcWave leaves out the owner, so Bob alone sees the wave. TargetWhisper goes to the
        // owner with Send, and with SendTo to the connection that is named.
        ThePawn("Ann").Send<&Pawn::RpcWave>();
        ThePawn("Ann").Send<&Pawn::TargetWhisper>(1);
        ThePawn("Ann").SendTo<&Pawn::TargetWhisper>(ThePawn("Bob").OwnerConnection(), 2);
    });
    // The second run is needed because the server's calls were issued only after the first.
    Run(0.1f);
    EXPECT_THAT(Diary(server), ElementsAre("Ann says hello"));
    EXPECT_THAT(Diary(ann), ElementsAre("Ann said hello", "Ann whispers 1"));
    EXPECT_THAT(Diary(bob), ElementsAre("Ann said hello", "Ann waves", "Ann whispers 2"));
}

TEST_F(Objects, NewsArriveAsIssuedOnABadLine) {
    // Nearly a third of the datagrams are lost and the rest arrive at uneven times, so the order
    // below holds only if losses are made good and early arrivals wait.
    ann.SetConditions({.Delay = 0.05f, .Jitter = 0.05f, .Loss = 0.3f});
    server.Do([] {
        // Set first but seen last: a variable's change travels after the calls of the same frame,
        // as the expected diary shows.
        ThePawn("Bob").health = 50;
        Pawn& crate = Manager().SpawnCrate("Alpha");
        NetworkServer::SetOwner(crate.Owner(), ThePawn("Ann").OwnerConnection());
        crate.Send<&Pawn::RpcHear>("boom");
        NetworkServer::Destroy(&crate.Owner());
        ThePawn("Bob").Send<&Pawn::RpcWave>();
    });
    Run(2);
    // The crate lived within a single frame of the server, yet Ann sees its whole life, each step
    // once. It stops being hers before it stops.
    EXPECT_THAT(Diary(ann), ElementsAre("Crate starts", "Crate is mine", "Crate said boom", "Crate was mine", "Crate stops",
                                        "Bob waves", "Bob health 100>50"));
}

TEST_F(Objects, StateTravelsAndLatecomersGetAllOfIt) {
    server.Do([] {
        Pawn& pawn = ThePawn("Ann");
        pawn.health = 70;
        pawn.target = &ThePawn("Bob");  // which a latecomer makes after Ann
        for (const int score : {1, 2, 3}) pawn.scores.Add(score);
        // Leaves 2 and 3, and the next line makes that 2 and 9. Of the timers only b remains.
        pawn.scores.RemoveAt(0);
        pawn.scores.Set(1, 9);
        pawn.timers.Set("a", 1), pawn.timers.Set("b", 2), pawn.timers.Remove("a");
    });
    TestPeer& cat = Join("Cat");
    // Ann's health comes before her start, so the first state is in place when an object starts.
    // Of the scores and timers a latecomer gets the result, not the steps.
    EXPECT_THAT(Diary(cat), ElementsAre("Ann health 100>70", "Ann starts", "Bob starts", "Cat starts", "Cat is mine"));
    // The same checks for those who followed every change and for the one who got the state at
    // once.
    for (TestPeer* peer : {&ann, &bob, &cat}) {
        peer->Do([] {
            EXPECT_EQ(ThePawn("Ann").target->Get(), &ThePawn("Bob"));
            EXPECT_THAT(std::vector(ThePawn("Ann").scores.begin(), ThePawn("Ann").scores.end()), ElementsAre(2, 9));
            EXPECT_EQ(ThePawn("Ann").timers.size(), 1u);
            EXPECT_EQ(*ThePawn("Ann").timers.Find("b"), 2);
        });
    }
}

TEST_F(Objects, AListThatChangesWhileAClientComesIsNotChangedTwice) {
    TestPeer& cat = Join("Cat", "Beta");
    server.Do([] {
        ThePawn("Ann").scores.Add(1);
        NetworkConnection& client = *ThePawn("Cat").OwnerConnection();
        // Cat changes rooms between two changes to the same list. Whatever her first view of Ann
        // already holds must not be added again, so she has to end up with 2 entries.
        NetworkServer::AddPlayer(client, Manager().MakePawn(*Manager().playerPrefab, "Cat", "Alpha").Owner());
        ThePawn("Ann").scores.Add(2);
    });
    Run(0.1f);
    EXPECT_EQ(cat.Do([] { return ThePawn("Ann").scores.size(); }), 2u);
    // Ann, Bob and Cat's new pawn.
    EXPECT_EQ(PawnsOf(cat), 3u);
}

TEST_F(Objects, WhatAClientSetsLastsUntilTheNextChange) {
    // A client can change its own copy, but nothing of this is sent to the server.
    bob.Do([] { ThePawn("Ann").health = 5, ThePawn("Ann").scores.Add(7); });
    Run(0.1f);
    EXPECT_EQ(server.Do([] { return *ThePawn("Ann").health; }), 100);
    server.Do([] { ThePawn("Ann").health = 60, ThePawn("Ann").scores.Add(1); });
    Run(0.1f);
    // The hook reports 5 as the old value, since that is what Bob's copy held. His 7 is gone from
    // the list too, which now equals the server's.
    EXPECT_THAT(Diary(bob), ElementsAre("Ann health 5>60"));
    bob.Do([] { EXPECT_THAT(std::vector(ThePawn("Ann").scores.begin(), ThePawn("Ann").scores.end()), ElementsAre(1)); });
}

TEST_F(Objects, APurseIsOnlyItsOwnersBusiness) {
    const auto coinsOn = [](TestPeer& peer) { return peer.Do([] { return *ThePawn("Crate").Owner().Get<Purse>()->coins; }); };
    // The coins change after the crate was spawned, so they travel as a change and must be left
    // out for everybody but the owner.
    server.Do([] { Manager().SpawnCrate("Alpha", ThePawn("Ann").OwnerConnection()).Owner().Get<Purse>()->coins = 5; });
    Run(0.1f);
    EXPECT_EQ(coinsOn(ann), 5);
    EXPECT_EQ(coinsOn(bob), 0);
    // The coins do not change here. Bob has to be given their present value along with the crate.
    server.Do([] { NetworkServer::SetOwner(ThePawn("Crate").Owner(), ThePawn("Bob").OwnerConnection()); });
    Run(0.1f);
    EXPECT_EQ(coinsOn(bob), 5);
    EXPECT_EQ(RolesOf(ann, "Crate"), "C");
}

// A class below Pawn with a variable of its own, so that a change can touch two classes of one
// component.
struct Knight : Pawn {
    SyncVar<uint8_t> rank;
};
COMPONENT(Knight) { field.Base<Pawn>(); }
NETWORKED(Knight, "Test.Knight") { net.Variable(&Knight::rank); }

TEST_F(Objects, EachClassOfADeltaRepeatsTheMask) {
    server.Do([] {
        SceneObject& prefab = Stage::Current().CreateTemplate("Knight");
        prefab.Add<NetworkIdentity>(), prefab.Add<Purse>(), prefab.Add<Knight>();
        Knight& knight = *NetworkServer::Make(prefab, &Manager().Room("Empty"), Zero).Get<Knight>();
        NetworkServer::Spawn(knight.Owner());
        // Set after Spawn, so both count as changes. The target belongs to Pawn and the rank to
        // Knight, so both classes have something to tell.
        knight.target = &knight;
        knight.rank = 7;
        // The expected bytes hold the id in a single byte, which works only while ids are below
        // 256.
        const auto id = static_cast<uint8_t>(knight.NetId());
        EXPECT_EQ(knight.ChangedState(), (Bytes{0, 0, 12, 0, 0, 0, 0, 0, 0, 0, id, 0, 0, 0, 1, 12, 0, 0, 0, 0, 0, 0, 0, 7}));
    });
}

TEST_F(Objects, PlacesKnowNothingOfEachOther) {
    TestPeer& dan = Join("Dan", "Beta");
    server.Do([] { Manager().SpawnCrate("Alpha").Send<&Pawn::RpcWave>(); });
    Run(0.1f);
    // Only Dan's own arrival is there, nothing of the crate in the other room. The fixture has not
    // emptied this diary, as he joined later.
    EXPECT_THAT(Diary(dan), ElementsAre("Dan starts", "Dan is mine"));
    ann.Do([] { EXPECT_EQ(NetworkClient::Place()->Origin(), Forward * 1500.0f); });
    server.Do([] {
        EXPECT_TRUE(Manager().Room("Alpha").Find("Crate"));
        EXPECT_FALSE(Manager().Room("Beta").Find("Crate"));
        // Takes the crate, Ann and Bob along with their room and leaves Dan as the only pawn on
        // the server.
        NetworkServer::EndPlace(Manager().Room("Alpha"));
    });
    Run(0.1f);
    EXPECT_EQ(PawnsOf(server), 1u);
    EXPECT_EQ(PawnsOf(ann), 0u);
}

TEST_F(Objects, GoAfterTheLeaveHookOfAClientThatLeavesOrFallsSilent) {
    server.Do([] { Manager().SpawnCrate("Alpha", ThePawn("Ann").OwnerConnection()); });
    ann.Do([] { Manager().StopClient(); });
    // Checked before any frame is run: a client that stops clears its own stage at once.
    EXPECT_EQ(PawnsOf(ann), 0u);
    Run(0.1f);
    EXPECT_THAT(Diary(server), ElementsAre("Ann leaves"));
    // Ann's pawn and the crate she owned are both gone from Bob's view, and he sees only himself.
    EXPECT_EQ(PawnsOf(bob), 1u);
    // Bob says no farewell, so the server can only notice his silence. He is still there after 9 s
    // and gone after 10.1 s.
    Kill(bob);
    Run(9);
    EXPECT_EQ(PawnsOf(server), 1u);
    Run(1.1f);
    EXPECT_EQ(PawnsOf(server), 0u);
}

TEST_F(Objects, AllClientsFollowAChangeOfScene) {
    server.Do([] {
        Assets::SetRoot("tests/engine/net/content");
        Manager().ServerChangeScene("Arena");
    });
    // Each peer looks for assets by itself, so the root is set before the next frames bring the
    // news of the scene.
    for (TestPeer* peer : {&ann, &bob}) peer->Do([] { Assets::SetRoot("tests/engine/net/content"); });
    Run(0.2f);
    server.Do([] {
        // One object of the scene is moved, one removed and one added from a template, so a peer
        // that merely loads the scene would get all three wrong.
        Stage::Current().Find("Lift")->SetPosition({0, 5, 0});
        NetworkServer::Destroy(Stage::Current().Find("Prize"));
        NetworkServer::Spawn(NetworkServer::Make(*Assets::LoadTemplate("Ball"), nullptr, Up));
    });
    // Added without joining, because her root has to be set before her client starts and loads the
    // scene. She comes after the changes, while Ann saw them happen.
    TestPeer& cat = AddPeer("Cat", "Alpha");
    cat.Do([] { Assets::SetRoot("tests/engine/net/content"), Manager().StartClient(); });
    Run(1);
    for (TestPeer* peer : {&ann, &cat}) {
        // Ann, Bob and Cat, so the players survive the change of scene.
        EXPECT_EQ(PawnsOf(*peer), 3u);
        peer->Do([] {
            ASSERT_TRUE(Stage::Current().Find("Lift"));
            EXPECT_EQ(Stage::Current().Find("Lift")->Position().y, 5);
            EXPECT_TRUE(Stage::Current().Find("Ball"));
            EXPECT_FALSE(Stage::Current().Find("Prize"));
        });
    }
}

TEST(Host, IsServerAndClientAndRunsEachBodyOnce) {
    TestGame game;
    TestPeer& host = game.Serve("Ann", "Alpha");
    game.Frame();
    EXPECT_EQ(RolesOf(host, "Ann"), "SCLA");
    TestPeer& bob = game.Join("Bob");
    game.Join("Dan", "Beta");
    EXPECT_EQ(RolesOf(host, "Bob"), "SC");
    // Dan plays in the other room, so to the host's own client he is not there, although its
    // server has him.
    EXPECT_EQ(RolesOf(host, "Dan"), "S");
    Diary(host);

    host.Do([] {
        ThePawn("Ann").Send<&Pawn::CmdSay>("hello");
        // Must leave no line with the host, whose player is in another room than Dan.
        ThePawn("Dan").Send<&Pawn::RpcWave>();
        // The host's diary shows the hook running once, for -5. Its correction does not start it
        // again, and Bob hears only of the final 0.
        ThePawn("Bob").health = -5;  // the hook sets it again
        Pawn& crate = Manager().SpawnCrate("Alpha");
        crate.Send<&Pawn::RpcHear>("boom");
        // Destroyed in the same breath as the call, yet the host still hears the call before the
        // crate stops.
        NetworkServer::Destroy(&crate.Owner());
    });
    game.Run(0.1f);
    EXPECT_THAT(Diary(host), ElementsAre("Bob health 100>-5", "Crate starts", "Ann says hello", "Crate said boom",
                                         "Ann said hello", "Crate stops"));
    EXPECT_THAT(Diary(bob), Contains("Bob health 100>0"));

    host.Do([] { Manager().StopHost(); });
    game.Run(0.1f);
    EXPECT_EQ(PawnsOf(host) + PawnsOf(bob), 0u);
    EXPECT_THAT(Diary(bob), Contains("disconnected: the server has stopped"));
}

TEST(Manager, AClientStopsInItsOwnHandlerAndThenHosts) {
    for (const auto over : {TestNetwork::Over::Loopback, TestNetwork::Over::Sockets}) {
        TestGame game(over);
        TestPeer &master = game.Serve(), &ann = game.Join("Ann");
        // Stops the client from within its own message handling, which must survive that and drop
        // what is still waiting behind the Answer.
        ann.Do([] { NetworkClient::Messages().Handle<Answer>(nullptr, [](const Answer&) { Manager().StopClient(); }); });
        master.Do([] {
            ThePawn("Ann").OwnerConnection()->Send(Answer());
            ThePawn("Ann").Send<&Pawn::RpcHear>("too late");
        });
        game.Run(0.1f);
        EXPECT_EQ(PawnsOf(master), 0u);
        ann.Do([&] {
            Manager().port = 0;
            ASSERT_TRUE(Manager().StartHost());
            // Port 0 has made the system choose, so the address for Bob is asked from the new
            // host. Everything from here on goes to Ann, no longer to the first server.
            game.Address = {.Port = NetworkServer::Messages().Port(), .Key = Manager().PublicKey()};
        });
        EXPECT_EQ(PawnsOf(game.Join("Bob")), 2u);
        EXPECT_THAT(Diary(ann), testing::Not(Contains("Ann said too late")));
    }
}

TEST(Manager, OutlivesItsSceneOnlyWhileItRuns) {
    TestNetwork network;
    network.Add("Server").Do([] {
        Stage& stage = Stage::Current();
        const auto open = [&](std::string name) {
            stage.UnloadAllScenesNow();
            stage.SetActiveScene(stage.CreateScene(std::move(name)));
        };
        // Both cases come twice in turn, so a manager that was kept once must not disturb the next
        // one.
        for (const bool stopsInTime : {true, false, true, false}) {
            open("Arena");
            auto& manager = stage.Create("Manager").Add<NetworkManager>();
            manager.port = 0;
            ASSERT_TRUE(manager.StartServer());
            if (stopsInTime) manager.StopServer();
            open("Menu");
            EXPECT_EQ(stage.FindAll<NetworkManager>().size(), stopsInTime ? 0u : 1u);
            // Stopped only after the scene has changed. The manager then loses its hold and goes
            // with the next scene, so the next round finds no trace of it.
            if (!stopsInTime) NetworkManager::Active()->StopServer();
        }
        open("Menu");
        EXPECT_TRUE(stage.FindAll<NetworkManager>().empty());
    });
}

TEST(Manager, ARefusedClientHearsTheAnswerFirst) {
    for (const auto over : {TestNetwork::Over::Loopback, TestNetwork::Over::Sockets}) {
        TestGame game(over);
        game.Serve();
        TestPeer& eve = game.AddPeer("Eve", "Alpha", "a guess");
        eve.Do([] { Manager().StartClient(); });
        game.Run(0.3f);
        // The answer and the end of the connection follow closely, and the order shows that
        // closing does not swallow the answer.
        EXPECT_THAT(Diary(eve), ElementsAre("refused", "disconnected: the server has refused it"));
    }
}

TEST(Manager, AClientLeavesAServerWithAnotherKeyBeforeItSaysAnything) {
    TestGame game;
    TestPeer& server = game.Serve();
    // A key that belongs to no server here, so Ann's client has to break off.
    game.Address.Key = ServerKey::Random().Public();
    const LogCapture log;
    EXPECT_THAT(Diary(game.Join("Ann")), ElementsAre("disconnected: the server has another key than expected"));
    game.Address.Key = "";
    TestPeer& bob = game.Join("Bob");
    EXPECT_TRUE(log.Contains("name the server's key"));
    // Neither Ann nor Bob has got a pawn so far. Bob gets in only after he agrees to take any key.
    EXPECT_EQ(PawnsOf(server), 0u);
    bob.Do([] { Manager().takesAnyKey = true, Manager().StartClient(); });
    game.Run(0.3f);
    EXPECT_EQ(PawnsOf(server), 1u);
}

TEST(NetworkClock, AgreesOnABadLineAndAfterLongFrames) {
    TestGame game;
    TestPeer& server = game.Serve();
    // Puts the server 3 s ahead before Ann joins, so her clock cannot agree by chance.
    game.Run(3);
    TestPeer& ann = game.Join("Ann", "Alpha", {.Delay = 0.05f, .Jitter = 0.02f, .Loss = 0.05f});
    const auto expectAgreement = [&] {
        // Compares in every frame for 10 s, so a short jump between two good moments fails as
        // well.
        for (int frame = 0; frame < 600; ++frame, game.Frame()) ASSERT_NEAR(ann.Do(NetworkTime), server.Do(NetworkTime), 0.02);
    };
    expectAgreement();
    for (const auto& [slow, other] : {std::pair(&ann, &server), std::pair(&server, &ann)}) {
        // One side stands still for 180 frames, or 3 s, while the other runs on, and then makes
        // them up in a single frame. Each side has its turn at being slow.
        for (int frame = 0; frame < 180; ++frame) other->Frame();
        slow->Frame(3);
        expectAgreement();
    }
}

// Motion

Vec3 PlaceOn(TestPeer& peer, std::string_view name) {
    // Includes the room's origin, which for Alpha lies along Forward, so x can be read without it.
    return peer.Do([&] { return ThePawn(name).Owner().Position(); });
}

void Move(TestPeer& peer, std::string_view name, const Vec3& way) {
    // Shifts the object directly on this peer, as a game's own movement code would.
    peer.Do([&] { ThePawn(name).Owner().SetPosition(ThePawn(name).Owner().Position() + way); });
}

TEST(Motion, ARunnerIsSeenCloseBehindAndNeverStepsBack) {
    // When Ann hosts, her motion has one line to cross on its way to Bob, otherwise two.
    for (const bool annHosts : {false, true}) {
        TestGame game;
        const LinkConditions line{.Delay = 0.05f, .Loss = 0.05f};
        TestPeer& server = annHosts ? game.Serve("Ann", "Alpha") : game.Serve();
        TestPeer &ann = annHosts ? server : game.Join("Ann", "Alpha", line), &bob = game.Join("Bob", "Alpha", line);
        float seen = 0, furthestBehind = 0, longestStep = 0;
        for (int frame = 0; frame < 1200; ++frame) {
            Move(ann, "Ann", Right * (5.335f / 60));
            game.Frame();
            const float step = PlaceOn(bob, "Ann").x - seen;
            ASSERT_GE(step, 0);
            seen = PlaceOn(bob, "Ann").x;
            // She moves 0.089 units a frame, so a limit of 0.15 forbids a step as long as two
            // frames of running. A lost datagram has to be smoothed over.
            longestStep = std::max(longestStep, step);
            furthestBehind = std::max(furthestBehind, PlaceOn(ann, "Ann").x - seen);
        }
        // 2 units are about 0.37 s of running.
        EXPECT_LT(furthestBehind, 2);
        EXPECT_LT(longestStep, 0.15f);
        EXPECT_NEAR(bob.Do([] { return ThePawn("Ann").Owner().Get<NetworkTransform>()->Velocity().x; }), 5.335f, 0.3f);
        game.Run(1.5f);
        EXPECT_LT(Distance(PlaceOn(bob, "Ann"), PlaceOn(ann, "Ann")), 0.003f);
    }
}

TEST_F(Objects, ABodyIsHandedToADriverAndBack) {
    // A kinematic body follows what it is told. The body is simulated only where this is false,
    // which should be on one peer at a time.
    const auto isKinematic = [](TestPeer& peer) {
        return peer.Do([] { return ThePawn("Crate").Owner().Get<RigidBody>()->IsKinematic(); });
    };
    const auto push = [](TestPeer& peer, const Vec3& velocity) {
        peer.Do([&] { ThePawn("Crate").Owner().Get<RigidBody>()->SetVelocity(velocity); });
    };
    server.Do([] { Manager().SpawnCrate("Alpha").Owner().Get<RigidBody>()->SetAngularVelocity(Up); });
    push(server, Right * 10.0f);
    Run(1);
    EXPECT_TRUE(isKinematic(ann) && !isKinematic(server));
    bob.Do([] { EXPECT_NEAR(ThePawn("Crate").Owner().Get<RigidBody>()->Velocity().x, 10, 1); });

    server.Do([] {
        // The owner and clientAuthority are both set, and only then does Ann's client drive the
        // body.
        NetworkServer::SetOwner(ThePawn("Crate").Owner(), ThePawn("Ann").OwnerConnection());
        ThePawn("Crate").Owner().Get<NetworkTransform>()->clientAuthority = true;
    });
    Run(1);
    EXPECT_TRUE(!isKinematic(ann) && isKinematic(server) && isKinematic(bob));
    // 1 s on the server and 1 s with Ann at 10 units a second make a little less than 20. A body
    // that lost its speed when handed over would stay near 10.
    EXPECT_NEAR(PlaceOn(ann, "Crate").x, 19.5f, 1);  // it has kept its speed

    // Stopped by Ann, the driver, before the body goes back, so that the places can be compared at
    // rest.
    push(ann, Zero);
    Run(0.5f);
    server.Do([] { NetworkServer::SetOwner(ThePawn("Crate").Owner(), nullptr); });
    Run(1);
    EXPECT_TRUE(isKinematic(ann) && !isKinematic(server));
    EXPECT_LT(Distance(PlaceOn(bob, "Crate"), PlaceOn(server, "Crate")), 0.01f);
    EXPECT_LT(Distance(PlaceOn(ann, "Crate"), PlaceOn(server, "Crate")), 0.01f);
}

// Each peer switches the motion off, carries the passenger by itself and sets her down, at its own time and spot.
TEST_F(Objects, APassengerWalksOnFromWhereSheGotOut) {
    // Goes from peer to peer with 0.1 s between them, so for a while some have the motion on and
    // others off.
    const auto switchMotion = [&](bool on) {
        for (TestPeer* peer : {&server, &bob, &ann}) {
            peer->Do([&] { ThePawn("Ann").Owner().Get<NetworkTransform>()->SetEnabled(on); });
            Run(0.1f);
        }
    };
    const Vec3 start = PlaceOn(ann, "Ann");
    switchMotion(false);
    Move(ann, "Ann", Right * 500.0f), Move(server, "Ann", Right * 495.0f), Move(bob, "Ann", Right * 493.0f);
    Run(3);
    // Exactly equal after 3 s, so nobody else's place has leaked in while the motion was off.
    EXPECT_EQ(PlaceOn(bob, "Ann"), start + Right * 493.0f);
    switchMotion(true);
    for (int frame = 0; frame < 60; ++frame) {
        Move(ann, "Ann", Right * 0.05f);
        Frame();
        // Bob set her down at 493 and must not see her behind that, even before her first new
        // steps reach him.
        ASSERT_GE(PlaceOn(bob, "Ann").x, 493);
    }
    Run(1);
    // Ann's own spot wins: 500 where she got out, plus 60 steps of 0.05.
    for (TestPeer* peer : {&server, &ann, &bob}) EXPECT_NEAR(PlaceOn(*peer, "Ann").x, 503, 0.01f);
}

TEST_F(Objects, AJumpIsUndoneUnlessItIsAFallOrTheServers) {
    const Vec3 start = PlaceOn(ann, "Ann");
    const auto expectAllAt = [&](const Vec3& place) {
        // Time for a refused jump to be taken back, or for an accepted one to reach everybody.
        Run(1.2f);
        for (TestPeer* peer : {&server, &ann, &bob}) EXPECT_LT(Distance(PlaceOn(*peer, "Ann"), place), 0.01f);
    };
    // 13 units at once are too far and are undone on Ann's own peer too, while the 50 units
    // straight down count as a fall.
    Move(ann, "Ann", Right * 13.0f);
    expectAllAt(start);
    Move(ann, "Ann", Up * -50.0f);
    expectAllAt(start - Up * 50.0f);
    Move(ann, "Ann", Right);  // crosses the server's word, and is void
    // The 1 unit that Ann has just moved was made without knowing of the teleport, so it is not
    // added to the 500.
    server.Do([&] { ThePawn("Ann").Owner().Get<NetworkTransform>()->Teleport(start + Right * 500.0f, Identity); });
    expectAllAt(start + Right * 500.0f);
    // A step of 5 is short enough to be accepted, which also shows that her word counts again
    // after the teleport.
    Move(ann, "Ann", Right * 5.0f);
    expectAllAt(start + Right * 505.0f);
}

}  // namespace
}  // namespace engine
