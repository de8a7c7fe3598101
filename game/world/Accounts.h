#pragma once

#include "game/Game.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace game {

// What is kept of a player from one visit to the next.
struct Account {
    // Stands for the world itself in the news of who has killed whom. No player is called that.
    static constexpr const char* Nobody = "World";

    int32_t Id = 0;  // from 1 on
    std::string Username;
    uint8_t Status = 0;
    int32_t Funds = 500;  // of a newcomer, as all that follows
    int32_t ExperiencePoints = 0;
    int32_t Nutrition = 100;
    bool OwnsProperty = true;  // ground to build on, in each world
    std::string Slots;         // what the player carries, as the inventory writes it; nobody else looks into it

    friend bool operator==(const Account&, const Account&) = default;
};

// A component of a player's template that keeps its share of the account. Both calls come on the server only.
class AccountPart {
public:
    virtual ~AccountPart() = default;
    virtual void Restore(const Account& account) = 0;  // before the player is spawned
    virtual void Save(Account& account) const = 0;     // every few seconds, and when the player leaves
    // On the player's own screen: he has something that stays in this world. It ends with a game that a player hosts.
    virtual bool HasThingsOfInstance() const { return false; }
};

// Who a server asks whose token it was shown, and hands what is to be kept.
class AccountSource {
public:
    using Answer = std::function<void(const std::optional<Account>&)>;

    virtual ~AccountSource() = default;
    // It answers once, at once or in a later frame.
    virtual void Find(const std::string& token, Answer answer) = 0;
    virtual void Save(const Account& account) = 0;
    // After the calls of `Save` in a frame: now they are written or sent. False: that failed, and is to be tried again.
    virtual bool Flush() { return true; }
    // Whether all that was flushed is on a disk by now, here or elsewhere.
    virtual bool IsKept() const { return true; }
    // Whose accounts they are: ids of another source mean other players. Empty: this server's own.
    virtual std::string Name() const { return {}; }
};

}  // namespace game
