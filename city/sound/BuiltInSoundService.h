#pragma once

#include "city/core/SimpleFactoryBase.h"
#include "city/sound/ISoundService.h"
#include "engine/audio/AudioSource.h"
#include "engine/scene/Event.h"

namespace city {

// A pooled sound on the audio source of its object. The source's volume is that of the clip times the base volume times what
// SetVolume was last given; since setting a sound gives it the base volume, that counts twice.
class AudioSourceBehaviour : public Component {
public:
    Ref<AudioSource> audioSource;  // none: its object's
    float DisableTime = 0;         // the game's time at which a one-shot is over
    Event<AudioSourceBehaviour&> OnDisabled;

    float Length() const { return currentClip_ ? currentClip_->Length() : 0; }
    void SetVolume(float volume);
    void SetBaseVolume(float volume);
    void ResetVolume() { SetVolume(baseVolume_); }
    void SetPitch(float pitch) { Source().pitch = pitch; }
    void SetMute(bool isMute) { Source().mute = isMute; }

    // These are false when there is no clip.
    bool SetSound(const SoundData& sound, bool autoPlay, bool loop);
    bool PlayOneShot(const SoundData& sound, const Vec3& position);
    bool PlayOneShot(const AudioClip* clip);
    void Replay();
    void Play() { Source().Play(); }
    void Stop() { Source().Stop(); }
    void StopFadeout() { Stop(); }
    void Release(bool returnToPool);

    void OnDisable() override { OnDisabled(*this); }

private:
    AudioSource& Source();
    AudioClip* Take(const SoundData& sound);

    float baseVolume_ = 1, sourceClipVolume_ = 1, currentClipVolume_ = 1;
    Ref<const SoundData> currentData_;
    Ref<const AudioClip> currentClip_;
};

class BuiltInSoundFactory : public SimpleFactoryBase<AudioSourceBehaviour> {};

// Service and player in one, on audio sources in place of events. Sound entities do not play on it.
class BuiltInSoundService : public Component, public ISoundService, public ISoundPlayer {
public:
    Ref<BuiltInSoundFactory> builtInSoundFactory, oneShotSoundFactory;
    Ref<SoundDataContainer> soundDataContainer;
    float volume = 0.6f;

    std::span<const Ref<SoundData>> Sounds() const override;
    SoundData* GetSoundById(int id) const override;
    void Initialize() override;
    void Mute() override { SetMute(true); }
    void Unmute() override { SetMute(false); }
    void PlayOneShot(const SoundData* sound, const Vec3& position, float userVolume) override;
    void PlayOneShot(int id, const Vec3& position, float userVolume) override;

    // A sound that lasts until its object is switched off. Null for an unknown number or a sound without a clip.
    AudioSourceBehaviour* GetSound(int id, bool autoPlay);
    void ChangeVolume(float newVolume);

private:
    AudioSourceBehaviour* TakeFrom(BuiltInSoundFactory& factory, float userVolume) const;
    void SetMute(bool mute);
    void Forget(AudioSourceBehaviour& sound, bool returnToPool);
    Routine Tick();
    float CurrentTime() const;

    std::vector<Ref<AudioSourceBehaviour>> allLiveSounds_, oneShotSounds_;
    RoutineHandle tick_;
    bool mute_ = false;
};

}  // namespace city
