#pragma once

#include <string>

namespace engine {

// Of this machine in its network, or 127.0.0.1 when it is in none.
std::string OwnAddress();

}  // namespace engine
