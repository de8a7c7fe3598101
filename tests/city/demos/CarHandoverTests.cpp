/*
 * Plays the change from walking to driving and back in running city scenes. Taker starts a scene,
 * waits for a fitting car in the traffic, puts the character beside it and presses keys as a
 * player would; the tests then look at the car, the character and the number of player entities.
 * What the player drives may be another object than the car that was chosen, so tests ask Car()
 * again after a handover. They hold objects by Ref where a car or character may vanish while
 * frames run. The last tests replace the scene's car service by a factory of their own and check
 * that factory alone.
 */
#include "city/core/EntityPools.h"
#include "city/core/Trackers.h"
#include "city/demos/handover/CarInteractServices.h"
#include "city/demos/handover/PlayerInteractors.h"
#include "city/npc/PedestrianInteractable.h"
#include "city/player/PlayerHybrids.h"
#include "city/run/CityRun.h"
#include "city/start/SceneService.h"
#include "city/vehicles/CarModel.h"
#include "city/vehicles/CarRuntimeAuthorings.h"
#include "city/vehicles/HullAdapters.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/input/Input.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/SceneCamera.h"

#include <gtest/gtest.h>

namespace city {
namespace {

constexpr const char* Scenes[] = {"Scenes/CarTakeover", "Scenes/CarSwitch"};

// A character of the scene's own, in a city full of cars.
class Taker {
public:
    explicit Taker(std::string_view scene, int people = 0) : City(scene, [people](CityPlan& plan) { plan.People = people; }) {
        EXPECT_TRUE(City.Start());
    }

    SceneObject& Character() { return Me->Owner(); }
    // While driving, the character is a child of the car, so its parent tells which car it is; on
    // foot there is none.
    SceneObject* Car() { return Character().Parent(); }

    // A car that its hull drives at such a speed, and that fits.
    SceneObject* FindCar(float slowest, float fastest, const std::function<bool(const SceneObject&)>& fits = {}) {
        // Waits for up to 10800 frames, three minutes at 60 a second, until the traffic brings
        // such a car. At least one frame runs, even if a car fits already, and null means that
        // none came.
        for (int frame = 0; frame < 60 * 180; ++frame) {
            City.Frame();
            SceneObject* found = nullptr;
            // The last hull that fits is returned. Hulls without full physics are passed over, and
            // fits is asked last, when state and speed are right.
            for (CarEntityAdapter* hull : City.Stage().FindAll<CarEntityAdapter>()) {
                const float speed = Length(hull->Velocity());
                if (hull->CurrentPhysicsState() == PhysicsState::FullEnabled && speed >= slowest && speed <= fastest &&
                    (!fits || fits(hull->Owner())))
                    found = &hull->Owner();
            }
            if (found) return found;
        }
        return nullptr;
    }
    // Whether a car of the traffic stands close behind this one.
    bool IsFollowed(const SceneObject& car) {
        return std::ranges::any_of(City.Stage().FindAll<CarEntityAdapter>(), [&](CarEntityAdapter* other) {
            // Measured in the car's own axes: less than 1 to either side and between 4 and 12
            // behind. A standing car at (0.3, 0, -6) counts, while the car itself lies at 0 and
            // does not.
            const Vec3 way = car.ToLocal(other->Owner().Position());
            return std::abs(way.x) < 1 && way.z < -4 && way.z > -12 && Length(other->Velocity()) < 0.1f;
        });
    }
    // Runs along at its left door for a moment, and presses E.
    void Take(const Ref<SceneObject>& car) {
        constexpr float Beside = 1.6f;
        // Placed anew in each frame, so that the character keeps up with a car that moves and has
        // been beside it for some frames when E is pressed. The car must exist, as its position is
        // read each time.
        for (int frame = 0; frame < 10; ++frame) {
            Character().SetPositionAndRotation(car->Position() - car->Right() * Beside, LookRotation(Flat(car->Right())));
            City.Frame();
        }
        Press(Key::E);
    }
    void Press(Key key) {
        // One frame with the key down and one with it up, so that the next Press is a new push and
        // not a key still held.
        Input::Current().Press(key);
        City.Frame();
        Input::Current().Release(key);
        City.Frame();
    }
    // Expected to be 1 on foot and at the wheel alike, so the tag may be neither doubled nor lost
    // in a handover.
    int CountPlayers() { return Query<On<PlayerTag>>(City.Entities()).Count(); }

    CityRun City;
    // Found while the Taker is being built, before City.Start() runs, so City has to be declared
    // first. It turns empty when the character is destroyed.
    Ref<PlayerInteractorExampleBase> Me = City.Stage().FindFirst<PlayerInteractorExampleBase>();
};

// Like PaintOf, goes by the first renderer below the car, which must be there.
MeshId ModelOf(const SceneObject& car) { return car.GetInChildren<MeshRenderer>()->SharedMesh(); }
Color PaintOf(const SceneObject& car) { return car.GetInChildren<MeshRenderer>()->tint; }

TEST(CarHandover, TakesACarFromAQueueDrivesAndGetsOutAtItsLeft) {
    for (const char* scene : Scenes) {
        SCOPED_TRACE(scene);
        Taker taker(scene);
        // A car with another close behind it shows whether the traffic still respects the car once
        // the player has it.
        const Ref<SceneObject> queued = taker.FindCar(0, 0.05f, [&](const SceneObject& car) { return taker.IsFollowed(car); });
        ASSERT_TRUE(queued);
        // Place, model and paint are noted before the handover, because the queued car may be gone
        // after it.
        const Vec3 place = queued->Position();
        const MeshId model = ModelOf(*queued);
        const Color paint = PaintOf(*queued);
        taker.Take(queued);
        const Ref<SceneObject> car = taker.Car();
        ASSERT_TRUE(car);
        EXPECT_FALSE(taker.Character().IsActive());
        EXPECT_EQ(SceneCamera::Main(taker.City.Stage())->opensFor, car) << "else it thins out as if it hid somebody";
        EXPECT_EQ(ModelOf(*car), model);
        EXPECT_EQ(PaintOf(*car), paint);
        EXPECT_EQ(taker.CountPlayers(), 1);
        taker.City.Run(20);
        EXPECT_LT(Distance(car->Position(), place), 0.3f) << "those behind have run into it, who may go round it by now";
        const Entity entity = car->Get<IHybridEntityRef>()->RelatedEntity();
        EXPECT_TRUE(taker.City.Entities().Get<CarSoundData>(entity).SoundEntity) << "its engine is heard";

        for (int drive = 0; drive < 2; ++drive) {
            const Vec3 start = car->Position();
            // Forwards first and then backwards; the distance counts the same for both.
            Input::Current().Press(drive == 0 ? Key::W : Key::S);
            taker.City.Run(1.5);
            Input::Current().Release(drive == 0 ? Key::W : Key::S);
            EXPECT_GT(Distance(car->Position(), start), 1);
            // Braked to a standstill, as the place of getting out is compared with the car's to
            // within 0.1.
            Input::Current().Press(Key::Space);
            taker.City.Run(3);
            Input::Current().Release(Key::Space);
            taker.Press(Key::E);
            ASSERT_TRUE(taker.Character().IsActive());
            EXPECT_LT(Distance(taker.Character().Position(), car->Position() - car->Right() * 1.5f), 0.1f);
            EXPECT_EQ(taker.CountPlayers(), 1);
            // After the first drive the same car is entered again, and Car() must be that very
            // object. After the second the character stays outside, so there is no car.
            if (drive == 0) taker.Take(car);
            EXPECT_EQ(taker.Car(), drive == 0 ? car.Get() : nullptr);
        }
        taker.Character().SetPosition({5000, 0, 0});
        taker.City.Run(1);
        // The car may have been destroyed or switched off for later use; both count as taken back.
        EXPECT_FALSE(car && car->IsActive()) << "it is taken back when nobody is near";
    }
}

TEST(CarHandover, KeepsTheSpeedOfACarInMotion) {
    for (const char* scene : Scenes) {
        SCOPED_TRACE(scene);
        Taker taker(scene);
        const Ref<SceneObject> fast =
            taker.FindCar(10, 12, [](const SceneObject& car) { return ModelOf(car) != MeshNamed("Bus"); });
        ASSERT_TRUE(fast);
        // Found at a speed between 10 and 12 and then set to 10 straight ahead, so that the speed
        // after the handover has a known value to be compared with.
        fast->Get<RigidBody>()->SetVelocity(fast->Forward() * 10.0f);
        taker.City.Frame();
        // Names the car directly instead of running beside it for ten frames, in which its speed
        // could change.
        taker.Me->ProcessNewCar(fast.Get());
        taker.Press(Key::E);
        ASSERT_TRUE(taker.Car());
        // The dot product gives the speed along the car's own direction, so sliding sideways would
        // not count.
        EXPECT_NEAR(Dot(taker.Car()->Get<RigidBody>()->Velocity(), taker.Car()->Forward()), 10, 0.5f);

        const Ref<SceneObject> car = taker.Car();
        taker.Press(Key::E);
        EXPECT_TRUE(taker.Character().IsActive());
        taker.Press(Key::E);
        EXPECT_EQ(taker.Car(), car.Get()) << "still within reach, as no ray says otherwise";
    }
}

// Others go round a car only while they take it for one that stands.
TEST(CarHandover, LeavesACarThatRollsToAStop) {
    for (const char* scene : Scenes) {
        SCOPED_TRACE(scene);
        Taker taker(scene);
        taker.Take(taker.FindCar(0, 0.05f));
        const Ref<SceneObject> car = taker.Car();
        ASSERT_TRUE(car);
        car->Get<RigidBody>()->SetVelocity(car->Forward() * 5.0f);
        // Left again after a moment, while the car still rolls.
        taker.City.Run(0.1);
        taker.Press(Key::E);
        taker.City.Run(4);
        const Entity entity = car->Get<IHybridEntityRef>()->RelatedEntity();
        // Read from the entity and not from the body: it must follow the car to a stop even after
        // the player has got out.
        EXPECT_LT(Length(taker.City.Entities().Get<const VelocityComponent>(entity).Value), 0.1f);
    }
}

TEST(CarHandover, OffersNoBusThatThePlayerCannotHave) {
    Taker taker(Scenes[1]);
    const auto& service = *taker.City.Stage().FindFirst<PlayerCustomInteractCarExampleService1>();
    for (const bool isBus : {false, true}) {
        // The first round accepts whatever is not a bus and the second waits for a bus, at nearly
        // any speed, as nobody gets in here.
        const SceneObject* car =
            taker.FindCar(0, 20, [&](const SceneObject& found) { return (ModelOf(found) == MeshNamed("Bus")) == isBus; });
        ASSERT_TRUE(car);
        EXPECT_EQ(service.CanEnter(*car), !isBus);
    }
}

TEST(CarHandover, StaysOnFootWithoutACarToDrive) {
    const LogCapture log;
    Taker taker("Scenes/CarSwitch");
    auto& service = *taker.City.Stage().FindFirst<PlayerCustomInteractCarExampleService1>();
    const Ref<SceneObject> car = taker.FindCar(0, 0.05f);
    ASSERT_TRUE(car);
    // Without a spawner there is no car to give to the player, so the handover must fail and leave
    // the traffic's car as it was.
    service.playerCarSpawner = nullptr;
    taker.Take(car);
    EXPECT_TRUE(taker.Character().IsActive());
    EXPECT_TRUE(car->IsActive() && car->Get<CarEntityAdapter>()->HasEntity()) << "the traffic keeps its car";
    EXPECT_TRUE(log.Contains("Player car is null"));
    EXPECT_EQ(taker.CountPlayers(), 1);
    // An object that is no car must not be entered either, even when it is handed over directly.
    taker.Me->ProcessNewCar(&taker.City.Root());
    taker.Press(Key::E);
    EXPECT_TRUE(taker.Character().IsActive());
}

TEST(CarHandover, OutlivesTheCar) {
    for (const char* scene : Scenes) {
        SCOPED_TRACE(scene);
        Taker taker(scene);
        taker.Take(taker.FindCar(0, 0.05f));
        ASSERT_TRUE(taker.Car());
        // The character is a child of this car, so it has to be released before the car goes, or
        // it would go too.
        PoolEntityUtils::DestroyEntity(taker.City.Entities(), taker.Car()->Get<IHybridEntityRef>()->RelatedEntity());
        taker.City.Run(0.5);
        ASSERT_TRUE(taker.Me);
        // Takes the parents into account as well: a character left under a car that is switched
        // off could be active by itself and still not be in play.
        EXPECT_TRUE(taker.Character().IsActiveInHierarchy());
        EXPECT_EQ(taker.CountPlayers(), 1);
    }
}

TEST(CarHandover, GoesWithItsSceneWhileItDrives) {
    Taker taker(Scenes[0]);
    taker.Take(taker.FindCar(0, 0.05f));
    ASSERT_TRUE(taker.Car());
    SceneService::LeaveToMenu();
    taker.City.Run(3);
    EXPECT_EQ(taker.City.Stage().ActiveScene().Name(), "StartMenu");
    // The character was under a car when the scene was left, and must still have gone with its
    // scene.
    EXPECT_FALSE(taker.Me);
}

TEST(CarHandover, StopsWhoStandsInFront) {
    Taker taker(Scenes[0], /*people=*/150);
    const auto people = [&] { return taker.City.Stage().FindAll<PedestrianInteractable>(); };
    // Waits up to 30 s, one second at a time, until there is somebody who can be stopped.
    for (int second = 0; second < 30 && people().empty(); ++second) taker.City.Run(1);
    ASSERT_FALSE(people().empty());
    const Ref<PedestrianInteractable> person = people().front();
    // Stands one unit in front and faces the person, anew in each frame because they may walk on.
    for (int frame = 0; frame < 10; ++frame) {
        const SceneObject& rig = person->Owner();
        taker.Character().SetPositionAndRotation(rig.Position() + rig.Forward(), LookRotation(-rig.Forward()));
        taker.City.Frame();
    }
    taker.Press(Key::E);
    EXPECT_TRUE(person->Activated());
    EXPECT_TRUE(taker.Character().IsActive());
}

// A hull of the traffic, which has an entity by itself.
SceneObject& MakeOwnTaxi(Stage& stage, int model) {
    SceneObject& taxi = stage.MakeTemplate(
        stage.Copy(MakeHull(*Assets::LoadTemplate("City/Hulls/Driving"), *Assets::LoadTemplate("City/Cars/Taxi"))));
    // Switched on before the switchers are removed below, as they could not do it afterwards.
    taxi.Get<PhysicsSwitcher>()->Enable();
    taxi.Get<ScriptSwitcher>()->Enable();
    // Without the adapter this is no longer a hull of the traffic; the authorings added below take
    // its place.
    DestroyNow(taxi.Get<CarEntityAdapter>());
    DestroyNow(taxi.Get<PhysicsSwitcher>());
    DestroyNow(taxi.Get<ScriptSwitcher>());
    auto& entity = taxi.Add<HybridEntityRuntimeAuthoring>();
    entity.AddHybridComponent<CopyTransformFromSceneObjectHybridComponent>();
    entity.AddHybridComponent<PlayerCarHybridComponent>();
    entity.AddHybridComponent<CustomRaycastTargetHybridComponent>();
    // The factory finds a template by this number, so it must be the model index of the car that
    // is taken.
    taxi.Add<CarModelRuntimeAuthoring>().carModel = model;
    taxi.Add<VelocityRuntimeAuthoring>().Reset();
    taxi.Add<BoundsRuntimeAuthoring>().Reset();
    taxi.Add<PlayerCarBehaviourExample>();
    return taxi;
}

TEST(CarHandover, DrivesACarOfTheScenesOwn) {
    Taker taker(Scenes[1]);
    Stage& stage = taker.City.Stage();
    // Removed so that the service in the garage is the one that handles the car.
    DestroyNow(stage.FindFirst<PlayerCustomInteractCarExampleService1>());
    SceneObject& garage = stage.Create("Garage");
    // Kept inactive until the fields are filled in, so that factory and service start with them in
    // place.
    garage.SetActive(false);
    auto& factory = garage.Add<PlayerCarFactoryExample>();
    factory.prefabs = {MakeOwnTaxi(stage, Assets::Load<VehicleDataCollection>("City/Vehicles")->GetCarModelIndexByID("Taxi"))};
    auto& service = garage.Add<PlayerCustomInteractCarExampleService2>();
    service.playerCarFactory = factory;
    service.addPlayerTag = true;
    service.yOffset = 0.5f;
    garage.SetActive(true);

    const Ref<SceneObject> taxi =
        taker.FindCar(0, 0.05f, [](const SceneObject& car) { return ModelOf(car) == MeshNamed("Taxi"); });
    ASSERT_TRUE(taxi);
    const Vec3 place = taxi->Position();
    taker.Take(taxi);
    ASSERT_TRUE(taker.Car());
    // Measured straight after the handover, while the car is still up at its offset of 0.5. A
    // second later it has to be within 0.2 of the old place.
    EXPECT_NEAR(taker.Car()->Position().y - place.y, 0.5f, 0.1f);
    EXPECT_EQ(taker.CountPlayers(), 1);
    taker.City.Run(1);
    EXPECT_LT(Distance(taker.Car()->Position(), place), 0.2f) << "it has dropped onto its wheels";
}

TEST(CarHandover, CopiesTheFirstTemplateOfAModel) {
    const LogCapture log;
    Stage stage;
    // The return type is spelled out because deduction would drop the reference and return a copy
    // of the object.
    const auto makeTemplate = [&](const char* name, int model) -> SceneObject& {
        SceneObject& car = stage.CreateTemplate(name);
        // A model of -1 leaves the component out, which makes the template that the factory has to
        // complain about.
        if (model >= 0) car.Add<CarModelRuntimeAuthoring>().carModel = model;
        return car;
    };
    SceneObject& garage = stage.Create("Garage");
    garage.SetActive(false);
    auto& factory = garage.Add<PlayerCarFactoryExample>();
    factory.prefabs = {makeTemplate("Racer", 2), makeTemplate("Copy", 2), makeTemplate("Cart", -1)};
    garage.SetActive(true);
    // Racer and Copy both claim model 2; the first in the list keeps it and the second is logged.
    // Nothing has model 3, so asking for it gives null and a message of its own.
    EXPECT_EQ(factory.Get(2)->Name(), "Racer");
    EXPECT_FALSE(factory.Get(3));
    EXPECT_TRUE(log.Contains("Prefab 'Copy' car model '2' collision with 'Racer'"));
    EXPECT_TRUE(log.Contains("Prefab 'Cart' component 'CarModelRuntimeAuthoring' not found"));
    EXPECT_TRUE(log.Contains("Prefab car model '3' not found"));
}

}  // namespace
}  // namespace city
