/*
 * A sound scene is extended with the car sound systems and with cars that are driven by nothing
 * but tags and components. A test starts the scene, puts a car into some state, runs simulated
 * time and then reads which instances play, how loud and how high. Whatever changes the models or
 * their sounds has to come before StartWithCars, which bakes them. The cars, the fake audio and
 * the simulated clock are shared within a test, so loops there depend on what the round before
 * left behind.
 */
#include "city/traffic/Components.h"
#include "city/vehicles/CarComponents.h"
#include "city/vehicles/CarModel.h"
#include "city/vehicles/CarSharedConfigUtils.h"
#include "city/vehicles/CarSoundAuthorings.h"
#include "tests/city/sound/SoundScene.h"

namespace city {

// The systems are declared here so that StartWithCars can name them as template arguments.
struct CarStoppingEngineSystem;
struct CarIgnitionStateSystem;
struct CarInitSoundSystem;
struct CarEnableSoundSystem;
struct CarSoundSystem;
struct CarUpdateSoundSystem;
struct CarCullSoundSystem1;
struct CarCullSoundSystem2;
struct CarCullSoundSystem3;
struct CarUpdateParamSoundSystem;

namespace {

// Cars that stand where they are put, without any traffic.
struct CarSounds : SoundScene {
    // This is a reference to the loaded collection, so what a test edits here is what the holder
    // is given when the scene starts.
    VehicleDataCollection& models = *Assets::Load<VehicleDataCollection>("City/Vehicles");

    void StartWithCars() {
        // The hook must be set before Start, as the authorings it adds have to be there when the
        // scene is built.
        change = [&](SceneObject& sound) {
            sound.Add<VehicleDataHolder>().vehicleDataCollection = models;
            sound.Add<CarIgnitionConfigAuthoring>();
            sound.Add<CarStoppingEngineConfigAuthoring>();
        };
        Start();
        Create<CarStoppingEngineSystem, CarIgnitionStateSystem, CarInitSoundSystem, CarEnableSoundSystem, CarSoundSystem,
               CarUpdateSoundSystem, CarCullSoundSystem1, CarCullSoundSystem2, CarCullSoundSystem3,
               CarUpdateParamSoundSystem>();
    }
    // The comma fold creates the systems from left to right, in the order in which they are
    // listed.
    template <typename... Systems>
    static void Create() {
        (World::Default().CreateSystem<Systems>(), ...);
    }
    template <typename... Tags>
    void Add(Entity car) const {
        Entities().Add(car, ComponentSet::Of<Tags...>());
    }

    // The car stands 3 from the origin, where it can be heard. It has neither a driver nor a
    // running engine.
    Entity EmptyCar() {
        const Entity car = Entities().Create(LocalTransform{.Position = {3, 0, 0}}, LocalToWorld(), SpeedComponent());
        CarComponents::Add(Entities(), car, {});
        Add<CarSoundData, CarUpdateSound, HasSoundTag, TrafficEnteredTriggerNodeTag>(car);
        // These three components stay on the car but are switched off, so it begins unheard and
        // not yet at a trigger node.
        Entities().Switch<CarUpdateSound>(car, false);
        Entities().Switch<HasSoundTag>(car, false);
        Entities().Switch<TrafficEnteredTriggerNodeTag>(car, false);
        return car;
    }
    // The engine is marked as started directly, which skips the ignition. The half second gives
    // the systems time to begin the sound, so Engine can be called at once.
    Entity DrivenCar() {
        const Entity car = EmptyCar();
        Add<HasDriverTag, CarEngineStartedTag>(car);
        Run(0.5);
        return car;
    }
    void Ignite(Entity car) const { Add<HasDriverTag, CarIgnitionStartedTag, CarCustomEnginePitchTag>(car); }
    void Stop(Entity car) const { Add<CarStoppingEngineStartedTag, CarCustomEnginePitchTag>(car); }
    // Unlike Stop alone, this also asks for the driver to be removed at the end, which leaves the
    // engine off instead of parking the car.
    void Leave(Entity car) const {
        Entities().Remove<HasDriverTag>(car);
        Stop(car);
        Add<CarRemoveDriverAfterStopEngineTag>(car);
    }
    // It takes the first playing instance, so a test needs an audible or at least a playing
    // engine, and no second car whose engine could come first.
    static AudioInstanceState Engine() { return Playing("Sounds/Engine").at(0); }
};

TEST_F(CarSounds, VolumeAndPitchFollowTheSpeedOnOneInstance) {
    StartWithCars();
    const Entity car = DrivenCar();
    const AudioInstance first = Engine().Handle;
    // Each vector holds a speed, then the volume and the pitch expected for it. Backwards counts
    // like forwards, and 90 sounds no different from 60 because both values have reached their
    // upper end.
    for (const Vec3 one : {Vec3(0, 0.4f, 0.6f), Vec3(10, 0.7f, 1), Vec3(-10, 0.7f, 1), Vec3(60, 1, 3), Vec3(90, 1, 3)}) {
        Entities().Edit<SpeedComponent>(car).Value = one.x;
        Run(3);
        EXPECT_FLOAT_EQ(Engine().Volume, one.y);
        EXPECT_FLOAT_EQ(Engine().Pitch, one.z);
        // The same handle shows that the running instance was adjusted and not replaced by a new
        // one.
        EXPECT_EQ(Engine().Handle, first);
        EXPECT_EQ(audio.LivingCount(), 1);
    }
}

TEST_F(CarSounds, OnlyALivingDrivenCarInViewIsHeard) {
    StartWithCars();
    const Entity car = DrivenCar();
    const std::function<void(bool)> conditions[] = {
        [&](bool holds) { Entities().Edit<LocalTransform>(car).Position.x = holds ? 3 : 50; },
        [&](bool holds) { holds ? Entities().Add<HasDriverTag>(car) : Entities().Remove<HasDriverTag>(car); },
        [&](bool holds) { Entities().Switch<AliveTag>(car, holds); },
    };
    for (const auto& set : conditions) {
        // False comes first and true second, so each condition is met again before the next one is
        // tried.
        for (const bool holds : {false, true}) {
            set(holds);
            Run(0.5);
            // The difference of the addresses is the index of the condition, which works because
            // the loop variable refers to the array's own element.
            EXPECT_EQ(audio.LivingCount(), holds) << &set - conditions;
        }
    }
    Entities().Destroy(car);
    Run(0.1);
    EXPECT_EQ(audio.LivingCount() + CountSoundEntities(), 0);
}

TEST_F(CarSounds, AParameterReachesTheEngineOnce) {
    StartWithCars();
    const Entity car = DrivenCar();
    const float before = audio.HeardVolume(Engine().Handle);
    // All three components must be consumed, but only one of the three indices may lead to a call.
    // That call, with the value 1, makes the engine 1.5 times as loud.
    for (const int parameter : {-1, 1, 0}) {
        Entities().Add(car, CarUpdateParamSound{parameter, 1});
        Run(0.5);
        EXPECT_FALSE(Entities().Has<CarUpdateParamSound>(car));
    }
    EXPECT_EQ(CountCalls(AudioCall::SetParameter), 1);
    EXPECT_FLOAT_EQ(audio.HeardVolume(Engine().Handle), 1.5f * before);
}

TEST_F(CarSounds, AnEngineThatHasCaughtRacesAndFallsBackEvenWithoutAnIgnitionSound) {
    // The sound has to go before the start, and the log has to be captured by then too, because
    // the warning comes from baking.
    models.sharedCarSoundData.Remove(CarSoundType::Ignition);
    const LogCapture log;
    StartWithCars();
    EXPECT_TRUE(log.Contains("VehicleDataHolderBaker. Ignition sound is missing"));
    Ignite(EmptyCar());
    // The pitch is at its peak of about 1.2 after 5.2 seconds, back at the idle 0.6 after 6, and
    // the volume is at the idle 0.4 after 7.
    Run(5.2);
    EXPECT_NEAR(Engine().Pitch, 1.2, 0.02);
    EXPECT_GT(Engine().Volume, 1.3);
    Run(0.8);
    EXPECT_NEAR(Engine().Pitch, 0.6, 0.02);
    Run(1);
    EXPECT_FLOAT_EQ(Engine().Volume, 0.4f);
}

TEST_F(CarSounds, AStoppedEngineRunsDownAndThenIsOffOrParks) {
    StartWithCars();
    // The car whose driver leaves goes first, since its sound is gone at the end. The second round
    // can then count a single instance and find its own engine at index 0.
    for (const bool driverLeaves : {true, false}) {
        const Entity car = DrivenCar();
        driverLeaves ? Leave(car) : Stop(car);
        // About halfway the volume has fallen from the idle 0.4 to 0.2 and the pitch from 0.6 to
        // 0.35.
        Run(0.52);
        EXPECT_NEAR(Engine().Volume, 0.2, 1e-3);
        EXPECT_NEAR(Engine().Pitch, 0.35, 1e-3);
        Run(0.96);
        EXPECT_EQ(Engine().Volume, 0);
        // After 1.48 seconds the engine is silent but still counts as stopping; by 1.58 the state
        // has ended.
        EXPECT_TRUE(Entities().Has<CarStoppingEngineStartedTag>(car));
        Run(0.1);
        EXPECT_FALSE(Entities().Has<CarStoppingEngineStartedTag>(car));
        EXPECT_EQ(Entities().Has<CarEngineStartedTag>(car), !driverLeaves);
        EXPECT_EQ(Entities().IsOn<TrafficEnteredTriggerNodeTag>(car), !driverLeaves);
        EXPECT_EQ(audio.LivingCount(), !driverLeaves);
    }
}

TEST_F(CarSounds, ACarThatComesIntoViewWithItsEngineRunDownIsSilent) {
    StartWithCars();
    const Entity car = EmptyCar();
    Entities().Edit<LocalTransform>(car).Position.x = 50;
    Run(0.5);
    Add<HasDriverTag, CarEngineStartedTag>(car);
    Stop(car);
    // The stop is still going on when the car comes into view at 1.1 seconds and when it is
    // checked at 1.4. A new instance must therefore take up the faded volume and not begin at the
    // idle one.
    Run(1.1);
    ASSERT_EQ(audio.LivingCount(), 0);
    Entities().Edit<LocalTransform>(car).Position.x = 3;
    Run(0.3);
    EXPECT_EQ(Engine().Volume, 0);
}

TEST_F(CarSounds, WhoGetsInWhileTheEngineIsBeingStoppedCanDrive) {
    StartWithCars();
    for (const bool resetsState : {false, true}) {
        for (const bool ignites : {false, true}) {
            SCOPED_TRACE(testing::Message() << resetsState << ignites);
            const Entity car = DrivenCar();
            Leave(car);
            // At 1.2 seconds the stop that Leave began is not over, so the new driver meets its
            // leftover tags and state.
            Run(1.2);
            if (resetsState) Entities().Edit<CarIgnitionData>(car).IgnitionState = IgnitionState::Default;
            ignites ? Ignite(car) : Add<HasDriverTag, CarEngineStartedTag>(car);
            Run(1);
            // An ignition takes longer than this second, while an engine that was simply marked as
            // started has to stay on.
            EXPECT_EQ(Entities().Has<CarEngineStartedTag>(car), !ignites);
            Run(5.2);
            EXPECT_TRUE(Entities().Has<CarEngineStartedTag>(car));
            EXPECT_FLOAT_EQ(Engine().Volume, 0.4f);

            Stop(car);
            Run(1.6);
            // Had the request to remove the driver outlived the first stop, this one would end
            // with the engine off and this tag not switched on.
            EXPECT_TRUE(Entities().IsOn<TrafficEnteredTriggerNodeTag>(car)) << "it can park later";
            // Otherwise this car's engine would still be playing in the next round and Engine
            // could return it.
            Entities().Destroy(car);
        }
    }
}

TEST_F(CarSounds, WithoutSettingsStartingAndStoppingTakeNoTime) {
    StartWithCars();
    // The settings are single entities made by the start, so they can only be taken away after it.
    Entities().Destroy(Entities().SingleEntity<CarIgnitionConfigReference>());
    Entities().Destroy(Entities().SingleEntity<CarStopEngineConfigReference>());
    const Entity car = EmptyCar();
    Ignite(car);
    Run(0.02);
    EXPECT_TRUE(Entities().Has<CarEngineStartedTag>(car));
    Stop(car);
    Run(0.02);
    EXPECT_TRUE(Entities().IsOn<TrafficEnteredTriggerNodeTag>(car));
}

TEST_F(CarSounds, AModelHasItsOwnSoundsAnothersOrTheSharedOnes) {
    using namespace CarSharedConfigUtils;
    const int bus = models.GetCarModelIndexByID("Bus"), taxi = models.GetCarModelIndexByID("Taxi");
    // The template is edited before baking: the taxi takes its sounds from the bus.
    VehicleData& sound = Assets::LoadTemplate("City/Cars/Taxi")->Get<CarModel>()->sound;
    sound.SettingsType = SettingsType::Overwrite;
    sound.SourceVehicleID = "Bus";
    StartWithCars();
    const CarSharedConfig& config = *Entities().Single<CarSharedDataConfigReference>().Config;
    for (const int model : {0, bus, taxi}) {
        EXPECT_EQ(GetSoundID(config, model, CarSoundType::Driving), SoundNamed(model == 0 ? "Engine" : "BusEngine").Id);
        // The horn is the same for all three, so a model without a horn of its own gets the shared
        // one.
        EXPECT_EQ(GetSoundID(config, model, CarSoundType::Horn), SoundNamed("Horn").Id);
        EXPECT_EQ(GetEngineData(config, model).MaxPitch, model == 0 ? 3 : models.Models()[bus].MaxPitch);
    }
    // Capturing begins after the valid lookups, so the three errors belong to the three bad ones:
    // an unknown model, an unknown sound type and a negative model. The last still gets the shared
    // engine data.
    const LogCapture log;
    EXPECT_EQ(GetSoundID(config, 99, 0), NoSound);
    EXPECT_EQ(GetSoundID(config, 0, 6), NoSound);
    EXPECT_EQ(GetEngineData(config, -1).MaxPitch, 3);
    EXPECT_EQ(log.Count(LogLevel::Error), 3);
}

}  // namespace
}  // namespace city
