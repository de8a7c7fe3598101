/*
 * Holds the one list of callbacks that take a scene copy.
 */
#include "engine/scene/SceneCopy.h"

namespace engine {

std::vector<void (*)(const Scene& copy)>& SceneCopy::RenewWork() {
    // Never deleted, so it still exists while other statics are destroyed.
    static auto& work = *new std::vector<void (*)(const Scene&)>;
    return work;
}

}  // namespace engine
