#pragma once

#include "engine/physics/Solid.h"
#include "game/generator/CityGen.h"
#include "game/generator/content/TemplateWriter.h"

namespace game {

// What stands on the ground, as templates with colliders.
struct StreetThings {
    Ref<SceneObject> Linden, Birch, Fir, Grove, Bench, LitterBin, Hydrant, Stall;
};
StreetThings WriteThings(TemplateWriter& writer);

// What is round to look at, as an eight-sided column: four boxes across each other. The radius is that of its sides.
std::vector<Solid> RoundBody(float radius, float bottom, float top);
std::vector<Solid> FountainBody();

std::vector<Ref<RegionsData>> WriteRegions(TemplateWriter& writer, const StreetThings& things);

// Blocks that stand at cells of their own.
struct KnownBlocks {
    Ref<SceneObject> Square;  // where players appear
    Ref<SceneObject> Plots;   // free ground to build on
    Ref<SceneObject> Bridge;  // across the river
};
KnownBlocks WriteKnownBlocks(TemplateWriter& writer, const StreetThings& things, const Ref<PopulationControl>& people);

// The river between two places along it, with rails that keep people out; and the ground on both sides of it.
void AddRiver(TemplateWriter& writer, SceneObject& root, float from, float to);
void AddBanks(TemplateWriter& writer, SceneObject& root, float from, float to);
CityGen::CityPerimeterPrefabs WriteEdge(TemplateWriter& writer, const StreetThings& things);

}  // namespace game
