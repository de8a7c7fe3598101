#pragma once

#include "city/core/InitializerBase.h"
#include "city/core/RuntimeConfig.h"
#include "engine/scene/Event.h"

namespace city {

struct IRuntimeConfigManager {
    Event<> OnInitialized;

protected:
    ~IRuntimeConfigManager() = default;
};

// Brings the scene's configurations to life when the scene starts.
class RuntimeConfigManager : public InitializerBase, public IRuntimeConfigManager {
public:
    // Records are built anew from the components' values, also those that were baked a moment ago: settings may have been
    // injected since.
    bool forceRuntimeInit = true;
    std::vector<Ref<RuntimeEntityConfigBase>> configs;                 // exist at run time only
    std::vector<Ref<RuntimeConfigAwaiterBase>> runtimeConfigUpdaters;  // bound to what was baked

    void Initialize() override;
    void AddConfig(RuntimeEntityConfigBase& config);
};

}  // namespace city
