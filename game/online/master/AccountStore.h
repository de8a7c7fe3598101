#pragma once

#include "engine/hosting/Store.h"
#include "game/world/Accounts.h"

#include <vector>

namespace game {

// The master server's accounts. It also keeps on which game server an account plays, by that server's public key: so no account
// plays twice, and a restart of the master server loses nothing of those who play.
class AccountStore {
public:
    explicit AccountStore(Store& store);

    struct Login {
        int32_t Id = 0;
        std::string PasswordHash;
    };
    std::optional<Login> FindLogin(const std::string& mail);
    bool IsTaken(const std::string& mail, const std::string& username);
    std::optional<int32_t> Add(const std::string& mail, const std::string& username, const std::string& passwordHash);

    Account Read(int32_t id);  // without its slots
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

private:
    Store& store_;
};

}  // namespace game
