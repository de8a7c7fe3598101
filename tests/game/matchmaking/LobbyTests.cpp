/*
 * Tests the lobby with two peers, Ann and Bert, driven by short scripts of clicks and expected
 * texts. The fixture brings both into one game, Ann first, so that her peer is the server and
 * Bert's connection is the last one admitted. The tests then call objects of the server directly
 * inside ann.Do, or go on with scripts.
 */
#include "game/matchmaking/lobby/GameInstance.h"
#include "game/matchmaking/lobby/LobbyManager.h"
#include "game/matchmaking/lobby/PlayerConnectionManager.h"
#include "tests/game/matchmaking/TestMatch.h"

namespace game {
namespace {

struct Lobby : testing::Test {
    LogCapture log;
    TestMatch match;
    TestPeer &ann = match.Sit("Ann"), &bert = match.Sit("Bert");

    void SetUp() override {
        match.Play("Ann", "click \"Find a game\"\nsee \"Lobby\"\nsee \"Ann\"\n");
        match.Play("Bert", "click \"Find a game\"\nsee \"Bert\"\n");
    }
};

TEST_F(Lobby, HasRoomForEight) {
    ann.Do([&] {
        LobbyManager& manager = Stage::Current().Create("Lobbies").Add<LobbyManager>();
        const NetworkConnection& client = *NetworkServer::Messages().Admitted().back();
        for (int i = 0; i < 8; ++i) manager.HandleJoinRequest(client);
        // On failure this leaves the lambda before Lobbies()[0] is read.
        ASSERT_EQ(manager.Lobbies().size(), 1u);
        EXPECT_EQ(manager.Lobbies()[0].Players[0].playerName, fmt::format("Host {}", client.Id()));
        EXPECT_EQ(manager.Lobbies()[0].Players[7].playerName, fmt::format("Player{}", client.Id()));
        // The ninth request finds the first lobby full and opens a second one. The tenth joins
        // that one although its game has started, which makes 2 players.
        manager.HandleJoinRequest(client);
        manager.StartGameForLobby(manager.Lobbies()[1]);
        manager.HandleJoinRequest(client);
        EXPECT_EQ(manager.Lobbies().size(), 2u);
        EXPECT_EQ(manager.Lobbies()[1].PlayerCount(), 2);
        EXPECT_EQ(manager.Lobbies()[0].lobbyId.size(), 36u);
    });
}

TEST_F(Lobby, EscapeLeadsBackToTheMenu) {
    // A game waits for four: with two there it lacks 2, and once Bert has gone it lacks 3.
    match.Play("Bert", "see \"Waiting for 2 more\"\npress Escape\nsee \"Game with friends\"\n");
    match.Play("Ann", "see \"Waiting for 3 more\"\n");
}

TEST_F(Lobby, KnowsHowLongALineIs) {
    const auto places = [] { return Ref(Stage::Current().FindFirst<PlayerConnectionManager>()); };
    ann.Do([&] {
        NetworkServer::SetOwner(places()->Owner(), NetworkServer::Messages().Admitted().back());
        places()->Send<&PlayerConnectionManager::RequestPingFromPlayers>();
    });
    // The answer crosses the network, so frames have to pass before the ping can be counted.
    match.Run(0.2f);
    ann.Do([&] { EXPECT_EQ(places()->_playerPings.size(), 1u); });
}

TEST_F(Lobby, AGameKnowsWhoIsInIt) {
    ann.Do([&] {
        GameInstance game("G1");
        NetworkConnection& client = *NetworkServer::Messages().Admitted().back();
        EXPECT_FALSE(game.RemovePlayer(client));
        game.AddPlayer(client);
        EXPECT_FALSE(game.IsEmpty());
        // Ending a game doesn't empty it: the player can still be removed afterwards.
        game.EndGame();
        EXPECT_TRUE(game.RemovePlayer(client) && game.IsEmpty());
    });
    match.Run(0.1f);
    EXPECT_TRUE(log.Contains("Game started G1") && log.Contains("Game ended G1"));
}

}  // namespace
}  // namespace game
