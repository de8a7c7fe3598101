#pragma once

#include <string>

namespace engine {

// Of this machine on its way to another one, or to the rest of the world. 127.0.0.1 when it is in no network.
std::string OwnAddress(const std::string& other = {});

}  // namespace engine
