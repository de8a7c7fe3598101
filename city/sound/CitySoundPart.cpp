/*
 * Builds what a level needs to be heard: one "Sound" object with the templates, the manager, the
 * settings holder and the installer, then the crowd's murmur and the listener. The holder comes
 * first because installer and crowd are both pointed at it.
 */
#include "city/run/CityBuilder.h"
#include "city/sound/CrowdSoundAuthoring.h"
#include "city/sound/SoundExtension.h"
#include "city/sound/SoundInstaller.h"
#include "city/sound/SoundLevelInitializer.h"
#include "city/sound/SoundManager.h"
#include "engine/audio/AudioSource.h"
#include "engine/render/SceneCamera.h"

namespace city {

CITY_PART(Sound, 15) {
    SceneObject& sound = city.Stage().Create("Sound", &city.Root());
    city.Add<SoundEntityAuthoring>(sound);
    city.Add<SoundManager>(sound);
    auto& level = city.Add<SoundLevelConfigHolder>(
        sound, [](auto& holder) { holder.soundLevelConfig = Assets::Load<SoundLevelConfig>("City/SoundLevel"); });

    auto& installer = city.Add<SoundInstaller>(sound);
    // Only an empty reference is filled, here and for the crowd below, so a holder or service that
    // is already set stays.
    if (!installer.soundLevelConfigHolder) installer.soundLevelConfigHolder = level;
    if (!installer.ombrelSoundService) installer.ombrelSoundService = Assets::Load<OmbrelSoundService>("City/SoundService");

    auto& crowd = city.AddConfig<CrowdSoundAuthoring>(
        [](auto& added) { added.crowdSoundData = Assets::Load<SoundData>("City/Sounds/Crowd"); });
    if (!crowd.soundLevelConfigHolder) crowd.soundLevelConfigHolder = level;

    city.AddInitializer<SoundLevelInitializer>();
    city.Add<AudioListener>(city.Camera().Owner());
}

}  // namespace city
