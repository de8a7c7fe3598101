#pragma once

#include "city/core/GeneralSettings.h"
#include "city/core/InitializerBase.h"

namespace city {

// Brings lines, trains and car parks to a game scene: creates the systems that its settings ask for.
class TransportInitializer : public InitializerBase {
public:
    void Construct(GeneralSettingDataSimulation& settings) { generalSettings_ = settings; }
    void Initialize() override;
    void Dispose() override;

    // In the default world. The spawner of lines is not among them: a start-up command launches it, after that of cars.
    static void CreateSystems(const GeneralSettingDataSimulation& settings);

private:
    Ref<GeneralSettingDataSimulation> generalSettings_;
};

}  // namespace city
