#pragma once

#include <string>
#include <string_view>

namespace city::StringExtension {

// "_maxSpeed" becomes "Max Speed".
std::string CamelToLabel(std::string_view sourceCamelString);

}  // namespace city::StringExtension
