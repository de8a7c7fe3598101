#pragma once

#include "engine/base/Maths.h"

#include <optional>
#include <string_view>

namespace engine {

// "#F2C230", "#161B22F5" with opacity, or "#AAA" with one digit for each. None for anything else.
std::optional<Color> ReadHexColor(std::string_view text);

}  // namespace engine
