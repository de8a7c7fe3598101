#pragma once

#include <string>

namespace engine {

// Messages of the log may stress words with <b> and </b>. Consoles and screens do not understand that.
std::string WithoutMarks(std::string text);

}  // namespace engine
