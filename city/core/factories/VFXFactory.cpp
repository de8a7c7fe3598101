/*
 * Plays particle effects from pools and takes them back when they are over. GetVFX pops a copy,
 * and one of the Play methods then places it: at a fixed spot, after an entity, or as the child of
 * a scene object. Start sets the end time, OnLateFrame follows the entity and watches the clock,
 * and OnDisable wipes the state for the next use.
 */
#include "city/core/VFXFactory.h"

#include "city/utility/EnumMembers.h"
#include "engine/base/Log.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PoolManager.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(VFXBehaviour) { field.Order(-1); }  // it moves before the effect notes where it is
COMPONENT(VFXFactory) {
    field("poolSize", &VFXFactory::poolSize).Range(0, 100).Help("Copies of each effect that are made in advance");
    field("vfxPrefabData", &VFXFactory::vfxPrefabData);
}

void VFXBehaviour::Play(const Vec3& vfxPosition) {
    const auto* vfx = Owner().Get<ParticleEffect>();
    Play(vfx ? vfx->Duration() : 0, vfxPosition);
}

// Lasts as long as the longest life of a particle, where Play takes the duration of the effect.
void VFXBehaviour::PlayOneShot(const Vec3& vfxPosition) {
    const auto* vfx = Owner().Get<ParticleEffect>();
    Play(vfx ? vfx->LongestLife() : 0, vfxPosition);
}

void VFXBehaviour::Play(float duration, const Vec3& vfxPosition) {
    // Otherwise the late frame would pull the effect to the entity of an earlier call.
    entityToTrack_.reset();
    Owner().SetPosition(vfxPosition);
    Start(duration);
}

void VFXBehaviour::Play(Entity entityToTrack, float duration, const Vec3& offset) {
    entityToTrack_ = entityToTrack;
    relativeOffset_ = offset;
    offsetTurns_ = true;
    FollowEntity();
    Start(duration);
}

// The offset does not turn with the entity: a height of 2 stays 2 straight up, even if a car lies
// on its roof.
void VFXBehaviour::PlayAbove(Entity entityToTrack, float duration, float height) {
    entityToTrack_ = entityToTrack;
    relativeOffset_ = Up * height;
    offsetTurns_ = false;
    FollowEntity();
    Start(duration);
}

void VFXBehaviour::Play(SceneObject& transformToTrack, float duration, const Vec3& offset) {
    // Under an inactive carrier no frame hook would run to end the effect, so it goes back at
    // once.
    if (!transformToTrack.IsActiveInHierarchy()) return Destroy();
    entityToTrack_.reset();
    isCarried_ = true;
    Owner().SetParent(&transformToTrack);
    Owner().SetLocalPosition(offset);
    Owner().SetLocalRotation(Quat(1, 0, 0, 0));
    Start(duration);
}

void VFXBehaviour::Start(float duration) {
    // Started at 12 s with a duration of 3, it is out of time once the clock is past 15.
    destroyTime_ = GetStage().Time.Now().Elapsed + double{duration};
    auto* vfx = Owner().Get<ParticleEffect>();
    if (!vfx) return;
    vfx->Clear();  // it began to play where the pool had parked it
    vfx->Play();
}

// Without an end time, before Start or after OnDisable, it is never out of time.
bool VFXBehaviour::OutOfTime() const { return destroyTime_ && GetStage().Time.Now().Elapsed > *destroyTime_; }

// Needs entityToTrack_ to be set. False means the entity has no place any more; the Play methods
// ignore that, and the next late frame ends the effect.
bool VFXBehaviour::FollowEntity() {
    const World* world = World::FindDefault();
    const LocalToWorld* place = world ? world->Entities().TryGet<LocalToWorld>(*entityToTrack_) : nullptr;
    if (place) Owner().SetPosition(place->Position + (offsetTurns_ ? place->Rotation : Identity) * relativeOffset_);
    return place != nullptr;
}

// What has risen from it drifts away before it goes.
void VFXBehaviour::OnLateFrame() {
    // A lost entity ends the effect at once, without the fading that follows the end of its time.
    if (entityToTrack_ && !FollowEntity()) return Destroy();
    if (!OutOfTime()) return;
    auto* vfx = Owner().Get<ParticleEffect>();
    if (vfx) vfx->Stop();
    if (!vfx || !vfx->IsPlaying()) Destroy();
}

void VFXBehaviour::OnDisable() {
    if (auto* vfx = Owner().Get<ParticleEffect>()) vfx->Stop();
    destroyTime_.reset();
    entityToTrack_.reset();
    // The flag is cleared before Destroy, so the part below runs once for each carrier.
    if (!std::exchange(isCarried_, false)) return;
    // Its carrier went off. No frame hook would come to take it back, and it would play again when that is used next.
    if (Owner().IsActive() && !Owner().IsActiveInHierarchy()) Destroy();
    Owner().SetLocalRotation(Quat(1, 0, 0, 0));
}

void VFXFactory::OnCreate() {
    SingletonSceneComponent::OnCreate();
    for (const VFXType type : vfxPrefabData.Keys()) PoolOf(type);
}

ObjectPool* VFXFactory::PoolOf(VFXType type) {
    // The entry is made even if the template is missing. That way the error is logged only the
    // first time, while later calls still look for a template that has been added since.
    const auto [entry, isNew] = vfxPools_.try_emplace(type);
    if (entry->second) return entry->second.Get();
    if (Ref<ParticleEffect> prefab; vfxPrefabData.TryGetValue(type, prefab) && prefab)
        entry->second = PoolManager::Instance().PoolForObject(prefab->Owner(), poolSize);
    else if (isNew)
        Log::Error("{}: there is no template for {}. Add one to vfxPrefabData.", Name(), EnumExtension::GetName(type));
    return entry->second.Get();
}

VFXBehaviour* VFXFactory::GetVFX(VFXType type) {
    ObjectPool* pool = PoolOf(type);
    SceneObject* copy = pool ? pool->Pop() : nullptr;
    if (!copy) return nullptr;
    auto* behaviour = copy->Get<VFXBehaviour>();
    // A template need not have the behaviour; it is added to the copy when it is missing.
    return behaviour ? behaviour : &copy->Add<VFXBehaviour>();
}

}  // namespace city
