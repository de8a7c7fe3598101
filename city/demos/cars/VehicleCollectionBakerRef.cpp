/*
 * Turns the cars of chosen presets into plain bodies on wheels for scenes without traffic. It
 * works in two steps. The baker writes an extra entity for each usable car, with a link to the
 * car's template and the switches of the component. A system at the end of baking reads these
 * entities and changes the templates themselves: it strips the parts of traffic and adds input,
 * pooling and smoothed movement as the switches ask. The stripping has to come after traffic's own
 * baking, or there would be nothing to strip yet.
 */
#include "city/demos/cars/VehicleCollectionBakerRef.h"

#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/player/Components.h"
#include "city/traffic/Components.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "city/vehicles/NavMeshObstacleAuthoring.h"
#include "city/vehicles/VehicleAuthoring.h"
#include "city/vehicles/VehicleDataCollection.h"
#include "engine/baking/Baking.h"
#include "engine/entities/System.h"
#include "engine/render/MeshComponents.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(VehicleCollectionBakerRef) {
    using T = VehicleCollectionBakerRef;
    field("vehicleDataHolder", &T::vehicleDataHolder);
    field("presets", &T::presets).Help("Cars by whom they belong to; only those on springs are taken");
    field("hasInput", &T::hasInput).Help("The player drives them");
    field("cleanSound", &T::cleanSound).Help("They are not heard");
    field("addPoolable", &T::addPoolable).Help("The scene takes them back when it is done with them");
}

namespace {

// Carries the switches of the component to the baking system, which sees entities and no longer
// the component. It lies beside PrefabContainer on the same entity.
struct VehicleCleaningData : BuildTime {
    int CarModel = 0;
    bool HasInput = false, CleanSound = false, AddPoolable = false;
};

// Makes one call of Remove for each type, in the order in which they are listed.
template <typename... Ts>
void Remove(EntityManager& entities, Entity car) {
    (entities.Remove<Ts>(car), ...);
}

}  // namespace

BAKER(VehicleCollectionBakerRef) {
    // Null without a holder; every car then gets index 0 below.
    const VehicleDataCollection* models =
        authoring.vehicleDataHolder ? authoring.vehicleDataHolder->vehicleDataCollection.Get() : nullptr;
    for (const auto& [owner, preset] : authoring.presets) {
        if (!preset) continue;
        for (const CarPrefabPair& car : preset->Cars()) {
            // An entry without a prefab, or whose prefab has no VehicleAuthoring, leaves no
            // container and so is never converted.
            if (!car.EntityPrefab || !car.EntityPrefab->Get<VehicleAuthoring>()) continue;
            // A negative index becomes 0: a result of -1 gives model 0, while 3 stays 3. A car
            // that the collection does not know thus counts as the first model.
            const int model = models ? std::max(models->GetCarModelIndexByID(car.ID()), 0) : 0;
            const Entity container = baker.Extra();
            baker.Add(container, PrefabContainer{baker.Of(car.EntityPrefab), owner});
            baker.Add(container, VehicleCleaningData{.CarModel = model,
                                                     .HasInput = authoring.hasInput,
                                                     .CleanSound = authoring.cleanSound,
                                                     .AddPoolable = authoring.addPoolable});
        }
    }
}

// Changes the template itself, so that copies made afterwards lack these parts too. The tags that
// AddInputComponents gives are not among those removed here.
void VehicleComponentCleaner::Clean(EntityManager& entities, Entity car, bool cleanSound) {
    Remove<TrafficTag, TrafficDefaultTag, TrafficTypeComponent, TrafficSettingsComponent, TrafficPathComponent,
           TrafficDestinationComponent, TrafficStateComponent, TrafficIdleTag, TrafficLightDataComponent,
           TrafficWayAheadComponent, TrafficObstacleComponent, TrafficApproachDataComponent, TrafficMovementComponent,
           TrafficRotationSpeedComponent, TrafficTargetDirectionComponent, TrafficAchievedTag,
           TrafficSwitchTargetNodeRequestTag, TrafficNextTrafficNodeRequestTag, TrafficEnteringTriggerNodeTag,
           TrafficEnteredTriggerNodeTag, TrafficBackwardMovementTag, TrafficCustomMovementTag>(entities, car);
    Remove<ObstacleTag, CarStartExplodeComponent, CarCollisionComponent, FactionTypeComponent, CarTypeComponent,
           CarIgnitionData, HealthComponent, EngineDamageData, PlayerTargetComponent>(entities, car);
    Remove<CullStateComponent, InPermittedRangeTag, CulledEventTag, BoundsComponent, CarRelatedHullComponent,
           WorldEntitySharedType>(entities, car);
    // The model index goes together with the sound, so a silent car no longer tells its model.
    if (cleanSound) {
        Remove<CarModelComponent, InViewOfCameraTag, HasSoundTag, CarSoundData, CarUpdateSound, CarHornComponent>(entities,
                                                                                                                  car);
    }
    Remove<NavMeshObstacleData, NavMeshObstacleLoadTag>(entities, car);
}

void VehicleComponentCleaner::AddInputComponents(EntityManager& entities, Entity car) {
    entities.Add(car, ComponentSet::Of<PlayerTag, HasDriverTag, CarEngineStartedTag>());
    entities.Add(car, VehicleInputReader());
}

// The bakers and baking systems of traffic have made the cars what they are in a city.
struct VehicleComponentCleanerBakingSystem : System {
    Query<const PrefabContainer, const VehicleCleaningData> containers_{Required};

    void OnUpdate() override {
        // Goes through a snapshot, because Convert adds and removes components while the loop
        // runs.
        for (const Entity container : containers_.Snapshot())
            Convert(Entities().Get<PrefabContainer>(container).Entity, Entities().Get<VehicleCleaningData>(container));
    }

    void Convert(Entity car, const VehicleCleaningData& wanted) {
        EntityManager& entities = Entities();
        // Must come before Clean, which takes this component away again when CleanSound is set.
        // After Clean it would stay on silent cars as well.
        entities.Add(car, CarModelComponent{wanted.CarModel});
        VehicleComponentCleaner::Clean(entities, car, wanted.CleanSound);
        if (wanted.HasInput) VehicleComponentCleaner::AddInputComponents(entities, car);
        if (wanted.AddPoolable) PoolEntityUtils::AddPoolComponents(entities, car);
        // What traffic adds to its templates when a city starts.
        entities.Add(car, ComponentSet::Of<BodyInterpolationBuffer, BodySmoothingTag>());
        // A car without a mesh of its own is passed over. Only the material on this one entity
        // changes, not those of entities that belong to it.
        if (auto* hull = entities.TryEdit<MeshReference>(car)) hull->Material = MaterialNamed(SprungCarMaterial);
    }
};
// Last in its group, so that what other baking systems add to the cars is already there when Clean
// looks for it.
SYSTEM(VehicleComponentCleanerBakingSystem).In<PostBakingGroup>().Last().WithWorld();

}  // namespace city
