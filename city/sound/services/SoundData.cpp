#include "city/sound/SoundData.h"

#include "city/sound/Components.h"
#include "engine/audio/AudioPlayer.h"
#include "engine/scene/Describe.h"

namespace city {

RECORD(EventFloatParameter) {
    field("Name", &EventFloatParameter::Name);
    field("DefaultValue", &EventFloatParameter::DefaultValue);
}
ASSET(SoundData) {
    field("Id", &SoundData::Id).Help("The number by which code and settings know it");
    field("Name", &SoundData::Name).Help("The path of its event, like Sounds/Horn");
    field("Parameters", &SoundData::Parameters).Help("Those of the event that entities may set");
    field("Loop", &SoundData::Loop).Help("This and the rest are for BuiltInSoundService only");
    field("ClipVolume", &SoundData::ClipVolume).Range(0, 1);
    field("randomSound", &SoundData::randomSound);
    field("AudioClip", &SoundData::AudioClip).ShowIf("!randomSound");
    field("Multiclips", &SoundData::Multiclips).ShowIf("randomSound");
}
ASSET(SoundDataContainer) { field("soundDatas", &SoundDataContainer::soundDatas); }

AudioClip* SoundData::GetClip() const {
    if (!randomSound) return AudioClip.Get();
    return Multiclips.empty() ? nullptr : Multiclips[AudioPlayer::Current().Choose(Multiclips.size())].Get();
}

int SoundIdOf(const Ref<SoundData>& sound) { return sound ? sound->Id : NoSound; }

SoundData* SoundDataContainer::GetSoundById(int id) const {
    const auto found = std::ranges::find_if(soundDatas, [&](const Ref<SoundData>& sound) { return sound && sound->Id == id; });
    return found == soundDatas.end() ? nullptr : found->Get();
}

bool SoundDataContainer::HasSoundData(const SoundData* sound) const {
    return sound && std::find(soundDatas.begin(), soundDatas.end(), sound) != soundDatas.end();
}

bool SoundDataContainer::AddSoundData(SoundData* sound) {
    if (!sound || HasSoundData(sound)) return false;
    soundDatas.push_back(sound);
    return true;
}

bool SoundDataContainer::RemoveSoundData(const SoundData* sound) { return sound && std::erase(soundDatas, sound) > 0; }

}  // namespace city
