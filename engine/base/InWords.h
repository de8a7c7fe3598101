#pragma once

#include <string>
#include <string_view>

namespace engine {

// A name of the code as people read it: "maxSpeed" becomes "Max speed", and "CityOnFoot" becomes "City on foot".
std::string InWords(std::string_view name);

}  // namespace engine
