#pragma once

#include "city/core/PedestrianSkinFactory.h"
#include "city/crowd/CrowdSkinFactory.h"
#include "city/pedestrians/Components.h"
#include "engine/entities/EntityManager.h"

// What a scene needs to show its pedestrians, in three steps:
//
//     PedestrianSkins& skins = AddPedestrianSkins(object);  // before the scene is baked, and not below its SubScene
//     CreateSkinSystems(choice, skins);                     // when it starts
//     AddSkinComponents(entities, pedestrianTemplate, choice);
namespace city {

class CrowdRecipe;

// Gives its object all that follows from a recipe, when it is loaded or at `Build`: the two factories, whose skins are the same
// people in the same order, the animation tables and the animator graph.
class PedestrianSkins final : public Component {
public:
    Ref<CrowdRecipe> crowd;

    void Build();  // for code that added the component; nothing when it has been built
    void OnDestroy() override;

    // Null until it is built.
    PedestrianCrowdSkinFactory* CrowdSkins() const { return Owner().Get<PedestrianCrowdSkinFactory>(); }
    PedestrianSkinFactory* Rigs() const { return Owner().Get<PedestrianSkinFactory>(); }

private:
    std::vector<Ref<SceneObject>> templates_;  // of the rigs; they belong to no scene
};

// Of the passers-by.
PedestrianSkins& AddPedestrianSkins(SceneObject& object);

struct SkinChoice {
    NpcRigType RigType = NpcRigType::PureGPU;
    NpcSkinType SkinType = NpcSkinType::RigShowAlways;  // does not count for those who have both kinds of skin
    bool HasPhysics = false;                            // the entity follows its rig, in height only if that is a body
    bool ForceCleanSimulation = false;                  // no custom states and no animator graph
};

// In the default world. A factory that the choice does not need may be null.
void CreateSkinSystems(const SkinChoice& choice, PedestrianSkinFactory* rigs, CrowdSkinFactory* crowdSkins);
inline void CreateSkinSystems(const SkinChoice& choice, const PedestrianSkins& skins) {
    CreateSkinSystems(choice, skins.Rigs(), skins.CrowdSkins());
}

// To a pedestrian's template. It also adds what every pedestrian must have to be shown, if that is missing: HasSkinTag and
// MovementStateChangedEventTag, both off, and AnimationStateComponent.
void AddSkinComponents(EntityManager& entities, Entity pedestrian, const SkinChoice& choice);

}  // namespace city
