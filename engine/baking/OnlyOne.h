#pragma once

#include "engine/scene/Component.h"

// Of some components a scene has one, such as settings: the simulation expects one record of each. Say so in the type's .cpp,
// or in that of its base:
//
//     ONLY_ONE(RuntimeConfigManager);
namespace engine {

class Scene;

// Names every further active one of the same type in the log, and takes it away. Before the scene is baked.
void RemoveDoubles(const Scene& scene);

namespace detail {

struct OnlyOneEntry {
    explicit OnlyOneEntry(bool (*is)(const Component&));
};

}  // namespace detail

#define ONLY_ONE(Type)                                      \
    static const ::engine::detail::OnlyOneEntry only##Type( \
        [](const ::engine::Component& component) { return dynamic_cast<const Type*>(&component) != nullptr; })

}  // namespace engine
