/*
 * Lets the city play its sounds as events of the audio player. A service finds the event and the
 * parameter numbers that belong to a SoundData, and a player works on top of such a service. Each
 * has a silent twin behind the same interface, so callers need no branch for a level without
 * sound.
 */
#pragma once

#include "city/sound/ISoundService.h"
#include "engine/audio/AudioEvent.h"

namespace city {

// A service whose sounds are events of the audio player.
class IOmbrelSoundService : public ISoundService {
public:
    virtual AudioEventDescription GetEventDescription(const SoundData& sound) const = 0;
    // Its number in the event.
    virtual std::optional<int> GetFloatParameterDescription(const SoundData& sound,
                                                            const EventFloatParameter& parameter) const = 0;
};

// The service of a level that has sound. What it cannot find, it says in the log.
class OmbrelSoundService : public SettingsAsset, public IOmbrelSoundService {
public:
    Ref<SoundDataContainer> soundDataContainer;

    AudioEventDescription GetEventDescription(const SoundData& sound) const override;
    std::optional<int> GetFloatParameterDescription(const SoundData& sound,
                                                    const EventFloatParameter& parameter) const override;
    std::span<const Ref<SoundData>> Sounds() const override;
    SoundData* GetSoundById(int id) const override;
    void Initialize() override;
    void Mute() override;
    void Unmute() override;

private:
    struct SoundParamData {
        AudioEventDescription EventDescription;
        std::vector<std::optional<int>> FloatParametersDatas;
    };
    // Being static, it cannot reach the service's list: what it finds comes back as the result,
    // for the caller to store. The sound is not const here, unlike in the look-ups, and a change
    // to it is seen by everyone who shares the asset.
    static SoundParamData Resolve(SoundData& sound);
    const SoundParamData& ParamDataOf(const SoundData& sound) const;

    std::vector<SoundParamData> soundParamDatas_;  // by RuntimeIndex
};

class OmbrelSoundPlayer : public ISoundPlayer {
public:
    // Keeps a reference and owns nothing, so the service must outlive the player.
    explicit OmbrelSoundPlayer(const IOmbrelSoundService& service) : service_(service) {}
    void PlayOneShot(const SoundData* sound, const Vec3& position, float volume) override;
    void PlayOneShot(int id, const Vec3& position, float volume) override;

private:
    // Const, so the player can look things up but cannot initialize or mute the service.
    const IOmbrelSoundService& service_;
};

// What a level without sound gets.
class DummyOmbrelSoundService : public IOmbrelSoundService {
public:
    AudioEventDescription GetEventDescription(const SoundData&) const override { return {}; }
    // The empty braces give an optional without a value, not the number 0, which could pass for a
    // real parameter.
    std::optional<int> GetFloatParameterDescription(const SoundData&, const EventFloatParameter&) const override { return {}; }
    std::span<const Ref<SoundData>> Sounds() const override { return {}; }
    SoundData* GetSoundById(int) const override { return nullptr; }
    void Initialize() override {}
    void Mute() override {}
    void Unmute() override {}
};
class DummySoundPlayer : public ISoundPlayer {
public:
    void PlayOneShot(const SoundData*, const Vec3&, float) override {}
    void PlayOneShot(int, const Vec3&, float) override {}
};

}  // namespace city
