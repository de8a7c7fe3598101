#include "city/run/HybridWorld.h"

#include "city/core/GeneralSettings.h"
#include "engine/scene/Describe.h"

#include <fmt/format.h>

namespace city {

COMPONENT(HybridWorld) {}

GeneralSettingDataSimulation& HybridWorld::SettingsFrom(GeneralSettingDataSimulation& shared) {
    if (!shared.PellowSimulation()) return shared;
    auto& copy = Assets::Create<GeneralSettingDataSimulation>(shared.Name());
    if (&copy.Type() != &shared.Type())
        throw std::runtime_error(fmt::format("its HybridWorld cannot copy a {}. Set worldSimulationType in {} instead",
                                             shared.Type().Name, shared.Name()));
    SettingsAsset *to = &copy, *from = &shared;
    for (const Field& field : shared.Type().Fields()) field.Type->Assign(field.In(to), field.In(from));
    copy.worldSimulationType = WorldSimulationType::HybridScene;
    return copy;
}

}  // namespace city
