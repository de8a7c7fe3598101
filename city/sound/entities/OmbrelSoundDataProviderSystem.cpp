/*
 * Looks up the audio event and parameter ids of the level's sounds once, when the level starts,
 * and publishes the table as a component on the system's own entity. OmbrelInitSoundSystem reads
 * it there to turn a sound id into an instance.
 */
#include "city/sound/entities/OmbrelSoundDataProviderSystem.h"

#include "city/sound/ISoundService.h"
#include "engine/audio/AudioPlayer.h"
#include "engine/base/Log.h"

namespace city {

namespace {

SoundDataEntity Resolve(const SoundData& sound) {
    SoundDataEntity data{AudioPlayer::Current().FindEvent(sound.Name)};
    if (!data.EventDescription) Log::Error("OmbrelSoundDataProviderSystem. Event {} not found", sound.Name);
    for (const EventFloatParameter& parameter : sound.Parameters) {
        const std::optional<int> id = data.EventDescription.FindParameter(parameter.Name);
        if (!id) Log::Error("OmbrelSoundDataProviderSystem. Event {} parameter {} not found", sound.Name, parameter.Name);
        // An unknown parameter still takes its slot, because values are later matched to ids by
        // index alone.
        data.ParameterIds.push_back(id.value_or(-1));
    }
    return data;
}

}  // namespace

void OmbrelSoundDataProviderSystem::Initialize(const ISoundService& service) {
    sounds_.clear();
    for (const Ref<SoundData>& sound : service.Sounds()) {
        if (!sound) continue;
        // The first sound with an id keeps it; a later one is reported and left out.
        if (sounds_.contains(sound->Id))
            Log::Error("OmbrelSoundDataProviderSystem. Sound {0} Duplicate id {1}", sound->Name, sound->Id);
        else sounds_[sound->Id] = Resolve(*sound);
    }
    // The component points into this system, so the table must stay here as long as anyone reads
    // it.
    Entities().Add(Self(), OmbrelSoundDataProvider{.SoundIdMapping = &sounds_});
}

SYSTEM(OmbrelSoundDataProviderSystem).In<InitializationPhase>().WithWorld();

}  // namespace city
