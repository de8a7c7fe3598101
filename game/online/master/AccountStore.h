#pragma once

#include "engine/hosting/Store.h"
#include "game/world/Accounts.h"
#include "game/world/CustomNetManager.h"

#include <vector>

namespace game {

// The master server's accounts. It also keeps on which game server an account plays, by that server's public key: so no account
// plays twice, and a restart of the master server loses nothing of those who play.
// Game servers keep the houses. Here stands only in which worlds they are, so that those can be listed while they are closed.
class AccountStore {
public:
    AccountStore(Store& store, const std::string& nameOfNew);

    std::string Name();  // of these accounts, which stays. Game servers file houses under it

    struct Login {
        int32_t Id = 0;
        std::string PasswordHash;
    };
    std::optional<Login> FindLogin(const std::string& mail);
    bool IsTaken(const std::string& mail, const std::string& username);
    // Its number is drawn by lot: when an old copy of the database is put back, nobody gets the number of an account that was
    // lost, and with it somebody's house.
    std::optional<int32_t> Add(const std::string& mail, const std::string& username, const std::string& passwordHash);

    std::optional<Account> Read(int32_t id);  // without its slots. None, after an error line, when it makes no sense
    std::string Slots(int32_t id);
    // False, and nothing is written, unless the account plays on that server.
    bool Write(const Account& account, const std::string& server);
    bool WriteSlots(int32_t id, const std::string& slots, const std::string& server);

    std::string ServerOf(int32_t id);  // empty: it doesn't play
    void Enter(int32_t id, const std::string& server);
    void Leave(int32_t id, const std::string& server);
    void LeaveAll();
    std::vector<int32_t> PlayersOn(const std::string& server);
    std::vector<int32_t> Players();

    // Where players have built, as game servers say.
    void NoteHouses(const std::string& server, const std::vector<HouseInfo>& houses);  // those seen at 0 are gone
    void ForgetHouses(const std::string& server);
    void ForgetAllHouses();
    struct KeptHouse {
        std::string World, Server;
        int64_t SeenAt = 0;
    };
    std::vector<KeptHouse> HousesOf(int32_t player);  // the one where he was last comes first
    std::vector<std::string> ServersWithHousesIn(const std::string& world);

private:
    Store& store_;
};

}  // namespace game
