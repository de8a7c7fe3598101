#pragma once

#include "engine/scene/Stage.h"

#include <vector>

namespace game {

// All components of a type, or just the first, in the scene that `asking` lies in. Each instance of the open world is a scene
// of its own.
template <typename T>
std::vector<engine::Ref<T>> FindInScene(const engine::Component& asking) {
    std::vector<engine::Ref<T>> found;
    for (const engine::SceneObject* root : asking.Owner().GetScene()->Roots()) {
        for (T* component : root->GetAllInChildren<T>()) found.emplace_back(component);
    }
    return found;
}
template <typename T>
engine::Ref<T> FindFirstInScene(const engine::Component& asking) {
    for (const engine::SceneObject* root : asking.Owner().GetScene()->Roots()) {
        if (T* component = root->GetInChildren<T>()) return component;
    }
    return {};
}

}  // namespace game
