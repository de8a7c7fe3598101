#pragma once

#include "engine/scene/Stage.h"
#include "game/generator/CityGen.h"

#include <vector>

namespace game {

// All components of a type in the scene of the one that asks. Each instance of the open world is a scene of its own.
template <typename T>
std::vector<T*> FindAllInScene(const engine::Component& asking) {
    std::vector<T*> found;
    for (const engine::SceneObject* root : asking.Owner().GetScene()->Roots()) {
        const std::vector<T*> below = root->GetAllInChildren<T>();
        found.insert(found.end(), below.begin(), below.end());
    }
    return found;
}

// The same for a generated city, those of other cities aside.
template <typename T>
std::vector<engine::Ref<T>> FindInScene(const CityGen& city) {
    std::vector<engine::Ref<T>> found;
    for (T* component : FindAllInScene<T>(city)) {
        const auto* own = component->Owner().template GetInParents<CityGen>();
        if (!own || own == &city) found.emplace_back(component);
    }
    return found;
}

// None when the scene has none.
template <typename T>
engine::Ref<T> FindFirstInScene(const engine::Component& asking) {
    for (const engine::SceneObject* root : asking.Owner().GetScene()->Roots()) {
        if (T* component = root->GetInChildren<T>()) return component;
    }
    return {};
}

}  // namespace game
