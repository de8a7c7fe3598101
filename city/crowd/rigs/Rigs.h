#pragma once

#include "city/core/EntityPools.h"
#include "city/core/PedestrianSkinFactory.h"
#include "city/crowd/PedestrianEntityRef.h"
#include "city/crowd/states/HeldAnimation.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

// Classic rigs come from the pools of the skin factory, and go back there. Both change the structure of the entity at once.
namespace city {

// A system that gives pedestrians their rigs. It is off until it has a factory.
class RigLoaderBase : public System {
public:
    void Initialize(PedestrianSkinFactory& pedestrianSkinFactory);

protected:
    void OnCreate() override { Enabled = false; }
    float Now() const { return static_cast<float>(Time().Elapsed); }
    bool MayLoad(Entity pedestrian) const;

    // Puts a rig where the pedestrian is, and binds the two. Null when none is to be had: the log says so once for each skin,
    // and the pedestrian waits before the next try.
    Animator* TakeRig(Entity pedestrian);
    // Lets a fresh rig begin with what the pedestrian is doing by now.
    void PlayHeldState(Entity pedestrian, Animator& animator) const;

    Setting<AnimationDataBlobReference> tables_;

private:
    Ref<PedestrianSkinFactory> pedestrianSkinFactory_;
    std::vector<int> reportedSkins_;
};

void ReturnRig(EntityManager& entities, Entity pedestrian);

// What every query for those who may take a rig asks.
template <typename... Terms>
using RigTakers = Query<On<LocalTransform, DestinationComponent, PedestrianCommonSettings>, Absent<SceneObjectLink>, Terms...>;

}  // namespace city
