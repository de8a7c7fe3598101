/*
 * Bakes the template entities for sounds and makes sound entities by copying them.
 * SoundEntityAuthoring puts one template per sound type into the scene, and SoundQuery finds them
 * again by type. The creating functions share CopyTemplate and differ in what they add: a
 * position, a target to follow or a parent. Nothing is played here; OmbrelInitSoundSystem picks up
 * the new entity by its SoundComponent.
 */
#include "city/sound/SoundExtension.h"

#include "city/core/EntityExtension.h"
#include "city/core/EntityPools.h"
#include "engine/baking/Baker.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

namespace {

Entity BakeTemplate(Baker& baker, SoundType type, const ComponentSet& more) {
    const Entity sound = baker.Extra();
    baker.Add(
        sound,
        ComponentSet::Of<TemplateTag, SoundComponent, LocalToWorld, LocalTransform, SoundEventComponent, SoundCacheVolume>());
    baker.Add(sound, SoundVolume{1, 1});
    baker.Add(sound, SoundSharedType{.SoundType = type});
    baker.Add(sound, more);
    return sound;
}

// The set is taken by value because it is extended here. The target of the TrackSoundComponent is
// for whoever copies the template to fill in.
void BakeTrackingTemplate(Baker& baker, SoundType type, ComponentSet more) {
    PoolEntityUtils::AddPoolComponents(baker.Entities(), BakeTemplate(baker, type, more.Add(TypeOf<TrackSoundComponent>())));
}

// Target: a manager or a command buffer.
template <typename Target>
Entity CopyTemplate(Target& target, Entity prefab, int soundId, float volume) {
    // A negative id means no sound, and a null prefab that there is no template. Both give a null
    // entity, which the callers test before they add anything more.
    if (soundId < 0 || !prefab) return {};
    const Entity sound = target.Copy(prefab);
    target.Set(sound, SoundComponent{soundId});
    // The template was baked with volume 1, so that value needs no write.
    if (volume != 1) target.Set(sound, SoundVolume{.Volume = volume});
    return sound;
}

}  // namespace

COMPONENT(SoundEntityAuthoring) {}
BAKER(SoundEntityAuthoring) {
    BakeTemplate(baker, SoundType::Default, {});
    // The OneShot component lets the entity go as soon as its sound has been started.
    BakeTemplate(baker, SoundType::OneShot, ComponentSet::Of<OneShot>());
    BakeTrackingTemplate(baker, SoundType::Tracking, {});
    BakeTrackingTemplate(baker, SoundType::TrackingVehicle, ComponentSet::Of<CarInitSoundEntity, CarInitSoundEntityTag>());
    // LoopSoundData brings in SoundLoopSystem, which starts the sound again and ends it when its
    // time is up.
    BakeTrackingTemplate(baker, SoundType::TrackingAndLoop, ComponentSet::Of<LoopSoundData>());
}

Entity SoundQuery::Template() const {
    const std::vector<Entity> found = Snapshot();
    // Several authorings in the scenes give several templates of a type; the first found will do.
    return found.empty() ? Entity() : found.front();
}

namespace SoundExtension {

Entity CreateSoundEntity(EntityManager& entities, int soundId, float volume) {
    // Tested before the query, so that asking for no sound does not log an error about the
    // template.
    if (soundId < 0) return {};
    const Entity prefab = GetSoundQuery(entities, SoundType::Default).Template();
    if (!prefab) Log::Error("SoundExtension. Sound {} cannot be made. Add a SoundEntityAuthoring to the scene.", soundId);
    return CopyTemplate(entities, prefab, soundId, volume);
}

Entity CreateTrackedSoundEntity(EntityManager& entities, int soundId, Entity parentEntity, float volume) {
    const Entity sound = CreateSoundEntity(entities, soundId, volume);
    // The Default template does not track, so the component is added here rather than set.
    if (sound) entities.Add(sound, TrackSoundComponent{parentEntity});
    return sound;
}

Entity CreateChildSoundEntity(EntityManager& entities, int soundId, Entity parentEntity, float volume) {
    // For a parent that is already gone no sound is made, since it would have nothing to hang on.
    const Entity sound = entities.Exists(parentEntity) ? CreateSoundEntity(entities, soundId, volume) : Entity();
    if (sound) EntityExtension::AssignChild(entities, parentEntity, sound);
    return sound;
}

Entity CreateSoundEntity(CommandBuffer& commands, Entity soundEntityPrefab, int soundId, float volume) {
    return CopyTemplate(commands, soundEntityPrefab, soundId, volume);
}

Entity CreateSoundEntity(CommandBuffer& commands, Entity soundEntityPrefab, int soundId, const Vec3& position, float volume) {
    const Entity sound = CopyTemplate(commands, soundEntityPrefab, soundId, volume);
    // A position at the origin is not written: the copy has the template's transform, and
    // FirstPlaceOf takes the origin for not placed.
    if (sound && position != Zero) commands.Set(sound, LocalTransform{.Position = position});
    return sound;
}

Entity CreateTrackedSoundEntity(CommandBuffer& commands, Entity soundEntityPrefab, int soundId, Entity parentEntity,
                                float volume) {
    const Entity sound = CopyTemplate(commands, soundEntityPrefab, soundId, volume);
    if (sound) commands.Add(sound, TrackSoundComponent{parentEntity});
    return sound;
}

Entity CreateSoundEntity(CommandBuffer& commands, std::span<const LinkedEntityGroup> parentGroup, Entity soundEntityPrefab,
                         int soundId, Entity parentEntity, float volume) {
    const Entity sound = CopyTemplate(commands, soundEntityPrefab, soundId, volume);
    // The parent is not checked here as it is with the manager, so the caller has to know that it
    // exists.
    if (sound) EntityExtension::AssignChild(commands, parentGroup, parentEntity, sound);
    return sound;
}

}  // namespace SoundExtension

}  // namespace city
