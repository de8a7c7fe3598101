/*
 * Runs the life of a sound entity from its audio instance to its end. OmbrelInitSoundSystem
 * creates the instance and starts it at once, unless a SoundDelayData leaves that to
 * OmbrelSoundDelaySystem. While it lives, OmbrelEventPlaybackSystem carries out the play and stop
 * requests written to it, some of which come from SoundLoopSystem. Pooled sounds and those whose
 * owner has destroyed them are silenced by two more systems, and the last one does so for the
 * whole world when it ends. OmbrelSound holds the instance and marks an entity that has one.
 */
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/sound/Components.h"
#include "city/sound/Configs.h"
#include "city/sound/entities/OmbrelSoundDataProviderSystem.h"
#include "city/sound/entities/SoundPlace.h"
#include "engine/audio/AudioPlayer.h"
#include "engine/base/Log.h"

#include <unordered_set>

// A sound entity gets its instance, waits, plays and goes. Instances come and go together with their component, never through
// a command buffer: an entity that was destroyed before the playback would leave its sound behind for good.
namespace city {

namespace {

// Starts it. A one-shot then plays on by itself, and its entity goes.
void Start(EntityManager& entities, Entity sound) {
    AudioPlayer& audio = AudioPlayer::Current();
    const AudioInstance instance = entities.Get<OmbrelSound>(sound).Event;
    audio.Start(instance);
    if (!entities.Has<OneShot>(sound)) return;
    audio.Release(instance);
    // OmbrelSound outlives Destroy. If it stayed, OmbrelCleanupSoundSystem would find the entity
    // and stop a one-shot that should ring out.
    entities.Remove<OmbrelSound>(sound);
    entities.Destroy(sound);
}

void Silence(const OmbrelSound& sound) {
    // Stop must come along with Release, because a released instance plays on, as one-shots do.
    AudioPlayer::Current().Stop(sound.Event);
    AudioPlayer::Current().Release(sound.Event);
}

void SilenceAndDestroy(EntityManager& entities, const QueryBase& sounds) {
    // Works on a snapshot, since the loop takes entities out of the very query it goes through.
    for (const Entity sound : sounds.Snapshot()) {
        Silence(entities.Get<OmbrelSound>(sound));
        entities.Remove<OmbrelSound>(sound);
        entities.Destroy(sound);
    }
}

}  // namespace

struct OmbrelInitSoundSystem : System {
    Query<const SoundComponent, Absent<OmbrelSound>, Absent<UnknownSoundTag>> sounds_{Required};
    Singleton<OmbrelSoundDataProvider> provider_;
    // NoSound counts as reported from the start, so its entities are refused without a log line.
    std::unordered_set<int> saidUnknown_{NoSound};

    void OnUpdate() override {
        const auto& known = *provider_->SoundIdMapping;
        for (const Entity sound : sounds_.Snapshot()) {
            const SoundComponent* wanted = Entities().TryGet<SoundComponent>(sound);
            if (!wanted) continue;  // it was the child of one that has just gone
            if (const auto found = known.find(wanted->Id); found != known.end()) Create(sound, found->second);
            else Refuse(sound, wanted->Id);
        }
    }

    void Create(Entity sound, const SoundDataEntity& data) {
        constexpr float AlmostSilent = 0.01f;
        EntityManager& entities = Entities();
        AudioPlayer& audio = AudioPlayer::Current();
        const AudioInstance instance = audio.Create(data.EventDescription);
        const SoundVolume* wanted = entities.TryGet<SoundVolume>(sound);
        const float volume = wanted ? wanted->Volume : 1;
        // A wanted 0 goes out as 0.01 while the cache notes 0, so OmbrelVolumeSystem sends nothing
        // more until another volume is wanted.
        audio.SetVolume(instance, volume == 0 ? AlmostSilent : volume);
        // Left at 0, the cache would swallow a volume of 0 that is written later in this frame.
        if (auto* sent = entities.TryEdit<SoundCacheVolume>(sound)) sent->PreviousVolume = volume;
        // Set before the start, so that the sound does not begin in the wrong place.
        if (const std::optional<Vec3> place = FirstPlaceOf(entities, sound)) audio.SetPlace(instance, place);

        entities.Add(sound, OmbrelSound{.Event = instance});
        // The elements follow the order of the table, which is how
        // OmbrelUpdateFloatParameterSystem pairs a value with its id.
        for (const int id : data.ParameterIds) entities.AddBuffer<OmbrelFloatParameter>(sound).Add({.ParameterId = id});
        // Has to come last: Start reads the OmbrelSound added above, and destroys the entity of a
        // one-shot.
        if (!entities.Has<SoundDelayData>(sound)) Start(entities, sound);
    }

    void Refuse(Entity sound, int id) {
        if (saidUnknown_.insert(id).second)
            Log::Error("OmbrelInitSoundSystem. Sound id {} doesn't exist. Add it to the level's SoundDataContainer.", id);
        // The tag takes a crowd entity out of the query, so it stays in the scene, silent, and is
        // not tried again each frame.
        if (Entities().Has<CrowdSoundData>(sound)) Entities().Add<UnknownSoundTag>(sound);
        else Entities().Destroy(sound);
    }
};

struct OmbrelSoundDelaySystem : System {
    Query<SoundDelayData, On<OmbrelSound>> waiting_{Required};
    std::vector<Entity> due_;

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        due_.clear();
        waiting_.Each([&](Entity sound, SoundDelayData& delay) {
            // 0 means that the time has not begun to run. It does so in the first update after the
            // instance exists: a Duration of 2 seen at 10 s gives 12, and the sound starts in the
            // first update at or after that.
            if (delay.FinishTimestamp == 0) delay.FinishTimestamp = now + delay.Duration;
            if (!(delay.FinishTimestamp > now)) due_.push_back(sound);
        });
        // Done after the walk, because both steps change the entities that it goes through.
        for (const Entity sound : due_) {
            // Removed first, as the entity may be gone after Start.
            Entities().Remove<SoundDelayData>(sound);
            Start(Entities(), sound);
        }
    }
};

struct SoundLoopSystem : System {
    Query<LoopSoundData, Touch<SoundEventComponent>, Touch<PooledEventTag>, Off<PooledEventTag>> loops_{Required};

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        loops_.Each([&](LoopSoundData& loop, Touch<SoundEventComponent> request, Touch<PooledEventTag> pooled) {
            // The first update sets the end and asks for Play. With a Duration of 5 at 100 s the
            // tag goes on from 105 s, which ends the match with this query and hands the sound to
            // OmbrelPoolSoundSystem.
            if (loop.FinishTimestamp == 0) {
                loop.FinishTimestamp = now + loop.Duration;
                request.Set({SoundEventType::Play});
            }
            if (now >= loop.FinishTimestamp) pooled.Switch(true);
        });
    }
};

struct OmbrelEventPlaybackSystem : System {
    Query<Touch<SoundEventComponent>, const OmbrelSound, Changed<SoundEventComponent>> sounds_{Required};

    void OnUpdate() override {
        AudioPlayer& audio = AudioPlayer::Current();
        sounds_.Each([&](Touch<SoundEventComponent> request, const OmbrelSound& sound) {
            switch (request->NewEvent) {
                case SoundEventType::Default:
                    // Leaves without the reset below. That reset is a write too, and would
                    // otherwise cause another one in the next update.
                    return;
                case SoundEventType::Stop:
                    audio.Stop(sound.Event);
                    break;
                case SoundEventType::StopFadeout:
                    audio.FadeOut(sound.Event);
                    break;
                case SoundEventType::Play:
                    audio.Start(sound.Event);
                    break;
            }
            request.Set({});
        });
    }
};

struct OmbrelPoolSoundSystem : System {
    Query<On<OmbrelSound, PooledEventTag>> pooled_{Required};
    // The entity is destroyed here, not kept for another use.
    void OnUpdate() override { SilenceAndDestroy(Entities(), pooled_); }
};

// Of a sound that its owner has destroyed, only the instance is left.
struct OmbrelCleanupSoundSystem : System {
    Query<On<OmbrelSound>, Absent<SoundComponent>> orphans_{Required};
    void OnUpdate() override { SilenceAndDestroy(Entities(), orphans_); }
};

// A world takes its sounds along, and the one-shots that still ring.
struct OmbrelCleanupOnDestroySoundSystem : System {
    Query<const OmbrelSound> sounds_;

    void OnUpdate() override {}
    void OnDestroy() override {
        sounds_.Each([](const OmbrelSound& sound) { Silence(sound); });
        // One-shots gave up their OmbrelSound when they started, so the query above cannot reach
        // them.
        AudioPlayer::Current().StopReleased();
    }
};

// The systems registered without WithWorld are created by SoundLevelInitializer, for a level that
// has sound.
SYSTEM(OmbrelInitSoundSystem).In<StructuralInitGroup>();
SYSTEM(OmbrelSoundDelaySystem).In<MainThreadEventGroup>();
SYSTEM(SoundLoopSystem).In<CarSimulationGroup>().WithWorld();
SYSTEM(OmbrelEventPlaybackSystem).In<LateEventGroup>().WithWorld();
SYSTEM(OmbrelPoolSoundSystem).In<DestroyGroup>();
SYSTEM(OmbrelCleanupSoundSystem).In<CleanupGroup>();
SYSTEM(OmbrelCleanupOnDestroySoundSystem).In<DestroyGroup>().After<OmbrelPoolSoundSystem>();

}  // namespace city
