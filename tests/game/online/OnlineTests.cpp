/*
 * Plays sign-in, the choice of a world and life in it through scripts that click and type on the
 * players' screens, against a working master server and game servers. The Online fixture owns the
 * master; Serve and Sit add peers, and Play works a player's script while the whole network moves
 * on frame by frame. What the screens don't show is read inside Do of the peer it belongs to, or
 * asked of the master through a bare Talker. Serve has to come before a join, since a world needs
 * a game server to open on.
 */
#include "engine/input/Input.h"
#include "engine/scene/Scenes.h"
#include "engine/script/Script.h"
#include "engine/ui/Elements.h"
#include "game/online/KeptSignIns.h"
#include "game/online/MSClient.h"
#include "game/online/link/MasterLink.h"
#include "game/screens/Attention.h"
#include "game/screens/WarningTextManager.h"
#include "game/world/CustomNetAuthenticator.h"
#include "game/world/Instance.h"
#include "game/world/NetPlayer.h"
#include "tests/game/online/TestMaster.h"

#include <gtest/gtest.h>

namespace game {
namespace {

CustomNetManager& Manager() { return **CustomNetManager::Instance; }
// Looks among the online players of the peer whose Do is running, so the same call can ask one
// game server or another. It throws when she is missing, which fails the test at once.
NetPlayer& PlayerAnna() {
    for (const auto& [id, player] : *NetPlayer::onlinePlayers)
        if (*player->username == "anna") return *player;
    throw std::runtime_error("she doesn't play here");
}

// The whole way, in simulated time: a master server, game servers and players who work the screens.
struct Online : testing::Test {
    // Declared before the master, so it exists first and is destroyed last: it also hears what is
    // logged while the servers start and are taken down.
    LogCapture log;
    TestMaster master;

    // Where to report and with which key is set before the server starts. Port 0 leaves the choice
    // of a free port to the system, so two servers in one test don't collide. The 0.3 s, 18
    // frames, let the server register with the master before a player asks for worlds.
    TestPeer& Serve(const std::string& name) {
        TestPeer& server = master.Add(name);
        server.Do([&] {
            *MasterLink::Wanted = {master.Address, SecretOfGameServers};
            Stage::Current().LoadScene("Scenes/OpenWorld");
            Manager().listenAddress = "127.0.0.1";
            Manager().port = 0;
            Manager().StartServer();
        });
        master.Run(0.3f);
        return server;
    }
    // Runs no frames itself: the sign-in screen comes to life with the first script or Run that
    // follows.
    TestPeer& Sit(const std::string& name) {
        TestPeer& player = master.Add(name);
        player.Do([&] {
            *MSClient::Master = master.Address;
            Stage::Current().LoadScene("Scenes/OpenWorld");
        });
        return player;
    }
    // The script advances time through master.Frame, so servers and other players go on while this
    // one types. That makes Do nest: the peers' frames run inside the Do of the player at work. A
    // failed ASSERT leaves only the lambda, so the test itself continues after it.
    void Play(TestPeer& player, const std::string& lines) {
        player.Do([&] { ASSERT_TRUE(Script("test", lines).Run([&] { master.Frame(); })) << log.Lines().back().Text; });
    }
    // Ends only when the choice of worlds is on the screen, so whatever is appended starts from
    // there.
    static std::string SignUp(const std::string& name) {
        return fmt::format(
            "click \"New account\"\ntype \"Name\" \"{0}\"\ntype \"Mail\" \"{0}@example.org\"\n"
            "type \"Password\" \"secret1\"\nclick \"Sign up\"\nsee \"Choose a world\"\n",
            name);
    }
    static std::string LogIn(const std::string& name, const std::string& password = "secret1") {
        return fmt::format("type \"Mail\" \"{}@Example.org\"\ntype \"Password\" \"{}\"\nclick \"Log in\"\n", name, password);
    }
    // Waits for the greeting to come and also to go, so that it can't be mistaken for the greeting
    // of a later arrival.
    static constexpr const char* Arrive = "see \"Here you are\"\ngone \"Here you are\"\nsee \"Walk\"\n";
    static constexpr const char* Leave = "press Escape\nclick \"Leave\"\nsee \"Choose a world\"\n";
};

TEST_F(Online, FromTheFirstPasswordToTheWorldAndBack) {
    TestPeer& server = Serve("Server");
    TestPeer &anna = Sit("Anna"), &bert = Sit("Bert");
    // One click on "Sign up" has to bring all three complaints: the name and the mail are empty,
    // and "short" has 5 letters where 6 are needed.
    Play(anna,
         "click \"New account\"\ntype \"Password\" \"short\"\nclick \"Sign up\"\nsee \"The name takes\"\n"
         "see \"The mail address is not valid\"\nsee \"The password takes 6\"\n"
         "press Escape\nclick \"I have an account\"\n");
    // With no world open, the list counts 0 and Quick join offers to open one. A wrong password
    // must not spoil the right one that follows. "<Alpha>" is refused because of its brackets; "
    // Alpha " is accepted and loses its spaces, as "Server: Alpha" shows.
    Play(
        anna,
        SignUp("anna") + "see \"Server Count: 0\"\nsee \"Quick join\\\" to open\"\nclick \"Log out\"\n" +
            LogIn("anna", "secret2") + "see \"Wrong credentials.\"\nclick \"Close\"\n" + LogIn("anna") +
            "click \"New world\"\ntype \"<Alpha>\"\npress Return\n"
            "see \"can't contain < or >\"\ntype \"Name\" \" Alpha \"\ngone \"can't contain\"\npress Return\nsee \"Server: Alpha\"\nclick \"Join\"\n" +
            Arrive);
    // Quick join takes him to the world where one player already is. The color tag must appear as
    // the letters he typed and not be applied as markup.
    Play(bert, SignUp("bert") + "see \"Alpha\"\nsee \"Players: 1/16\"\nclick \"Quick join\"\n" + Arrive +
                   "press T\ntype \"Good <color=red>evening\"\npress Return\n"
                   "see \"bert: Good <color=red>evening\"\ngone \"Say something\"\n");
    Play(anna, "see \"bert: Good <color=red>evening\"\npress T\ntype \"t\"\npress Escape\ngone \"Say something\"\n");

    const auto othersOnTheMap = [] {
        const std::vector<ui::Image*> images = Stage::Current().FindAll<ui::Image>();
        return std::ranges::count(images, "circle", &ui::Image::icon);
    };
    EXPECT_EQ(bert.Do(othersOnTheMap), 1);
    // Earned just before she leaves. The 50 must travel through the master, as they are looked for
    // on another game server below.
    server.Do([] { PlayerAnna().Earn(50); });
    // It would last 60 s, far longer than leaving takes, so its absence afterwards shows that
    // leaving removed it and not that its time was up.
    anna.Do([] { WarningTextManager::Instance().ShowWarning("The land ends here", /*duration=*/60); });
    Play(anna, std::string(Leave) + "gone \"The land ends here\"\nwait 0.2\n");
    EXPECT_EQ(bert.Do(othersOnTheMap), 0) << "the map forgets who has gone";
    Play(bert, std::string(Leave) + "see \"Alpha: opens when you join it\"\nsee \"Server Count: 1\"\n");
    server.Do([] { Manager().StopServer(); });

    TestPeer& other = Serve("Other");
    master.Slept = 3600;                                                   // with its machine, while she is signed in
    // With the client's own memory of the world emptied, arriving in Alpha can't be owed to that
    // name.
    anna.Do([] { CustomNetAuthenticator::local_instanceName->clear(); });  // as on the next day
    Play(anna, std::string("click \"Refresh\"\nsee \"The list of servers\"\nclick \"Quick join\"\n") + Arrive);
    other.Do([] {
        const NetPlayer& player = PlayerAnna();
        EXPECT_EQ(player.funds, Account().Funds + 50);
        EXPECT_EQ(player.instance->uniqueName, "Alpha") << "where she was last";
    });
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

TEST_F(Online, WhoHasBuiltIsLedHome) {
    // Static, so that the lambda below can read it without a capture.
    static int32_t owner;
    // The account is made and left by a Talker first, because the list of houses needs its number
    // before the game server starts. Leaving frees the account for the login on the screen.
    master.Leave(master.Player(SignUpOf("anna")));
    owner = master.NumberOf("anna");
    // ListHouses belongs to the class and outlives this test, so the former function is kept and
    // put back at the end.
    const auto none = std::exchange(CustomNetManager::ListHouses, [] { return std::vector<HouseInfo>{{"Alpha", owner, 100}}; });
    TestPeer& server = Serve("Server");
    TestPeer& anna = Sit("Anna");
    // The house makes Alpha the first choice. Escape and Cancel must leave that choice alone, so
    // "Beta" is never chosen. Return does choose "Zed", and she visits it, but after leaving, the
    // choice is Alpha again: the house counts for more than the last visit.
    Play(anna, LogIn("anna") + R"(
        see "Alpha: your house is there"
        click "New world"
        type "Beta"
        press Escape
        gone "Up to 32 letters"
        see "Server: Alpha"
        click "New world"
        click "Cancel"
        click "New world"
        type "Zed"
        press Return
        click "Join")" +
                   "\n" + Arrive + Leave + "see \"Server: Alpha\"\nclick \"Join\"\n" + Arrive);
    EXPECT_EQ(server.Do([] { return PlayerAnna().instance->uniqueName; }), "Alpha");
    Play(anna, std::string(Leave) + "see \"Zed: opens when you join it\"\n");
    CustomNetManager::ListHouses = none;
}

TEST_F(Online, NobodyInAWorldNoticesThatTheMasterIsGone) {
    TestPeer& server = Serve("Server");
    TestPeer& anna = Sit("Anna");
    Play(anna, SignUp("anna") + "click \"Quick join\"\n" + Arrive);
    // Kill loses even the farewell, so the game server has to notice the silence by itself.
    master.Kill();
    int timesKept = 0;
    server.Do([&] {
        PlayerAnna().Earn(50);
        CustomNetManager::OnAccountsKept->Add([&] { ++timesKept; });
    });
    master.Run(12);
    EXPECT_EQ(timesKept, 0) << "what she pays for now could come to her twice";
    anna.Do([] { EXPECT_TRUE(*NetPlayer::LocalNetPlayer && Attention::IsFree()); });
    // The master comes back an hour later by its calendar, and the 15 s give the game server time
    // to find it and report again.
    master.Slept = 3600;
    master.Start();
    master.Run(15);
    EXPECT_GT(timesKept, 0);
    // A newcomer learns what the restarted master knows: the one world still open, which only the
    // game server can have told it, and that anna is in it. Her second login gets 205, where the
    // same request gets 100 once she is free, as in WhoGaveUpOnTheWayInIsNotLockedOut.
    Talker& guest = master.Player(SignUpOf("bert"));
    master.Tell(guest, GetInstancesPacket());
    EXPECT_EQ(guest.Worlds->size(), 1u);
    EXPECT_EQ(master.Player(LoginOf("anna")).Auth.Code, 205);

    Play(anna, std::string(Leave) + "click \"Quick join\"\n" + Arrive);
    server.Do([] { EXPECT_EQ(PlayerAnna().funds, Account().Funds + 50); });
}

TEST_F(Online, WhoIsRememberedStaysSignedInUntilHeLogsOut) {
    TestPeer& anna = Sit("Anna");
    // Loading the scene again stands for a new start of the game: the sign-in screen begins afresh
    // and has only what was kept.
    const auto comeBack = [&] {
        anna.Do([] { Scenes::Load("OpenWorld"); });
        master.Run(1);
    };
    // The extra 0.2 s leave room for the token to arrive after the choice of worlds has appeared.
    Play(anna, SignUp("anna") + "wait 0.2\n");
    comeBack();
    Play(anna, "see \"Choose a world\"\n");
    master.Slept += 80 * 24 * 3600;
    comeBack();
    // The token is read before she logs out and then sent by somebody else. The 203 shows that
    // logging out ends it on the master too, not just on her machine.
    AuthRequestPacket copied = LoginOf("anna");
    copied.Type = AuthRequestType::Return;
    copied.EncryptedPassword = anna.Do([&] { return KeptSignIns::TokenFor(master.Address.Key); });
    Play(anna, "see \"Choose a world\"\nclick \"Log out\"\nsee \"Log in\"\n");
    EXPECT_EQ(master.Player(copied).Auth.Code, 203);
    comeBack();
    Play(anna, "see \"Log in\"\nclick \"Remember me\"\n" + LogIn("anna") + "see \"Choose a world\"\n");
    comeBack();
    Play(anna, "see \"Log in\"\n" + LogIn("anna") + "see \"Choose a world\"\n");
    master.Slept += 100 * 24 * 3600;
    comeBack();
    Play(anna, "see \"Log in\"\ngone \"Wrong credentials\"\n");
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

TEST_F(Online, WhoIsRememberedNeedsNoPasswordWhenTheServerIsBack) {
    TestPeer& anna = Sit("Anna");
    Play(anna, SignUp("anna") + "wait 0.2\n");
    master.Stop();
    // The first failure is the lost connection, the second her own attempt. Neither may cost her
    // the token, which lets her in below with no password typed.
    Play(anna, "see \"Failed to connect\"\nclick \"Close\"\nclick \"Log in\"\nsee \"Failed to connect\"\nclick \"Close\"\n");
    master.Start();
    Play(anna, "click \"Log in\"\nsee \"Choose a world\"\nclick \"Log out\"\n");
    // After "Log out" the same click asks for the password, since nothing is kept any more. The
    // login then keeps a new token, which the next stop and the 100 days put to the test.
    Play(anna, "click \"Log in\"\nsee \"Enter your password.\"\nclick \"Close\"\n" + LogIn("anna") + "wait 0.2\n");
    master.Stop();
    Play(anna, "see \"Failed to connect\"\nclick \"Close\"\n");
    // A token still worked after 80 days in the test above; after 100 it must have run out.
    master.Slept += 100 * 24 * 3600;
    master.Start();
    Play(anna, "click \"Log in\"\nsee \"Enter your password.\"\n");
}

TEST_F(Online, WhoseGameWasKilledComesBackAtOnce) {
    Serve("Server");
    TestPeer& anna = Sit("Anna");
    Play(anna, SignUp("anna") + "click \"Quick join\"\n" + Arrive);
    // Named with its class because TestMaster's own Kill hides this one. The game gets no chance
    // to say goodbye, so her account still counts as in use when she signs in again.
    master.TestNetwork::Kill(anna);
    Play(Sit("Anna again"),
         LogIn("anna") + "see \"free in a moment\"\nclick \"Cancel\"\n" + LogIn("anna") + "wait 6\nsee \"Choose a world\"\n");
}

// The master server answers so late that the game server has given her up.
TEST_F(Online, WhoGaveUpOnTheWayInIsNotLockedOut) {
    Serve("Server");
    TestPeer& anna = Sit("Anna");
    Play(anna, SignUp("anna"));
    // The delay holds for what passes between the master and everybody else, so her way into the
    // world takes longer than the game server waits.
    master.Home.SetConditions({.Delay = 4});
    Play(anna, "click \"Quick join\"\n");
    master.Run(40);
    master.Remove(anna);
    // Reset before the check, because Player waits only 0.3 s in all for its answer.
    master.Home.SetConditions({});
    master.Run(10);
    EXPECT_EQ(master.Player(LoginOf("anna")).Auth.Code, 100);
}

TEST_F(Online, AKilledGameServerLosesTenSeconds) {
    TestPeer& server = Serve("Server");
    TestPeer& anna = Sit("Anna");
    Play(anna, SignUp("anna") + "click \"Quick join\"\n" + Arrive);
    server.Do([] { PlayerAnna().Earn(50); });
    // Longer than the ten seconds in the test's name, so the 50 have reached the master by now.
    // The 7 come 0.1 s before the end and are lost: exactly 50 must be left.
    master.Run(10.2f);
    server.Do([] { PlayerAnna().Earn(7); });
    master.Run(0.1f);
    master.TestNetwork::Kill(server);
    TestPeer& other = Serve("Other");
    Play(anna,
         std::string("see \"The connection has ended: nothing was heard for 10 s.\"\nclick \"Close\"\nclick \"New world\"\n"
                     "type \"Beta\"\npress Return\nclick \"Join\"\n") +
             Arrive);
    other.Do([] { EXPECT_EQ(PlayerAnna().funds, Account().Funds + 50); });
    Play(anna, std::string(Leave) + "click \"Log out\"\n" + LogIn("anna") + "see \"Choose a world\"\n");
}

TEST_F(Online, AsManyWorldsAsThereMayBeFitOnTheScreen) {
    std::vector<InstanceInfo> worlds;
    // Two digits and 30 times a wide letter make 32, the longest name allowed. The players run
    // from 0 to 16, a full world; the last one, "63W...", has 63 % 17 = 12.
    for (int i = 0; i < 64; ++i) worlds.push_back({fmt::format("{:02}{}", i, std::string(30, 'W')), i % 17, 1000});
    master.Tell(master.GameServer("one"), InstancesPacket::Of(worlds));
    Play(Sit("Anna"), SignUp("anna") +
                          "see \"Server Count: 64\"\npicture list.png\nsize 2560 1080\npicture list.png\n"
                          "click \"63" +
                          std::string(30, 'W') + "\"\nsee \"Server: 63W\"\npicture list.png\nsize 1280 720\n");
}

TEST_F(Online, AMasterThatDoesNotAnswerIsAFailedConnection) {
    TestPeer& anna = Sit("Anna");
    master.Stop();
    Play(anna, LogIn("anna") + "see \"Signing in\"\nwait 5\nsee \"Failed to connect\"\nclick \"Close\"\nsee \"Log in\"\n");
    master.Start();
    Play(anna, SignUp("anna") + "click \"Refresh\"\n");
    master.Stop();
    Play(anna, "see \"Failed to connect\"\npress Escape\ngone \"Failed to connect\"\n");
    // Having no address at all must look to the player like a master that is silent: the same
    // message and the same way back to the form.
    anna.Do([] { *MSClient::Master = std::nullopt; });
    Play(anna, LogIn("anna") + "see \"Failed to connect\"\npress Escape\nsee \"Log in\"\n");
}

}  // namespace
}  // namespace game
