#pragma once

#include <string_view>

namespace engine {

// Throws a std::runtime_error that names both sizes when the process cannot have so many more bytes. Call it before building
// something large: Linux grants memory that it does not have, and kills the process without a word when it is used.
void ExpectMemory(double bytes, std::string_view forWhat);

}  // namespace engine
