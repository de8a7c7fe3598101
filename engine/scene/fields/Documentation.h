#pragma once

#include "engine/scene/TypeInfo.h"

#include <string>

namespace engine {

// A Markdown table of the type's fields: name, type, default, range, unit, meaning.
std::string Document(const TypeInfo& type);

}  // namespace engine
