#pragma once

#include "city/City.h"

namespace engine {
class Object;
}

// Marks an object as changed. Both calls do nothing: a tool saves a scene whole, and the game saves none.
namespace city::EditorSaver {

inline void SetObjectDirty(const Object*) {}
inline void SetObjectDirty(const Object&) {}

}  // namespace city::EditorSaver
