#include "city/core/RuntimeConfigManager.h"

#include "engine/scene/Describe.h"

namespace city {

COMPONENT(RuntimeConfigManager) {
    field("forceRuntimeInit", &RuntimeConfigManager::forceRuntimeInit);
    field("configs", &RuntimeConfigManager::configs).Help("List configs that are only intended to be created at runtime");
    field("runtimeConfigUpdaters", &RuntimeConfigManager::runtimeConfigUpdaters);
}

void RuntimeConfigManager::Initialize() {
    for (const auto& config : configs)
        if (config) config->Create();
    for (const auto& updater : runtimeConfigUpdaters)
        if (updater) updater->Initialize(forceRuntimeInit);
    OnInitialized();
}

void RuntimeConfigManager::AddConfig(RuntimeEntityConfigBase& config) {
    if (std::find(configs.begin(), configs.end(), &config) == configs.end()) configs.push_back(config);
}

}  // namespace city
