#pragma once

#include "city/core/GeneralSettings.h"
#include "city/core/InitializerBase.h"

namespace city {

// Brings traffic to a game scene: creates the systems that its settings ask for. Start-up commands let the cars appear.
class TrafficInitializer : public InitializerBase {
public:
    void Construct(GeneralSettingDataSimulation& settings) { generalSettings_ = settings; }
    void Initialize() override;
    void Dispose() override;

    // In the default world, whose settings records exist by now.
    static void CreateSystems(const GeneralSettingDataSimulation& settings);
    // Only those that move sprung cars: for a scene that has such cars, and no traffic.
    static void InitCustomVehicleSystems();

private:
    Ref<GeneralSettingDataSimulation> generalSettings_;
};

}  // namespace city
