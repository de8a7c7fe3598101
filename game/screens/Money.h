#pragma once

#include <fmt/format.h>

#include <cstdint>
#include <string>

namespace game {

// Money of the open world, as all its screens write it.
inline std::string MoneyText(int32_t amount) { return fmt::format("{}$", amount); }

}  // namespace game
