#pragma once

#include "city/City.h"
#include "engine/scene/Component.h"

namespace city {

class GeneralSettingDataSimulation;

// With it, the city of its scene lives in the hybrid world. All other switches stay as its settings have them, so that both
// worlds can share one plan.
class HybridWorld : public Component {
public:
    // A copy, since the asset is shared with later loads. Settings that are hybrid already are given as they are.
    static GeneralSettingDataSimulation& SettingsFrom(GeneralSettingDataSimulation& shared);
};

}  // namespace city
