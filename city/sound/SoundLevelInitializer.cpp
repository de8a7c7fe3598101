#include "city/sound/SoundLevelInitializer.h"

#include "city/core/SystemTable.h"
#include "city/sound/entities/OmbrelSoundDataProviderSystem.h"
#include "city/sound/entities/SoundEventPlaybackSystem.h"
#include "engine/audio/AudioPlayer.h"
#include "engine/scene/Describe.h"

namespace city {

struct SoundLoopSystem;
struct OmbrelPoolSoundSystem;
struct OmbrelSoundSyncPositionSystem;
struct OmbrelInitSoundSystem;
struct OmbrelSoundDelaySystem;
struct OmbrelCleanupSoundSystem;
struct OmbrelVolumeSystem;
struct OmbrelTrackTargetEntityPositionSystem;
struct OmbrelCleanupOnDestroySoundSystem;
struct OmbrelUpdateFloatParameterSystem;
struct CrowdSoundSystem;

COMPONENT(SoundLevelInitializer) { field.Inject<&SoundLevelInitializer::Construct>(); }

namespace {

using Row = SystemRow<SoundLevelConfig>;

// Of a level that has sound. Those that are not here come with every world.
constexpr Row soundSystems[] = {
    Row::Always<OmbrelPoolSoundSystem>(),
    Row::Always<OmbrelSoundSyncPositionSystem>(),
    Row::Always<OmbrelInitSoundSystem>(),
    Row::Always<OmbrelSoundDelaySystem>(),
    Row::Always<OmbrelCleanupSoundSystem>(),
    Row::Always<OmbrelVolumeSystem>(),
    Row::Always<OmbrelTrackTargetEntityPositionSystem>(),
    Row::Always<OmbrelCleanupOnDestroySoundSystem>(),
    Row::Always<OmbrelUpdateFloatParameterSystem>(),
    Row::When<CrowdSoundSystem>([](auto& level) { return level.CrowdSound(); }),
};

}  // namespace

void SoundLevelInitializer::PreInitialize() {
    if (!soundService_) return;
    soundService_->Mute();
    hasMuted_ = true;
}

void SoundLevelInitializer::Initialize() {
    World& world = DefaultWorldUtils::DefaultWorld();
    auto& queue = *world.CreateSystem<SoundEventPlaybackSystem>();
    world.SwitchSystem<SoundLoopSystem>(HasSounds());
    world.SwitchSystem<OmbrelInitSoundSystem>(HasSounds());  // an earlier level may have left it in the world
    if (!HasSounds()) return queue.Discard();

    soundService_->Initialize();
    queue.Initialize(soundPlayer_);
    CreateSystems(soundSystems, *soundLevelConfig_);
    world.CreateSystem<OmbrelSoundDataProviderSystem>()->Initialize(*soundService_);
}

void SoundLevelInitializer::LateInitialize() { EnableSound(); }

// The world may outlive the scene, whose player and one-shots go with it. And a scene that is left while it starts must not
// leave the next one mute.
void SoundLevelInitializer::Dispose() {
    if (World* world = World::FindDefault()) world->CreateSystem<SoundEventPlaybackSystem>()->Forget(soundPlayer_);
    if (HasSounds()) AudioPlayer::Current().StopReleased();
    EnableSound();
}

void SoundLevelInitializer::EnableSound() {
    if (std::exchange(hasMuted_, false) && HasSounds()) soundService_->Unmute();
}

}  // namespace city
