#pragma once

#include "game/Game.h"

#include <string>
#include <string_view>

// What players write and others get to see. Lengths count code points.
namespace game {

bool IsName(std::string_view text);       // as engine/base/Letters.h has it
bool IsWorldName(std::string_view text);  // the same without < and >, since lists show it among colour marks

// What of a text can be a name; empty when nothing can.
std::string AsName(std::string_view text);

// On one line, without white space around it. What can't be printed becomes a blank.
std::string AsChatLine(std::string_view text, size_t mostLetters = 200);

}  // namespace game
