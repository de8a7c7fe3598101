#pragma once

#include "game/Game.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// The rules for accounts, which players and the master server share.
namespace game::AccountRules {

// What travels instead of a password. It is as good as the password, so only the encrypted connection ever sees it.
std::string PBKDF2Hash(std::string_view password, std::string_view salt);
bool IsPasswordHash(std::string_view text);

// Names keep to IsName of game/screens/PlayerText.h, as everywhere.
bool ReadsAs(std::string_view name, std::string_view other);  // "_W0rId" as "World"
bool IsValidPassword(std::string_view password);
// In small letters. The domain must begin with one of the providers, such as "gmail.", if there are any.
bool IsValidEmail(std::string_view mail, std::span<const std::string> providers);

std::optional<int32_t> VersionNumber(std::string_view version);  // "1.2.7" is 127

}  // namespace game::AccountRules
