#pragma once

#include "game/generator/CityGen.h"
#include "game/generator/content/TemplateWriter.h"

namespace game {

// What stands on the ground, as templates with colliders.
struct StreetThings {
    Ref<SceneObject> Linden, Birch, Fir, Bench, LitterBin, Stall;
};
StreetThings WriteThings(TemplateWriter& writer);

std::vector<Ref<RegionsData>> WriteRegions(TemplateWriter& writer, const StreetThings& things);

// Blocks that stand at cells of their own.
struct KnownBlocks {
    Ref<SceneObject> Square;  // where players appear
    Ref<SceneObject> Plots;   // free ground to build on
    Ref<SceneObject> Bridge;  // across the river
};
KnownBlocks WriteKnownBlocks(TemplateWriter& writer, const StreetThings& things);

// Keeps people out of the water, between two places along the river.
void AddRiverRails(SceneObject& root, float from, float to);
CityGen::CityPerimeterPrefabs WriteEdge(TemplateWriter& writer, const StreetThings& things);

}  // namespace game
