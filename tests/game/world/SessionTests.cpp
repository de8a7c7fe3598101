/*
 * Checks who is let into the game, how instances begin and end, how accounts are kept, what lying
 * clients can do, and how the account file is read and written. Mostly a test sets up a TestWorld,
 * lets frames pass with Run, and then looks at what the clients were told and what the server
 * holds. Join runs some frames itself, while AddBare runs none, so Run must follow before Code is
 * read. Statics such as Instance::instances belong to the current peer, so they are read inside
 * Do.
 */
#include "engine/net/NetworkIdentity.h"
#include "engine/scene/Describe.h"
#include "engine/storage/DataFiles.h"
#include "game/world/session/AccountFile.h"
#include "tests/game/world/Liars.h"
#include "tests/game/world/WorldFuzzer.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// Pins the bytes on the wire, so that a change of the format can't go unnoticed. A string is
// written as a two-byte count, low byte first, that is one more than its length, and then its
// characters: "T" gives 2, 0 and "Alpha" gives 6, 0. The code 100 takes a single byte.
TEST(Messages, HaveTheirBytes) {
    EXPECT_EQ(Pack(Request{"T", "Alpha"}), (Bytes{0x65, 0xB2, 2, 0, 'T', 6, 0, 'A', 'l', 'p', 'h', 'a'}));
    EXPECT_EQ(Pack(Response{100}), (Bytes{0x39, 0xAA, 0x64}));
    EXPECT_EQ(static_cast<uint32_t>(detail::Remote<&NetPlayer::CmdSend>::Info.Hash), 0xB905B10Cu);
}

TEST(Admission, AnswersEachRequestWithItsCode) {
    const LogCapture log;
    TestWorld world;
    const auto ask = [&](const std::string& token, const std::string& instance) {
        const BarePlayer& client = world.AddBare(Request{token, instance});
        world.Run(0.25f);
        // Code 100 must go together with a player and an open connection, and another code with no
        // objects and a closed one. A missing answer is unequal to 100 too, and then fails the
        // caller's comparison.
        EXPECT_EQ(client.Code == 100, client.Player != 0 && !client.ClosedFor) << instance;
        EXPECT_EQ(client.Code != 100, client.Objects.empty() && client.ClosedFor) << instance;
        return client.Code;
    };
    EXPECT_EQ(ask("", "Alpha"), 203);
    // NumberedAccounts reads the number 1 from the start of this token too, but then compares the
    // whole text, so the added space makes it unknown.
    EXPECT_EQ(ask(TokenOf(1) + " ", "Alpha"), 203);
    for (const std::string& name : {std::string(), std::string(33, 'a'), std::string("a\nb"), std::string("a ")})
        EXPECT_EQ(ask(TokenOf(1), name), 204);
    // The length is counted in characters, not bytes: "ä" takes two bytes in UTF-8, so this name
    // has 33 bytes but 32 characters and passes.
    EXPECT_EQ(ask(TokenOf(1), "ä" + std::string(31, 'a')), 100);
    EXPECT_EQ(ask(TokenOf(1), "Alpha"), 205);

    // All ask within one frame, before anybody has a player.
    world.DismissBare();
    world.Run(0.1f);
    for (int id = 1; id <= 17; ++id) world.AddBare(Request{TokenOf(id), "Alpha"});
    for (int id = 18; id <= 49; ++id) world.AddBare(Request{TokenOf(id), std::to_string(id)});
    world.Run(0.3f);
    // One refusal is for the seventeenth player of "Alpha", which holds 16. The other is for a
    // world too many: "Alpha" and 32 numbered ones make 33, and the server holds 32.
    EXPECT_EQ(std::ranges::count(world.Bare, 204, &BarePlayer::Code), 2);
    EXPECT_EQ(ask(TokenOf(50), "18"), 100);
    world.Server.Do([] {
        EXPECT_EQ(Instance::instances->size(), 32u);
        EXPECT_EQ(Instance::Find("Alpha")->players.size(), 16u);
        for (int id = 2; id <= 16; ++id) EXPECT_GT(Distance(PlaceOf(id), PlaceOf(id - 1)), 5);
    });
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

TEST(Admission, LeavesWorldsForOthersToOpen) {
    const LogCapture log;
    TestWorld world;
    world.Server.Do([] { Manager().maxOfOneAddress = 2 * Instance::ConnectionsForAWorld; });
    std::vector<int> codes;
    for (int id = 1; const char* name : {"One", "Two", "Three", "One"}) world.AddBare(Request{TokenOf(id++), name});
    world.Run(0.3f);
    for (const BarePlayer& player : world.Bare) codes.push_back(player.Code.value_or(0));
    // The allowance of this address is worth two worlds, so "Three" is refused, while the second
    // "One" adds no world and gets in.
    EXPECT_EQ(codes, (std::vector{100, 100, 204, 100}));

    world.DismissBare();  // each new world costs the server a long frame
    world.Run(0.1f);
    // Leaving doesn't give back the right to open worlds at once: the same address is still held
    // off a moment after its clients have gone.
    const BarePlayer& restless = world.AddBare(Request{TokenOf(1), "Four"});
    world.Run(0.3f);
    EXPECT_EQ(restless.Code, 204);
}

// An address has two places in a world where others were first.
TEST(Admission, KeepsNoFriendsApart) {
    TestWorld world;
    world.Server.Do([] { Manager().maxOfOneAddress = 2 * Instance::ConnectionsForAWorld; });
    std::vector<int> codes;
    for (int id = 1; const char* address : {"10.0.0.1", "10.0.0.2", "10.0.0.2", "10.0.0.2", "10.0.0.1", "10.0.0.1"}) {
        world.Den.Do([&] { Loopback::OwnAddress() = address; });
        const BarePlayer& player = world.AddBare(Request{TokenOf(id++), "Alpha"});
        world.Run(0.1f);
        codes.push_back(player.Code.value_or(0));
    }
    EXPECT_EQ(codes, (std::vector{100, 100, 100, 204, 100, 100}));
}

TEST(Admission, WaitsForASourceThatAnswersLater) {
    struct Slow : AccountSource {
        std::vector<Answer> Owed;
        void Find(const std::string&, Answer answer) override { Owed.push_back(std::move(answer)); }
        void Save(const Account&) override {}
    };
    TestWorld world;
    Slow* source = new Slow();
    world.Server.Do([&] { Manager().Owner().Get<CustomNetAuthenticator>()->Accounts.reset(source); });
    TestPeer &gone = world.Join(1), &patient = world.Join(1), &twin = world.Join(1);
    // The first to ask leaves before its answer comes. That late answer must not hold the account
    // against patient, who is next in the list and gets it before twin.
    world.Remove(gone);
    world.Run(0.1f);
    world.Server.Do([&] {
        for (const auto& answer : source->Owed) answer(Account{1, "Ann"});
    });
    world.Run(0.1f);
    EXPECT_TRUE(patient.Do([] { return static_cast<bool>(*NetPlayer::LocalNetPlayer); }));
    twin.Do([] { EXPECT_EQ(Manager().EndOfClient(), "this account is already playing"); });
}

TEST(Admission, AnAccountThatComesAndGoesAtOnceHasOnePlayerAtATime) {
    const LogCapture log;
    TestWorld world;
    for (int i = 0; i < 5; ++i) world.AddBare(std::nullopt);
    world.Run(0.25f);
    world.Den.Do([&] {
        int instance = 0;
        for (BarePlayer& client : world.Bare) {
            // The messages of the five clients leave without a frame in between, so the server
            // can't tidy up after one before the next has asked.
            client.Messages.Send(Request{TokenOf(1), std::to_string(++instance)});
            client.Messages.Send(net::ReadyMessage());
            client.Messages.Stop();
        }
    });
    world.Run(0.1f);
    EXPECT_TRUE(log.Contains("P1 has joined 1") && !log.Contains("P1 has joined 2"));
    EXPECT_TRUE(world.Server.Do([] { return Instance::instances->empty(); }));
}

TEST(Instances, EndWithTheirLastPlayerAndLeaveNothing) {
    TestWorld world;
    std::vector<std::string> heard;
    const int objects = world.Server.Do([&] {
        Manager().NetworkManagerEvent_OnPlayerConnected.Add([&](NetworkConnection& client) {
            NetPlayer& player = *NetworkServer::PlayerOf(client)->Get<NetPlayer>();
            EXPECT_TRUE(player.instance->players.contains(player.id));
            player.OnLeaving.Add([&](NetPlayer& leaver) { heard.push_back(leaver.username); });
        });
        return CountObjects();
    });
    TestPeer &one = world.Join(1), &two = world.Join(2), &three = world.Join(3, "Beta");
    const auto origin = [] { return Me().Place()->Origin().z; };
    EXPECT_EQ(three.Do(origin), 1500);
    // Puts something into Alpha that isn't a player, so that the final count of objects shows
    // whether it goes with the instance.
    world.Server.Do([] { PlayerNumber(1).Place()->Copy(Stage::Current().CreateTemplate("Drop"), Zero); });

    // The check is in the same call, so StopClient itself has to clear these things, without help
    // from a later frame.
    one.Do([] {
        Manager().StopClient();
        EXPECT_FALSE(*NetPlayer::LocalNetPlayer || Input::Current().CursorLocked || !NetPlayer::onlinePlayers->empty());
    });
    world.Run(0.1f);
    EXPECT_TRUE(world.Server.Do([] { return Instance::Find("Alpha") != nullptr; }));
    world.Kill(two);
    // The killed peer is noticed by its silence, so the server needs more than LongestSilence to
    // end Alpha.
    world.Run(LongestSilence + 0.5f);
    one.Do([] {
        *CustomNetAuthenticator::local_instanceName = "Gamma";
        Manager().StartClient();
    });
    world.Run(0.3f);
    EXPECT_EQ(one.Do(origin), 0);
    world.Server.Do([] {
        std::string report;
        CustomNetManager::OnSendInstances->Add(&Stage::Current().CreateTemplate("Listener"), [&](const auto& live) {
            for (const InstanceInfo& info : live) report += fmt::format("{} {};", info.uniqueName, info.numberOfPlayers);
        });
        Manager().SendInstances();
        // The listener refers to the local report, so it must be taken off before report goes out
        // of scope.
        CustomNetManager::OnSendInstances->Clear();
        EXPECT_EQ(report, "Beta 1;Gamma 1;");
    });

    for (TestPeer* peer : {&one, &three}) world.Remove(*peer), world.Run(0.1f);
    EXPECT_EQ(heard, (std::vector<std::string>{"P1", "P2", "P1", "P3"}));
    world.Server.Do([&] {
        EXPECT_TRUE(Instance::instances->empty() && NetPlayer::onlinePlayers->empty());
        EXPECT_EQ(CountObjects(), objects);
    });
}

// It is kept by a component of a later room, which the manager doesn't know.
struct Purse : Component, AccountPart {
    std::string Holds;
    void Restore(const Account& account) override { Holds = account.Slots; }
    void Save(Account& account) const override { account.Slots = Holds; }
};
COMPONENT(Purse) {}

TEST(Accounts, AreKeptWhilePlayingAndWhenLeaving) {
    TestWorld world;
    NumberedAccounts* source = nullptr;
    world.Server.Do([&] {
        source = &dynamic_cast<NumberedAccounts&>(*Manager().Owner().Get<CustomNetAuthenticator>()->Accounts);
        Manager().playerPrefab->Add<Purse>();
    });
    TestPeer& ann = world.Join(1);
    world.Server.Do([] {
        // Account 1 begins with 500. Earning 50 makes 550, too little to pay 551; paying 40 leaves
        // 510, and a negative earning must change nothing.
        PlayerNumber(1).Earn(50);
        EXPECT_FALSE(PlayerNumber(1).Pay(551));
        EXPECT_TRUE(PlayerNumber(1).Pay(40));
        PlayerNumber(1).Earn(-7);
        // The purse is filled at the last moment, so the hat is kept only if the account is saved
        // after OnLeaving.
        PlayerNumber(1).OnLeaving.Add([](NetPlayer& leaver) { leaver.Owner().Get<Purse>()->Holds = "a hat"; });
    });
    ann.Do([] {
        Me().Earn(1000);
        // Earn must have no effect on a client, and no frame has yet brought it the server's new
        // sum, so it still shows the 500 it came with.
        EXPECT_EQ(Me().funds, 500);
    });
    world.Run(10.1f);
    EXPECT_TRUE(source->Kept[1].Funds == 510 && source->Kept[1].Slots.empty());
    world.Kill(ann);
    world.Run(LongestSilence + 0.5f);
    world.Join(1);
    world.Server.Do([] {
        EXPECT_EQ(PlayerNumber(1).funds, 510);
        EXPECT_EQ(PlayerNumber(1).Owner().Get<Purse>()->Holds, "a hat");
    });
}

TEST(Accounts, AreWrittenOnceTheDiskHasRoomAgain) {
    struct FullDisk : NumberedAccounts {
        int Tries = 0;
        bool IsFull = true;
        bool Flush() override { return ++Tries, !IsFull; }
    };
    TestWorld world;
    FullDisk* source = new FullDisk();
    world.Server.Do([&] { Manager().Owner().Get<CustomNetAuthenticator>()->Accounts.reset(source); });
    world.Join(1);
    world.Server.Do([] { PlayerNumber(1).Earn(50); });
    world.Run(15);
    EXPECT_EQ(source->Tries, 1);
    source->IsFull = false;
    world.Run(30);
    // The retry comes without new earnings, and after its success nothing is left to write, so
    // there is no third attempt.
    EXPECT_EQ(source->Tries, 2);
}

struct Unreadable : Component, AccountPart {
    void Restore(const Account& account) override {
        if (account.Id == 2) throw std::runtime_error("no such hat");
    }
    void Save(Account&) const override {}
};
COMPONENT(Unreadable) {}

TEST(Accounts, ThatCannotBeReadLeaveNeitherAPlayerNorAnInstance) {
    const LogCapture log;
    TestWorld world;
    world.Server.Do([] { Manager().playerPrefab->Add<Unreadable>(); });
    world.Join(1);
    const int objects = world.Server.Do(CountObjects);
    // Alpha is already there and must outlast the failure, whereas Beta would be opened for this
    // player and must not remain.
    for (const char* instance : {"Alpha", "Beta"}) {
        const BarePlayer& damaged = world.AddBare(Request{TokenOf(2), instance});
        world.Run(0.3f);
        EXPECT_TRUE(damaged.ClosedFor && log.Contains("no such hat"));
    }
    EXPECT_EQ(world.Server.Do(CountObjects), objects);
    EXPECT_EQ(world.Server.Do([] { return Instance::instances->size(); }), 1u);
}

struct Driver : Component, WaypointFollower {
    Ref<SceneObject> Way;
    void StartAt(SceneObject& waypoint) override { Way = waypoint; }
};
COMPONENT(Driver) {}

TEST(Instances, AreFilledFromTheirTemplateAndEndOnlyThemselves) {
    TestWorld world;
    world.Server.Do([] {
        SceneObject& car = Stage::Current().CreateTemplate("Car");
        car.Add<NetworkIdentity>();
        car.Add<Driver>();
        SceneObject& point = Stage::Current().Create("Point", Manager().instancePrefab.Get());
        point.SetPosition({5, 0, 7});
        Manager().instancePrefab->Get<Instance>()->worldObjects.clear();
        Manager().instancePrefab->Get<Instance>()->vehicles.clear();
        Manager().instancePrefab->Get<Instance>()->vehicles.push_back({"Car", car, point, point});
        Manager().instancePrefab->Get<Instance>()->worldObjects.push_back({"Stand", car, point});

        // Two instances have the same name at once. The older is made first, so the newer lies
        // 1500 further along z, and its copy of the point is at 7 + 1500 = 1507.
        Instance &older = *Instance::Create("Alpha", Manager().instancePrefab.Get()),
                 &newer = *Instance::Create("Alpha", Manager().instancePrefab.Get());
        ASSERT_EQ(newer.instancedServerWorldObjects.size(), 2u);
        EXPECT_EQ(newer.instancedServerWorldObjects[1]->Position(), Vec3(5, 0, 1507));
        EXPECT_EQ(newer.instancedServerWorldObjects[0]->Get<Driver>()->Way, newer.Place()->Find("Point"));
        // Account 9 never joined, but the instance is empty and so ends by the next frame. In
        // doing so it must not take the name away from the newer one.
        older.RemovePlayer(9);
        Stage::Current().Frame();
        EXPECT_EQ(Instance::Find("Alpha"), &newer);
        // Each instance was given two cars, and those of the older one have gone with it.
        EXPECT_EQ(Stage::Current().FindAll<Driver>().size(), 2u);

        Manager().StopServer();
        const LogCapture log;
        EXPECT_TRUE(Instance::instances->empty() && !Instance::Create("Beta", nullptr));
        EXPECT_TRUE(log.Contains("called when server was not active"));
    });
}

TEST(Liar, HarmsNobodyButItself) {
    const Lie lies[] = {
        {"speaks before it is in", [](BarePlayer& liar, const Known& known) { liar.Say("hi", known.Neighbour); }, true, false},
        {"is ready before it is in", [](BarePlayer& liar, const Known&) { liar.Messages.Send(net::ReadyMessage()); }, true,
         false},
        {"admits itself", [](BarePlayer& liar, const Known&) { liar.Messages.Send(Response{100}); }, true, false},
        {"comes as a second account",
         [](BarePlayer& liar, const Known&) {
             // The token is good for account 9, so what is wrong is a second request on a
             // connection that already has a player.
             liar.Messages.Send(Request{TokenOf(9), "Beta"});
         },
         true},
        {"asks for a second player", [](BarePlayer& liar, const Known&) { liar.Messages.Send(net::ReadyMessage()); }},
        {"speaks for a neighbour", [](BarePlayer& liar, const Known& known) { liar.Say("hi", known.Neighbour); }},
        {"speaks in another instance", [](BarePlayer& liar, const Known& known) { liar.Say("hi", known.Foreigner); }},
        {"moves a neighbour",
         [](BarePlayer& liar, const Known& known) {
             liar.Claim(known.Neighbour, {1, 0.2f, 9});
         }},
        {"jumps", [](BarePlayer& liar, const Known&) { liar.Claim(liar.Player, liar.Position + Right * 13.0f); }},
        {"sends no UTF-8", [](BarePlayer& liar, const Known&) { liar.Say("\xC3"); }, true},
        {"calls past the chat's rules",
         [](BarePlayer& liar, const Known&) { liar.Command(liar.Player, 1, FunctionHash("NetPlayer", "RpcReceive"), "hi"); },
         true},
        {"floods",
         [](BarePlayer& liar, const Known&) {
             for (int i = 0; i < 2000; ++i) liar.Say(" ");
         },
         true},
    };
    const auto placeOf = [](int id) {
        // Rounds to steps of a fifth, so that slight drift doesn't count as having been moved:
        // 1.23 gives 6.65 and 1.18 gives 6.4, and both become 6.
        const Int3 steps(PlaceOf(id) * 5.0f + 0.5f);
        return fmt::format("{} {} {}", steps.x, steps.y, steps.z);
    };
    ExpectHarmless(lies, placeOf);
}

TEST(Liar, CannotHarmByMutations) {
    WorldFuzzer fuzzer(1);
    for (int frame = 0; frame < 400; ++frame) fuzzer.Frame();
    fuzzer.Finish();
    // Makes sure that the liars got to speak, since a fuzzer whose clients stayed outside would
    // find nothing wrong.
    EXPECT_GT(fuzzer.Messages, 100);
}

TEST(AccountFile, KeepsItsAccountsAndNoTokens) {
    Peer server("Server");
    const Peer::Scope as(server);
    DataFiles::Write(AccountFile::FileName, R"([{"id": 7, "username": "Zoë", "experiencePoints": 40}])");
    // The argument asks for at least so many accounts. With 2, another is added to the one in the
    // file, under the next id, 8; with 1, as below, both stay.
    const std::vector<AccountFile::Entry> first = AccountFile(2).Entries();
    AccountFile again(1);
    ASSERT_EQ(again.Entries().size(), 2u);
    const auto nameOf = [&](const std::string& token) {
        std::string name;
        again.Find(token, [&](const std::optional<Account>& account) { name = account ? account->Username : "nobody"; });
        return name;
    };
    EXPECT_EQ(nameOf(first[0].Token) + nameOf(first[1].Token) + nameOf(""), "ZoëPlayer8nobody");
    // The file doesn't hold this token as text, although a later reading of the file yields the
    // same one again.
    EXPECT_EQ(DataFiles::Read(AccountFile::FileName)->find(first[0].Token), std::string::npos);
    Account earned = first[0].Account;
    earned.Funds = 12, earned.Slots = "\"hat\"";
    again.Save(earned);
    again.Flush();
    EXPECT_EQ(AccountFile().Entries()[0].Account, earned);
    EXPECT_EQ(AccountFile().Entries()[0].Token, first[0].Token);

    // In order: broken JSON, no list, no id, no username, a status beyond 255, slots that aren't a
    // string, and an id used twice.
    for (const char* wrong :
         {"[", "{}", R"([{"username": "A"}])", R"([{"id": 1}])", R"([{"id": 1, "username": "A", "status": 256}])",
          R"([{"id": 1, "username": "A", "slots": ["hat"]}])", R"([{"id": 1, "username": "A"}, {"id": 1, "username": "B"}])"}) {
        DataFiles::Write(AccountFile::FileName, wrong);
        // A file that can't be read must be left as it is, and not be filled up to four accounts
        // or replaced.
        EXPECT_THROW(AccountFile(4), std::runtime_error) << wrong;
        EXPECT_EQ(DataFiles::Read(AccountFile::FileName), wrong);
    }
}

}  // namespace
}  // namespace game
