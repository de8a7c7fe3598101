#pragma once

#include "city/City.h"
#include "engine/scene/Stage.h"

#include <string_view>
#include <vector>

// Components of the loaded scenes, by types that may only be known at run time.
namespace city::ObjectUtils {

template <typename T>
T* FindObjectOfType(bool includeInactive = false) {
    return Stage::Current().FindFirst<T>(includeInactive);
}
template <typename T>
std::vector<T*> FindObjectsOfType(bool includeInactive = false) {
    return Stage::Current().FindAll<T>(includeInactive);
}

// Also those of types derived from it.
std::vector<Component*> FindObjectsOfType(const TypeInfo& type, bool includeInactive = false);
Component* FindObjectOfType(const TypeInfo& type, bool includeInactive = false);

}  // namespace city::ObjectUtils

namespace city::TypeHelper {

// A described component or settings type: the one with this name, else the first whose name contains it, else none.
const TypeInfo* ByName(std::string_view name);

}  // namespace city::TypeHelper

namespace city::ComponentUtil {

// Copies all described fields to the component of the same type on `destination`, which gets one when it has none.
Component& CopyComponent(const Component& original, SceneObject& destination);

}  // namespace city::ComponentUtil
