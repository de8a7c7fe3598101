#pragma once

#include "engine/scene/TypeInfo.h"

#include <string>

namespace engine {

// A Markdown table of the type's fields: name, type, default, range, unit, meaning.
std::string Document(const TypeInfo& type);

// An end of a field's range as its author wrote it: 0.01, also when that was a float.
std::string LimitInWords(double limit);

}  // namespace engine
