#pragma once

#include "city/City.h"
#include "engine/scene/Component.h"

namespace city {

class GeneralSettingDataSimulation;

// With it, the city of its scene lives in the hybrid world. All other switches stay as its settings have them, so that both
// worlds can share one plan.
class HybridWorld : public Component {
public:
    // A copy, since the asset is shared with later loads. Throws for settings of a derived type that are not hybrid yet.
    static GeneralSettingDataSimulation& SettingsFrom(GeneralSettingDataSimulation& shared);
};

}  // namespace city
