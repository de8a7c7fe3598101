#pragma once

#include "engine/relay/RoomClient.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

#include <string>
#include <vector>

namespace engine {
class Scene;
}

namespace game {

enum class GamePhase : int32_t { NotStarted, WaitingForPlayers, RoundStarting, Playing, BetweenGames };

// Which statistics of a player to send.
struct PlayerStatNames {
    int32_t PlayerId = 0;
    std::vector<std::string> Stats;
};

// The rounds of a match, in one game mode. The master client decides: it waits for players, counts down, starts and stops
// rounds, and tells everybody by the game state. The others follow by their own clocks where nothing has to be decided, so that
// the next master client can go on from there.
//
// Raises "OnGamePhaseChanged" (GamePhase), "OnStopGame" at the end of a round, "OnResetGame" before the next one, and
// "OnMatchEnd" after the last one.
class MPMaster : public Component, public RoomCallbacks {
public:
    float gameStartDelay = -1;  // s; the countdown before the first round. -1: none
    int minStartPlayers = 1;
    bool freeRoamWhileWaiting = false;
    bool closeRoomWhenMatchStarts = false;
    int maxPlayers = 8;
    int roundCount = 1;                              // -1: it never ends
    bool changesSides = false;                       // the teams, between rounds: see MPTeamManager::TeamOnSide
    float roundDuration = 300;                       // s; 0: until somebody has won
    float intervalDuration = 20;                     // s
    std::string gameType = Standard;                 // of a map, objectives stay that belong to this one
    std::string icon = "sports_martial_arts", goal;  // how the menu and the map tell players what it is about
    std::vector<std::string> goalsOfSides;           // what the map tells each side instead

    static constexpr const char* Standard = "Standard";  // without objectives

    static MPMaster* Instance();  // that of the chosen mode
    static GamePhase Phase();
    static int CurrentRound();  // from 1 on; 0 before the first one
    static bool IsLastRound();
    static bool HoldsPlayers();     // they may not move in this phase
    bool IsPractice() const;        // a fight without anybody else. It goes on until the player leaves
    int NeededPlayers() const;      // to begin a round; one where nobody else can come
    bool ChangesSides() const;      // not where nobody else can come
    static bool AreSidesChanged();  // in this round, or in the next one while none is played
    std::string GoalOf(int team) const;

    void StopGame();  // the round is over: by the clock, or because somebody has won

    // By the master client; elsewhere they do nothing.
    void TransmitGameState(RoomPlayer* target = nullptr);  // null: to all others
    void TransmitPlayerState(const std::vector<PlayerStatNames>& players);

    // Calls of others: the sender has no character yet; what the master client says.
    void RequestInitialSpawnInfo(int32_t modelIndex, int32_t grouping, const RoomMessage& message);
    void ReceiveGameState(const RoomTable& state, const RoomMessage& message);
    void ReceivePlayerState(const RoomTable& state, const RoomMessage& message);

    void OnEnable() override;
    void OnDisable() override;
    void OnFrame() override;
    void OnJoinedRoom() override;
    void OnPlayerLeftRoom(RoomPlayer& player) override;
    void OnNobodyLeads() override;
    void OnLeftRoom() override;

private:
    void NoteScene(const Scene& scene);
    void AskForCharacter();

    void PrepareGame();
    void LookForPlayers();
    bool IsEnoughPlayersToStart();
    void StartTimer();
    void CloseRoom() const;  // nobody else finds the way into it
    void StartGame();
    void EndInterval();
    void Begin(GamePhase phase, float duration);
    void ResetGame();
    void TakePhase(int round, GamePhase phase);
    bool IsOverdue() const;
    bool WaitsAsHeir() const;
    double WaitedForLeader() const;  // seconds
    void LeaveIfNobodyPlays();

    bool entersLevel_ = false;  // its scene has been loaded in this frame
    bool isInLevel_ = false;
    bool wasMaster_ = false;     // this peer, in this room
    bool isHeir_ = false;        // of a master client who has left
    int announcedPlayers_ = -1;  // of how many the chat has last heard
    double nextLook_ = 0;        // for players, while it waits for them
    int32_t leader_ = 0;         // the master client
    double leadSince_ = 0;       // when this peer last waited for nothing from it, or had company
    double nextComplaint_ = 0;
};

// Of a scored mode.
class MPDMMaster final : public MPMaster {};

}  // namespace game
