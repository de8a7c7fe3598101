#pragma once

#include "engine/scene/Component.h"

// Of some components a scene has one, such as settings: the simulation expects one record of each. Say so in the .cpp of the
// type, or of its base:
//
//     ONLY_ONE(SyncConfigBase);                  // one of each type that derives from it
//     ONLY_ONE_OF(CitySettingsInitializerRoot);  // one of them all
namespace engine {

class Scene;

// Names every further active one in the log, and takes it away. Before the scene is baked.
void RemoveDoubles(const Scene& scene);

namespace detail {

struct OnlyOneEntry {
    OnlyOneEntry(bool (*is)(const Component&), bool isFamily);
};

}  // namespace detail

#define ONLY_ONE(Type) ONLY_ONE_AS_(Type, false)
#define ONLY_ONE_OF(Type) ONLY_ONE_AS_(Type, true)
#define ONLY_ONE_AS_(Type, isFamily)                        \
    static const ::engine::detail::OnlyOneEntry only##Type( \
        [](const ::engine::Component& component) { return dynamic_cast<const Type*>(&component) != nullptr; }, isFamily)

}  // namespace engine
