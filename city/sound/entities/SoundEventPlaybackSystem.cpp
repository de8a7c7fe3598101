/*
 * Takes the sound events that others have queued and plays them on the main thread. One-shots go
 * straight to the level's ISoundPlayer, other types become sound entities through a command
 * buffer. Events are held until Initialize or Discard has chosen a mode; after that the queue is
 * emptied in the same update that handles it.
 */
#include "city/sound/entities/SoundEventPlaybackSystem.h"

#include "city/core/Groups.h"
#include "city/sound/ISoundService.h"
#include "engine/base/Log.h"

namespace city {

void SoundEventPlaybackSystem::OnCreate() { Entities().Add(Self(), SoundEventQueue{.EventQueue = &eventQueue_}); }

void SoundEventPlaybackSystem::Initialize(ISoundPlayer* soundPlayer) {
    soundPlayer_ = soundPlayer;
    mode_ = Mode::Playing;
    hasSaid_ = false;
}

void SoundEventPlaybackSystem::Discard() { mode_ = Mode::Discarding; }

// Compares first, so that a scene that goes late does not silence a player that another has set
// meanwhile.
void SoundEventPlaybackSystem::Forget(const ISoundPlayer* soundPlayer) {
    if (soundPlayer == soundPlayer_) Discard();
}

void SoundEventPlaybackSystem::OnUpdate() {
    constexpr size_t MostWaiting = 1000;
    // While waiting, up to 1000 events are kept for the player to come. The 1001st makes the whole
    // queue go, with one warning, so it cannot grow without end.
    if (eventQueue_.empty() || (mode_ == Mode::Waiting && eventQueue_.size() <= MostWaiting)) return;
    if (mode_ == Mode::Waiting) SayOnce("no SoundLevelInitializer has run");
    if (mode_ == Mode::Playing) Play();
    eventQueue_.clear();
}

void SoundEventPlaybackSystem::Play() {
    CommandBuffer* commands = nullptr;
    Entity prefab;
    for (const SoundEventData& event : eventQueue_) {
        if (event.SoundType == SoundType::OneShot) {
            if (soundPlayer_) soundPlayer_->PlayOneShot(event.Id, event.Position, event.Volume);
            else SayOnce("the scene binds no ISoundPlayer");
            continue;
        }
        // The buffer and the template are fetched at the first event that needs an entity, and
        // serve the rest of the queue.
        if (!commands) {
            commands = &GetCommandBuffer();
            prefab = soundPrefabQuery_.Template();
        }
        if (prefab) SoundExtension::CreateSoundEntity(*commands, prefab, event.Id, event.Position, event.Volume);
        else SayOnce("the scene has no SoundEntityAuthoring");
    }
}

void SoundEventPlaybackSystem::SayOnce(std::string_view reason) {
    if (!std::exchange(hasSaid_, true)) Log::Warning("SoundEventPlaybackSystem. Sounds are dropped, because {}", reason);
}

SYSTEM(SoundEventPlaybackSystem).In<MainThreadEventPlaybackGroup>().WithWorld();

}  // namespace city
