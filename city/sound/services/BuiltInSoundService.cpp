#include "city/sound/BuiltInSoundService.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(AudioSourceBehaviour) { field("audioSource", &AudioSourceBehaviour::audioSource).Help("None: its object's"); }
COMPONENT(BuiltInSoundFactory) {
    field.Base<PooledFactory>();
    field("prefab", &BuiltInSoundFactory::prefab);
}
COMPONENT(BuiltInSoundService) {
    field("builtInSoundFactory", &BuiltInSoundService::builtInSoundFactory).Help("Of sounds that last");
    field("oneShotSoundFactory", &BuiltInSoundService::oneShotSoundFactory);
    field("soundDataContainer", &BuiltInSoundService::soundDataContainer);
    field("volume", &BuiltInSoundService::volume).Range(0, 1);
}

// --- one sound ---

AudioSource& AudioSourceBehaviour::Source() {
    if (!audioSource) audioSource = Owner().Get<AudioSource>();
    if (!audioSource) audioSource = Owner().Add<AudioSource>();
    return *audioSource;
}

void AudioSourceBehaviour::SetVolume(float volume) {
    currentClipVolume_ = volume;
    Source().volume = sourceClipVolume_ * (baseVolume_ * currentClipVolume_);
}

void AudioSourceBehaviour::SetBaseVolume(float volume) {
    baseVolume_ = volume;
    SetVolume(currentClipVolume_);
}

// Makes it the current sound, and draws its clip.
AudioClip* AudioSourceBehaviour::Take(const SoundData& sound) {
    AudioClip* clip = sound.GetClip();
    if (!clip) {
        Log::Error("AudioSourceBehaviour. Sound '{}' clip is null.", sound.SettingsAsset::Name());
        return nullptr;
    }
    currentData_ = sound;
    currentClip_ = clip;
    sourceClipVolume_ = sound.ClipVolume;
    ResetVolume();
    return clip;
}

bool AudioSourceBehaviour::SetSound(const SoundData& sound, bool autoPlay, bool loop) {
    Source().loop = loop;
    AudioClip* clip = Take(sound);
    if (!clip) return false;
    Source().clip = clip;
    if (autoPlay) Play();
    return true;
}

bool AudioSourceBehaviour::PlayOneShot(const SoundData& sound, const Vec3& position) {
    const AudioClip* clip = Take(sound);
    if (clip) Owner().SetPosition(position);
    return PlayOneShot(clip);
}

bool AudioSourceBehaviour::PlayOneShot(const AudioClip* clip) {
    if (!clip) return false;
    currentClip_ = clip;
    Source().PlayOneShot(clip);
    return true;
}

void AudioSourceBehaviour::Replay() {
    if (currentData_) PlayOneShot(currentData_->GetClip());
}

void AudioSourceBehaviour::Release(bool returnToPool) {
    if (audioSource) {
        audioSource->Stop();
        audioSource->clip = nullptr;
    }
    currentData_ = nullptr;
    currentClip_ = nullptr;
    if (returnToPool) ObjectPoolHelper::ReturnToPool(Owner());
}

// --- the service ---

std::span<const Ref<SoundData>> BuiltInSoundService::Sounds() const {
    return soundDataContainer ? soundDataContainer->Sounds() : std::span<const Ref<SoundData>>();
}

void BuiltInSoundService::Initialize() {
    builtInSoundFactory->Populate();
    oneShotSoundFactory->Populate();
    for (const Ref<SoundData>& sound : Sounds()) {
        if (!sound || GetSoundById(sound->Id) == sound) continue;
        Log::Error("BuiltInSoundService. AudioClip '{0}' id {1} id duplication found",
                   sound->AudioClip ? sound->AudioClip->Name() : "", sound->Id);
    }
}

SoundData* BuiltInSoundService::GetSoundById(int id) const {
    if (SoundData* sound = soundDataContainer ? soundDataContainer->GetSoundById(id) : nullptr) return sound;
    Log::Error("BuiltInSoundService. Sound id {0} doesn't exist.", id);
    return nullptr;
}

void BuiltInSoundService::SetMute(bool mute) {
    mute_ = mute;
    for (const auto& sound : allLiveSounds_)
        if (sound) sound->SetMute(mute);
}

void BuiltInSoundService::ChangeVolume(float newVolume) {
    volume = newVolume;
    for (const auto& sound : allLiveSounds_)
        if (sound) sound->SetBaseVolume(volume);
}

AudioSourceBehaviour* BuiltInSoundService::TakeFrom(BuiltInSoundFactory& factory, float userVolume) const {
    AudioSourceBehaviour* source = factory.Get();
    if (!source) return nullptr;
    source->SetMute(mute_);
    source->SetBaseVolume(volume * userVolume);
    return source;
}

AudioSourceBehaviour* BuiltInSoundService::GetSound(int id, bool autoPlay) {
    const SoundData* sound = GetSoundById(id);
    AudioSourceBehaviour* source = sound ? TakeFrom(*builtInSoundFactory, 1) : nullptr;
    if (!source) return nullptr;
    if (!source->SetSound(*sound, autoPlay, sound->Loop)) {
        source->Release(/*returnToPool=*/true);
        return nullptr;
    }
    allLiveSounds_.push_back(source);
    source->OnDisabled.Add(this, [this](AudioSourceBehaviour& over) { Forget(over, /*returnToPool=*/false); });
    return source;
}

void BuiltInSoundService::PlayOneShot(int id, const Vec3& position, float userVolume) {
    PlayOneShot(GetSoundById(id), position, userVolume);
}

void BuiltInSoundService::PlayOneShot(const SoundData* sound, const Vec3& position, float userVolume) {
    AudioSourceBehaviour* source = sound ? TakeFrom(*oneShotSoundFactory, userVolume) : nullptr;
    if (!source) return;
    if (!source->PlayOneShot(*sound, position)) return source->Release(/*returnToPool=*/true);
    source->DisableTime = CurrentTime() + source->Length();
    allLiveSounds_.push_back(source);
    oneShotSounds_.push_back(source);
    if (!tick_.Running()) tick_ = StartRoutine(Tick());
}

void BuiltInSoundService::Forget(AudioSourceBehaviour& sound, bool returnToPool) {
    sound.OnDisabled.RemoveOwner(this);
    std::erase_if(allLiveSounds_, [&](const auto& live) { return !live || live == &sound; });
    sound.Release(returnToPool);
}

Routine BuiltInSoundService::Tick() {
    while (!oneShotSounds_.empty()) {
        co_await NextFrame();
        for (const Ref<AudioSourceBehaviour>& sound : std::exchange(oneShotSounds_, {})) {
            if (!sound) continue;
            if (sound->DisableTime < CurrentTime()) Forget(*sound, /*returnToPool=*/true);
            else oneShotSounds_.push_back(sound);
        }
    }
}

float BuiltInSoundService::CurrentTime() const { return static_cast<float>(GetStage().Time.Now().Elapsed); }

}  // namespace city
