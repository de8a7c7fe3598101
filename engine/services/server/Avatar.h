#pragma once

#include <string>
#include <string_view>

namespace engine {

// An identicon of 96 x 96 pixels: a mirrored pattern in one colour, both taken from the hash of the id.
std::string AvatarPng(std::string_view id);

}  // namespace engine
