#pragma once

#include "engine/scene/SceneObject.h"

namespace engine {

// Of a parent's children, only this one is active then; null hides them all.
inline void ShowOnly(const SceneObject& parent, const SceneObject* child) {
    const std::vector<SceneObject*> children(parent.Children().begin(), parent.Children().end());  // hooks may move them
    for (SceneObject* each : children) each->SetActive(each == child);
}

}  // namespace engine
