#pragma once

#include "game/Game.h"

#include <functional>
#include <optional>
#include <string>

namespace game {

struct Account {
    int32_t Id = 0;
    std::string Username;
    uint8_t Status = 0;
    int32_t Funds = 0;
    int32_t ExperiencePoints = 0;
};

// Who a server asks whose token it was shown.
class AccountSource {
public:
    using Answer = std::function<void(const std::optional<Account>&)>;

    virtual ~AccountSource() = default;
    // It answers once, at once or in a later frame.
    virtual void Find(const std::string& token, Answer answer) = 0;
};

}  // namespace game
