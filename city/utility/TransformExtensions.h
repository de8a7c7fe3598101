#pragma once

#include "city/City.h"
#include "engine/scene/SceneObject.h"

#include <string_view>

namespace city::TransformExtensions {

inline Vec3 FlatPosition(const SceneObject& target) { return Flat(target.Position()); }

// The object at "a/b" below the root, made on the way when it is missing. The root itself for an empty path.
SceneObject* GetChild(SceneObject& root, std::string_view createPath, bool autoCreateDirectory = true);

void TryToSwitchActiveState(SceneObject& target, bool newState);
void ClearChilds(SceneObject* parent);  // at once
bool IsChild(const SceneObject* parent, const SceneObject* childObject);

}  // namespace city::TransformExtensions
