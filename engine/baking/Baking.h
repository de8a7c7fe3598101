#pragma once

#include "engine/baking/Baker.h"
#include "engine/baking/Sections.h"

#include <memory>
#include <span>

namespace engine {

// Baking systems run over all entities that the bakers made, in the order of their groups. Register them with
//     SYSTEM(CullStateBakingSystem).In<BakingGroup>().WithWorld();
struct BakingGroup;
struct PostBakingGroup;

enum class BakingFor : uint8_t {
    Game,   // a scene that is being loaded to be played: what lies below a SubScene goes
    Tools,  // nothing runs
};

// Turns scene objects into entities: a baker for each authoring component, depth first; then the baking systems; then
// build-time components vanish. What remains is kept by section, and can be loaded into worlds again and again.
std::shared_ptr<const BakedScene> Bake(std::span<SceneObject* const> roots, BakingFor purpose = BakingFor::Tools);

// A singleton during baking. It tells the systems whether they bake for the game or for a tool.
struct BakingPurpose : BuildTime {
    BakingFor Value = BakingFor::Tools;
};

}  // namespace engine
