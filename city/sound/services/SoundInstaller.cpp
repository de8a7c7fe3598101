#include "city/sound/SoundInstaller.h"

#include "city/sound/BuiltInSoundService.h"
#include "city/sound/SoundManager.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(SoundManager) { field.Inject<&SoundManager::Construct>(); }
COMPONENT(SoundInstaller) {
    field("soundLevelConfigHolder", &SoundInstaller::soundLevelConfigHolder);
    field("ombrelSoundService", &SoundInstaller::ombrelSoundService);
    field("builtInSoundService", &SoundInstaller::builtInSoundService);
}

void SoundInstaller::InstallBindings(Services& services) {
    const Ref<SoundLevelConfig> config = SoundLevelConfig::Of(soundLevelConfigHolder);
    services.Bind<SoundLevelConfig>(config);

    const bool wantsSound = config && config->hasSounds;
    if (wantsSound && !ombrelSoundService)
        Log::Error("{}: the level stays silent. Give its SoundInstaller an ombrelSoundService.", Name());
    const bool hasSound = wantsSound && ombrelSoundService;
    IOmbrelSoundService& service = hasSound ? static_cast<IOmbrelSoundService&>(*ombrelSoundService) : silentService_;
    services.Bind<ISoundService>(service);
    services.Bind<IOmbrelSoundService>(service);
    if (hasSound) services.Bind<ISoundPlayer>(std::make_unique<OmbrelSoundPlayer>(service));
    else services.Bind<ISoundPlayer>(std::make_unique<DummySoundPlayer>());
}

}  // namespace city
