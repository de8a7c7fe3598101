#include "city/sound/SoundLevelInitializer.h"

#include "city/core/CopyTransform.h"
#include "city/core/SystemTable.h"
#include "city/core/Trackers.h"
#include "city/sound/entities/OmbrelSoundDataProviderSystem.h"
#include "city/sound/entities/SoundEventPlaybackSystem.h"
#include "engine/audio/AudioPlayer.h"
#include "engine/audio/AudioSource.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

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
COMPONENT(SoundLevelInitializerSelf) { field.Inject<&SoundLevelInitializer::Construct>(); }

// Keeps its object's listener at the player, but turned as the camera is: what is on the right of the picture is heard there.
// While there is no player it is off, and the camera's ears count.
class PlayerEars : public Component {
    void OnCreate() override {
        Owner().Add<AudioListener>().SetEnabled(false);
        tracker_ = CreatePlayerTracker(DefaultWorldUtils::EntityManager(), Owner());
    }
    void OnLateFrame() override {
        if (const SceneCamera* camera = SceneCamera::Main(GetStage())) Owner().SetRotation(camera->Owner().Rotation());
        const World* world = World::FindDefault();
        Ref(Owner().Get<AudioListener>())
            ->SetEnabled(world && world->Entities().Exists(tracker_) && world->Entities().HasSingle<PlayerTag>());
    }
    void OnDestroy() override {
        if (World* world = World::FindDefault()) world->Entities().Destroy(tracker_);
    }

    Entity tracker_;
};
COMPONENT(PlayerEars) { field.Order(10001); }  // after the camera has moved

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
    if (!HasSounds()) {
        // Sirens and their like are audio sources, and know nothing of levels.
        if (soundLevelConfig_) AudioPlayer::Current().SwitchOutput(false);
        return queue.Discard();
    }

    soundService_->Initialize();
    queue.Initialize(soundPlayer_);
    CreateSystems(soundSystems, *soundLevelConfig_);
    world.CreateSystem<OmbrelSoundDataProviderSystem>()->Initialize(*soundService_);
    if (soundLevelConfig_->CustomAudioListener()) CreateAudioListener();
}

void SoundLevelInitializer::CreateAudioListener() {
    listener_ = GetStage().Create("AudioListener", &Owner());
    listener_->Add<PlayerEars>();
}

void SoundLevelInitializer::LateInitialize() { EnableSound(); }

void SoundLevelInitializerSelf::OnCreate() {
    PreInitialize();
    Initialize();
    LateInitialize();
}

// The world may outlive the scene, whose player and one-shots go with it. And a scene that is left while it starts must not
// leave the next one mute.
void SoundLevelInitializer::Dispose() {
    if (World* world = World::FindDefault()) world->CreateSystem<SoundEventPlaybackSystem>()->Forget(soundPlayer_);
    if (HasSounds()) AudioPlayer::Current().StopReleased();
    else if (soundLevelConfig_) AudioPlayer::Current().SwitchOutput(true);
    Destroy(listener_.Get());
    EnableSound();
}

void SoundLevelInitializer::EnableSound() {
    if (std::exchange(hasMuted_, false) && HasSounds()) soundService_->Unmute();
}

}  // namespace city
