#pragma once

#include <fmt/format.h>

#include <cstdint>
#include <cstdlib>
#include <string>

namespace game {

// As all screens write money: "$485", and "-$20" for what one owes.
inline std::string MoneyText(int32_t amount) { return fmt::format("{}${}", amount < 0 ? "-" : "", std::abs(int64_t{amount})); }

}  // namespace game
