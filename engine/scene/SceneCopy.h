#pragma once

#include <vector>

// For what no two scenes may share, such as ids. The editing view calls these before it saves a scene as another one:
//
//     static void TakeFreeIds(const Scene& copy) { ... }
//     ON_SCENE_COPY(TakeFreeIds);
#define ON_SCENE_COPY(function) \
    [[maybe_unused]] static const bool sceneCopy##function = (::engine::SceneCopy::RenewWork().push_back(function), true)

namespace engine {

class Scene;

struct SceneCopy {
    static std::vector<void (*)(const Scene& copy)>& RenewWork();
};

}  // namespace engine
