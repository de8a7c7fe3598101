#pragma once

#include <string>
#include <string_view>

// What screens call the keys. While the pad is in hand, they name its buttons.
namespace engine {

// "E F" stays as it is, or becomes "X" on a pad; "W A S D" is its left stick. What a pad does otherwise than a key, or what the
// mouse does, is named after a bar: "Left mouse|RightTrigger", "Right mouse|Right stick".
std::string KeysInHand(std::string_view keys);

// The same for what stands in braces: "{E} to move it".
std::string WithKeysInHand(std::string_view text);

}  // namespace engine
