#pragma once

#include "city/sound/OmbrelSoundService.h"
#include "city/sound/SoundLevelConfig.h"
#include "engine/scene/Injection.h"

namespace city {

class BuiltInSoundService;

// Binds the level's SoundLevelConfig, its service and its player: silent ones when the level has no sound.
class SoundInstaller : public Component, public Installer {
public:
    Ref<SoundLevelConfigHolder> soundLevelConfigHolder;
    Ref<OmbrelSoundService> ombrelSoundService;
    Ref<BuiltInSoundService> builtInSoundService;  // is not bound

    void InstallBindings(Services& services) override;

private:
    DummyOmbrelSoundService silentService_;
};

}  // namespace city
