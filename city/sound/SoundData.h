#pragma once

#include "city/City.h"
#include "engine/audio/AudioClip.h"

namespace city {

struct EventFloatParameter {
    std::string Name;  // in the event
    float DefaultValue = 0;
    int RuntimeIndex = 0;  // its place among the sound's
};

// Gives an event of the bank the number by which the city knows it.
class SoundData : public SettingsAsset {
public:
    int Id = 0;
    std::string Name;  // the event's path
    std::vector<EventFloatParameter> Parameters;
    int RuntimeIndex = 0;  // its place in the service's list

    // For BuiltInSoundService, which plays clips and knows no events.
    bool Loop = false;
    float ClipVolume = 1;
    bool randomSound = false;
    Ref<engine::AudioClip> AudioClip;
    std::vector<Ref<engine::AudioClip>> Multiclips;

    const std::string& CurrentName() const { return Name; }
    engine::AudioClip* GetClip() const;  // null when it has none
};

int SoundIdOf(const Ref<SoundData>& sound);  // NoSound for none

// The sounds of a level.
class SoundDataContainer : public SettingsAsset {
public:
    std::vector<Ref<SoundData>> soundDatas;

    std::span<const Ref<SoundData>> Sounds() const { return soundDatas; }
    SoundData* GetSoundById(int id) const;  // the first; null when there is none
    bool HasSoundData(const SoundData* sound) const;
    // Both say whether the list changed.
    bool AddSoundData(SoundData* sound);
    bool RemoveSoundData(const SoundData* sound);
};

}  // namespace city
