#include "city/player/cars/PlayerCarRecipe.h"

#include "city/npc/CarSeats.h"
#include "city/npc/CarVfx.h"
#include "city/npc/LightBar.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerCarAuthoring.h"
#include "city/player/PlayerCars.h"
#include "city/player/PlayerHybrids.h"
#include "city/traffic/Crash.h"
#include "city/vehicles/ArcadeVehicleController.h"
#include "city/vehicles/CarDamage.h"
#include "city/vehicles/CarModel.h"
#include "city/vehicles/KeyDriving.h"
#include "city/vehicles/VehicleAuthoring.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

template <typename... Types>
void Remove(const SceneObject& object) {
    (DestroyNow(object.Get<Types>()), ...);
}

SceneObject& CopyOfTemplate(const SceneObject& original) {
    Stage& stage = Stage::Current();
    return stage.MakeTemplate(stage.Copy(original));
}

SceneObject& EntityFor(const SceneObject& trafficCar) {
    SceneObject& car = CopyOfTemplate(trafficCar);
    auto& player = car.Add<PlayerCarEntityAuthoring>();
    const auto& traffic = *Ref(trafficCar.Get<CarEntityAuthoringBase>());
    player.id = traffic.ID();
    player.boundsSourceType = traffic.boundsSourceType;
    player.boundsSize = traffic.boundsSize;
    player.boundsCenter = traffic.boundsCenter;
    for (CarEntityAuthoringBase* driver : car.GetAll<CarEntityAuthoringBase>())
        if (driver != &player) DestroyNow(driver);
    if (auto* springs = car.Get<VehicleAuthoring>())
        KeyDriving::Tune(*springs, *Ref(car.Get<CarWheelAuthoring>()), Ref(car.Get<PhysicsBodyAuthoring>())->mass);
    return car;
}

SceneObject& Furnish(SceneObject& hull, const CarModel& model) {
    hull.Add<CarReferences>();
    AddSeats(hull, model.seats);
    hull.Add<PlayerNpcCarBehaviour>();
    hull.Add<PlayerActor>().actorType = PlayerActorType::Car;
    return hull;
}

// The entity shows the car, and this goes along.
SceneObject& HullFor(const CarModel& model) { return Furnish(Stage::Current().CreateTemplate(model.Name()), model); }

// One that drives takes its input and its side from the player, and never rests.
SceneObject& DrivingHullFor(const SceneObject& trafficHull, const CarModel& model) {
    SceneObject& hull = CopyOfTemplate(trafficHull);
    Remove<CarEntityAdapter, PhysicsSwitcher, ScriptSwitcher, TrafficHybridInputControl, HybridCarHealth,
           HybridComponentRootBehaviour>(hull);
    hull.Add<PlayerHybridInputControl>();
    if (auto* driving = hull.Get<ArcadeVehicleController>()) KeyDriving::Tune(*driving);
    hull.Add<PlayerHullHealth>().factionType = FactionType::Player;
    hull.Add<HullCrashes>();
    return Furnish(hull, model);
}

}  // namespace

PlayerCarPresets MakePlayerCars(TrafficCarPoolPreset& traffic, TrafficCarPoolPreset& drivingTraffic,
                                const std::optional<TakenPoliceCar>& taken) {
    PlayerCarPresets made{Assets::Create<TrafficCarPoolPreset>("Player cars"),
                          Assets::Create<TrafficCarPoolPreset>("Player cars of the hybrid world")};
    made.DrivingHulls.trafficEntityType = EntityType::HybridEntityScenePhysics;
    drivingTraffic.Cars();  // has their hulls now
    const auto add = [&](const SceneObject& car, const CarModel& model, const SceneObject& drivingHull) {
        SceneObject& entity = EntityFor(car);
        made.Cars.prefabDatas.push_back({.EntityPrefab = entity, .HullPrefab = HullFor(model)});
        made.DrivingHulls.prefabDatas.push_back({.EntityPrefab = entity, .HullPrefab = DrivingHullFor(drivingHull, model)});
    };
    for (const CarPrefabPair& car : traffic.Cars()) {
        const CarModel* model = car.EntityPrefab ? car.EntityPrefab->Get<CarModel>() : nullptr;
        const CarPrefabPair* driving = drivingTraffic.GetPairByID(car.ID());
        if (model && !model->seats.empty() && driving && driving->HullPrefab)
            add(*car.EntityPrefab, *model, *driving->HullPrefab);
    }
    if (const CarModel* model = taken && drivingTraffic.hull ? taken->Model.Get<CarModel>() : nullptr) {
        SceneObject& hull = MakeHull(*drivingTraffic.hull, taken->Model);
        // Without the siren, or he would not hear where the others come from.
        if (const auto* lights = taken->Before.Get<LightBar>()) lights->CopyLampsTo(hull);
        add(taken->Model, *model, hull);
        DestroyNow(&hull);
        if (const auto* engine = taken->Before.Get<CarDamageEngineAuthoring>())
            made.Cars.prefabDatas.back().EntityPrefab->Add<CarDamageEngineAuthoring>().SpawnOffset = engine->SpawnOffset;
    }
    return made;
}

}  // namespace city
