#include "city/player/start/Installers.h"

#include "city/core/EntityBinding.h"
#include "city/core/PedestrianSkinFactory.h"
#include "city/core/RuntimeConfigManager.h"
#include "city/core/VFXFactory.h"
#include "city/npc/NpcFactories.h"
#include "city/npc/Weapon.h"
#include "city/player/CitySettingsInitializer.h"
#include "city/player/PlayerSession.h"
#include "city/player/spawn/Spawners.h"
#include "city/start/SceneService.h"
#include "city/traffic/TrafficCarPool.h"
#include "city/traffic/TrafficSettings.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(CityCoreInstaller) {}
COMPONENT(GameplayFactoryInstaller) {}
COMPONENT(GameplayUIInstaller) {}
COMPONENT(PlayerInstaller) {}

// The CitySettingsInitializer may bind them after this installer.
const GeneralSettingData& GameplayInstaller::Settings() const { return *FindOwn<CitySettingsInitializer>()->settings; }

void CityCoreInstaller::InstallBindings(Services& services) {
    BindOwn<IEntityWorldService, EntityBindingService, VFXFactory>(services);
    services.Bind<IRuntimeConfigManager>(Ref(FindOwn<RuntimeConfigManager>()));
    BindOwn<TrafficCarPoolGlobal, TrafficSettings, PedestrianSkinFactory>(services);
    BindOwn<ISceneService>(services);
}

void GameplayFactoryInstaller::InstallBindings(Services& services) { BindOwn<WeaponFactory>(services); }

void GameplayUIInstaller::InstallBindings(Services& services) { BindOwn<SceneCamera>(services); }

void PlayerInstaller::InstallBindings(Services& services) {
    BindOwn<IPlayerSpawnerService, PlayerActorTracker, PlayerSession, FreeFlyCameraFactory>(services);

    const GeneralSettingData& settings = Settings();
    if (settings.playerAgentType == PlayerAgentType::FreeFlyCamera) {
        BindMade<IPlayerEntitySpawner>(services, [&services] {
            return std::make_unique<FreeFlyCameraCitySpawner>(*services.Find<FreeFlyCameraFactory>(),
                                                              services.Find<IMotionInput>(),
                                                              services.Find<IInputSettings>()->InputMobilePlatform());
        });
    } else if (!settings.PlayerSelected() || !settings.BuiltInSolution()) {
        BindMade<IPlayerEntitySpawner>(services, [] { return std::make_unique<EmptySpawner>(); });
    } else if (settings.BuiltInSolutionOnly()) {
        BindMade<IPlayerEntitySpawner>(services, [&services] {
            return std::make_unique<DefaultPlayerCitySpawner>(
                *services.Find<PlayerSession>(), services.Find<IPlayerNpcFactory>(), services.Find<IPlayerMobNpcFactory>());
        });
    } else {
        BindMade<IPlayerEntitySpawner>(
            services, [&services] { return std::make_unique<HybridScenePlayerSpawner>(services.Find<IPlayerNpcFactory>()); });
    }
}

}  // namespace city
