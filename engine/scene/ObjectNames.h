#pragma once

#include <string>

// The names of scene objects. Equal ones share a text, since a city has millions of objects, for as long as an object has it:
// numbered names would else add up in a server that runs for months. Main thread only.
namespace engine::ObjectNames {

const std::string* Take(std::string name);
const std::string* Take(const std::string* name);  // that another object has
void GiveBack(const std::string* name);

}  // namespace engine::ObjectNames
