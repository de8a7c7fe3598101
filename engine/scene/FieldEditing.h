#pragma once

#include "engine/scene/Fields.h"

#include <string>
#include <string_view>

// What a tool needs to show and change a value of which it knows only the FieldType.
namespace engine::FieldEditing {

// As content writes it, a text without its quotes. Records, lists and dictionaries may take several lines.
std::string TextOf(const FieldType& type, const void* value);
// False, after a warning that begins with `name`, when the text does not fit.
bool Parse(const FieldType& type, void* value, std::string_view text, std::string name);

const TypeInfo* RecordOf(const FieldType& type);  // null unless it is a record

// Null unless it is a list whose elements have addresses, which those of a list of bool have not.
const FieldType* ElementOf(const FieldType& type);
size_t CountOf(const FieldType& type, const void* list);
void* ElementAt(const FieldType& type, void* list, size_t index);  // null beyond the end
void Resize(const FieldType& type, void* list, size_t count);

Object* TargetOf(const FieldType& type, const void* reference);
// To the object, or the first of its components that fits; null clears it. False, and no change, when nothing fits.
bool Refer(const FieldType& type, void* reference, SceneObject* object);

}  // namespace engine::FieldEditing
