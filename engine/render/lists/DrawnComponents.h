#pragma once

#include "engine/base/Workers.h"
#include "engine/render/MeshList.h"
#include "engine/scene/SceneObject.h"

namespace engine {

// Also on a stage that is being edited.
inline bool IsShown(const Component& component) {
    const SceneObject& object = component.Owner();
    return component.Enabled() && object.IsActiveInHierarchy() && !object.IsTemplate();
}

// Visits the components of a type that are shown, on all cores in parts of `grain`. Each part has its own copy of
// `visit`. The type must be final.
template <typename T, typename Visit>
void ForShown(size_t grain, const Visit& visit) {
    const std::span<Component* const> all = *TypeInfo::Of<T>().Living;
    Workers::Shared().Run(static_cast<int>((all.size() + grain - 1) / grain), [&](int part) {
        Visit own = visit;
        const size_t first = static_cast<size_t>(part) * grain;
        for (const Component* component : all.subspan(first, std::min(grain, all.size() - first))) {
            if (IsShown(*component)) own(static_cast<const T&>(*component));
        }
    });
}

// Only those on the layers of a list.
template <typename T, typename Visit>
void ForShown(const MeshList& list, size_t grain, Visit visit) {
    ForShown<T>(grain, [&list, visit](const T& component) mutable {
        if (list.Shows(component.Owner().Layer())) visit(component);
    });
}

}  // namespace engine
