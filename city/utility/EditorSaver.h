#pragma once

#include "city/City.h"

namespace engine {
class Object;
}

// Where a tool would note that an object must be saved. The game has nothing to save, so nothing happens.
namespace city::EditorSaver {

inline void SetObjectDirty(const Object*) {}
inline void SetObjectDirty(const Object&) {}

}  // namespace city::EditorSaver
