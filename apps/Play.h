#pragma once

#include <span>
#include <string>
#include <string_view>

namespace city {

extern const std::string_view PlayHelp;
// The game itself, in a window or without one.
int Play(std::span<const std::string> arguments);

}  // namespace city
