/*
 * Tests the master server, which signs players in, hands their accounts to game servers and tells
 * them where a world is. Most tests start a TestMaster and talk to it through Talkers, which stand
 * for players or game servers and keep the last answers they got. Tell sends packets and gives the
 * answers time to arrive, while Say only sends. An account travels by its token: the player gets
 * it at sign-in, and a game server shows it to load the account and write it. Some tests use
 * WorldList directly, without connections.
 */
#include "engine/base/Random.h"
#include "tests/game/online/TestMaster.h"

#include <gtest/gtest.h>

#include <fstream>

namespace game {
namespace {

using Auth = AuthResponsePacket;

// Pins the exact form of what goes over the line and of the password hash. A reordered field or
// another hash would still work between two new builds, but not with clients and accounts that
// exist already.
TEST(Packets, HaveTheirBytes) {
    EXPECT_EQ(
        MasterDatagram::Of(
            AuthRequestPacket{.ClientVersion = *AccountRules::VersionNumber("1.2.7"), .Type = AuthRequestType::Authorization})
            .Content,
        (Bytes{0x64, 0x0D, 0x61, 0xCB, 0x90, 0xAF, 0xE9, 0x62, 0x7A, 0x7F, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(PacketHash(ConnectionInfoPacket::FullName), 0x646d031f3b10fa36u);
    EXPECT_EQ(InstancesPacket::Of({{"Alpha", 3, 20}}).JSON,
              R"({"Items":[{"uniqueName":"Alpha","numberOfPlayers":3,"ping":20}]})");
    // No worlds give an empty array, not null and not a missing key.
    EXPECT_EQ(InstancesPacket::Of({}).JSON, R"({"Items":[]})");
    EXPECT_EQ(AccountRules::PBKDF2Hash("secret1", "0123456789012345678901234567890123456789"),
              "C79F2F33DBBC8143E18016F402CD64D10A7EE85C");
}

TEST(AccountRules, JudgeWhatPlayersType) {
    using namespace AccountRules;
    // An empty list of providers admits all domains.
    for (const char* mail : {"ann@example.org", "a.b_c-1+game@example.net", "ben@mueller.de", "x@my-2nd.example.co.uk"})
        EXPECT_TRUE(IsValidEmail(mail, {})) << mail;
    for (const char* mail : {"", "@example.org", "Ann@example.org", "a@b@example.org", "ann@example.", "ann@example",
                             "ann@.org", "ann@-a.org", "a nn@example.org", "ann@example..org"})
        EXPECT_FALSE(IsValidEmail(mail, {})) << mail;
    // A provider is compared with the beginning of the domain: "example." fits example.org and
    // would fit example.net, but not other.org.
    const std::vector<std::string> providers{"example."};
    EXPECT_TRUE(IsValidEmail("ann@example.org", providers) && !IsValidEmail("ann@other.org", providers));
    for (const char* name : {"World", "world", "W0RLD", "WorId", "_Wor1d_"}) EXPECT_TRUE(ReadsAs(name, "World")) << name;
    for (const char* name : {"Worlds", "Word", "Wanda", ""}) EXPECT_FALSE(ReadsAs(name, "World")) << name;
    EXPECT_TRUE(IsValidPassword("my-secret+1") && !IsValidPassword("short") && !IsValidPassword("with blank"));
    // Nothing, a letter, a sign, and a number that doesn't fit into 32 bits.
    for (const char* version : {"", "1.2b", "-1", "99999999999"}) EXPECT_FALSE(VersionNumber(version)) << version;
}

TEST(SignIn, AnswersEachRequestWithItsCode) {
    const LogCapture log;
    TestMaster master;
    // Also checks what holds for each answer: the line is closed exactly when the code is no
    // success, and only a success brings a token, of 64 characters.
    const auto ask = [&](AuthRequestPacket request) {
        Talker& player = master.Player(request);
        EXPECT_EQ(player.ClosedFor.has_value(), !Auth::IsSuccess(player.Auth.Code));
        EXPECT_EQ(player.Auth.Token.size(), Auth::IsSuccess(player.Auth.Code) ? 64u : 0u);
        return player.Auth.Code;
    };
    EXPECT_EQ(ask(SignUpOf("anna")), 101);
    // She is still connected from signing up, and an account can't be signed in twice.
    EXPECT_EQ(ask(LoginOf("anna")), 205);
    EXPECT_EQ(ask(SignUpOf("anna")), 207);
    EXPECT_EQ(ask(SignUpOf("ANNA")), 212);
    AuthRequestPacket request = SignUpOf("berta");
    // Names are taken regardless of case, so "Anna" collides with "anna". The next one, "world",
    // is refused with the same code although nobody has it.
    request.Username = "Anna";
    EXPECT_EQ(ask(request), 207);
    request.Username = "world";
    EXPECT_EQ(ask(request), 207);
    request.Username = "Ann ";
    EXPECT_EQ(ask(request), 214);
    // The faults pile up in one request, which shows the order of the checks. The name is still
    // wrong when the password is reported, and both are wrong when the version is.
    request.EncryptedPassword = "secret1";
    EXPECT_EQ(ask(request), 213);
    request.ClientVersion = 1;
    EXPECT_EQ(ask(request), 202);

    master.Leave(master.Talkers.front());
    // A wrong password and an unknown name get the same code.
    EXPECT_EQ(ask(LoginOf("anna", "secret2")), 203);
    EXPECT_EQ(ask(LoginOf("nobody")), 203);
    EXPECT_EQ(ask(LoginOf("anna")), 100);
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

TEST(SignIn, IsRepeatedByATokenUntilThatIsGivenBack) {
    TestMaster master;
    Talker* anna = &master.Player(SignUpOf("anna"));
    master.Tell(*anna, StaySignedInPacket());
    const std::string token = anna->ReturnToken, session = anna->Auth.Token;
    // Leaves and comes back with the token in the field of the password. The name is deliberately
    // a wrong one, since the token alone has to tell whose account it is. The pointer moves on to
    // the new Talker, which the next call has to sign off.
    const auto comeBack = [&](const std::string& shown) {
        master.Leave(*anna);
        AuthRequestPacket request = LoginOf("somebody else");
        request.Type = AuthRequestType::Return;
        request.EncryptedPassword = shown;
        anna = &master.Player(request);
        return anna->Auth.Code;
    };
    // The token of the session is of a different kind and can't be used for returning.
    EXPECT_EQ(comeBack(session), 203);
    EXPECT_EQ(comeBack(token), 100);
    // Using the token doesn't use it up. Only the packet below, which carries it, gives it back.
    EXPECT_EQ(comeBack(token), 100);
    master.Tell(*anna, StaySignedInPacket{token});
    EXPECT_EQ(comeBack(token), 203);
}

TEST(SignIn, MakesAGuessingAddressWait) {
    TestMaster master(TestMaster::Over::Loopback,
                      {.PasswordCost = 4, .HashingThreads = 0, .NewAccounts = {.Tries = 20, .Seconds = 3600}});
    master.Leave(master.Player(SignUpOf("anna")));
    // Ten wrong passwords, "secret2" to "secret11", are each judged. The eleventh attempt isn't,
    // even though it is right: the code stays 0 and the line is closed with a request to wait.
    for (int i = 0; i < 10; ++i) EXPECT_EQ(master.Player(LoginOf("anna", fmt::format("secret{}", i + 2))).Auth.Code, 203);
    const Talker& right = master.Player(LoginOf("anna"));
    EXPECT_TRUE(right.Auth.Code == 0 && right.ClosedFor->find("in a minute") != std::string::npos);
    master.Run(60);
    EXPECT_EQ(master.Player(LoginOf("anna")).Auth.Code, 100);
    // Signing up with a taken name counts as guessing too: ten answers, then none.
    for (int i = 0; i < 11; ++i) EXPECT_EQ(master.Player(SignUpOf("anna")).Auth.Code, i < 10 ? 207 : 0);
    master.Run(60);
    // Anna and the guests "a" to "s" make 1 + 19 = 20 new accounts, all that the hour allows. The
    // attempts refused above haven't used any of them up, and the next one gets no answer.
    for (int i = 0; i < 19; ++i)
        EXPECT_EQ(master.Player(SignUpOf(fmt::format("guest{}", static_cast<char>('a' + i)))).Auth.Code, 101);
    EXPECT_EQ(master.Player(SignUpOf("guest")).Auth.Code, 0);
}

TEST(Worlds, AreFoundOnTheirServers) {
    TestMaster master;
    Talker &player = master.Player(SignUpOf("anna")), &one = master.GameServer("one"), &two = master.GameServer("two");
    master.Tell(one, InstancesPacket::Of({{"Alpha", 3, 20}, {"Full", 16, 20}}));
    master.Tell(two, InstancesPacket::Of({{"Beta", 1, 5}, {"<b>", 1, 5}, {std::string(1000, 'a'), 1, 5}}));
    // Gives the part after the slash, which is the server's name here. Without a slash find
    // returns npos, and npos + 1 is 0, so a bare answer such as "full" comes back whole.
    const auto where = [&](const std::string& name) {
        master.Tell(player, GetConnectionInfoPacket{name});
        return player.Where.Address.substr(player.Where.Address.find('/') + 1);
    };
    // Full has 16 players and admits nobody. Gamma runs nowhere yet, so it gets a server, and
    // asking again must lead to the same one. Names with control characters or markup get an empty
    // address.
    const std::pair<const char*, const char*> cases[] = {{"Alpha", "one"}, {"Beta", "two"},  {"Full", "full"},
                                                         {"", ""},         {"Gamma", "two"}, {"Gamma", "two"},
                                                         {"a\nb", ""},     {"<i>x</i>", ""}};
    for (const auto& [name, server] : cases) EXPECT_EQ(where(name), server) << name;

    master.Tell(player, GetInstancesPacket());
    // The server's own reports are checked as well: "<b>" and the name with 1000 letters don't get
    // into the list. Gamma isn't there either, as no server has reported it.
    EXPECT_EQ(InstancesPacket::Of(*player.Worlds).JSON,
              InstancesPacket::Of({{"Alpha", 3, 20}, {"Full", 16, 20}, {"Beta", 1, 5}}).JSON);
    master.Leave(two);
    EXPECT_EQ(where("Gamma"), "one");
    EXPECT_EQ(where("Beta"), "one") << "it went with its server";
    master.Tell(player, GetInstancesPacket());
    // Alpha and Full. Worlds that were merely asked for don't count.
    EXPECT_EQ(player.Worlds->size(), 2u);
    // Whoever asks for many worlds takes no place from others.
    for (int i = 0; i < 40; ++i) EXPECT_EQ(where(fmt::format("World {}", i)), "one");
    // A server that reports nothing for half a minute, as after a hang, stays as long as its line does.
    master.Run(32);
    master.Tell(one, InstancesPacket::Of({{"Alpha", 3, 20}}));
    EXPECT_EQ(where("Alpha"), "one");
    master.Tell(player, GetInstancesPacket());
    // A report replaces the server's previous one, so Full is gone.
    EXPECT_EQ(player.Worlds->size(), 1u);
}

TEST(Worlds, CanBeOpenedWhateverAStrangerWithManyAccountsAsksFor) {
    WorldList worlds(8);
    worlds.Add("one", "there");
    // A hundred accounts from one address ask for a world each, far more than the 8 given to the
    // list. The limit must therefore hold for the address too, or the player from another one
    // would find no room.
    for (int account = 1; account <= 100; ++account)
        worlds.AddressFor(fmt::format("World {}", account), account, "10.0.0.1", 0);
    EXPECT_EQ(worlds.AddressFor("New", 101, "10.0.0.2", 0), "there");
}

TEST(Worlds, AreOneForAllWhoLookForOthersAtOnce) {
    WorldList worlds(8);
    worlds.Add("one", "there");
    for (int account = 1; account <= 3; ++account) {
        // Each player proposes a world of his own. The first gets it, as there is nobody to join,
        // and the next ones are sent to him. AddressFor has to be called in between: it makes the
        // world known before a server has reported it.
        const std::string world = worlds.WorldWithOthers(fmt::format("World {}", account), account);
        EXPECT_EQ(world, "World 1");
        worlds.AddressFor(world, account, "10.0.0.1", 0);
    }
    worlds.Report("one", {{"World 1", 16, 0}});
    EXPECT_EQ(worlds.WorldWithOthers("World 4", 4), "World 4") << "the other one is full";
}

// Their houses lie there.
TEST(Worlds, OpenOnTheSameServerWheneverTheyDo) {
    // Gives the server of each of the 30 worlds, in order, with a fresh list every time, so
    // nothing is remembered from one call to the next.
    const auto openAll = [](std::vector<std::string> servers) {
        WorldList worlds(100);
        for (const std::string& server : servers) worlds.Add(server, server);
        std::vector<std::string> places;
        for (int world = 0; world < 30; ++world)
            places.push_back(worlds.AddressFor(fmt::format("World {}", world), world + 1, "10.0.0.1", 0));
        return places;
    };
    const std::vector<std::string> places = openAll({"one", "two", "three"}), fewer = openAll({"three", "one"});
    // The second list lacks "two" and got its servers in another order. Only worlds that were on
    // "two" may move. Choosing by position or by the number of servers would move others too.
    for (size_t i = 0; i < places.size(); ++i) EXPECT_TRUE(places[i] == fewer[i] || places[i] == "two");
    // An even share would be 10 of 30. More than 4 shows that no server is left nearly empty.
    for (const char* server : {"one", "two", "three"}) EXPECT_GT(std::ranges::count(places, server), 4) << server;
}

TEST(Worlds, StayInTheListOfWhoHasBuiltThere) {
    TestMaster master;
    Talker &anna = master.Player(SignUpOf("anna")), &bert = master.Player(SignUpOf("bert"));
    master.GameServer("two");  // which would open "Gamma" if nobody had built there
    // The server connects afresh and reports its running world together with all houses it knows,
    // as after a restart.
    const auto returnWith = [&](const std::vector<HouseInfo>& houses) -> Talker& {
        Talker& one = master.GameServer("one");
        master.Tell(one, InstancesPacket::Of({{"Alpha", 1, 5}}, {.AreAll = true, .Houses = houses}));
        return one;
    };
    const auto listOf = [&](Talker& player) {
        master.Tell(player, GetInstancesPacket());
        std::string all;
        for (const InstanceInfo& each : *player.Worlds) all += fmt::format("{} {} ", each.uniqueName, each.houseSeenAt);
        return all;
    };
    const auto whereIsGamma = [&] {
        master.Tell(anna, GetConnectionInfoPacket{"Gamma"});
        return anna.Where.Address.substr(anna.Where.Address.find('/') + 1);
    };
    const int32_t hers = master.NumberOf("anna"), his = master.NumberOf("bert");
    const std::vector<HouseInfo> houses{{"Alpha", hers, 100}, {"Gamma", hers, 200}, {"Gamma", his, 50}};
    Talker* one = &returnWith(houses);
    // Alpha comes first because it is running, although the house in Gamma was seen later. Each
    // player gets only the times of his own houses, and 0 where he has none, as Bert in Alpha.
    EXPECT_EQ(listOf(anna), "Alpha 100 Gamma 200 ");
    EXPECT_EQ(listOf(bert), "Alpha 0 Gamma 50 ");
    // Gamma isn't running anywhere, but the houses tie it to the server that has them.
    EXPECT_EQ(whereIsGamma(), "one");

    master.Leave(*one);
    // Now neither world runs, so the one seen last leads: 200 before 100.
    EXPECT_EQ(listOf(anna), "Gamma 200 Alpha 100 ");
    EXPECT_EQ(whereIsGamma(), "away") << "the other server would show her empty ground";
    // After ten minutes the absent server's houses are given up, and Gamma may open on the other
    // one.
    master.Run(600);
    EXPECT_EQ(listOf(anna), "");
    EXPECT_EQ(whereIsGamma(), "two");
    one = &returnWith(houses);
    EXPECT_EQ(listOf(anna), "Alpha 100 Gamma 200 ");
    // Without AreAll the report holds only changes. A time of 0 removes the house, and 300
    // replaces the 100 of Alpha.
    master.Tell(*one, InstancesPacket::Of({}, {.Houses = {{"Gamma", hers, 0}, {"Alpha", hers, 300}}}));
    EXPECT_EQ(listOf(anna), "Alpha 300 ");
}

// The account's token goes to a game server, which asks for the account and writes it.
struct Accounts : testing::Test {
    // The members are made in this order: the log listens before the master starts, and the player
    // needs a running master.
    LogCapture log;
    TestMaster master;
    Talker* player = &master.Player(SignUpOf("anna"));
    std::string token = player->Auth.Token;
    const int32_t anna = master.NumberOf("anna");

    // Returns the account's number, 0 if the token is refused, or -1 if there is no answer yet.
    // Taking the answers out keeps an old one from being mistaken for the next.
    int IdFor(Talker& server, const std::string& shown) {
        master.Tell(server, AccountDataRequestPacket{shown});
        return server.Accounts.empty() ? -1 : std::exchange(server.Accounts, {}).back().Id;
    }
};

TEST_F(Accounts, AreWrittenByTheServerThatTheyPlayOn) {
    Talker &one = master.GameServer("one"), &two = master.GameServer("two");
    EXPECT_EQ(IdFor(one, token + "0"), 0);
    EXPECT_EQ(IdFor(one, token), anna);
    // The account belongs to the first server that has shown the token. A second one is refused as
    // long as that lasts.
    EXPECT_EQ(IdFor(two, token), 0);
    master.Tell(one, SaveInventoryPacket{anna, "a hat"}, AccountDataResponsePacket{.Id = anna, .Funds = 50, .Nutrition = 7});
    // Server two doesn't have the account. Its writing is answered but changes nothing, as the
    // funds of 50 show further down, and its message that she left doesn't free her either.
    master.Tell(two, AccountDataResponsePacket{.Id = anna, .Funds = 5000}, AccountLeftPacket{anna});
    EXPECT_TRUE(one.Accounts.back().Id == anna && two.Accounts.back().Id == anna);  // both are settled
    master.Leave(*player);
    // Her own line is closed, but she still plays on server one, so she can't sign in again before
    // that server lets her go.
    EXPECT_EQ(master.Player(LoginOf("anna")).Auth.Code, 205);

    master.Tell(one, AccountLeftPacket{anna});
    const Auth again = master.Player(LoginOf("anna")).Auth;
    EXPECT_EQ(again.Code, 100);
    // A new sign-in makes the old token worthless.
    EXPECT_EQ(IdFor(two, token), 0);
    token = again.Token;
    // Told directly and not by IdFor, which would take away the answer whose funds are read next.
    master.Tell(two, AccountDataRequestPacket{token});
    EXPECT_TRUE(two.Accounts.back().Funds == 50 && two.Accounts.back().Nutrition == 7 && two.Accounts.back().Token == token);
    master.Tell(two, GetInventoryPacket{anna});
    EXPECT_EQ(two.Slots, "a hat");
}

TEST_F(Accounts, SurviveAKilledMaster) {
    EXPECT_EQ(IdFor(master.GameServer("one"), token), anna);
    for (int kill = 1; kill <= 20; ++kill) {
        master.Kill();
        master.Run(0.1f);
        // The Talkers end here, and with them player. Only the token is used from now on, and it
        // has to outlive the master.
        master.Den.Do([&] { master.Talkers.clear(); });
        master.Start();
        // Another server has to wait for the first one, which still has the player.
        Talker& two = master.GameServer("two");
        // No answer yet, rather than a refusal: the master knows that the account was on another
        // server and gives that one time to return.
        EXPECT_EQ(IdFor(two, token), -1);
        Talker& one = master.Connect(SecretOfGameServers);
        // Everything goes out at once, with the request for the account ahead of the report of the
        // worlds. So the server is back together with its player.
        master.Tell(one, ConnectionInfoPacket{"game.example.org:5230/one"}, AccountDataRequestPacket{token},
                    AccountDataResponsePacket{.Id = anna, .Funds = kill}, InstancesPacket::Of({}));
        // The first answer holds what was saved before the kill: the funds of a new account in the
        // first pass, then kill - 1. The second answer confirms the writing of this pass.
        ASSERT_TRUE(one.Accounts.size() == 2 && one.Accounts[0].Funds == (kill == 1 ? Account().Funds : kill - 1) &&
                    one.Accounts[1].Id == anna);
        EXPECT_EQ(two.Accounts.back().Id, 0);
    }
    // One that doesn't return loses him after a while, and one that returns without him at once.
    master.Kill();
    master.Start();
    // Server one stays away this time. Five seconds are enough for the master to stop waiting for
    // it.
    master.Run(5);
    Talker& two = master.GameServer("two");
    EXPECT_EQ(IdFor(two, token), anna);
    // The same server connects again without asking for her account, which frees it for server
    // three at once.
    master.GameServer("two");
    EXPECT_EQ(IdFor(master.GameServer("three"), token), anna);
}

// As on a full disk: nothing can be written for a while.
TEST_F(Accounts, AreKeptOnceTheDatabaseCanBeWrittenAgain) {
    Talker& one = master.GameServer("one");
    EXPECT_EQ(IdFor(one, token), anna);
    const std::string newToken = master.Player(SignUpOf("bert")).Auth.Token;
    Store other(master.Folder + "/worldmaster.db");
    // The open transaction on a second connection keeps the master from writing until the block
    // ends.
    other.Transaction([&] {
        master.Tell(one, SaveInventoryPacket{anna, "a hat"}, AccountDataResponsePacket{.Id = anna, .Funds = 50});
        // The server is told which account wasn't kept, instead of getting a confirmation.
        EXPECT_EQ(one.NotKept, std::vector<int32_t>{anna});
        EXPECT_TRUE(one.Accounts.empty());
        const Talker& guest = master.Player(SignUpOf("carl"));
        EXPECT_NE(guest.ClosedFor.value_or("").find("can't keep accounts"), std::string::npos);
        EXPECT_EQ(IdFor(one, newToken), -1) << "it is asked for until he gives up";
        // This can't be written now either. The master has to remember it, or she couldn't sign in
        // below.
        master.Tell(one, AccountLeftPacket{anna});
    });
    master.Run(1.5f);
    // The request that got no answer during the transaction is answered now, without being sent
    // again.
    EXPECT_EQ(one.Accounts.back().Id, master.NumberOf("bert"));
    master.Leave(*player);
    EXPECT_EQ(master.Player(LoginOf("anna")).Auth.Code, 100) << "she has left";
    // Several things went wrong during the outage, but it is logged as an error only once.
    EXPECT_EQ(log.Count(LogLevel::Error), 1);
}

TEST_F(Accounts, LeaveNoSecretsOnTheDisk) {
    IdFor(master.GameServer("one"), token);
    const std::string hash = LoginOf("anna").EncryptedPassword;
    // Goes through all files in the folder, so that whatever the database writes beside its main
    // file is searched too. The hash that the client sends must not appear either, as it is all
    // that is needed to sign in.
    for (const auto& entry : std::filesystem::directory_iterator(master.Folder)) {
        std::ifstream file(entry.path(), std::ios::binary);
        const std::string bytes(std::istreambuf_iterator<char>(file), {});
        for (const std::string& secret : {token, hash, std::string("secret1")}) EXPECT_EQ(bytes.find(secret), bytes.npos);
    }
    for (const LogLine& line : log.Lines())
        EXPECT_TRUE(line.Text.find(token) == std::string::npos && line.Text.find(hash) == std::string::npos);
}

// The keeper of the server has put something else into the database.
TEST_F(Accounts, WithoutSenseAreRefusedAlone) {
    const std::string other = master.Player(SignUpOf("bert")).Auth.Token;
    Talker& one = master.GameServer("one");
    Store database(master.Folder + "/worldmaster.db");
    // Text in a column of numbers, and next a byte that is no valid UTF-8. Each time only this
    // account is refused, with one error in the log.
    database.Run("UPDATE players SET funds = 'a lot' WHERE id = ?", {int64_t{anna}});
    EXPECT_EQ(IdFor(one, token), 0);
    database.Run("UPDATE players SET funds = 70, slots = x'ff' WHERE id = ?", {int64_t{anna}});
    EXPECT_EQ(IdFor(one, token), 0);
    EXPECT_EQ(log.Count(LogLevel::Error), 2);
    EXPECT_EQ(IdFor(one, other), master.NumberOf("bert"));
    database.Run("UPDATE players SET slots = '' WHERE id = ?", {int64_t{anna}});
    // The refusals haven't spent the token: once the row makes sense again, the same one works.
    EXPECT_EQ(IdFor(one, token), anna);
}

// Their houses are found by both.
TEST_F(Accounts, KeepTheirNameAndNeverGetTheNumberOfOneThatWasLost) {
    // Stopped before copying, so that the copy is complete and no open database is replaced later.
    master.Stop();
    const std::string file = master.Folder + "/worldmaster.db", copy = master.Folder + "/copy";
    std::filesystem::copy(file, copy);
    master.Start();
    master.Player(SignUpOf("bert"));
    const int32_t bert = master.NumberOf("bert");
    master.Stop();
    // Bert signed up after the copy was made, so the restored database doesn't know his number.
    // Simply counting on from its last row would give it to Carl, together with the houses that
    // game servers keep under it.
    std::filesystem::rename(copy, file);
    master.Start();
    master.Player(SignUpOf("carl"));
    EXPECT_NE(master.NumberOf("carl"), bert);
    EXPECT_EQ(master.NumberOf("anna"), anna);

    Store store("");
    const std::string name = AccountStore(store, "the first key").Name();
    // The name stays with the database and doesn't depend on the key.
    EXPECT_EQ(AccountStore(store, "another key").Name(), name);
}

TEST(Liar, GetsNothingFromTheMaster) {
    // Static because the lambdas below become plain function pointers and so can't capture
    // anything. It is set before the first lie is told.
    static int32_t anna;
    struct Lie {
        const char* What;
        bool IsSignedIn;
        void (*Tell)(Talker& liar);
    };
    const Lie lies[] = {
        {"asks for the list before it is in", false, [](Talker& liar) { liar.Say(GetInstancesPacket()); }},
        {"asks for an account", true, [](Talker& liar) { liar.Say(AccountDataRequestPacket{liar.Auth.Token}); }},
        {"writes its account", true, [](Talker& liar) { liar.Say(AccountDataResponsePacket{.Id = anna, .Funds = 1000}); }},
        {"reads another's slots", true, [](Talker& liar) { liar.Say(GetInventoryPacket{anna}); }},
        {"writes its slots", true,
         [](Talker& liar) {
             liar.Say(SaveInventoryPacket{anna, "a tank"});
         }},
        {"reports a world", true,
         [](Talker& liar) {
             liar.Say(InstancesPacket::Of({{"Mine", 1, 1}}));
         }},
        {"poses as a game server", true, [](Talker& liar) { liar.Say(ConnectionInfoPacket{"evil.example.org:1/key"}); }},
        {"shows a second key", true, [](Talker& liar) { liar.Messages.Send(ConnectMessage{SecretOfGameServers}); }},
        {"signs in twice", true, [](Talker& liar) { liar.Say(LoginOf("anna")); }},
        {"names a text longer than its packet", true,
         [](Talker& liar) {
             MasterDatagram datagram = MasterDatagram::Of(GetConnectionInfoPacket{"Alpha"});
             // Changed after packing, because Of writes lengths that fit.
             datagram.Content[11] = 0x7F;
             liar.Messages.Send(datagram);
         }},
        {"names a world with 10,000 letters", true,
         [](Talker& liar) { liar.Say(GetConnectionInfoPacket{std::string(10'000, 'a')}); }},
        {"sends an unknown packet", true, [](Talker& liar) { liar.Messages.Send(MasterDatagram{Bytes(9, 100)}); }},
        {"floods", true,
         [](Talker& liar) {
             for (int i = 0; i < 500; ++i) liar.Say(GetConnectionInfoPacket());
         }},
    };
    const LogCapture log;
    TestMaster master;
    Talker &player = master.Player(SignUpOf("anna")), &server = master.GameServer("one");
    anna = master.NumberOf("anna");
    // The server holds Anna's account from here on, so the lies about it concern an account in
    // use.
    master.Tell(server, AccountDataRequestPacket{player.Auth.Token});
    EXPECT_TRUE(master.Connect("guessed").ClosedFor);
    // Creates the account that the liars sign in with, and leaves it free for the first of them.
    master.Leave(master.Player(SignUpOf("liar")));
    for (const Lie& lie : lies) {
        SCOPED_TRACE(lie.What);
        Talker& liar = lie.IsSignedIn ? master.Player(LoginOf("liar")) : master.Connect(master.KeyOfPlayers());
        EXPECT_EQ(liar.Auth.Code, lie.IsSignedIn ? 100 : 0);
        master.Den.Do([&] { lie.Tell(liar); });
        master.Run(0.2f);
        // Every lie costs the connection and brings no list, no slots and no account.
        EXPECT_TRUE(liar.ClosedFor && !liar.Worlds && !liar.Slots && liar.Accounts.empty());
        master.Leave(liar);
    }
    // The server may ask again for an account that it has. The answer shows the funds and slots of
    // a new account, so none of the lies has been written.
    master.Tell(server, AccountDataRequestPacket{player.Auth.Token}, GetInventoryPacket{anna});
    EXPECT_TRUE(server.Accounts.back().Funds == Account().Funds && server.Slots->empty() && !player.ClosedFor);
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

// Mutations of all that players and game servers say, from both.
TEST(Liar, CannotHarmTheMasterByMutations) {
    const LogCapture log;
    TestMaster master;
    Talker &honest = master.Player(SignUpOf("anna")), &server = master.GameServer("one");
    master.Leave(master.Player(SignUpOf("liar")));
    master.Tell(server, AccountDataRequestPacket{honest.Auth.Token});
    const int32_t id = master.NumberOf("liar");
    // Valid datagrams to start from, with the liar's own number, so that many get past the first
    // checks.
    const Bytes seeds[] = {MasterDatagram::Of(LoginOf("liar"), GetInstancesPacket()).Content,
                           MasterDatagram::Of(GetConnectionInfoPacket{"Alpha"}, GetInstancesPacket()).Content,
                           MasterDatagram::Of(AccountDataRequestPacket{"token"}, GetInventoryPacket{id}).Content,
                           MasterDatagram::Of(SaveInventoryPacket{id, "a hat"}, AccountDataResponsePacket{.Id = id}).Content,
                           MasterDatagram::Of(InstancesPacket::Of({{"Beta", 1, 1}}), AccountLeftPacket{id}).Content};
    RandomGenerator random(3);
    for (int visit = 0; visit < 300; ++visit) {
        // Every third visit is made as a game server, whose packets are taken more seriously, and
        // the others as a player.
        Talker& liar = visit % 3 == 0 ? master.GameServer("two") : master.Player(LoginOf("liar"));
        master.Den.Do([&] {
            for (int i = 0; i < 20; ++i) {
                MasterDatagram datagram{seeds[random.NextInt(0, std::size(seeds))]};
                // With exclusive bounds there are 0 to 2 changed bytes, so about a third of the
                // datagrams keep their content. The first byte is never changed. One in four is
                // then cut short, possibly to nothing.
                for (int changes = random.NextInt(0, 3); changes > 0; --changes) {
                    datagram.Content[random.NextInt(1, static_cast<int>(datagram.Content.size()))] =
                        static_cast<uint8_t>(random.NextUInt());
                }
                if (random.NextInt(0, 4) == 0)
                    datagram.Content.resize(random.NextInt(0, static_cast<int>(datagram.Content.size())));
                liar.Messages.Send(datagram);
            }
        });
        master.Run(0.05f);
        master.Leave(liar);
        // The honest server goes on reporting between the visits.
        if (visit % 20 == 0) master.Tell(server, InstancesPacket::Of({}));
    }
    master.Tell(honest, GetConnectionInfoPacket{"Alpha"});
    master.Tell(server, AccountDataRequestPacket{honest.Auth.Token});
    // The second server has left with its last visit, so a new world can only open on "one".
    // Anna's account is still there too, and the master has logged no error.
    EXPECT_TRUE(honest.Where.Address.ends_with("/one")) << honest.Where.Address;
    EXPECT_EQ(server.Accounts.back().Username, "anna");
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

}  // namespace
}  // namespace game
