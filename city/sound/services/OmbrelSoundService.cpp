#include "city/sound/OmbrelSoundService.h"

#include "engine/audio/AudioPlayer.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

ASSET(OmbrelSoundService) { field("soundDataContainer", &OmbrelSoundService::soundDataContainer); }

std::span<const Ref<SoundData>> OmbrelSoundService::Sounds() const {
    return soundDataContainer ? soundDataContainer->Sounds() : std::span<const Ref<SoundData>>();
}

void OmbrelSoundService::Initialize() {
    soundParamDatas_.clear();
    for (const Ref<SoundData>& sound : Sounds()) {
        if (!sound) continue;  // the log has named the missing file
        sound->RuntimeIndex = static_cast<int>(soundParamDatas_.size());
        soundParamDatas_.push_back(Resolve(*sound));
        if (GetSoundById(sound->Id) != sound)
            Log::Error("OmbrelSoundService. Event '{0}' id {1} id duplication found", sound->Name, sound->Id);
    }
}

OmbrelSoundService::SoundParamData OmbrelSoundService::Resolve(SoundData& sound) {
    SoundParamData data{AudioPlayer::Current().FindEvent(sound.Name)};
    if (!data.EventDescription) {
        Log::Error(
            "OmbrelSoundService. Event {} not found. Make sure you have installed the Ombrel project settings & the event name matches.",
            sound.Name);
        return data;
    }
    for (EventFloatParameter& parameter : sound.Parameters) {
        parameter.RuntimeIndex = static_cast<int>(data.FloatParametersDatas.size());
        if (!data.FloatParametersDatas.emplace_back(data.EventDescription.FindParameter(parameter.Name)))
            Log::Error("OmbrelSoundService. Event {} parameter {} not found", sound.Name, parameter.Name);
    }
    return data;
}

SoundData* OmbrelSoundService::GetSoundById(int id) const {
    if (SoundData* sound = soundDataContainer ? soundDataContainer->GetSoundById(id) : nullptr) return sound;
    Log::Error("OmbrelSoundService. Sound id {0} doesn't exist.", id);
    return nullptr;
}

const OmbrelSoundService::SoundParamData& OmbrelSoundService::ParamDataOf(const SoundData& sound) const {
    static const SoundParamData none;
    const bool isKnown = sound.RuntimeIndex < std::ssize(soundParamDatas_) && soundDataContainer->HasSoundData(&sound);
    return isKnown ? soundParamDatas_[sound.RuntimeIndex] : none;
}

AudioEventDescription OmbrelSoundService::GetEventDescription(const SoundData& sound) const {
    const AudioEventDescription& event = ParamDataOf(sound).EventDescription;
    if (!event) Log::Error("OmbrelSoundService. Event {} not valid", sound.Name);
    return event;
}

std::optional<int> OmbrelSoundService::GetFloatParameterDescription(const SoundData& sound,
                                                                    const EventFloatParameter& parameter) const {
    const auto& parameters = ParamDataOf(sound).FloatParametersDatas;
    if (parameter.RuntimeIndex < std::ssize(parameters)) return parameters[parameter.RuntimeIndex];
    Log::Error("OmbrelSoundService. Event {0} don't have {1} parameters", sound.Name, parameter.RuntimeIndex + 1);
    return std::nullopt;
}

void OmbrelSoundService::Mute() { AudioPlayer::Current().SwitchOutput(false); }
void OmbrelSoundService::Unmute() { AudioPlayer::Current().SwitchOutput(true); }

void OmbrelSoundPlayer::PlayOneShot(const SoundData* sound, const Vec3& position, float volume) {
    if (!sound) return;
    AudioPlayer& audio = AudioPlayer::Current();
    const AudioInstance instance = audio.Create(audio.FindEvent(sound->Name));
    if (volume != 1) audio.SetVolume(instance, volume);
    audio.SetPlace(instance, position);
    audio.Start(instance);
    audio.Release(instance);
}

void OmbrelSoundPlayer::PlayOneShot(int id, const Vec3& position, float volume) {
    PlayOneShot(service_.GetSoundById(id), position, volume);
}

}  // namespace city
