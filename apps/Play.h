#pragma once

#include <span>
#include <string>

namespace city {

// The game itself, in a window or without one. The result is the program's exit code.
int Play(std::span<const std::string> arguments);

}  // namespace city
