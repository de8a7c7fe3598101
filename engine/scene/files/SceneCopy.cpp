#include "engine/scene/SceneCopy.h"

namespace engine {

std::vector<void (*)(const Scene& copy)>& SceneCopy::Listeners() {
    static auto& listeners = *new std::vector<void (*)(const Scene&)>;
    return listeners;
}

}  // namespace engine
