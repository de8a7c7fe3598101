/*
 * Describes the fields of the settings assets and house markers to the engine, each as a quoted
 * name tied to a member. CityGen::GenerateBuildings follows these data from a marker's block to
 * its region, from there to a recipe and a colour, and from the recipe to the parts of each
 * storey.
 */
#include "engine/scene/Describe.h"
#include "game/generator/BuildingMarkers.h"
#include "game/generator/PopulationControl.h"
#include "game/generator/Regions.h"

namespace game {

ASSET(BuildingData) {
    field("minPieces", &BuildingData::minPieces).Range(1, 200);
    // The two ranges overlap, so the most may lie below the least. With 200 and 2, DrawPieces
    // raises the upper bound to 201 and draws 200.
    field("maxPieces", &BuildingData::maxPieces).Range(2, 200).Help("Never reached: one more than the most");
    // Must not be empty: one recipe without a base makes RegionOf refuse the region for that kind
    // of house. The other two lists may be.
    field("baseParts", &BuildingData::baseParts);
    field("middleParts", &BuildingData::middleParts);
    field("topParts", &BuildingData::topParts);
}

ASSET(ColorPallete) { field("Colors", &ColorPallete::Colors); }

ASSET(RegionsData) {
    field("RegionName", &RegionsData::RegionName);
    field("RegionNo", &RegionsData::RegionNo);
    field("Blocks", &RegionsData::Blocks);
    field("SmallBuildings", &RegionsData::SmallBuildings);
    field("LargeBuildings", &RegionsData::LargeBuildings);
    field("PointsOfInterest", &RegionsData::PointsOfInterest);
    field("buildingColors", &RegionsData::buildingColors);
}

ASSET(PopulationControl) {
    using T = PopulationControl;
    field("lowerClass", &T::lowerClass).Range(0, 100).Unit("%");
    field("middleClass", &T::middleClass).Range(0, 100).Unit("%");
    field("highClass", &T::highClass).Range(0, 100).Unit("%");
    field("gangsterClass", &T::gangsterClass).Range(0, 100).Unit("%");
    field("raceWeights", &T::raceWeights);
    field("religionWeights", &T::religionWeights);
    field("sexualityWeights", &T::sexualityWeights);
    field("genderWeights", &T::genderWeights);
    field("behaviourWeights", &T::behaviourWeights);
    field("nationalityWeights", &T::nationalityWeights);
    field("bodyTypeWeights", &T::bodyTypeWeights);
}

COMPONENT(_building) {
    field("color", &_building::color);
    field("regionNo", &_building::_regionNo);
    field("corner", &_building::corner).Help("Mirrored like the house before it");
}
COMPONENT(_buildingLarge) {
    field("color", &_buildingLarge::color);
    field("regionNo", &_buildingLarge::_regionNo);
}
COMPONENT(_poi) {
    field("color", &_poi::color);
    field("regionNo", &_poi::_regionNo);
}
COMPONENT(_indicator) { field("color", &_indicator::color); }

}  // namespace game
