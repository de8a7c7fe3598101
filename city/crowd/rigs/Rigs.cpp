#include "city/crowd/rigs/Rigs.h"

#include "city/core/CopyTransform.h"
#include "city/crowd/baking/CrowdBaker.h"
#include "city/utility/CollectionExtension.h"
#include "engine/animation/Animator.h"
#include "engine/base/Log.h"
#include "engine/physics/RigidBody.h"

namespace city {

void RigLoaderBase::Initialize(PedestrianSkinFactory& pedestrianSkinFactory) {
    pedestrianSkinFactory_ = pedestrianSkinFactory;
    reportedSkins_.clear();
    Enabled = true;
}

bool RigLoaderBase::MayLoad(Entity pedestrian) const {
    return Now() - Entities().Get<PedestrianCommonSettings>(pedestrian).LoadSkinTimestamp >= LoadSkinFrequency;
}

Animator* RigLoaderBase::TakeRig(Entity pedestrian) {
    EntityManager& entities = Entities();
    const int skinIndex = entities.Get<PedestrianCommonSettings>(pedestrian).SkinIndex;
    SceneObject* rig = pedestrianSkinFactory_ ? pedestrianSkinFactory_->SpawnSkin(skinIndex) : nullptr;
    auto* reference = rig ? rig->Get<PedestrianEntityRef>() : nullptr;
    Animator* animator = reference ? reference->animator.Get() : nullptr;
    if (!animator) {
        if (rig) ObjectPoolHelper::ReturnToPool(*rig);
        if (CollectionExtension::TryToAdd(reportedSkins_, skinIndex)) {
            Log::Error("{}. Skin {} has no rig. Give the skin factory one with a PedestrianEntityRef and an Animator", Name(),
                       skinIndex);
        }
        entities.Edit<PedestrianCommonSettings>(pedestrian).LoadSkinTimestamp = Now();
        return nullptr;
    }
    const LocalTransform place = entities.Get<LocalTransform>(pedestrian);
    rig->SetPositionAndRotation(place.Position, place.Rotation);
    entities.Add(pedestrian, SceneObjectLink{.Object = rig});
    entities.Add(pedestrian, PedestrianAnimatorLink{.Animator = animator});
    entities.Add(pedestrian, WorldEntitySharedType{.EntityWorldType = EntityWorldType::HybridEntity});
    // Whoever has taken the pedestrian over moves it by its rig.
    entities.Switch<CopyTransformToSceneObject>(pedestrian, !entities.Has<PedestrianInteractTempInfo>(pedestrian));
    // Only a body finds its own height. Any other rig would hold the pedestrian at that of this place.
    if (!rig->Get<RigidBody>()) entities.Remove<HybridPhysicsObjectTag>(pedestrian);
    reference->Initialize(pedestrian, entities);
    return animator;
}

// What repeats begins at a phase of the pedestrian's own, or all who come into view together would march in step.
void RigLoaderBase::PlayHeldState(Entity pedestrian, Animator& animator) const {
    const HeldAnimation held = HeldBy(Entities(), pedestrian, *tables_, Now());
    if (!tables_->PlayAnimation(animator, held.State, CrowdBaker::SpreadPhase(pedestrian.Index), /*clipLength=*/1)) return;
    if (!PlaysOnce(held.State)) return;
    // Beyond its end the controller goes on to the next state by itself.
    const AnimatorStateInfo state = animator.CurrentState(tables_->legacyAnimationData.Find(held.State)->StateLayer);
    animator.Play(state.Hash, {.NormalizedTime = held.Seconds < state.Length ? held.Seconds / state.Length : 1});
    Settle(Entities().Edit<AnimationStateComponent>(pedestrian), held, state.Length);
}

void ReturnRig(EntityManager& entities, Entity pedestrian) {
    if (const Ref<SceneObject> rig = entities.Get<SceneObjectLink>(pedestrian).Object) ObjectPoolHelper::ReturnToPool(*rig);
    entities.Remove<SceneObjectLink>(pedestrian);
    entities.Remove<PedestrianAnimatorLink>(pedestrian);
    entities.Add(pedestrian, WorldEntitySharedType{.EntityWorldType = EntityWorldType::PureEntity});
    entities.Switch<CopyTransformToSceneObject>(pedestrian, false);
}

}  // namespace city
