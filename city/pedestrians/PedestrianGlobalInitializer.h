#pragma once

#include "city/core/InitializerBase.h"
#include "city/pedestrians/PedestrianSpawnerConfigHolder.h"

namespace city {

class PedestrianRagdollSpawner;

// Brings people to a game scene: creates the systems that its settings ask for. Start-up commands let them appear.
class PedestrianGlobalInitializer : public InitializerBase {
public:
    bool forceCleanSimulation = false;

    void Construct(GeneralSettingDataSimulation& settings, PedestrianSpawnerConfigHolder& holder,
                   PedestrianRagdollSpawner* ragdolls);  // none: the dead leave no bodies
    void Initialize() override;
    void Dispose() override;

    // All but those of the skins, in the default world, whose settings records exist by now.
    static void CreateSystems(const GeneralSettingDataSimulation& settings);

private:
    void InitSkins(const MiscConversionSettings& people) const;

    Ref<GeneralSettingDataSimulation> generalSettings_;
    Ref<PedestrianSpawnerConfigHolder> holder_;
    Ref<PedestrianRagdollSpawner> ragdolls_;
};

}  // namespace city
