#pragma once

#include "engine/scene/Assets.h"
#include "game/Game.h"

#include <vector>

namespace game {

// Who lives in a block. The weights are percentages, each list by the values of its trait.
class PopulationControl final : public SettingsAsset {
public:
    float lowerClass = 0, middleClass = 0, highClass = 0, gangsterClass = 0;
    std::vector<float> raceWeights, religionWeights, sexualityWeights, genderWeights, behaviourWeights;
    std::vector<float> nationalityWeights, bodyTypeWeights;  // only kept
};

}  // namespace game
