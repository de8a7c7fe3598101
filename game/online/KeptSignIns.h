#pragma once

#include "game/Game.h"

#include <string>

// The master servers at which a player stays signed in, each with the token that stands for him there. They lie sealed among
// the preferences, and no server is shown the token of another one: it is known by its key.
namespace game::KeptSignIns {

bool HasAny();
std::string TokenFor(const std::string& serverKey);                 // empty: none
void Keep(const std::string& serverKey, const std::string& token);  // an empty one forgets

}  // namespace game::KeptSignIns
