/*
 * Sends volume, pitch and event parameters to the audio instances. Both systems look at entities
 * whose wanted values were written, compare these with the values sent last, and make a call just
 * for those that differ. The values sent are kept on the entity, so whoever sets one on the
 * instance directly has to note it there too, as OmbrelInitSoundSystem does with the volume.
 */
#include "city/core/Groups.h"
#include "city/sound/Components.h"
#include "engine/audio/AudioPlayer.h"
#include "engine/entities/System.h"

// Producers write components. These systems pass on to the instance what has changed.
namespace city {

struct OmbrelVolumeSystem : System {
    Query<const OmbrelSound, const SoundVolume, SoundCacheVolume, Changed<SoundVolume>> sounds_{Required};

    void OnUpdate() override {
        AudioPlayer& audio = AudioPlayer::Current();
        sounds_.Each([&](const OmbrelSound& sound, const SoundVolume& wanted, SoundCacheVolume& sent) {
            // Written does not mean different: CrowdSoundSystem writes its volume in each update,
            // even when it has settled.
            if (wanted.Volume != sent.PreviousVolume) audio.SetVolume(sound.Event, wanted.Volume);
            if (wanted.Pitch != sent.PreviousPitch) audio.SetPitch(sound.Event, wanted.Pitch);
            sent = {wanted.Volume, wanted.Pitch};
        });
    }
};

struct OmbrelUpdateFloatParameterSystem : System {
    Query<const OmbrelSound, const FloatParameter, OmbrelFloatParameter, Changed<FloatParameter>> sounds_{Required};

    void OnUpdate() override {
        AudioPlayer& audio = AudioPlayer::Current();
        sounds_.Each(
            [&](const OmbrelSound& sound, std::span<const FloatParameter> wanted, Elements<OmbrelFloatParameter> sent) {
                // The lists may differ in length: one comes from the producer, the other from the
                // sound's parameters. What has no partner is passed over.
                for (int i = 0; i < std::min<int>(wanted.size(), sent.size()); ++i) {
                    // With 0.5 and 2 wanted after 0.5 and 1 were sent, one call is made, for the
                    // second parameter.
                    if (wanted[i].Value != sent[i].CurrentValue)
                        audio.SetParameter(sound.Event, sent[i].ParameterId, wanted[i].Value);
                    sent[i].CurrentValue = wanted[i].Value;
                }
            });
    }
};

SYSTEM(OmbrelVolumeSystem).In<LateSimulationGroup>();
SYSTEM(OmbrelUpdateFloatParameterSystem).In<MainThreadInitGroup>();

}  // namespace city
