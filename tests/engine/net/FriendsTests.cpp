/*
 * Checks the line by which a player invites a friend, made of an address and a short code for the
 * server's key, and the joining done with it. The first tests only write, read and judge such
 * lines. The others run real servers on loopback addresses: Join starts a routine in the friend's
 * stage, and each frame moves servers and friend on until the answer is done. Servers with the
 * same key count as one player's.
 */
#include "engine/base/Log.h"
#include "engine/hosting/Http.h"
#include "engine/net/Endpoints.h"
#include "engine/net/Friends.h"
#include "engine/net/NetworkManager.h"
#include "engine/net/ServerDoor.h"
#include "engine/net/objects/Protocol.h"
#include "tests/engine/hosting/FreePort.h"
#include "tests/engine/net/TestNetwork.h"

#include <gmock/gmock.h>

namespace engine {
namespace {

using testing::AllOf;
using testing::HasSubstr;

const std::string KeyOfAnna = ServerKey{std::string(32, 'a')}.Public();

TEST(FriendsLine, IsReadAsPeopleTypeIt) {
    // Line leaves the port out when it equals the usual one it is given, and shortens the key to
    // 16 letters in four groups.
    const std::string line = ServerAddress{"192.168.1.20", 5230, KeyOfAnna}.Line(5230), code = line.substr(line.find(' ') + 1);
    EXPECT_EQ(line.size(), std::string_view("192.168.1.20 ABCD-EFGH-JKMN-PQRS").size());
    std::string small = code, lookAlikes = code;
    for (char& letter : small) letter = static_cast<char>(std::tolower(letter));
    for (char& letter : lookAlikes) letter = letter == '0' ? 'o' : letter == '1' ? 'l' : letter;
    std::erase(small, '-');
    for (const std::string& typed : {line, "  192.168.1.20   " + small + "\n", "192.168.1.20/" + lookAlikes}) {
        const std::optional<ServerAddress> read = ServerAddress::Parse(typed, 5230);
        ASSERT_TRUE(read) << typed;
        // The line holds too little for the whole key, so the code is compared by IsExpectedKey
        // and not with ==.
        EXPECT_TRUE(read->Host == "192.168.1.20" && read->Port == 5230 && IsExpectedKey(KeyOfAnna, read->Key)) << typed;
        EXPECT_FALSE(IsExpectedKey(ServerKey::Random().Public(), read->Key) || IsExpectedKey("", read->Key));
    }
    const ServerAddress elsewhere{"anna.example.org", 6230, KeyOfAnna};
    EXPECT_EQ(ServerAddress::Parse(elsewhere.Line(5230), 5230)->Port, 6230);
    // Text, unlike Line, carries the whole key and the port, so it can be read without a usual
    // port and gives back the same key.
    EXPECT_EQ(ServerAddress::Parse(elsewhere.Text())->Key, KeyOfAnna);
    EXPECT_FALSE(ServerAddress::Parse(line)) << "there is no usual port";
}

TEST(FriendsLine, SaysWhatIsWrongWithIt) {
    const std::string line = ServerAddress{"192.168.1.20", 5230, KeyOfAnna}.Line(5230), code = line.substr(line.find(' ') + 1);
    const std::pair<std::string, const char*> wrong[] = {
        {" ", "Type the line"},
        {"300.1.2.3 " + code, "The address 300.1.2.3 isn't one."},
        {"192.168.1 " + code, "The address 192.168.1 isn't one."},
        {"192.168.1.20:99999 " + code, "The port 99999 isn't one."},
        {"192.168.1.20", "The code is missing"},
        {code, "The address is missing"},
        {line.substr(0, line.size() - 1), "The code has a letter too few."},
        {line + "77", "The code has 2 letters too many."},
        {"192.168.1.20 U" + code.substr(1), "There is no U in a code."},
        {"192.168.1.20 \xC3\x84" + code.substr(1), "A code has no accents."},
    };
    for (const auto& [typed, why] : wrong) {
        EXPECT_THAT(ServerAddress::WhatIsWrong(typed), HasSubstr(why)) << typed;
        EXPECT_FALSE(ServerAddress::Parse(typed, 5230)) << typed;
    }
    // Puts a wrong letter in each place in turn: a 7 or, where a 7 stands already, an 8. The code
    // has to be such that any single one is noticed.
    for (size_t at = line.find(' ') + 1; at < line.size(); ++at) {
        std::string typo = line;
        if (typo[at] == '-') continue;
        typo[at] = typo[at] == '7' ? '8' : '7';
        EXPECT_EQ(ServerAddress::WhatIsWrong(typo), "A letter of the code is mistyped.") << typo;
    }
}

// A server that a player's game has started, and the menu of a friend on another machine.
struct FriendsMenu : testing::Test {
    MessageServer Server;
    ServerKey Key = ServerKey::Random();
    TestPeer Friend{"Ben"};
    static inline int LastGame = 0;
    SharedGame Yard, Other;

    FriendsMenu() : Yard(NewGame()), Other(NewGame()) {}
    static SharedGame NewGame() {
        // A list never moves its strings as it grows, so whatever in a SharedGame points at a name
        // stays valid. Being static, the names also outlast each test.
        static std::list<std::string> names;
        const std::string& name = names.emplace_back(fmt::format("Yard {}", ++LastGame));
        const SharedGame game{name, name, FreePort()};
        const SharedGameEntry entry(game);
        return game;
    }
    void Frame() {
        Server.Receive();
        Server.Flush();
        Friend.Frame();
    }
    // Do makes the friend's stage the current one, so the routine runs there and advances with
    // Frame. After 600 frames without a result the answer is returned as it stands.
    Friends::Answer Join(const SharedGame& game, const std::string& line) {
        Friends::Answer answer;
        Friend.Do(
            [&] { Stage::Current().Create("Menu").Add<NetworkManager>().StartRoutine(Friends::Join(game, line, answer)); });
        for (int frame = 0; frame < 600 && !answer.IsDone; ++frame) Frame();
        return answer;
    }
    // Gives 1 as both the port and the usual port, so the line names none and Join uses the game's
    // UsualPort.
    std::string LineOf(const ServerKey& key) const { return ServerAddress{"127.0.0.2", 1, key.Public()}.Line(1); }
};

TEST_F(FriendsMenu, LeadsToTheMachineThatWasOpenedToThem) {
    const LogCapture log;
    ASSERT_TRUE(Server.Listen({.Port = Yard.UsualPort, .Key = Key}));
    MessageClient neighbour;
    ASSERT_TRUE(neighbour.Connect({.Port = Yard.UsualPort, .Key = Key.Public()}));
    const auto talk = [&] {
        for (int frame = 0; frame < 60; ++frame) neighbour.Receive(), neighbour.Flush(), Frame();
        return neighbour.IsConnected();
    };
    ASSERT_TRUE(talk());
    {
        // Holding the port at one other address is enough to make listening at all of them fail.
        // The block ends before the next ListenAt, so that the port is free again.
        MessageServer stranger;
        ASSERT_TRUE(stranger.Listen({.Address = "127.0.0.3", .Port = Yard.UsualPort, .Key = Key}));
        EXPECT_FALSE(Server.ListenAt("0.0.0.0")) << "the port is taken at another address";
        EXPECT_TRUE(talk());
    }
    EXPECT_THAT(Join(Yard, LineOf(Key)).Trouble,
                AllOf(HasSubstr("Nobody answers at 127.0.0.2"), HasSubstr(std::to_string(Yard.UsualPort))));

    ASSERT_TRUE(Server.ListenAt("0.0.0.0"));
    EXPECT_EQ(Join(Yard, LineOf(Key)).Trouble, "");
    Friend.Do([&] {
        EXPECT_EQ(Friends::HostOf(Yard.Command), "127.0.0.2");
        EXPECT_EQ(Friends::HostOf(Other.Command), "") << "other games stay on this machine";
    });
    EXPECT_THAT(Join(Yard, LineOf(ServerKey::Random())).Trouble, HasSubstr("Another machine answers at 127.0.0.2"));
    // Nobody listens at the port of Other, but a server with this key answers at that of Yard, so
    // the answer names Yard.
    EXPECT_EQ(Join(Other, LineOf(Key)).Game.Scene, Yard.Scene) << "the friend plays that one";
    // Has the command and port of Yard but its own scene, so asking for it must not be answered
    // with Yard.
    const SharedGame twin{"Another yard", Yard.Command, Yard.UsualPort};  // on the same server
    const SharedGameEntry entry(twin);
    EXPECT_EQ(Join(twin, LineOf(Key)).Game.Scene, twin.Scene);
    EXPECT_TRUE(talk()) << "whoever was there has not noticed";

    // Closing the server to other machines must not cut off the neighbour, who is connected
    // already.
    ASSERT_TRUE(Server.ListenAt("127.0.0.1"));
    EXPECT_NE(Join(Yard, LineOf(Key)).Trouble, "");
    EXPECT_TRUE(talk());
    EXPECT_EQ(log.Count(LogLevel::Error), 1) << "the taken port";
}

// All servers of a player know in which game he is.
TEST_F(FriendsMenu, HearsInWhichGameTheFriendIs) {
    const LogCapture log;
    MessageServer others;
    ASSERT_TRUE(Server.Listen({.Address = "0.0.0.0", .Port = Yard.UsualPort, .Key = Key}));
    ASSERT_TRUE(others.Listen({.Address = "0.0.0.0", .Port = Other.UsualPort, .Key = Key}));
    Server.OnOpened.Add([](NetworkConnection& caller) { caller.Send(net::SceneMessage{}); });  // as those with objects do
    const auto tell = [](const ServerDoor&) { return ""; };
    const ServerDoor door(Server, {.Host = "0.0.0.0"}, tell), otherDoor(others, {.Host = "0.0.0.0"}, tell);
    // No server listens at its port, so joining it has to lead elsewhere.
    const SharedGame closed = NewGame();
    // Differs from the fixture's Join in moving both servers on, and gives the scene joined along
    // with the one the friend is said to play.
    const auto join = [&](const SharedGame& game) {
        Friends::Answer answer;
        Friend.Do([&] {
            Stage::Current().Create("Menu").Add<NetworkManager>().StartRoutine(Friends::Join(game, LineOf(Key), answer));
        });
        for (int frame = 0; frame < 600 && !answer.IsDone; ++frame) others.Receive(), others.Flush(), Frame();
        return std::pair(std::string(answer.Game.Scene), answer.PlayedScene);
    };
    EXPECT_EQ(join(Yard), std::pair(std::string(Yard.Scene), std::string())) << "he is in the menu";
    for (const ServerDoor* each : {&door, &otherDoor})
        Fetch({.Method = "PUT", .Url = each->LocalUrl() + "/scene", .Body = std::string(Other.Scene)});
    // A game with a server of its own is joined even while the friend plays another. Only the
    // closed one leads to the game he is in.
    EXPECT_EQ(join(Yard), std::pair(std::string(Yard.Scene), std::string(Other.Scene)));
    EXPECT_EQ(join(closed), std::pair(std::string(Other.Scene), std::string(Other.Scene)));
    EXPECT_EQ(log.Count(LogLevel::Warning), 0);
}

}  // namespace
}  // namespace engine
