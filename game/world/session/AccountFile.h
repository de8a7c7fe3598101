#pragma once

#include "engine/base/Json.h"
#include "game/world/Accounts.h"

#include <map>
#include <vector>

namespace game {

// The accounts in a file of the data folder. It holds no tokens: each is derived from its account's salt and a key of the
// server, so another salt revokes it.
class AccountFile final : public AccountSource {
public:
    static constexpr const char* FileName = "world/accounts.json";

    struct Entry {
        game::Account Account;
        std::string Token;
    };

    // Makes accounts until there are so many. Throws a std::runtime_error, and changes nothing, for a file that is wrong.
    explicit AccountFile(int atLeast = 0);

    const std::vector<Entry>& Entries() const { return entries_; }
    void Find(const std::string& token, Answer answer) override;
    void Save(const Account& account) override;
    bool Flush() override;

private:
    bool Write() const;

    std::vector<Json> records_;             // as they stand in the file, with what else somebody wrote into them
    std::vector<Entry> entries_;            // in the same order
    std::map<std::string, size_t> byHash_;  // of the token, so that the time of a search tells nothing about it
};

}  // namespace game
