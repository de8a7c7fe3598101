/*
 * Tests the master server that sends searching players to games, mostly through scripted
 * connections. A host registers a game, joins it and reports over the side channel that it serves;
 * only then can a search be answered with it. Tell sends messages over a connection, Post sends a
 * report, and Run lets time pass for the limits on waiting and silence. Several tests also write
 * addresses into the server's records through Games(), since their connections come from one
 * machine. The last tests cover reports over HTTP, the text form of a server's address, and
 * encryption.
 */
#include "game/matchmaking/side/Encryption.h"
#include "tests/game/matchmaking/MatchFuzzer.h"

namespace game {
namespace {

using Registration = GameServerRegistrationMessage;
using Search = GameServerAvailabilityRequestMessage;
using Join = GameServerPlayerJoinedServerRequestMessage;
using Left = GameServerPlayerLeftServerRequestMessage;
using ReadyUp = GameServerPlayerReadiedUpMessageRequest;
using ReadyCheck = GameServerPlayerReadyCheckMessageRequest;

struct MatchMasterServer : testing::Test {
    LogCapture log;
    TestMatch match;

    // Registers a game of eight, joins it as its host, and says that it serves.
    MatchTalker& Host(const std::string& game, const std::string& player) {
        MatchTalker& host = match.Connect();
        match.Tell(host, Registration{game, 8, "10.0.0.1"}, Join{game, "10.0.0.1", 0, player, true});
        match.Post({player, PlayerActions::PlayerBeganHosting, game});
        return host;
    }
    // The game that a newcomer is sent to; empty for none.
    std::string Offer() {
        MatchTalker& guest = match.Connect();
        match.Tell(guest, Search());
        // An answer without an address gives an empty text and silence gives another, so a test
        // can tell being sent to open a game from being kept waiting.
        const std::string offered = guest.Offer ? guest.Offer->GameServerAddress.value_or("") : "no answer yet";
        match.Leave(guest);
        return offered;
    }
};

TEST_F(MatchMasterServer, OffersTheFirstGameThatServesAndHasRoom) {
    MatchTalker& ann = match.Connect();
    match.Tell(ann, Registration{"One", 8, "10.0.0.1"}, Join{"One", "10.0.0.1", 0, "ann", true});
    EXPECT_TRUE(ann.IsHost && ann.Joined->PlayerJoinedSuccessful && ann.Joined->ServerAddress == "10.0.0.1" && ann.Pushes == 1);
    EXPECT_EQ(Offer(), "");
    match.Post({"ann", PlayerActions::PlayerBeganHosting, "One"});
    Host("Two", "bert");
    EXPECT_EQ(Offer(), "One");
    // Ann is in One herself, so her search leads past it to Two.
    match.Tell(ann, Search());
    EXPECT_EQ(ann.Offer->GameServerAddress, "Two");
    EXPECT_EQ(ann.Offer->GameServerPort, match.Address.Server.Port);

    std::vector<MatchTalker*> guests;
    // Ann and seven guests make eight, which fills One; a single farewell brings it down to 7 and
    // back on offer.
    for (int i = 0; i < 7; ++i) match.Tell(*guests.emplace_back(&match.Connect()), Join{"One", "", 0, "guest", false});
    EXPECT_EQ(Offer(), "Two");
    match.Tell(*guests.front(), Left{"One", "guest"});
    EXPECT_EQ(Offer(), "One");
    EXPECT_EQ(match.Games()[0].CurrentPlayers(), 7);

    MatchTalker& lost = match.Connect();
    match.Tell(lost, Join{"Three", "", 0, "lost", false});
    EXPECT_TRUE(!lost.Joined->PlayerJoinedSuccessful && lost.Joined->ServerAddress == "" && lost.Pushes == 1);
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

// Ann, on this machine, has invited Bert, who was quicker.
TEST_F(MatchMasterServer, LetsTheInviterHost) {
    MatchTalker& bert = Host("One", "bert");
    match.Home.Do([] { Stage::Current().FindFirst<NewMasterServer>()->isOfInviter = true; });
    GameServerInfo& game = match.Games()[0];
    game.RegisteredFrom = "10.0.0.9";
    game.PlayersThere = 4;
    EXPECT_EQ(Offer(), "One") << "enough are together";
    game.PlayersThere = 3;
    EXPECT_EQ(Offer(), "") << "she opens one";
    // Bert is in One already and is kept there until Ann's game serves; then his next search moves
    // him.
    match.Tell(bert, Search());
    EXPECT_EQ(bert.Offer->GameServerAddress, "One");
    Host("Two", "ann");
    match.Tell(bert, Search());
    EXPECT_EQ(bert.Offer->GameServerAddress, "Two") << "with those who have come to him";
    EXPECT_EQ(Offer(), "Two");
}

TEST_F(MatchMasterServer, TakesUpANearlyFullGameWhenItHasStartedAnew) {
    const auto report = [&](const std::string& player, PlayerActions action, int players) {
        return match.Post({player, action, "One", players}).Status;
    };
    // The server has no record of One and answers 404, but the report still tells it that a game
    // with 7 players may register again, so the next search is held back.
    EXPECT_EQ(report("ann", PlayerActions::PlayerBeganHosting, 7), 404);
    MatchTalker &ann = match.Connect(), &guest = match.Connect();
    match.Tell(guest, Search());
    EXPECT_FALSE(guest.Offer) << "it waits for the game that comes back";
    match.Tell(ann, Registration{"One", 8, "10.0.0.1"}, Join{"One", "10.0.0.1", 0, "ann", true});
    EXPECT_EQ(report("ann", PlayerActions::PlayerBeganHosting, 7), 200);
    EXPECT_TRUE(guest.Offer && guest.Offer->GameServerAddress == "One");
    // The 7 reported and this guest make 8, so One is full even before his arrival is reported.
    match.Tell(guest, Join{"One", "", 0, "guest", false});
    EXPECT_NE(Offer(), "One");
    report("guest", PlayerActions::PlayerJoined, 8);
    EXPECT_NE(Offer(), "One");
    // The reported number counts here, not the name, which belongs to nobody the server knows.
    report("somebody from before", PlayerActions::PlayerLeft, 7);
    EXPECT_EQ(Offer(), "One");
}

TEST_F(MatchMasterServer, KnowsWhoIsReady) {
    MatchTalker& ann = Host("One", "ann");
    match.Tell(ann, ReadyCheck{"One"});
    EXPECT_TRUE(!ann.Check->AllPlayersReady && !ann.Check->EnoughPlayersToStart);
    // Each request turns readiness over, so three of them leave Ann ready. The one for Two, which
    // doesn't exist, adds no answer.
    match.Tell(ann, ReadyUp{"ann", "One"}, ReadyUp{"ann", "One"}, ReadyUp{"ann", "One"}, ReadyUp{"ann", "Two"});
    EXPECT_EQ(ann.Ready, (std::vector{true, false, true}));
    for (const char* name : {"bert", "carl", "dora"}) {
        MatchTalker& guest = match.Connect();
        match.Tell(guest, Join{"One", "", 0, name, false}, ReadyUp{name, "One"});
    }
    match.Tell(ann, ReadyCheck{"One"});
    EXPECT_TRUE(ann.Check->AllPlayersReady && ann.Check->EnoughPlayersToStart);
}

// Friends who press at the same time: one opens a game, and the others wait for it.
TEST_F(MatchMasterServer, SendsThoseWhoSearchAtOnceToOneGame) {
    MatchTalker &ann = match.Connect(), &bert = match.Connect(), &carl = match.Connect();
    match.Run(0.1f);
    match.Den.Do([&] {
        // All three go out in one step; with Tell, each would have its answer before the next one
        // asks.
        for (MatchTalker* one : {&ann, &bert, &carl}) one->Messages.Send(Search());
    });
    match.Run(1);
    EXPECT_TRUE(ann.Offer && !ann.Offer->IsHostAvailable && !bert.Offer && !carl.Offer);
    match.Tell(ann, Registration{"One", 8, "10.0.0.1"}, Join{"One", "10.0.0.1", 0, "ann", true});
    match.Post({"ann", PlayerActions::PlayerBeganHosting, "One"});
    match.Run(0.1f);
    EXPECT_TRUE(bert.Offer->GameServerAddress == "One" && carl.Offer->GameServerAddress == "One");
    // Whoever should open one and doesn't holds the others up for five seconds.
    match.Tell(ann, Left{"One", "ann"});
    // This guest is told to open a game and leaves without doing so, which makes it the one that
    // Dora has to wait for.
    EXPECT_EQ(Offer(), "");
    MatchTalker& dora = match.Connect();
    match.Tell(dora, Search());
    match.Run(4.5f);
    EXPECT_FALSE(dora.Offer);
    match.Run(0.5f);
    EXPECT_TRUE(dora.Offer && !dora.Offer->IsHostAvailable);
}

// He asks seven times, on one connection and on seven, and never opens or joins a game.
TEST_F(MatchMasterServer, PartsNoFriendsForAStranger) {
    MatchTalker& ann = match.Connect();
    match.Tell(ann, Search());
    EXPECT_TRUE(ann.Offer && !ann.Offer->IsHostAvailable);  // she opens one
    MatchTalker& stranger = match.Connect();
    // However often he asks, Bert has to go on waiting for Ann's game and must not be told to open
    // another.
    for (int i = 0; i < 7; ++i) match.Tell(stranger, Search());
    MatchTalker& bert = match.Connect();
    match.Tell(bert, Search());
    EXPECT_FALSE(bert.Offer);
    match.Tell(ann, Registration{"One", 8, "10.0.0.1"}, Join{"One", "10.0.0.1", 0, "ann", true});
    match.Post({"ann", PlayerActions::PlayerBeganHosting, "One"});
    EXPECT_TRUE(bert.Offer && bert.Offer->GameServerAddress == "One");

    // Places that are taken and not used count for a while, and then no more.
    std::vector<MatchTalker*> ghosts;
    for (int i = 0; i < 7; ++i) match.Tell(*ghosts.emplace_back(&match.Connect()), Join{"One", "", 0, "ghost", false});
    for (GameServerInfo& game : match.Games()) {
        // The connections share one address, so the ghosts are given one that differs from the
        // host's.
        for (PlayerServerInfo& player : game.Players) player.Address = player.IsHost ? "10.0.0.1" : "10.0.0.2";
    }
    EXPECT_EQ(Offer(), "");
    match.Run(6);
    EXPECT_EQ(Offer(), "One");
}

TEST_F(MatchMasterServer, OffersNoGameThatNobodyReaches) {
    Host("One", "ann");
    Host("Two", "bert");
    const auto lose = [&](const std::string& address) {
        match.Tell(match.Connect(), Join{"One", "", 0, "lost", false});
        match.Games()[0].Players.back().Address = address;
        match.Run(6);
    };
    match.Games()[1].RegisteredFrom = "10.0.0.9";
    lose("10.0.0.2");
    lose("10.0.0.2");  // one stranger alone takes no game off the list of others
    EXPECT_EQ(Offer(), "One");
    lose("10.0.0.3");
    EXPECT_EQ(Offer(), "Two");
}

TEST_F(MatchMasterServer, ForgetsWhoIsNotHeardOf) {
    MatchTalker& ann = Host("One", "ann");
    match.Leave(ann);  // she serves the game by now
    // Fifty seconds without a connection: reports five seconds apart are enough to keep the game.
    for (int i = 0; i < 10; ++i) match.Run(5), match.Post({"ann", PlayerActions::PlayerBeganHosting, "One"});
    MatchTalker &bert = match.Connect(), &carl = match.Connect();
    match.Tell(bert, Join{"One", "", 0, "bert", false});
    match.Tell(carl, Join{"One", "", 0, "carl", false});
    // Bert reports his arrival and Carl doesn't, so 16 seconds later Bert still counts beside Ann,
    // although his connection is gone.
    match.Post({"bert", PlayerActions::PlayerJoined, "One"});
    EXPECT_EQ(match.Games()[0].CurrentPlayers(), 3);
    match.Leave(bert);
    for (int i = 0; i < 4; ++i) match.Run(4), match.Post({"ann", PlayerActions::PlayerBeganHosting, "One"});
    EXPECT_EQ(match.Games()[0].CurrentPlayers(), 2);  // Carl has never arrived
    match.Post({"ann", PlayerActions::PlayerLeft, "One"});
    EXPECT_EQ(Offer(), "");  // its host has left
    // Nobody reports any longer, and after 16 seconds of silence the game is removed.
    match.Run(16);
    EXPECT_TRUE(match.Games().empty());
}

TEST_F(MatchMasterServer, LetsNobodyTouchAStrangersGame) {
    Host("One", "ann");
    MatchTalker& guest = match.Connect();
    match.Tell(guest, Join{"One", "", 0, "bert", false});
    const auto isAsBefore = [&] {
        const GameServerInfo& game = match.Games().at(0);
        return game.CurrentPlayers() == 2 && !game.Players[0].PlayerReady && Offer() == "One";
    };
    MatchTalker& liar = match.Connect();
    // Each farewell gets a reply, even the one for a name that nobody has, but none of them
    // removes a player. The request in Ann's name is answered with false and leaves her as she
    // was.
    match.Tell(liar, Left{"One", "ann"}, Left{"One", "bert"}, Left{"One", "nobody"}, ReadyUp{"ann", "One"});
    EXPECT_TRUE(liar.Goodbyes == 3 && liar.Ready == std::vector{false} && isAsBefore());
    match.Home.Do([&] {
        // Goes straight to the receiver, so that the reports can carry another address than the
        // host's. The range includes numbers that are no action, such as 7, which has to be
        // logged.
        MasterServerReceiver& receiver = *Stage::Current().FindFirst<MasterServerReceiver>();
        for (int action = -1; action < 8; ++action)
            receiver.HandlePlayerAction({"ann", static_cast<PlayerActions>(action), "One"}, "127.0.0.2");
    });
    EXPECT_TRUE(isAsBefore());
    EXPECT_TRUE(log.Contains("There was an issue with the action : 7 : passed to the server"));
    // Eight names over one connection take a single place: Ann, Bert and one liar make 3.
    for (int i = 0; i < 8; ++i) match.Tell(liar, Join{"One", "", 0, fmt::format("liar{}", i), false});
    EXPECT_EQ(match.Games()[0].CurrentPlayers(), 3);

    match.Tell(liar, Registration{std::string(65, 'a'), 8, ""});
    EXPECT_EQ(liar.ClosedFor, "a name is too long");
    MatchTalker& named = match.Connect();
    match.Tell(named, Registration{"Far", 8, "slow.example.org"});
    EXPECT_EQ(named.ClosedFor, "its address is no IPv4 address");
    for (const int32_t players : {-1, 0, 17, INT32_MAX}) {
        MatchTalker& host = match.Connect();
        match.Tell(host, Registration{"Vast", players, ""});
        EXPECT_EQ(host.ClosedFor, "a game takes 1 to 16 players");
    }
    MatchTalker& founder = match.Connect();
    // The line break reaches the log in escaped form, so a name can't begin a line of its own
    // there.
    match.Tell(founder, Registration{"a\nerror: b", 8, ""});
    EXPECT_TRUE(log.Contains("game server: a\\u000aerror: b with"));
    // One, the founder's first game and these 31 make 33 from one address, so the last is refused.
    for (int i = 0; i < 31; ++i) match.Tell(founder, Registration{std::to_string(i), 8, ""});
    EXPECT_EQ(founder.ClosedFor, "one address can't have more than 32 games");
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

// He plays under the host's name and leaves, and gives a game of his own the name of hers.
TEST_F(MatchMasterServer, KeepsAGameOnOfferWhoeverPosesAsItsHost) {
    Host("One", "ann");
    match.Tell(match.Connect(), Join{"One", "", 0, "bert", false});
    // A second Ann, who is no host. The report that follows must not be taken for the host's
    // departure, or One would go off offer.
    match.Tell(match.Connect(), Join{"One", "", 0, "ann", false});
    match.Post({"ann", PlayerActions::PlayerLeft, "One"});
    EXPECT_EQ(Offer(), "One");

    match.Tell(match.Connect(), Registration{"Two", 8, "10.0.0.2"});
    // Puts the impostor's game first in the list, where a search by name alone would find it
    // before Ann's.
    std::ranges::reverse(match.Games());
    match.Games()[0].ServerName = "One";
    MatchTalker& guest = match.Connect();
    match.Tell(guest, Join{"One", "", 0, "carl", false});
    EXPECT_EQ(guest.Joined->ServerAddress, "10.0.0.1");
}

// The benchmark goes on for two minutes.
TEST(MatchMasterAmongLiars, KeepsAGameOnOffer) {
    const LogCapture log;
    TestMatch match(TestNetwork::Over::Sockets);
    MatchTalker &host = match.Connect(), &guest = match.Connect();
    match.Tell(host, Registration{"One", 8, "10.0.0.1"}, Join{"One", "10.0.0.1", 0, "ann", true});
    match.Post({"ann", PlayerActions::PlayerBeganHosting, "One"});
    // The optional lets the fuzzer be destroyed inside Den's Do, where its frames run as well. A
    // fixed seed keeps its choices the same from run to run.
    std::optional<MatchFuzzer> fuzzer(std::in_place, match.Address, "One", "ann", /*seed=*/1);
    for (int frame = 0; frame < 300; ++frame) match.Den.Do([&] { fuzzer->Frame(); }), match.Frame();
    // Without this the test would pass even if the fuzzer had sent next to nothing.
    EXPECT_TRUE(fuzzer->Messages > 100 && fuzzer->Datagrams > 100 && fuzzer->Reports > 100);
    match.Den.Do([&] { fuzzer.reset(); });
    match.Tell(guest, Search());
    EXPECT_TRUE(guest.Offer && guest.Offer->GameServerAddress == "One" && match.Games()[0].CurrentPlayers() == 1);
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

TEST_F(MatchMasterServer, HearsReportsOverHttp) {
    // The space before each colon is part of the expected text, and the action is written as its
    // number.
    EXPECT_EQ((PlayerActionData{"ann", PlayerActions::PlayerBeganHosting, "G1"}.Write()),
              R"({"playerName" :"ann", "playerAction" :3, "serverName" :"G1"})");
    EXPECT_EQ(match.Post({"a \"b\"", PlayerActions::PlayerCheating, "One"}).Body, "Message received");
    EXPECT_TRUE(log.Contains("Player a \"b\" is flagged for cheating on server One"));
    const auto ask = [&](const std::string& method, const std::string& body, const std::string& type = "application/json") {
        const HttpResponse response = Fetch({.Method = method, .Url = match.SideChannel(), .Body = body, .ContentType = type});
        match.Run(0.05f);
        return response.Status;
    };
    EXPECT_EQ(ask("GET", ""), 404);
    // The byte EB is ë in ISO-8859-1, so the server has to heed the charset. A report without an
    // action counts as a player joining.
    EXPECT_EQ(ask("POST", "{\"playerName\":\"Zo\xEB\"}", "application/json; charset=\"ISO-8859-1\""), 200);
    EXPECT_TRUE(log.Contains("Player Zoë joined the server."));
    // No JSON at all, no object, a number given as text, and a byte that isn't valid UTF-8 when no
    // charset is named.
    for (const char* body : {"", "[]", "{\"playerAction\":\"3\"}", "{\"playerName\":\"\xEB\"}"})
        EXPECT_EQ(ask("POST", body), 400);
    EXPECT_EQ(ask("POST", "{}", "application/json; charset=../../etc/passwd"), 400);
    EXPECT_EQ(ask("POST", "{\"playerName\":\"" + std::string(65, 'a') + "\"}"), 400);
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

TEST(MatchMaster, HasAnAddress) {
    for (const char* text : {"203.0.113.5:8888/1f0c/8088", "203.0.113.5:8888/1f0c"})
        EXPECT_EQ(MatchMaster::Parse(text)->Text(), text);
    // Nothing at all, a missing middle part, an empty last part, a port above 65535, and an empty
    // middle part.
    for (const char* wrong : {"", "203.0.113.5:8888", "a:1/k/", "a:1/k/99999", "a:1//8088"})
        EXPECT_FALSE(MatchMaster::Parse(wrong)) << wrong;
}

TEST(Encryption, ReadsItsOwnTexts) {
    // Encrypt throws as long as no key is set. The key is static, so it is set here for the rest
    // of the test and cleared at the end for the tests that follow.
    EXPECT_THROW(Encryption::Encrypt("Hello"), std::invalid_argument);
    *Encryption::EncryptionKey = "0123456789abcdef";
    // A fixed cipher text shows a change of format even when Encrypt and Decrypt still agree with
    // each other.
    EXPECT_EQ(Encryption::Decrypt("/Ywwa8+KtLLdlaXqTFIZOg==", "AAECAwQFBgcICQoLDA0ODw=="), "Hello");
    for (const char* text : {"", "Zoë"}) {
        const auto [cipher, iv] = Encryption::Encrypt(text);
        EXPECT_EQ(Encryption::Decrypt(cipher, iv), text);
        EXPECT_NE(Encryption::Encrypt(text).first, cipher);
    }
    // An IV of the wrong length gives no value, while text that isn't Base64 throws.
    EXPECT_EQ(Encryption::Decrypt("/Ywwa8+KtLLdlaXqTFIZOg==", "AAECAw=="), std::nullopt);
    EXPECT_THROW(Encryption::Decrypt("?", "AAECAw=="), std::invalid_argument);
    Encryption::EncryptionKey->clear();
}

}  // namespace
}  // namespace game
