// The cars that the player can take, in every city with a player.
#include "city/core/CitySettingsInitializer.h"
#include "city/core/SystemTable.h"
#include "city/npc/ChaserController.h"
#include "city/player/CitySettingsInitializer.h"
#include "city/player/GameplayScreen.h"
#include "city/player/PlayerCarAuthoring.h"
#include "city/player/PlayerCarSpawner.h"
#include "city/player/PlayerCars.h"
#include "city/player/PlayerSpawn.h"
#include "city/player/band/MobEnterCarSystem.h"
#include "city/player/cars/PlayerCarRecipe.h"
#include "city/player/cars/PlayerInteractCarStateListenerSystem.h"
#include "city/player/cars/PlayerInteractCarSystem.h"
#include "city/player/start/StartPlace.h"
#include "city/run/CityBuilder.h"
#include "city/vehicles/CarSoundAuthorings.h"
#include "city/vehicles/EngineSounds.h"
#include "city/vehicles/VehiclePhysics.h"
#include "engine/scene/Describe.h"

namespace city {

struct LeftCarSystem;
struct PlayerGetAvailableCarForEnterSystem;

// Lets the player and the band get into cars.
class PlayerCarsInitializer : public InitializerBase {
public:
    void Construct(const GeneralSettingData& settings, IPlayerInteractCarService& playerInteractCarService,
                   ICarConverter& carConverter, PlayerCarPool& playerCarPool, PlayerActorTracker& playerActorTracker,
                   PlayerEnterCarStatePresenter& playerEnterCarStatePresenter) {
        settings_ = settings;
        playerInteractCarService_ = &playerInteractCarService;
        carConverter_ = &carConverter;
        playerCarPool_ = playerCarPool;
        playerActorTracker_ = playerActorTracker;
        playerEnterCarStatePresenter_ = playerEnterCarStatePresenter;
    }

    void Initialize() override {
        using namespace DefaultWorldUtils;
        playerCarPool_->Initialize();
        if (!settings_->PlayerSelected()) return;
        EngineSounds::CreateSystems();
        if (settings_->PellowSimulation()) {  // its wheels drive, whatever moves the traffic
            VehiclePhysics::CreateSystems();
            CitySettingsCoreInitializer::KeepPhysicsOn();
        }
        if (settings_->BuiltInInteraction()) {
            CreateAndAddSystemUnmanaged<PlayerGetAvailableCarForEnterSystem>();
            CreateAndAddSystemUnmanaged<LeftCarSystem>();
            CreateAndAddSystemManaged<PlayerInteractCarSystem>()->Initialize(*playerInteractCarService_, *carConverter_);
            CreateAndAddSystemManaged<PlayerInteractCarStateListenerSystem>()->Initialize(*playerEnterCarStatePresenter_);
        }
        if (settings_->BuiltInSolution() && settings_->BuiltInInteraction())
            CreateAndAddSystemManaged<MobEnterCarSystem>()->Initialize(*playerActorTracker_);
    }

    // The world may outlive the scene's services.
    void Dispose() override {
        World* world = World::FindDefault();
        if (!world) return;
        world->SwitchSystem<PlayerInteractCarSystem>(false);
        world->SwitchSystem<PlayerInteractCarStateListenerSystem>(false);
        world->SwitchSystem<MobEnterCarSystem>(false);
    }

private:
    Ref<const GeneralSettingData> settings_;
    IPlayerInteractCarService* playerInteractCarService_ = nullptr;
    ICarConverter* carConverter_ = nullptr;
    Ref<PlayerCarPool> playerCarPool_;
    Ref<PlayerActorTracker> playerActorTracker_;
    Ref<PlayerEnterCarStatePresenter> playerEnterCarStatePresenter_;
};
COMPONENT(PlayerCarsInitializer) { field.Inject<&PlayerCarsInitializer::Construct>(); }

// Templates that code has made belong to no scene. These go with theirs.
class PlayerCarTemplates : public Component {
public:
    void Own(TrafficCarPoolPreset& cars) {
        for (const CarPrefabPair& car : cars.Cars()) {
            templates_.emplace_back(car.EntityPrefab);
            templates_.emplace_back(car.HullPrefab);
        }
    }
    void OnDestroy() override {
        for (const Ref<SceneObject>& made : templates_) Destroy(made.Get());
    }

private:
    std::vector<Ref<SceneObject>> templates_;
};
COMPONENT(PlayerCarTemplates) {}

namespace {

std::optional<TakenPoliceCar> LoadTakenPoliceCar() {
    const SceneObject *model = Assets::LoadTemplate("City/Chase/TakenPoliceCar"),
                      *before = Assets::LoadTemplate("City/Chase/PoliceCar");
    if (!model || !before) return std::nullopt;
    return TakenPoliceCar{*model, *before};
}

void AddPool(PlayerCarPool& pool, bool hasPoliceCars) {
    auto *traffic = Assets::Load<TrafficCarPoolPreset>("City/TrafficCars"),
         *driving = Assets::Load<TrafficCarPoolPreset>("City/ArcadeTrafficCars");
    pool.vehicleDataCollection = Assets::Load<VehicleDataCollection>("City/Vehicles");
    if (!traffic || !driving) return;
    const PlayerCarPresets cars = MakePlayerCars(*traffic, *driving, hasPoliceCars ? LoadTakenPoliceCar() : std::nullopt);
    pool.trafficCarPoolPreset = cars.Cars;
    pool.drivingHulls = cars.DrivingHulls;
    auto& templates = pool.Owner().Add<PlayerCarTemplates>();
    templates.Own(cars.Cars);
    templates.Own(cars.DrivingHulls);
}

void AddStart(CityBuilder& city) {
    auto* controller = city.Find<PlayerCitySpawnController>();
    if (!controller || controller->carSpawnPoint || !controller->spawnPoint) return;
    const std::optional<RigidTransform> place = FindStartInLane(city, controller->spawnPoint->Position());
    if (!place) return;
    // The car of who starts on foot stands empty, so it is parked at the kerb.
    constexpr float FromLane = 1.2f;  // metres
    const bool isDriven = controller->playerSpawnDataConfig->currentSpawnPlayerType == SpawnPlayerType::Car;
    SceneObject& start = city.Stage().Create("Player's car start", &city.Root());
    start.SetPositionAndRotation(place->Position + place->Rotation * Right * (isDriven ? 0 : FromLane), place->Rotation);
    controller->carSpawnPoint = start;
}

}  // namespace

// Before the part of vehicles: nobody who steals a car wants to wait for six seconds.
CITY_PART(QuickIgnition, 15) {
    if (!CitySettingsInitializer::HasPlayer(city)) return;
    city.AddConfig<CarIgnitionConfigAuthoring>([](auto& ignition) {
        ignition.IdleBeforeStart = 0.1f;
        ignition.IgnitionDuration = 1.5f;
        ignition.StartedTimeDuration = 0.5f;
    });
}

// After the traffic, whose cars they are.
CITY_PART(PlayerCars, 22) {
    if (!CitySettingsInitializer::HasPlayer(city)) return;
    SceneObject& cars = city.Stage().Create("Player cars", &city.Root());
    const auto& pool = city.Add<PlayerCarPool>(
        cars, [&](PlayerCarPool& made) { AddPool(made, /*hasPoliceCars=*/city.Find<ChaserController>() != nullptr); });
    city.Add<PlayerCarSpawner>(cars);
    city.Add<PlayerInteractCarService>(cars);

    SceneObject& baked = city.Stage().Create("Player cars", &city.SubScene());
    city.Add<PlayerInteractCarStateAuthoring>(baked);
    city.Add<PlayerCarPrefabAuthoring>(baked, [&](auto& prefabs) {
        prefabs.citySettingsInitializer = city.Find<CitySettingsInitializer>();
        prefabs.vehicleDataHolder = city.Find<VehicleDataHolder>();
        prefabs.playerCarPoolPreset = pool.trafficCarPoolPreset;
    });
    city.AddInitializer<PlayerCarsInitializer>();
    AddStart(city);
}

}  // namespace city
