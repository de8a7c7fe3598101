#pragma once

#include "city/core/GeneralSettings.h"
#include "city/core/InitializerBase.h"

// Which systems a game scene gets, by its settings. The tables are in the .cpp file.
namespace city {

class EntityBindingConfigAuthoring;

class CitySimulationInitializer : public InitializerBase {
public:
    bool forceNoHybridEntities = false;

    void Construct(GeneralSettingDataSimulation& settings) { generalSettings_ = settings; }
    void Initialize() override;

private:
    Ref<GeneralSettingDataSimulation> generalSettings_;
};

class CoreSimulationSystemsInitializer : public InitializerBase {
public:
    Ref<EntityBindingConfigAuthoring> entityBindingConfigAuthoring;  // none: the first in the loaded scenes

    void Initialize() override;
};

}  // namespace city
