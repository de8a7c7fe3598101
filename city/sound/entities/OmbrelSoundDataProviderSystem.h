#pragma once

#include "city/City.h"
#include "engine/audio/AudioEvent.h"
#include "engine/entities/System.h"

#include <unordered_map>

namespace city {

class ISoundService;

// What an entity needs to play a sound.
struct SoundDataEntity {
    AudioEventDescription EventDescription;
    std::vector<int> ParameterIds;  // in the order of the sound's parameters; -1 for one that the event lacks
};

// The level's sounds by their ids: a single component, once the level's sound is initialized.
struct OmbrelSoundDataProvider : Unhashed {
    const std::unordered_map<int, SoundDataEntity>* SoundIdMapping = nullptr;
};

// Owns that table, and does nothing in a frame.
struct OmbrelSoundDataProviderSystem : System {
    void Initialize(const ISoundService& service);

private:
    void OnCreate() override { Enabled = false; }
    void OnUpdate() override {}

    std::unordered_map<int, SoundDataEntity> sounds_;
};

}  // namespace city
