#include "city/player/PlayerCarAuthoring.h"

#include "city/core/CopyTransform.h"
#include "city/core/CullPhysics.h"
#include "city/core/DefaultWorldUtils.h"
#include "city/core/StartupCommands.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/player/CitySettingsInitializer.h"
#include "city/player/Components.h"
#include "city/player/PlayerCarSpawner.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficEntityBakingUtils.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "city/vehicles/NavMeshObstacleAuthoring.h"
#include "city/vehicles/VehiclePhysics.h"
#include "engine/base/Log.h"
#include "engine/render/MeshComponents.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(PlayerCarEntityAuthoring) { field.Base<CarEntityAuthoringBase>(); }
COMPONENT(PlayerCarHybridSceneAuthoring) { field.Base<PlayerCarEntityAuthoring>(); }
COMPONENT(PlayerCarInputAuthoring) {}
COMPONENT(PlayerCarPrefabAuthoring) {
    using T = PlayerCarPrefabAuthoring;
    field("citySettingsInitializer", &T::citySettingsInitializer);
    field("vehicleDataHolder", &T::vehicleDataHolder);
    field("playerCarPoolPreset", &T::playerCarPoolPreset);
}

void PlayerCarEntityAuthoring::Bake(Baker& baker) {
    CarEntityAuthoringBase::Bake(baker);
    const Entity car = baker.Self();
    // The crosshair and the band ask for what the driver aims at.
    baker.Add(car, ComponentSet::Of<PlayerTag, PlayerPhysicsShapeComponent, VehicleInputReader, InputComponent,
                                    TrafficCustomRaycastTargetTag>());
    constexpr float NoLimit = -1;
    if (!baker.Entities().Has<SpeedComponent>(car)) baker.Add(car, SpeedComponent{.CurrentLimit = NoLimit});
    PoolEntityUtils::AddPoolComponents(baker.Entities(), car, EntityWorldType::HybridEntity);
}

BAKER(PlayerCarInputAuthoring) {
    baker.Add(baker.Self(), ComponentSet::Of<PlayerTag, CarEngineStartedTag, VehicleInputReader, HasDriverTag>());
}

// --- which there are ---

bool PlayerCarPrefabAuthoring::HasPlayer() const {
    return citySettingsInitializer && citySettingsInitializer->settings && citySettingsInitializer->settings->PlayerSelected();
}

void PlayerCarPrefabAuthoring::Sync() {
    if (const auto* pool = GetStage().FindFirst<PlayerCarPool>()) playerCarPoolPreset = pool->trafficCarPoolPreset;
}

void PlayerCarPrefabAuthoring::Bake(Baker& baker) {
    const VehicleDataCollection* vehicles = vehicleDataHolder ? vehicleDataHolder->vehicleDataCollection.Get() : nullptr;
    if (!vehicles || !playerCarPoolPreset) {
        Log::Information("PlayerCarPrefabAuthoring. {} not assigned", vehicles ? "Preset" : "VehicleDataCollection preset");
        return;
    }
    const std::vector<CarPrefabPair>& cars = playerCarPoolPreset->Cars();
    for (size_t i = 0; i < cars.size(); ++i) {
        if (!cars[i].EntityPrefab) {
            Log::Information("PlayerCarPrefabAuthoring. Entry {} has no template", i);
            continue;
        }
        const int model = vehicles->GetCarModelIndexByID(cars[i].ID());
        if (model < 0 && HasPlayer()) {
            Log::Error(
                "PlayerCarPrefabAuthoring. Preset '{}' Vehicle {} model index not found. Make sure you have added a vehicle ID to "
                "the vehicle collection.",
                playerCarPoolPreset->Name(), cars[i].EntityPrefab->Name());
            continue;
        }
        const Entity car = baker.Of(cars[i].EntityPrefab);
        baker.Add(car, CarModelComponent{model});
        baker.Add(baker.Extra(), PlayerCarPrefabContainer{.PrefabEntity = car, .CarModel = model});
    }
}

// --- what the settings of the world make of them ---

namespace {

void LetEntityDrive(EntityManager& entities, Entity car) {
    entities.Add(car, ComponentSet::Of<InterpolateTransformData, BodyInterpolationBuffer, BodySmoothingTag>());
    if (auto* shown = entities.TryEdit<MeshReference>(car); shown && entities.Has<VehicleWheel>(car))
        shown->Material = MaterialNamed(SprungCarMaterial);
}

void LetHullDrive(EntityManager& entities, Entity car) {
    VehiclePhysics::RemoveSprings(entities, car);
    RemoveBody(entities, car);
    entities.Remove<MeshReference>(car);
    entities.Add<CopyTransformFromSceneObject>(car);
}

void FitToSettings(EntityManager& entities, Entity car) {
    if (!entities.Single<TrafficSettingsConfigBlobReference>().Reference->HasNavMeshObstacle) {
        entities.Remove<NavMeshObstacleData>(car);
        entities.Remove<NavMeshObstacleLoadTag>(car);
    }
    const bool isPellow = entities.Single<GeneralCoreSettingsDataReference>().Config->PellowSimulation();
    if (isPellow) LetEntityDrive(entities, car);
    else LetHullDrive(entities, car);
    TrafficEntityBakingUtils::FitDamage(entities, car);
    const DetectObstacleMode detection =
        entities.Single<TrafficCommonSettingsConfigBlobReference>().Reference->DetectObstacleMode;
    if (isPellow && detection != DetectObstacleMode::CalculateOnly)
        TrafficEntityBakingUtils::CheckForPhysicsLayer(entities, car, "PlayerCarEntityBakingSystem", "player car");
}

void LaunchPlayerCarConversionCommand(Component&) {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    if (!entities.HasSingle<TrafficSettingsConfigBlobReference>()) return;
    const Query<On<PlayerTag, CarTypeComponent, TemplateTag>, IncludeTemplates> templates(entities);
    for (const Entity car : templates.Snapshot()) FitToSettings(entities, car);
}
STARTUP_COMMAND(LaunchPlayerCarConversionCommand, LaunchTrafficConversion);

}  // namespace

}  // namespace city
