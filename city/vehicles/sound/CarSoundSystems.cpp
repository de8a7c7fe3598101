/*
 * Gives driven cars their engine sounds, shapes them by speed and takes them back, as a chain of
 * systems that pass state through CarSoundData and tags. HasSoundTag says that a car may sound:
 * CarEnableSoundSystem turns it on, and the cull systems turn it off through Silence.
 * CarSoundSystem raises CarUpdateSound when the sound is missing or of the wrong type, and
 * CarUpdateSoundSystem answers by ordering a new entity. WaitForInit then bars further orders and
 * culling until CarInitSoundSystem has tied that entity to its car.
 */
#include "city/core/CullComponents.h"
#include "city/core/DefaultWorldUtils.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/SystemBases.h"
#include "city/sound/Configs.h"
#include "city/sound/SoundExtension.h"
#include "city/vehicles/CarSharedConfigUtils.h"
#include "city/vehicles/EngineSounds.h"
#include "engine/base/Log.h"
#include "engine/entities/Transforms.h"

// A driven car in view or in earshot has one engine sound, an entity that follows it. The car may have one → asks for one → it
// is made → the car learns of it → the speed shapes it → it is taken away. These loops write other entities, and so run on one
// thread.
namespace city {

namespace {

// From 0 to 1. What is no number counts as 1.
float ShareOf(float speed, float most) { return speed / most < 1 ? std::max(speed / most, 0.0f) : 1; }

// Volume and pitch rise over spans of their own. With a MinVolume of 0.4 and a MaxVolumeSpeed of
// 20, a speed of 5 is a share of 0.25 and gives 0.4 + 0.6 x 0.25 = 0.55. A span of 0 gives the
// upper end even at a standstill, since 0 / 0 is no number.
SoundVolume SoundAtSpeed(const BlobEngineSoundData& engine, float speed) {
    return {.Volume = Lerp(engine.MinVolume, 1, ShareOf(speed, engine.MaxVolumeSpeed)),
            .Pitch = Lerp(engine.MinPitch, engine.MaxPitch, ShareOf(speed, engine.MaxLoadSpeed))};
}

// The entity may be gone already: one whose number is unknown does not last.
void GiveBackSound(EntityManager& entities, CarSoundData& car) {
    // The car forgets the entity whether or not it still lives, so it keeps no handle to something
    // that went back to the pool.
    const Entity sound = std::exchange(car.SoundEntity, {});
    if (entities.Has<PooledEventTag>(sound)) PoolEntityUtils::DestroyEntity(entities, sound);
}

void Silence(EntityManager& entities, CarSoundData& car, Touch<HasSoundTag>& hasSound) {
    // A sound is ordered but the car does not know it yet. Were the tag turned off now, the sound
    // would arrive at a car that the cull queries no longer look at, and would play on. With the
    // tag left on, the next run tries again.
    if (car.WaitForInit) return;
    GiveBackSound(entities, car);
    hasSound.Switch(false);
}

}  // namespace

// Near the cull point a car is heard, seen or not.
struct EarshotSystemBase : System {
    static constexpr float Farthest = 30;  // metres
    Query<On<CullPointTag>, const LocalTransform> cullPoints_;

    // Reads the cull point once and returns a test for many cars. Without a cull point nothing is
    // heard; with several, the last one visited counts. A car at exactly 30 m is out of earshot.
    auto Earshot() {
        std::optional<Vec3> ears;
        cullPoints_.Each([&](const LocalTransform& at) { ears = at.Position; });
        return [ears](const LocalTransform& car) { return ears && Distance(*ears, car.Position) < Farthest; };
    }
};

struct CarEnableSoundSystem : EarshotSystemBase {
    Query<Touch<HasSoundTag>, Off<HasSoundTag>, On<InViewOfCameraTag, HasDriverTag, CarSoundData>> seen_;
    Query<const LocalTransform, Touch<HasSoundTag>, Off<HasSoundTag>, On<HasDriverTag, CarSoundData>, NotOn<InViewOfCameraTag>,
          NotOn<CulledEventTag>>
        unseen_;
    // The setting may be missing, and then the unseen cars are searched. With CalculateDistance, a
    // VisibleDistance of 20 leads to the search, and one of 30 skips it.
    MaybeSetting<CullSystemConfigReference> culling_;

    void OnUpdate() override {
        seen_.Each([](Touch<HasSoundTag> hasSound) { hasSound.Switch(true); });
        // Mostly one sees farther than one hears. Then nobody needs to look through the cars of a whole city.
        if (culling_ && culling_->CullMethod == CullMethod::CalculateDistance && culling_->VisibleDistance >= Farthest) return;
        const auto isHeard = Earshot();
        unseen_.Each([&](const LocalTransform& at, Touch<HasSoundTag> hasSound) {
            if (isHeard(at)) hasSound.Switch(true);
        });
    }
};

struct CarSoundSystem : System {
    // A car whose request is still open is left out until CarUpdateSoundSystem has answered. So is
    // one with CarCustomEnginePitchTag, which EnterCar and StopEngine add: its volume and pitch
    // are not overwritten here.
    Query<const CarModelComponent, const SpeedComponent, Touch<CarSoundData>, Touch<CarUpdateSound>, Off<CarUpdateSound>,
          On<CarEngineStartedTag, HasSoundTag, AliveTag>, Absent<CarCustomEnginePitchTag>>
        cars_{Required};
    Setting<CarSharedDataConfigReference> models_;

    void OnUpdate() override {
        EntityManager& entities = Entities();
        cars_.Each([&](const CarModelComponent& model, const SpeedComponent& speed, Touch<CarSoundData> car,
                       Touch<CarUpdateSound> request) {
            // SoundEntity is also empty while a sound is on its way. The request made then does no
            // harm, because CarUpdateSoundSystem drops it on seeing WaitForInit.
            if (car->CarSoundType != CarSoundType::Driving || !car->SoundEntity) {
                // This is only the wish. CarSoundType keeps naming the present sound until
                // CarUpdateSoundSystem copies the new type over.
                car.Edit().NewCarSoundType = CarSoundType::Driving;
                request.Switch(true);
            } else if (SoundVolume* sound = entities.TryEdit<SoundVolume>(car->SoundEntity)) {
                *sound = SoundAtSpeed(CarSharedConfigUtils::GetEngineData(*models_, model.Value), std::abs(speed.Value));
            }
        });
    }
};

struct CarUpdateSoundSystem : BeginSimulationSystemBase {
    Query<const CarModelComponent, CarSoundData, Touch<CarUpdateSound>, On<CarUpdateSound, HasSoundTag>> cars_{Required};
    SoundQuery templates_{SoundType::TrackingVehicle};
    Setting<CarSharedDataConfigReference> models_;
    // Keeps the error below to one message, as the template would be missing again in each update.
    bool hasSaid_ = false;

    void OnUpdate() override {
        const Entity prefab = templates_.Template();
        if (!prefab && !std::exchange(hasSaid_, true))
            Log::Error("CarUpdateSoundSystem. Cars stay silent. Add a SoundEntityAuthoring to the scene.");
        CommandBuffer& commands = GetCommandBuffer();
        cars_.Each([&](Entity self, const CarModelComponent& model, CarSoundData& car, Touch<CarUpdateSound> request) {
            // Taken back before the early returns: CarSoundSystem passes over a car with an open
            // request, so one left on would keep that car from being shaped or from asking again.
            request.Switch(false);
            // A second order while the first is on its way would make two sounds for one car, and
            // the car can remember only one. A sound of the wanted type simply plays on.
            if (car.WaitForInit || (car.SoundEntity && car.CarSoundType == car.NewCarSoundType)) return;
            // Must come before the lookup of the id, which reads CarSoundType.
            car.CarSoundType = car.NewCarSoundType;
            GiveBackSound(Entities(), car);
            const int id = CarSharedConfigUtils::GetSoundID(*models_, model.Value, car.CarSoundType);
            // The entity comes from a command buffer and is made later, so its handle is not
            // stored in the car here. Instead the sound carries the car's entity, and
            // CarInitSoundSystem joins the two from that side.
            const Entity sound = SoundExtension::CreateTrackedSoundEntity(commands, prefab, id, self);
            // WaitForInit stays false and SoundEntity empty, so a driving car asks again.
            if (!sound) return;
            commands.Set(sound, CarInitSoundEntity{.VehicleEntity = self});
            car.WaitForInit = true;
        });
    }
};

struct CarInitSoundSystem : System {
    Query<CarInitSoundEntity, Touch<CarInitSoundEntityTag>, On<CarInitSoundEntityTag>, Off<PooledEventTag>> sounds_{Required};

    void OnUpdate() override {
        sounds_.Each([&](Entity self, CarInitSoundEntity& sound, Touch<CarInitSoundEntityTag> isNew) {
            if (std::exchange(sound.Initialized, true)) return;
            CarSoundData* car = Entities().TryEdit<CarSoundData>(sound.VehicleEntity);
            // The car went away between the order and the arrival. Nobody would ever give this
            // sound back, so it goes at once.
            if (!car) return PoolEntityUtils::DestroyEntity(Entities(), self);
            car->SoundEntity = self;
            car->WaitForInit = false;
            isNew.Switch(false);
        });
    }
};

struct CarUpdateParamSoundSystem : System {
    Query<On<CarUpdateParamSound>> cars_{Required};

    void OnUpdate() override {
        // Works on a copy of the list, because the loop removes the very component that the query
        // looks for.
        for (const Entity car : cars_.Snapshot()) {
            if (const auto* sound = Entities().TryGet<CarSoundData>(car))
                Pass(Entities().Get<CarUpdateParamSound>(car), sound->SoundEntity);
            // A request counts once. It goes even if there was no sound to take it, and is not
            // kept for a later one.
            Entities().Remove<CarUpdateParamSound>(car);
        }
    }

    void Pass(CarUpdateParamSound request, Entity sound) {
        // ParamId must be an index into the parameters of the sound: with three of them 0 to 2
        // pass, while -1 and 3 change nothing.
        if (request.ParamId < 0 || request.ParamId >= std::ssize(Entities().TryGet<OmbrelFloatParameter>(sound))) return;
        // Filled up with default elements as far as the index: for ParamId 2 an empty buffer grows
        // to three, and the last gets the value.
        Elements<FloatParameter> wanted = Entities().AddBuffer<FloatParameter>(sound);
        while (std::ssize(wanted) <= request.ParamId) wanted.Add({});
        wanted[request.ParamId].Value = request.ParamValue;
    }
};

// Takes the sound from the cars that the terms choose.
template <typename... Terms>
struct CarCullSoundSystem : System {
    Query<CarSoundData, Touch<HasSoundTag>, On<HasSoundTag>, Terms...> cars_{Required};

    void OnUpdate() override {
        cars_.Each([&](CarSoundData& car, Touch<HasSoundTag> hasSound) { Silence(Entities(), car, hasSound); });
    }
};
// Out of view and earshot; without a driver; wrecked.
struct CarCullSoundSystem1 : EarshotSystemBase {
    Query<const LocalTransform, CarSoundData, Touch<HasSoundTag>, On<HasSoundTag>, NotOn<InViewOfCameraTag>,
          NotOn<CulledEventTag>, Absent<CarCustomEnginePitchTag>>
        cars_{Required};

    void OnUpdate() override {
        cars_.Each([&, isHeard = Earshot()](const LocalTransform& at, CarSoundData& car, Touch<HasSoundTag> hasSound) {
            if (!isHeard(at)) Silence(Entities(), car, hasSound);
        });
    }
};
// StopEngine adds CarCustomEnginePitchTag, so a car whose driver has left keeps its sound while
// that tag is on it.
struct CarCullSoundSystem2 : CarCullSoundSystem<Absent<HasDriverTag>, Absent<CarCustomEnginePitchTag>> {};
// Has no exception for CarCustomEnginePitchTag: a wreck falls silent even in the middle of
// starting or stopping its engine.
struct CarCullSoundSystem3 : CarCullSoundSystem<NotOn<AliveTag>> {};

SYSTEM(CarEnableSoundSystem).In<PreEarlyJobGroup>();
SYSTEM(CarSoundSystem).In<HashMapGroup>().Last();
SYSTEM(CarUpdateSoundSystem).In<MainThreadEventGroup>();
SYSTEM(CarInitSoundSystem).In<EarlyEventGroup>();
// If the old sound was given back in this update, SoundEntity is empty by now, and the value is
// not written to an entity in the pool.
SYSTEM(CarUpdateParamSoundSystem).In<MainThreadEventGroup>().After<CarUpdateSoundSystem>();
SYSTEM(CarCullSoundSystem1).In<LateEventGroup>();
SYSTEM(CarCullSoundSystem2).In<LateEventGroup>().After<CarCullSoundSystem1>();
SYSTEM(CarCullSoundSystem3).In<LateEventGroup>().After<CarCullSoundSystem2>();

void EngineSounds::CreateSystems() {
    SoundLevelConfigReference level;
    // Without the config, or with TrafficHasSounds off, none of the systems exists and HasSoundTag
    // is not turned on here.
    if (!DefaultWorldUtils::TryToGetConfig(level) || !level.Config->TrafficHasSounds) return;
    const auto create = []<typename... Systems>() { (DefaultWorldUtils::DefaultWorld().CreateSystem<Systems>(), ...); };
    create.operator()<CarInitSoundSystem, CarEnableSoundSystem, CarSoundSystem, CarUpdateSoundSystem, CarCullSoundSystem1,
                      CarCullSoundSystem2, CarCullSoundSystem3, CarUpdateParamSoundSystem>();
}

}  // namespace city
