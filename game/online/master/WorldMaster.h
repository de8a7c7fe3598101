#pragma once

#include "engine/hosting/RateLimit.h"
#include "engine/hosting/Secrets.h"
#include "engine/hosting/Store.h"
#include "engine/hosting/Tokens.h"
#include "engine/net/Endpoints.h"
#include "game/online/Packets.h"
#include "game/online/master/AccountStore.h"
#include "game/online/master/Hashers.h"
#include "game/online/master/WorldList.h"

#include <deque>
#include <set>

namespace game {

struct WorldMasterOptions {
    std::string Host = "127.0.0.1";
    int Port = 0;            // 0: a free one
    std::string DataFolder;  // empty: nothing is kept
    ServerKey Key;
    std::string GameServerKey;                 // only who shows it may report worlds and write accounts
    bool IsLocal = false;                      // its game servers end with it, so nobody plays when it starts
    int MostOfOneAddress = UsualOfOneAddress;  // connections of players
    int PasswordCost = Secrets::PasswordCost;
    int HashingThreads = 2;  // 0: a frame waits for its hashes, as tests want
    Rate WrongTries{.Tries = 10, .Seconds = 60}, NewAccounts{.Tries = 100, .Seconds = 3600};  // of one address
    std::function<double()> Now = SecondsSince1970;
};

// Keeps the accounts of the open world, and knows who serves which instance. What it answers is on the disk before.
class WorldMaster {
public:
    explicit WorldMaster(WorldMasterOptions options);  // throws a std::runtime_error when it can't listen

    int Port() const { return messages_.Port(); }
    MessageServer& Messages() { return messages_; }
    void Frame();  // by the peer's uptime
    // Those who wait for this machine's own game server. It has come, or doesn't start.
    void AnswerWaiting();

private:
    struct Player;
    struct GameServer;
    struct Request {  // of an account whose last server may come back
        Ref<NetworkConnection> From;
        std::string Token;
    };

    struct Traveller {  // who wants into a world before this machine's own game server is up
        Ref<NetworkConnection> Player;
        std::string World;
        bool IsForOthers = false;  // he goes wherever they are
    };

    void HandlePlayers();
    void TakeTraveller(const Traveller& traveller);
    void ShowWay(const Traveller& traveller);
    std::string AddressFor(const std::string& world, NetworkConnection& player);
    void ShowWorlds(NetworkConnection& player);
    void HandleGameServers();
    void Greet(NetworkConnection& client, const std::string& key);
    void Ended(NetworkConnection& client);

    void SignIn(NetworkConnection& client, const AuthRequestPacket& request);
    void SignUp(NetworkConnection& client, const AuthRequestPacket& request);
    void LogIn(NetworkConnection& client, const AuthRequestPacket& request);
    void Return(NetworkConnection& client, const std::string& token);
    void LetIn(NetworkConnection& client, int32_t account);
    void Accept(NetworkConnection& client, int32_t account, uint8_t code, const std::string& token);
    std::string NewToken(int32_t account);
    static void Refuse(NetworkConnection& client, uint8_t code);

    bool Answer(const Request& request);  // false: not yet
    void Save(NetworkConnection& client, const AccountDataResponsePacket& packet);
    void Leave(int32_t account, const std::string& server);
    void TryAgain();
    // A full disk or another program's lock fails what needs the database at that moment, and nothing else. It is logged once a
    // minute.
    bool Try(const std::function<void()>& work);
    void TakeReport(GameServer& server, const InstancesPacket& report);
    void NoteHouses();
    std::string ServerOf(int32_t account);
    bool IsServing(const std::string& server) const;
    bool MayReturn(const std::string& server, double patience) const;  // s
    bool MayOpenWorlds(const std::string& server) const;               // that it keeps, now or once it has restarted
    bool AwaitsOwnServer() const { return options_.IsLocal && serving_.empty(); }
    void RenewTokens();

    const WorldMasterOptions options_;
    Store store_;
    AccountStore accounts_;
    Tokens tokens_, returns_;  // for game servers; for players who stay signed in
    WorldList worlds_;
    RateLimit wrongTries_, newAccounts_;
    const std::string hashOfNobody_;
    const double startedAt_;
    double renewedAt_ = 0;  // in seconds since 1970, as tokens end
    double nextTry_ = 0, nextComplaint_ = 0;
    std::map<int32_t, Ref<NetworkConnection>> signedIn_;
    // Game servers, by their keys.
    std::map<std::string, Ref<NetworkConnection>> gameServers_;
    std::set<std::string> serving_;  // those that have said who plays there
    std::map<std::string, double> lostAt_;
    std::vector<Request> waiting_;
    std::map<int32_t, std::string> leavers_;  // whose leaving could not be written yet, with the server that they were on
    std::vector<Traveller> travellers_;
    std::vector<Ref<NetworkConnection>> readers_;              // who want the list of worlds before that
    std::deque<std::pair<std::string, HouseNews>> houseNews_;  // of game servers, until it is written
    PacketHandlers handlers_;
    MessageServer messages_;
    Hashers hashers_;  // the last, so that its work ends first
};

}  // namespace game
