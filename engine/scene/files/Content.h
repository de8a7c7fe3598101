#pragma once

// Inside the scene room: described values as text.
#include "engine/scene/Fields.h"
#include "engine/scene/files/Text.h"

namespace engine {

// A line for each field that differs from `basis`, or from the type's default when there is none.
void SaveFields(const TypeInfo& type, const void* value, const void* basis, TextWriter& out);
// Reads the lines below the present one. What does not fit is reported, and the field keeps its value.
void LoadFields(const TypeInfo& type, void* value, TextReader& in);

}  // namespace engine
