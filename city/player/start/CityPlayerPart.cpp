// What a city gets when its settings are a GeneralSettingData.
#include "city/core/CopyTransform.h"
#include "city/core/EntityBinding.h"
#include "city/core/EntityWorldService.h"
#include "city/core/WorldInteractView.h"
#include "city/player/Aiming.h"
#include "city/player/CitySettingsInitializer.h"
#include "city/player/GameplayScreen.h"
#include "city/player/MotionInputs.h"
#include "city/player/PlayerSession.h"
#include "city/player/PlayerSpawn.h"
#include "city/player/start/GameplayInitializers.h"
#include "city/player/start/Installers.h"
#include "city/player/start/StartPlace.h"
#include "city/player/triggers/LevelTriggers.h"
#include "city/run/CityBuilder.h"
#include "city/sound/SoundLevelConfig.h"
#include "city/start/DataSaver.h"
#include "city/start/PersistData.h"
#include "city/start/SceneService.h"
#include "engine/base/Log.h"
#include "engine/render/SceneCamera.h"

namespace city {

namespace {

// All of this sits on one object. Where the controller already has settings or a spawn point, they
// stay; `start` and the loaded config only fill gaps.
void AddPlayer(CityBuilder& city, SceneObject& start) {
    SceneObject& player = city.Stage().Create("Player", &city.Root());
    city.Add<PlayerSession>(player);
    city.Add<PlayerSessionListener>(player);
    city.Add<PlayerActorTracker>(player);
    auto& controller = city.Add<PlayerCitySpawnController>(player);
    if (!controller.playerSpawnDataConfig)
        controller.playerSpawnDataConfig = Assets::Load<PlayerSpawnDataConfig>("City/OnFoot/NewPlayer");
    if (!controller.spawnPoint) controller.spawnPoint = start;
    city.Add<FreeFlyCameraFactory>(player, [](auto& factory) {
        if (const SceneObject* camera = Assets::LoadTemplate("City/OnFoot/FreeFlyCamera"))
            factory.freeFlyCameraPrefab = camera->Get<PlayerActor>();
    });
    // Comes before the DataSaver, which is given the very same PersistData: what is played with is
    // what gets saved.
    const auto& progress = city.Add<PersistDataHolder>(
        player, [](auto& holder) { holder.persistData = Assets::Load<PersistData>("City/OnFoot/Progress"); });
    city.Add<DataSaver>(player, [&](auto& saver) {
        saver.persisterName = "Player";
        saver.objectsToPersist = {progress.persistData};
    });
}

void AddCameras(CityBuilder& city, const RigidTransform& start) {
    constexpr float Height = 12, Pitch = 30;
    // A scene with a camera of its own keeps it, and it is not moved either.
    if (city.Find<SceneCamera>()) return;
    if (const SceneObject* cameras = Assets::LoadTemplate("City/PlayerCameras")) city.Stage().Copy(*cameras, &city.Root());
    // The camera stays there in a scene without a player to follow.
    city.Camera().Owner().SetPositionAndRotation(start.Position + Up * Height, start.Rotation * FromEuler({Pitch, 0, 0}));
}

void AddScreens(CityBuilder& city) {
    SceneObject& screens = city.Stage().Create("Screens", &city.Root());
    city.Add<UIManagerCity>(screens);
    city.Add<InputManager>(city.Stage().Create("Controls", &screens));
    city.Add<KeyboardInputManager>(screens);
    // Its object hangs below the root and not below the screens, since this button stands in the
    // world.
    city.Add<PlayerInteractTriggerPresenter>(city.Stage().Create("Button in the world", &city.Root()), [](auto& presenter) {
        if (const SceneObject* button = Assets::LoadTemplate("City/WorldButton"))
            presenter.worldInteractViewPrefab = button->Get<WorldInteractView>();
    });
    // Made before the PlayerTargetProvider, which sits on the same object and needs the creator to
    // ask for the crosshair.
    auto& crossHair = city.Add<CrossHairCreator>(city.Stage().Create("Crosshair", &city.Root()), [](auto& creator) {
        if (const SceneObject* ring = Assets::LoadTemplate("City/CrossHair")) creator.crossHairPrefab = ring->Get<CrossHair>();
    });
    city.Add<PlayerTargetProvider>(crossHair.Owner(), [&](auto& provider) { provider.crossHairCreator = crossHair; });
}

void AddDoor(CityBuilder& city, const Vec3& start) {
    auto* door = city.Find<HouseDoor>();
    if (!door) return;
    // Off until there is a way to go through. Each early return below leaves it off, and only a
    // door that got its place in front of a house is switched on at the end.
    door->SetEnabled(false);
    if (!door->doorPrefab) return Log::Error("{}: it has no doorPrefab, like @City/OnFoot/Door.template", door->Name());
    const std::optional<RigidTransform> step = FindDoorstep(city, start);
    // Not an error, unlike a missing doorPrefab: a city may have no fitting house, and the player
    // does without the door.
    if (!step) return Log::Information("{}: no house in this city has room before its door", door->Name());
    TriggerAuthoring& way = city.Stage().Copy(*door->doorPrefab, &city.SubScene());
    way.Owner().SetPositionAndRotation(step->Position, step->Rotation);
    // The copy comes from a prefab that many doors may share, so where it leads has to be taken
    // from this door.
    way.sceneName = door->sceneName;
    door->SetEnabled(true);
}

// The city lives around the player.
void AddCullPoint(CityBuilder& city, const Vec3& start) {
    // A cull point that the scene already has is left alone, and no second one is made.
    if (city.HasCullPoint()) return;
    SceneObject& cullPoint = city.Stage().Create("Cull point", &city.Root());
    // Begins at the start, so the city has its middle there before PlayerFollower has anyone to
    // follow.
    cullPoint.SetPosition(start);
    cullPoint.Add<CullPointRuntimeAuthoring>();
    cullPoint.Add<PlayerFollower>();
}

void AddServices(CityBuilder& city) {
    SceneObject& services = city.Stage().Create("Player services", &city.Root());
    city.Add<EntityWorldService>(services);
    // Needs an object of its own: on `services` it would take the installers along when it goes.
    city.Add<SceneService>(city.Stage().Create("Scene service", &city.Root()));  // it destroys its object
    city.Add<ProjectCommonInstaller>(services);
    city.Add<CityCoreInstaller>(services);
    city.Add<GameplayFactoryInstaller>(services);
    city.Add<GameplayUIInstaller>(services);
    city.Add<PlayerInstaller>(services);
}

}  // namespace

// Before the part of sound, which would add a camera and its ears; and early, since the player needs more room than what
// furnishes the streets.
CITY_PART(Player, 14) {
    // Without a player in the settings nothing at all is added, neither cameras nor screens. The
    // check has to stay first, since the settings are used below without a test for null.
    if (!CitySettingsInitializer::HasPlayer(city)) return;
    auto& settings = *city.Find<CitySettingsInitializer>();
    // Two steps: the provider that players share comes first, and only if there is none a new one
    // is made. Settings that name their own keep it.
    if (!settings.inputSettingsProvider) settings.inputSettingsProvider = InputSettingsProvider::OfPlayers();
    if (!settings.inputSettingsProvider) settings.inputSettingsProvider = Assets::Create<InputSettingsProvider>("Controls");

    // Made and placed before the helpers below run: AddPlayer takes the object as spawn point,
    // while the cull point and the door take its position.
    SceneObject& start = city.Stage().Create("Player start", &city.Root());
    const RigidTransform place = FindStartPlace(city);
    start.SetPositionAndRotation(place.Position, place.Rotation);
    AddCameras(city, place);
    city.Add<SoundLevelConfigHolder>(city.Stage().Create("Sound level", &city.Root()), [](auto& holder) {
        holder.soundLevelConfig = Assets::Load<SoundLevelConfig>("City/OnFoot/SoundLevel");
    });
    AddPlayer(city, start);
    // Weapons that the scene brings are enough; a second factory is not added beside them.
    if (!city.Find<WeaponFactory>()) {
        if (const SceneObject* weapons = Assets::LoadTemplate("City/Weapons/Weapons"))
            city.Stage().Copy(*weapons, &city.Root());
    }
    AddScreens(city);
    AddCullPoint(city, start.Position());
    AddDoor(city, start.Position());
    AddServices(city);
    // Relies on the city having an EntityBindingConfigAuthoring by now, as the result of Find is
    // used at once.
    city.Find<EntityBindingConfigAuthoring>()->bindingAvailable = true;  // who rides in traffic begins at a lane
    city.AddInitializer<CommonEntitySystemsInitializer>();
    city.AddInitializer<PlayerInitializer>();
    city.AddInitializer<UIInitializer>();
}

}  // namespace city
