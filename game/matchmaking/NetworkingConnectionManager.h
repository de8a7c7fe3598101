#pragma once

#include "engine/base/Peer.h"
#include "engine/net/NetworkManager.h"
#include "game/matchmaking/MatchMaster.h"
#include "game/matchmaking/MatchMessages.h"
#include "game/matchmaking/side/PlayerActionData.h"

#include <map>

namespace game {

class GameInstance;
class MasterServerMessenger;

// This machine's address, for players on others.
class IPManager final : public Component {
public:
    std::string GetLocalIPAddress() const;
};

// Who is connected to a game that this player hosts.
struct P2PPlayerInfo {
    int32_t connId = 0;
    int32_t ping = 0;
    bool isHost = false;
    std::string name;  // as the player gave it
    std::string code;  // see GameInstance::TakeAccount
};

// The player's side of match-making. It asks the master server for a game with room and joins it, or hosts one if there is
// none. Either way the player comes to the scene "Lobby". It outlives the scenes, since the game goes on with the same
// connections.
class NetworkingConnectionManager final : public NetworkManager {
public:
    static constexpr int32_t MaxPlayers = 8;
    static inline PerPeer<Ref<NetworkingConnectionManager>> Instance;

    // What the command line says, if it does.
    struct Wishes {
        std::optional<MatchMaster> Master;
        std::optional<int> GamePort;
    };
    static inline PerPeer<Wishes> Wanted;

    std::string masterServerAddress;  // empty: this machine's own, which starts with the first search
    int masterServerPort = MatchMaster::UsualPort;
    std::string masterServerKey;
    int masterServerSidePort = 0;
    int gamePort = 16959;  // of every hosted game, so a machine hosts one

    std::string hostServerAddress;  // of the game that this player joins
    bool isHost = false;
    std::string cashedServerName;  // of the game that this player has registered or joined

    void StartGameServer();  // searches for a game
    void ReadyUpButtonPressed();
    void LeaveGame();    // or the search for one: back to the scene "MainMenu"
    void EndGame();      // the host has left
    bool WantsToQuit();  // false: the program ends by itself in two seconds
    void NotifyMasterServerOfAbsence(const std::string& playerName);

    bool IsBusy() const { return isBusy_; }                  // with a search, or a game
    std::string Status() const;                              // what the player is waiting for, in a few words
    const std::string& Trouble() const { return trouble_; }  // why he is back in the menu, as a sentence

    void OnCreate() override;
    void OnStart() override;
    void OnFrame() override;
    void OnDestroy() override;

    void OnStartServer() override;
    void OnServerConnect(NetworkConnection& client) override;
    void OnServerAddPlayer(NetworkConnection& client) override;
    void OnServerDisconnect(NetworkConnection& client) override;
    void OnStopServer() override;
    void OnClientConnect() override;
    void OnClientSceneChanged() override;
    void OnClientDisconnect(const std::string& reason) override;

private:
    // The search
    void ServerHostAvailable();
    Routine ReachMaster();
    void RegisterHandlers();
    void OnServerAvailabilityResponse(const GameServerAvailabilityResponseMessage& answer);
    void RegisterWithMasterServerRequest();
    void ConnectToAvailableServer(const GameServerAvailabilityResponseMessage& answer);
    std::string GenerateServerName() const;
    void OnPlayerIsHostResponse(const PlayerJoinedIsHostResponseMessage& answer);
    void OnPlayerJoinedResponse(const PlayerJoinedSuccessfullyResponseMessage& answer);
    void OnLobbySceneCommand();
    void StartP2PHosting();
    void JoinP2PHost();
    Routine Host();
    Routine Join();
    void SearchAnew(const std::string& why);
    Routine SearchLater();

    // The game
    void OnPlayerReadyResponse(const PlayerReadyResponseMessage& answer);
    void OnPlayersReadyCheckResponse(const PlayersReadyCheckResponseMessage& answer);
    void OnPlayerLeavingResponse();
    PlayersReadyCheckResponseMessage CheckReadiness() const;  // of the players in the lobby
    void BeginOnceAllAreReady();
    void Report(const std::string& player, PlayerActions action);
    bool LooksForOthers() const;
    Routine TalkBesideTheGame(bool hasForgottenGame);
    void JoinOthers();

    // The end
    void Disconnect();
    void GoToMenu(std::string trouble);

    bool IsConnected() const;
    std::string UserName() const;
    std::string CodeToComeBack() const;
    void EndEarlierVisit(const NetworkConnection& player) const;  // on the host
    std::string OwnAddress() const;
    std::string OwnLine() const;  // by which others join the game here

    Ref<IPManager> _ipManager;
    Ref<MasterServerMessenger> _masterServerMessenger;
    bool _foundHost = false;  // this player has left the master server for a game
    std::map<int32_t, P2PPlayerInfo> _connectedClients;
    std::unique_ptr<GameInstance> game_;  // on the host, once all were ready

    RoutineHandle search_, talk_;
    MatchMaster master_;  // that was asked last
    std::string trouble_;
    int failedJoins_ = 0;
    bool isBusy_ = false, hasJoined_ = false, hasArrived_ = false;
    bool isDisconnecting_ = false, isQuitting_ = false;
    double nextReport_ = 0, nextTalk_ = 0;
};

}  // namespace game
