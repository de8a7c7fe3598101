#pragma once

#include <optional>
#include <string>
#include <string_view>

// The player's own browser. The window hands it what the game wants to be opened.
namespace engine::Browser {

// False, after a warning, for anything but a plain http or https address. Without a window nothing opens.
bool Open(std::string_view address);
std::optional<std::string> TakeWish();

}  // namespace engine::Browser
