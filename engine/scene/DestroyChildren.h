#pragma once

#include "engine/scene/SceneObject.h"

namespace engine {

// All that lies below, before the call returns.
inline void DestroyChildrenNow(const SceneObject& parent) {
    const std::vector<SceneObject*> children(parent.Children().begin(), parent.Children().end());
    for (SceneObject* child : children) DestroyNow(child);
}

}  // namespace engine
