#pragma once

#include "engine/scene/Assets.h"
#include "game/Game.h"

#include <vector>

namespace game {

// How a house is stacked from storeys: one base, some middles and a top.
class BuildingData final : public SettingsAsset {
public:
    int minPieces = 5, maxPieces = 20;  // storeys; the most is never reached
    std::vector<Ref<SceneObject>> baseParts, middleParts, topParts;
};

class ColorPallete final : public SettingsAsset {
public:
    std::vector<Color> Colors;
};

// A part of town: its blocks, and what is built on them.
class RegionsData final : public SettingsAsset {
public:
    std::string RegionName;  // these two are only kept
    int RegionNo = 0;
    std::vector<Ref<SceneObject>> Blocks;
    std::vector<Ref<BuildingData>> SmallBuildings, LargeBuildings, PointsOfInterest;
    Ref<ColorPallete> buildingColors;
};

}  // namespace game
