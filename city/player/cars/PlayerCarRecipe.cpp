#include "city/player/cars/PlayerCarRecipe.h"

#include "city/npc/CarSeatPlan.h"
#include "city/npc/CarVfx.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerCarAuthoring.h"
#include "city/player/PlayerCars.h"
#include "city/player/PlayerHybrids.h"
#include "city/vehicles/ArcadeVehicleController.h"
#include "city/vehicles/CrashSound.h"
#include "city/vehicles/KeyDriving.h"
#include "city/vehicles/VehicleAuthoring.h"
#include "engine/base/Log.h"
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

SceneObject& Furnish(SceneObject& hull, const CarSeats& seats) {
    hull.Add<CarReferences>();
    AddSeats(hull, seats);
    hull.Add<PlayerNpcCarBehaviour>();
    hull.Add<PlayerActor>().actorType = PlayerActorType::Car;
    return hull;
}

// The entity shows the car, and this goes along.
SceneObject& HullFor(const CarSeats& seats) { return Furnish(Stage::Current().CreateTemplate(seats.id), seats); }

// One that drives takes its input and its side from the player, and never rests.
SceneObject& DrivingHullFor(const SceneObject& trafficHull, const CarSeats& seats) {
    SceneObject& hull = CopyOfTemplate(trafficHull);
    Remove<CarEntityAdapter, PhysicsSwitcher, ScriptSwitcher, TrafficHybridInputControl, HybridCarHealth,
           HybridComponentRootBehaviour>(hull);
    hull.Add<PlayerHybridInputControl>();
    if (auto* driving = hull.Get<ArcadeVehicleController>()) KeyDriving::Tune(*driving);
    hull.Add<PlayerHullHealth>().factionType = FactionType::Player;
    hull.Add<HullCrashSounds>();
    return Furnish(hull, seats);
}

const CarPrefabPair* Find(const TrafficCarPoolPreset& cars, std::string_view id) {
    const auto found = std::ranges::find(cars.Cars(), id, &CarPrefabPair::ID);
    return found != cars.Cars().end() ? &*found : nullptr;
}

}  // namespace

PlayerCarPresets MakePlayerCars(const TrafficCarPoolPreset& traffic, const TrafficCarPoolPreset& drivingTraffic,
                                const CarSeatPlan& seats) {
    PlayerCarPresets made{Assets::Create<TrafficCarPoolPreset>("Player cars"),
                          Assets::Create<TrafficCarPoolPreset>("Player cars of the hybrid world")};
    made.DrivingHulls.trafficEntityType = EntityType::HybridEntityScenePhysics;
    for (const CarSeats& model : seats.models) {
        const CarPrefabPair *car = Find(traffic, model.id), *driving = Find(drivingTraffic, model.id);
        if (!car || !driving || !driving->HullPrefab) {
            Log::Warning("{} has seats for '{}', which is no car of the traffic. Nobody can take one", seats.Name(), model.id);
            continue;
        }
        SceneObject& entity = EntityFor(*car->EntityPrefab);
        made.Cars.prefabDatas.push_back({.EntityPrefab = entity, .HullPrefab = HullFor(model)});
        made.DrivingHulls.prefabDatas.push_back(
            {.EntityPrefab = entity, .HullPrefab = DrivingHullFor(*driving->HullPrefab, model)});
    }
    return made;
}

}  // namespace city
