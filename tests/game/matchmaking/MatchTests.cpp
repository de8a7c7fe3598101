#include "engine/scene/Application.h"
#include "engine/scene/Scenes.h"
#include "game/world/NetPlayer.h"
#include "tests/game/matchmaking/TestMatch.h"

namespace game {
namespace {

const std::string Find = "click \"Find a game\"\nsee \"Lobby\"\n";
constexpr const char* Ready = "click \"Ready\"\n";

// The whole way, from the menu into a game on a player's machine.
struct Match : testing::Test {
    LogCapture log;
    TestMatch match;

    void Meet(std::initializer_list<std::string> names) {
        for (const std::string& name : names) match.Sit(name), match.Play(name, Find + "see \"" + name + "\"\n");
    }
    bool IsInMenu(const std::string& name) {
        return match.Players.at(name)->Do([] { return Scenes::FindOpen("MainMenu") != nullptr; });
    }
    int CurrentPlayers() { return match.Games().empty() ? 0 : match.Games()[0].CurrentPlayers(); }
    void ExpectNoErrors() const {
        for (const LogLine& line : log.Lines()) EXPECT_NE(line.Level, LogLevel::Error) << line.Text;
    }
};

TEST_F(Match, BringsFriendsIntoOneGameOnceAllAreReady) {
    Meet({"Ann", "Bert", "Carl"});
    match.Play("Carl", "see \"Waiting for 1 more\"\nclick \"Ready\"\n");
    match.Play("Ann", Ready);
    match.Play("Bert", Ready);
    Meet({"Dora"});
    match.Play("Dora",
               "see \"3 of 4 are ready\"\nsee \"Ann\"\nsee \"Bert\"\nsee \"Carl\"\npicture lobby.png\nclick \"Ready\"\n");
    for (const char* name : {"Ann", "Bert", "Carl", "Dora"}) match.Play(name, "see \"Players: 4\"\nsee \"Dora\"\n");
    match.Sit("Emil");
    match.Play("Emil", "click \"Find a game\"\nsee \"Players: 5\"\npicture game.png\n");
    EXPECT_EQ(match.Games().at(0).CurrentPlayers(), 5);
    match.Players["Emil"]->Do([] {
        std::set<std::string> names;
        for (const auto& [id, player] : *NetPlayer::onlinePlayers) names.insert(*player->username);
        EXPECT_EQ(names, (std::set<std::string>{"Ann", "Bert", "Carl", "Dora", "Emil"}));
    });

    match.Play("Emil", "press Escape\nclick \"Leave\"\nsee \"Game with friends\"\n");
    match.Play("Ann", "see \"Players: 4\"\n");
    EXPECT_EQ(CurrentPlayers(), 4);
    match.Play(
        "Ann",
        "press Escape\nsee \"it ends for all 4 players\"\npicture leave.png\nclick \"Leave\"\nsee \"Game with friends\"\n");
    match.Play("Bert", "see \"The host has left, which ends the game\"\npicture menu.png\n");
    EXPECT_TRUE(log.Contains("Game ended GameServer_"));
    match.Run(0.2f);
    EXPECT_TRUE(match.Games().empty());
    ExpectNoErrors();
}

TEST_F(Match, IsLeftWhenTheHostLeadsElsewhere) {
    Meet({"Ann", "Bert"});
    match.Players["Ann"]->Do([] {
        for (NetworkConnection* each : NetworkServer::Messages().Admitted()) {
            if (!each->IsLocal()) each->Send(net::SceneMessage{"Loading", 1});
        }
    });
    match.Play("Bert", "see \"The host has led out of the game.\"\n");
}

TEST_F(Match, BeginsWhenTheLastOneWhoIsNotReadyLeaves) {
    Meet({"Ann", "Bert", "Carl", "Dora", "Emil"});
    for (const char* name : {"Ann", "Bert", "Carl", "Dora"}) match.Play(name, Ready);
    match.Play("Ann", "see \"4 of 5 are ready\"\n");
    match.Play("Emil", "click \"Leave\"\nsee \"Game with friends\"\n");
    match.Play("Ann", "see \"Players: 4\"\n");
    ExpectNoErrors();
}

// An account's name has up to 32 letters, which can be 128 bytes.
TEST_F(Match, ShortensANameThatIsTooLongForTheMasterServer) {
    match.Sit("李小龙李小龙李小龙李小龙李小龙李小龙 李小龙李小龙");
    match.Play("李小龙李小龙李小龙李小龙李小龙李小龙 李小龙李小龙",
               Find + "see \"李小龙李小龙李小龙李小龙李小龙李小龙 李小\"\n");
    EXPECT_EQ(CurrentPlayers(), 1);
}

TEST_F(Match, ShowsEightLongNames) {
    const auto nameOf = [](char letter) { return fmt::format("{:W>32}", letter); };
    for (char letter = 'A'; letter < 'J'; ++letter) {
        const std::string name = nameOf(letter);
        match.Sit(name);
        match.Players.at(name)->Do([&] { (*NetworkingConnectionManager::Instance)->gamePort = letter < 'I' ? 16959 : 16960; });
        match.Play(name, "picture menu.png\n" + Find);
        match.Play(name, "see \"" + name + "\"\npicture lobby.png\n");
    }
    EXPECT_TRUE(match.Games().size() == 2 && CurrentPlayers() == 8);
    for (char letter = 'A'; letter < 'I'; ++letter) match.Play(nameOf(letter), Ready);
    match.Play(nameOf('A'), "see \"Players: 8\"\npicture game.png\n");
    ExpectNoErrors();
}

TEST_F(Match, GoesOnAfterTheHostWasKilled) {
    Meet({"Ann", "Bert", "Carl"});
    for (const auto& [host, next] :
         {std::pair("Ann", "Dora"), {"Bert", "Emil"}, {"Carl", "Fay"}, {"Dora", "Gus"}, {"Emil", "Hal"}}) {
        SCOPED_TRACE(host);
        match.Sit(next);
        match.Kill(host);
        match.Run(12);
        match.Play(next, "click \"Find a game\"\n");
        match.Run(15);
        for (const auto& [name, player] : match.Players) match.Play(name, "see \"Waiting for 1 more\"\n");
        EXPECT_TRUE(match.Games().size() == 1 && CurrentPlayers() == 3);
    }
    for (const auto& [name, player] : match.Players) match.Play(name, "click \"Leave\"\nsee \"Game with friends\"\n");
    EXPECT_TRUE(match.Games().empty());
    for (const auto& [name, player] : match.Players)
        player->Do([] { EXPECT_FALSE(NetworkServer::IsActive() || NetworkClient::IsActive()); });
    match.Run(8);  // the hosts' lines for reports end when they have nothing more to say
    match.Home.Do([] { EXPECT_TRUE(NetworkServer::Messages().Admitted().empty()); });
    ExpectNoErrors();
}

TEST_F(Match, KeepsWhatAPlayerHasWhoComesBack) {
    Meet({"Ann", "Bert", "Carl", "Dora"});
    for (const char* name : {"Ann", "Bert", "Carl", "Dora"}) match.Play(name, Ready);
    match.Play("Bert", "see \"Players: 4\"\n");
    const auto idAndFunds = [&](const std::string& name) {
        return match.Players[name]->Do([]() -> std::pair<int32_t, int32_t> {
            const NetPlayer& self = **NetPlayer::LocalNetPlayer;
            return {self.id, self.funds};
        });
    };
    const auto [id, funds] = idAndFunds("Bert");
    match.Players["Ann"]->Do([id = id] { (*NetPlayer::onlinePlayers)[id]->Earn(77); });
    match.Play("Bert", "wait 0.5\npress Escape\nclick \"Leave\"\n");
    match.Sit("Emil");
    match.Play("Emil", "click \"Find a game\"\nsee \"Players: 4\"\n");
    match.Play("Bert", "click \"Find a game\"\nsee \"Players: 5\"\n");
    EXPECT_EQ(idAndFunds("Bert"), std::pair(id, funds + 77));
    EXPECT_EQ(idAndFunds("Emil").second, funds);
    EXPECT_NE(idAndFunds("Emil").first, id);

    // Killed, and back before the host has noticed.
    match.Players["Bert"]->SetConditions({.Loss = 1});
    match.Play("Bert", "press Escape\nclick \"Leave\"\nsee \"Game with friends\"\n");
    match.Players["Bert"]->SetConditions({});
    match.Play("Bert", "click \"Find a game\"\nsee \"Players: 5\"\n");
    EXPECT_EQ(idAndFunds("Bert"), std::pair(id, funds + 77));
    ExpectNoErrors();
}

TEST_F(Match, FreesThePlaceOfAKilledPlayer) {
    match.ReportsByHttp = true;
    Meet({"Ann", "Bert"});
    match.Kill("Bert");
    match.Run(15);
    EXPECT_EQ(CurrentPlayers(), 1);
    match.Play("Ann", "gone \"Bert\"\n");
}

TEST_F(Match, GoesOnWithoutTheMasterServer) {
    Meet({"Ann", "Bert"});
    match.KillMaster();
    match.Run(20);
    for (const char* name : {"Ann", "Bert"}) match.Play(name, "see \"nobody else can come\"\npicture lobby.png\n");
    match.Sit("Carl");
    match.Play("Carl",
               "click \"Find a game\"\nsee \"Searching for a game\"\nwait 5\nsee \"The master server doesn't answer\"\n");
    // It knows nothing of the game that goes on, until the host has registered it again.
    match.StartMaster();
    match.Run(6);
    EXPECT_EQ(match.Games().at(0).PlayersThere, 2);
    match.Play("Carl", Find + "see \"Ann\"\nsee \"Bert\"\n");
    match.Play("Ann", "gone \"nobody else can come\"\n");
    ExpectNoErrors();
}

// Their firewalls let nobody in, and their reports say that they serve.
struct MatchAmongDeafHosts : Match {
    std::vector<std::string> games;

    void Host(const std::string& game) {
        games.push_back(game);
        match.Tell(match.Connect(), GameServerRegistrationMessage{game, 8, "127.0.0.1"},
                   GameServerPlayerJoinedServerRequestMessage{game, "", 0, "far", true});
    }
    void Run(int seconds) {
        for (; seconds > 0; seconds -= 4, match.Run(4)) {
            for (const std::string& game : games) match.Post({"far", PlayerActions::PlayerBeganHosting, game});
        }
    }
};

TEST_F(MatchAmongDeafHosts, MeetsInAnother) {
    Host("Far");
    Run(4);
    for (const char* name : {"Ann", "Bert"}) match.Sit(name), match.Play(name, "click \"Find a game\"\n");
    Run(24);
    for (const char* name : {"Ann", "Bert"}) match.Play(name, "see \"Waiting for 2 more\"\n");
    ExpectNoErrors();
}

TEST_F(MatchAmongDeafHosts, MeetsThoughAllHadGivenUp) {
    for (const char* game : {"One", "Two", "Three", "Four"}) Host(game);
    Run(4);
    const auto usePort = [&](const char* name, int port) {
        match.Players[name]->Do([&] { (*NetworkingConnectionManager::Instance)->gamePort = port; });
    };
    match.Sit("Ann"), match.Sit("Bert"), usePort("Bert", 16960);  // one machine can't host two games at one port
    match.Play("Ann", "click \"Find a game\"\nwait 1\n");
    match.Play("Bert", "click \"Find a game\"\n");
    Run(20);
    for (const char* name : {"Ann", "Bert"}) match.Play(name, "see \"Waiting for 3 more\"\n");
    std::erase_if(match.Games(), [](const GameServerInfo& game) { return !game.ServerName.starts_with("GameServer_"); });
    usePort("Bert", 16959);
    match.Run(20);
    for (const char* name : {"Ann", "Bert"}) match.Play(name, "see \"Waiting for 2 more\"\n");
    ExpectNoErrors();
}

TEST_F(Match, LeadsAHostWhomNobodyReachesToTheOthers) {
    match.Sit("Ann"), match.Sit("Bert");
    match.Players["Bert"]->Do([] { (*NetworkingConnectionManager::Instance)->gamePort = 16960; });
    match.Play("Ann", "click \"Find a game\"\nwait 1\n");
    std::string& address = match.Games().at(0).ServerIp;
    address.replace(address.find("16959"), 5, "16961");  // her firewall lets nobody in
    match.Play("Bert", "click \"Find a game\"\n");
    match.Run(40);
    for (const char* name : {"Ann", "Bert"}) match.Play(name, "see \"Waiting for 2 more\"\n");
    ExpectNoErrors();
}

TEST_F(Match, LetsAPlayerQuitOnceTheOthersKnow) {
    Meet({"Ann", "Bert", "Carl", "Dora"});
    for (const char* name : {"Ann", "Bert", "Carl", "Dora"}) match.Play(name, Ready);
    match.Play("Bert", "see \"Players: 4\"\n");
    match.Players["Ann"]->Do([] { Application::Current().Quit(); });
    match.Play("Ann", "see \"Leaving\"\npicture leaving.png\n");
    match.Run(1);
    match.Players["Ann"]->Do([] { EXPECT_FALSE(Application::Current().IsQuitting()); });
    EXPECT_TRUE(IsInMenu("Bert"));
    EXPECT_TRUE(match.Games().empty());
    match.Run(1.1f);
    match.Players["Ann"]->Do([] { EXPECT_TRUE(Application::Current().IsQuitting()); });
    match.Players["Bert"]->Do([] {
        Application::Current().Quit();
        EXPECT_TRUE(Application::Current().IsQuitting());
    });
}

// At the host everybody speaks for himself alone, whatever names he gives.
TEST_F(Match, LetsNobodyPressReadyForOthers) {
    Meet({"Ann"});
    MatchTalker& liar = match.Den.Do(
        [&]() -> MatchTalker& { return match.Talkers.emplace_back(ConnectOptions{.Port = 16959, .TakesAnyKey = true}); });
    match.Tell(liar, GameServerPlayerJoinedServerRequestMessage{"", "", 0, "Ann", true},
               GameServerPlayerReadiedUpMessageRequest{"Ann", ""}, GameServerPlayerLeftServerRequestMessage{"", "Ann"},
               GameServerPlayerReadyCheckMessageRequest{""});
    EXPECT_TRUE(liar.Ready == std::vector{false} && liar.Goodbyes == 1 && !liar.Check->AllPlayersReady);
    match.Tell(liar, GameServerPlayerJoinedServerRequestMessage{"", "", 0, " ", true});
    EXPECT_EQ(liar.ClosedFor, "it has no proper name");
    match.Play("Ann", "see \"Waiting for 3 more\"\n");
    ExpectNoErrors();
}

}  // namespace
}  // namespace game
