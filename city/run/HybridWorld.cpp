/*
 * Switches a city's settings to the hybrid world in a copy, and hands back the shared ones
 * untouched where PellowSimulation() is false.
 */
#include "city/run/HybridWorld.h"

#include "city/core/GeneralSettings.h"
#include "engine/scene/AssetCopy.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(HybridWorld) {}

GeneralSettingDataSimulation& HybridWorld::SettingsFrom(GeneralSettingDataSimulation& shared) {
    if (!shared.PellowSimulation()) return shared;
    GeneralSettingDataSimulation& copy = CopyAsset(shared);
    copy.worldSimulationType = WorldSimulationType::HybridScene;
    return copy;
}

}  // namespace city
