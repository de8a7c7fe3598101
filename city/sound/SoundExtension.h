#pragma once

#include "city/sound/Components.h"
#include "engine/entities/CommandBuffer.h"
#include "engine/entities/Query.h"
#include "engine/scene/Component.h"

namespace city {

// Bakes the templates of sound entities, one for each SoundType. A level needs one.
class SoundEntityAuthoring : public Component {};

// Finds the template of a type. A member of a system, or bound to a manager.
class SoundQuery : public Query<On<SoundComponent, SoundSharedType, TemplateTag>, IncludeTemplates> {
public:
    explicit SoundQuery(SoundType type) { Filter(SoundSharedType{.SoundType = type}); }
    SoundQuery(EntityManager& entities, SoundType type) : Query(entities) { Filter(SoundSharedType{.SoundType = type}); }

    Entity Template() const;  // the first; none when the level has none
};

// Each call makes a sound entity and gives it, or gives none for a negative id or without a template.
namespace SoundExtension {

inline SoundQuery GetSoundQuery(EntityManager& entities, SoundType type = SoundType::OneShot) { return {entities, type}; }

// At once, from the Default template.
Entity CreateSoundEntity(EntityManager& entities, int soundId, float volume = 1);
Entity CreateTrackedSoundEntity(EntityManager& entities, int soundId, Entity parentEntity, float volume = 1);
Entity CreateChildSoundEntity(EntityManager& entities, int soundId, Entity parentEntity, float volume = 1);

// When the commands are played.
Entity CreateSoundEntity(CommandBuffer& commands, Entity soundEntityPrefab, int soundId, float volume = 1);
Entity CreateSoundEntity(CommandBuffer& commands, Entity soundEntityPrefab, int soundId, const Vec3& position,
                         float volume = 1);
Entity CreateTrackedSoundEntity(CommandBuffer& commands, Entity soundEntityPrefab, int soundId, Entity parentEntity,
                                float volume = 1);
// A child of the parent.
Entity CreateSoundEntity(CommandBuffer& commands, std::span<const LinkedEntityGroup> parentGroup, Entity soundEntityPrefab,
                         int soundId, Entity parentEntity, float volume = 1);

}  // namespace SoundExtension

namespace SoundEventExtension {

// False for Default, which leaves a pending request as it is.
inline bool SetEvent(SoundEventComponent& soundEvent, SoundEventType type) {
    if (type == SoundEventType::Default) return false;
    soundEvent.NewEvent = type;
    return true;
}

}  // namespace SoundEventExtension

}  // namespace city
