#pragma once

#include <string_view>

namespace engine {

// Of the whole program: numbers and full stops. The master server turns away players with an older one.
inline constexpr std::string_view ProgramVersion = "1.0.0";

}  // namespace engine
