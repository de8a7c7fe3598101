/*
 * Names the fields of the sound settings and bakes them into one record that entities can read.
 * hasSounds rules the rest: the other fields are shown only with it, and nothing is baked as true
 * without it.
 */
#include "city/sound/SoundLevelConfig.h"

#include "city/sound/Configs.h"
#include "engine/scene/Describe.h"

namespace city {

ASSET(SoundLevelConfig) {
    using T = SoundLevelConfig;
    field("hasSounds", &T::hasSounds);
    field("customAudioListener", &T::customAudioListener).ShowIf("hasSounds").Help("The listener follows the player");
    field("crowdSound", &T::crowdSound).ShowIf("hasSounds");
    field("forceCustomTrafficSound", &T::forceCustomTrafficSound)
        .ShowIf("hasSounds")
        .Help("Other code gives cars their sounds");
    field("randomHornsSound", &T::randomHornsSound).ShowIf("hasSounds");
}
COMPONENT(SoundLevelConfigHolder) { field("soundLevelConfig", &SoundLevelConfigHolder::soundLevelConfig); }

Ref<SoundLevelConfig> SoundLevelConfig::Of(const Ref<SoundLevelConfigHolder>& holder) {
    return holder ? holder->soundLevelConfig : nullptr;
}

void SoundLevelConfigHolder::Bake(Baker& baker) {
    SoundLevelConfigData data;
    // Without an asset, or with hasSounds off, data keeps its three false values. The traffic
    // switch is turned round: forceCustomTrafficSound = true bakes TrafficHasSounds = false.
    if (const SoundLevelConfig* level = soundLevelConfig.Get(); level && level->hasSounds) {
        data = {.HasSounds = true,
                .TrafficHasSounds = !level->forceCustomTrafficSound,
                .RandomHornsSound = level->randomHornsSound};
    }
    // Added in either case, so a silent level has a record too.
    baker.Add(baker.Extra(), SoundLevelConfigReference{baker.Record(data)});
}

}  // namespace city
