#pragma once

#include "engine/net/NetworkManager.h"
#include "game/matchmaking/MatchMessages.h"

#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <set>

namespace game {

// Somebody who has joined a game. Only the connection that has joined may say more about it.
struct PlayerServerInfo {
    std::string PlayerName;
    bool IsHost = false;
    bool PlayerReady = false;
    int ConnectionId = 0;
    std::string Address;
    double Since = 0;
    bool HasArrived = false;  // at the host, which says so
    bool IsLost = false;      // it should have by now
};

struct GameServerInfo {
    Ref<NetworkConnection> Connection;  // that has registered it. It ends when the host begins to serve
    std::string RegisteredFrom;         // its address: reports about the game count only from there
    std::string ServerName, ServerIp;
    int32_t MaxPlayers = 0;
    bool InitialHosting = false;  // the host has begun to serve
    bool HostMigrationCompleted = false;
    bool HasLostHost = false;
    double LastHeard = 0;
    std::vector<PlayerServerInfo> Players;
    std::optional<int> PlayersThere;  // as the host has said last: also those whom this server has sent before it started anew
    int LostNeighbours = 0;           // players from the host's own address who were sent here and have not arrived

    int32_t CurrentPlayers() const { return static_cast<int32_t>(Players.size()); }
    int32_t MinimumPlayers() const { return MaxPlayers / 2; }
};

// The registered games, each by the address of its host and its name. Any thread may ask.
class GameNames {
public:
    bool Has(const std::string& host, const std::string& game) const {
        const std::lock_guard lock(mutex_);
        return names_.contains({host, game});
    }
    bool Add(const GameServerInfo& game) {  // false: it is there
        const std::lock_guard lock(mutex_);
        return names_.emplace(game.RegisteredFrom, game.ServerName).second;
    }
    void Remove(const GameServerInfo& game) {
        const std::lock_guard lock(mutex_);
        names_.erase({game.RegisteredFrom, game.ServerName});
    }

private:
    mutable std::mutex mutex_;
    std::set<std::pair<std::string, std::string>> names_;
};

// Knows which games have room, and names one to each player who searches. Players host the games themselves. It serves from its
// first frame on; the MasterServerReceiver beside it hears what the hosts report.
class NewMasterServer final : public NetworkManager {
public:
    static constexpr double LongestSilence = 15;  // seconds after which a game, or a player on the way to it, is gone
    static constexpr int MostGamesOfOneAddress = 32;
    static constexpr int MostPlayers = 16;     // of a game; a host takes no more
    static constexpr size_t LongestName = 64;  // bytes

    std::vector<GameServerInfo> AvailableGameServers;  // in the order of their registration
    const std::shared_ptr<GameNames> Names = std::make_shared<GameNames>();
    bool logsEachGame = false;  // that a search passes over
    // The player whose machine runs this server has invited the others. He hosts, since they need his machine anyway.
    bool isOfInviter = false;

    // What hosts report. Games that were registered from another address stay as they are.
    void HostServes(const std::string& game, const std::string& reporter);
    bool HostStillServes(const std::string& game, const std::string& reporter);  // false: that would be news
    void NotePlayers(const std::string& game, int count, const std::string& reporter);
    void PlayerHasArrived(const std::string& game, const std::string& player, const std::string& reporter);
    void PlayerHasLeft(const std::string& game, const std::string& player, const std::string& reporter);

    void RedirectPlayerToGameServer(NetworkConnection& player, const NetworkConnection& game) const;

    void OnStart() override { StartServer(); }
    void OnStartServer() override;
    void OnStopServer() override;
    void OnFrame() override;

private:
    void OnGameServerRegistrationMessageRequest(NetworkConnection& player, const GameServerRegistrationMessage& request);
    void OnGameServerAvailabilityMessageRequest(NetworkConnection& player);
    void OnServerPlayerJoinedMessageRequest(NetworkConnection& player,
                                            const GameServerPlayerJoinedServerRequestMessage& request);
    void OnPlayerLeftServerMessageRequest(NetworkConnection& player, const GameServerPlayerLeftServerRequestMessage& request);
    void OnServerPlayerReadyUpMessageRequest(NetworkConnection& player, const GameServerPlayerReadiedUpMessageRequest& request);
    void OnServerReadyCheckMessageRequest(NetworkConnection& player, const GameServerPlayerReadyCheckMessageRequest& request);

    // What addresses have failed to do lately.
    struct Record {
        int LostPlayers = 0, LostGames = 0;  // who never arrived where they were sent; that it was told to open, and has not
        std::map<std::string, int> LostBy;   // those who never arrived at its games, by their addresses
        double Last = 0;
    };
    const Record& RecordOf(const std::string& address) const;
    Record& ChangedRecordOf(const std::string& address);
    void NoteLost();

    bool HasRoom(const GameServerInfo& game) const;
    bool IsOnOffer(const GameServerInfo& game, const std::string& asker) const;
    bool IsHere(const std::string& address) const;  // the inviter's machine
    GameServerInfo* FindNamed(const std::string& name, const NetworkConnection& asker);
    const GameServerInfo* FindGameWithRoom(const NetworkConnection& asker) const;
    bool Answer(NetworkConnection& asker, size_t waitingBefore);
    void AnswerWaiting();
    void AwaitGameOf(const std::string& address);
    void MakeWay(const NetworkConnection& asker);
    void NoteLeave(std::vector<GameServerInfo>::iterator game, const std::string& player);
    void ForgetSilentOnes();

    std::deque<Ref<NetworkConnection>> waiting_;  // for a game that is about to open
    std::optional<double> openingSince_;          // when somebody was told to open one, or to register his again
    std::string opener_;                          // his address
    std::map<std::string, Record> records_;       // by address
    double nextSweep_ = 0;
};

// What a stranger has written, on one line and of bounded length.
std::string ForLog(std::string_view text);

}  // namespace game
