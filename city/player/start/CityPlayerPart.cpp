// What a city gets when its settings are a GeneralSettingData.
#include "city/core/CopyTransform.h"
#include "city/core/EntityWorldService.h"
#include "city/player/Aiming.h"
#include "city/player/CitySettingsInitializer.h"
#include "city/player/GameplayScreen.h"
#include "city/player/MotionInputs.h"
#include "city/player/PlayerSession.h"
#include "city/player/PlayerSpawn.h"
#include "city/player/start/GameplayInitializers.h"
#include "city/player/start/Installers.h"
#include "city/player/start/StartPlace.h"
#include "city/run/CityBuilder.h"
#include "city/sound/SoundLevelConfig.h"
#include "city/start/SceneService.h"
#include "engine/render/SceneCamera.h"

namespace city {

static void AddScreens(CityBuilder& city) {
    SceneObject& screens = city.Stage().Create("Screens", &city.Root());
    city.Add<UIManagerCity>(screens);
    city.Add<InputManager>(city.Stage().Create("Controls", &screens));
    city.Add<KeyboardInputManager>(screens);
    auto& crossHair = city.Add<CrossHairCreator>(city.Stage().Create("Crosshair", &city.Root()), [](auto& creator) {
        if (const SceneObject* ring = Assets::LoadTemplate("City/CrossHair")) creator.crossHairPrefab = ring->Get<CrossHair>();
    });
    city.Add<PlayerTargetProvider>(crossHair.Owner(), [&](auto& provider) { provider.crossHairCreator = crossHair; });
}

// Before the part of sound, which would add a camera and its ears.
CITY_PART(PlayerSenses, 14) {
    if (!CitySettingsInitializer::HasPlayer(city)) return;
    if (!city.Find<SceneCamera>()) city.Stage().Copy(*Assets::LoadTemplate("City/PlayerCameras"), &city.Root());
    city.Add<SoundLevelConfigHolder>(city.Stage().Create("Sound level", &city.Root()), [](auto& holder) {
        holder.soundLevelConfig = Assets::Load<SoundLevelConfig>("City/OnFoot/SoundLevel");
    });
}

// Early, since the player needs more room than what furnishes the streets.
CITY_PART(Player, 18) {
    if (!CitySettingsInitializer::HasPlayer(city)) return;
    auto* settings = city.Find<CitySettingsInitializer>();
    if (!settings->inputSettingsProvider)
        settings->inputSettingsProvider = Assets::Load<InputSettingsProvider>("City/OnFoot/Controls");

    SceneObject& start = city.Stage().Create("Player start", &city.Root());
    start.SetPosition(FindStartPlace(city));
    SceneObject& player = city.Stage().Create("Player", &city.Root());
    city.Add<PlayerSession>(player);
    city.Add<PlayerSessionListener>(player);
    city.Add<PlayerActorTracker>(player);
    city.Add<PlayerCitySpawnController>(player, [&](auto& controller) {
        controller.playerSpawnDataConfig = Assets::Load<PlayerSpawnDataConfig>("City/OnFoot/NewPlayer");
        controller.spawnPoint = start;
    });
    city.Add<FreeFlyCameraFactory>(player, [](auto& factory) {
        if (const SceneObject* camera = Assets::LoadTemplate("City/OnFoot/FreeFlyCamera"))
            factory.freeFlyCameraPrefab = camera->Get<PlayerActor>();
    });
    if (!city.Find<WeaponFactory>()) city.Stage().Copy(*Assets::LoadTemplate("City/Weapons/Weapons"), &city.Root());
    AddScreens(city);
    if (!city.HasCullPoint()) {
        SceneObject& cullPoint = city.Stage().Create("Cull point", &city.Root());
        cullPoint.SetPosition(start.Position());
        cullPoint.Add<CullPointRuntimeAuthoring>();
        cullPoint.Add<PlayerFollower>();
    }

    city.Add<EntityWorldService>(city.Stage().Create("Worlds", &city.Root()));
    city.Add<SceneService>(city.Stage().Create("Scene service", &city.Root()));  // it destroys its object
    SceneObject& installers = city.Stage().Create("Installers", &city.Root());
    city.Add<CityCoreInstaller>(installers);
    city.Add<GameplayFactoryInstaller>(installers);
    city.Add<GameplayUIInstaller>(installers);
    city.Add<PlayerInstaller>(installers);
    city.AddInitializer<CommonEntitySystemsInitializer>();
    city.AddInitializer<PlayerInitializer>();
    city.AddInitializer<UIInitializer>();
}

}  // namespace city
