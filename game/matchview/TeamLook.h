#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

#include <string>
#include <string_view>

// How screens show whose team somebody is in.
namespace game::TeamLook {

Color Readable(const Color& color);                             // as light as words on something dark have to be
Color OfTeam(int teamNumber);                                   // readable, and white for whoever has none
std::string Marked(std::string_view text, const Color& color);  // for a label with colour marks; the text is made harmless

}  // namespace game::TeamLook
