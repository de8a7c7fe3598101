/*
 * Tells the audio instances where their sounds are. FirstPlaceOf answers for a new sound before it
 * starts; afterwards two systems keep the place up to date, one for sounds that stand alone and
 * one for those that follow a target or a parent. Their queries exclude each other, and a sound
 * with both a target and a parent follows the target. A sound that has lost what it followed is
 * stopped and destroyed.
 */
#include "city/sound/entities/SoundPlace.h"

#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/sound/Components.h"
#include "engine/audio/AudioPlayer.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

// Declared for the order of the systems at the end, which needs no more than the name.
struct OmbrelVolumeSystem;

namespace {

// The child's own LocalToWorld would not do: it is empty in its first frame, and knows no parent that stands fixed.
Vec3 PlaceOfChild(const EntityManager& entities, const Parent& parent, const LocalTransform& local) {
    if (const LocalToWorld* outer = entities.TryGet<LocalToWorld>(parent.Value)) return outer->ToWorld(local.Position);
    const LocalTransform* outer = entities.TryGet<LocalTransform>(parent.Value);
    // A parent without LocalToWorld is taken as a root, so its own transform is its place in the
    // world. If it has no transform either, the local position has to do.
    return outer ? Combine({}, *outer).ToWorld(local.Position) : local.Position;
}

}  // namespace

std::optional<Vec3> FirstPlaceOf(const EntityManager& entities, Entity sound) {
    // A target that is gone or has no LocalToWorld is no error here: the sound's own transform
    // decides instead.
    if (const auto* track = entities.TryGet<TrackSoundComponent>(sound))
        if (const auto* target = entities.TryGet<LocalToWorld>(track->TargetEntity)) return target->Position;
    const auto* local = entities.TryGet<LocalTransform>(sound);
    if (!local) return std::nullopt;
    // Not tested against the origin as below, since a child at 0 stands where its parent does.
    if (const auto* parent = entities.TryGet<Parent>(sound)) return PlaceOfChild(entities, *parent, *local);
    // The length is squared, so the limit is a distance of 1e-5: a sound at (0.001, 0, 0) has 1e-6
    // and counts as placed.
    return LengthSquared(local->Position) >= 1e-10f ? std::optional(local->Position) : std::nullopt;
}

// Sounds that stand by themselves.
struct OmbrelSoundSyncPositionSystem : System {
    Query<const OmbrelSound, const LocalTransform, Absent<TrackSoundComponent>, Absent<Parent>> sounds_{Required};

    void OnUpdate() override {
        AudioPlayer& audio = AudioPlayer::Current();
        sounds_.Each([&](const OmbrelSound& sound, const LocalTransform& at) { audio.SetPlace(sound.Event, at.Position); });
    }
};

// Sounds that go with another entity, after that has moved.
struct OmbrelTrackTargetEntityPositionSystem : System {
    // Sounds whose tag is on are about to be collected and need no place any more. Those that have
    // no such tag still match.
    Query<const OmbrelSound, const TrackSoundComponent, NotOn<PooledEventTag>> tracking_;
    Query<const OmbrelSound, const Parent, const LocalTransform, Absent<TrackSoundComponent>> children_;
    std::vector<Entity> lost_;

    void OnUpdate() override {
        EntityManager& entities = Entities();
        AudioPlayer& audio = AudioPlayer::Current();
        lost_.clear();
        tracking_.Each([&](Entity self, const OmbrelSound& sound, const TrackSoundComponent& track) {
            if (const auto* target = entities.TryGet<LocalToWorld>(track.TargetEntity))
                audio.SetPlace(sound.Event, target->Position);
            else Lose(self, sound);
        });
        children_.Each([&](Entity self, const OmbrelSound& sound, const Parent& parent, const LocalTransform& local) {
            if (entities.Exists(parent.Value)) audio.SetPlace(sound.Event, PlaceOfChild(entities, parent, local));
            else Lose(self, sound);
        });
        // Destroying waits until both walks are over, as it would change the entities under them.
        // No sound is in the list twice, because the queries share none.
        for (const Entity sound : lost_) {
            if (entities.Has<PooledEventTag>(sound)) PoolEntityUtils::DestroyEntity(entities, sound);
            else entities.Destroy(sound);
        }
    }

    // One that has never had a place would be heard everywhere for its last frame.
    void Lose(Entity self, const OmbrelSound& sound) {
        AudioPlayer::Current().Stop(sound.Event);
        lost_.push_back(self);
    }
};

SYSTEM(OmbrelSoundSyncPositionSystem).In<PreEarlyJobGroup>();
// A later change of this order or group must keep it behind the systems that move the targets, or
// sounds trail them by a frame.
SYSTEM(OmbrelTrackTargetEntityPositionSystem).In<LateSimulationGroup>().After<OmbrelVolumeSystem>();

}  // namespace city
