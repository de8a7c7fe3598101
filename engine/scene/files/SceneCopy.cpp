#include "engine/scene/SceneCopy.h"

namespace engine {

std::vector<void (*)(const Scene& copy)>& SceneCopy::RenewWork() {
    static auto& listeners = *new std::vector<void (*)(const Scene&)>;
    return listeners;
}

}  // namespace engine
