#pragma once

#include "city/crowd/CrowdSkinFactory.h"

// Baking has two halves, since a run without pictures needs only the first.
namespace city::CrowdBaker {

// Lays out an atlas for each person, and gives the factory a skin that is bound to it. The log names what is wrong with the
// recipe.
void AddSkins(CrowdSkinFactory& factory, const CrowdRecipe& crowd);
// Fills the atlases that are still empty, on all cores, and names their meshes.
void Bake(AnimationTextureDataMultiContainer& atlases);

// A template that looks just like the person's crowd skin, with a Person and an Animator.
SceneObject& MakeFigure(PersonRecipe& person, std::string name);

// Shares of a pass, from 0 for the first on. They follow the golden ratio, which spreads any number of them evenly.
float SpreadPhase(int index);

}  // namespace city::CrowdBaker
