#include "city/sound/SoundLevelInitializer.h"

#include "engine/scene/Describe.h"

namespace city {

ASSET(SoundLevelConfig) {
    field("hasSounds", &SoundLevelConfig::hasSounds);
    field("customAudioListener", &SoundLevelConfig::customAudioListener).ShowIf("hasSounds");
    field("crowdSound", &SoundLevelConfig::crowdSound).ShowIf("hasSounds");
    field("forceCustomTrafficSound", &SoundLevelConfig::forceCustomTrafficSound).ShowIf("hasSounds");
    field("randomHornsSound", &SoundLevelConfig::randomHornsSound).ShowIf("hasSounds");
}
COMPONENT(SoundLevelInitializer) { field.Inject<&SoundLevelInitializer::Construct>(); }

void SoundLevelInitializer::PreInitialize() {
    if (soundService_) soundService_->Mute();
}

void SoundLevelInitializer::Initialize() {
    if (soundLevelConfig_ && soundLevelConfig_->hasSounds) soundService_->Initialize();
}

void SoundLevelInitializer::LateInitialize() {
    if (soundLevelConfig_ && soundLevelConfig_->hasSounds) soundService_->Unmute();
}

}  // namespace city
