/*
 * Tests cars that are an entity and a scene object, the hull, at once. Near the cull point the
 * hull drives by its physics and the entity takes its place from it; farther off the entity drives
 * and the hull trails. HybridCity builds such a city from given values; EditPairs changes its
 * models before Start, and Watch or SetCullPoint moves the view, which decides who leads. The
 * tests step frames and compare places, states and counts of hulls. In a city from
 * CityRun::DefaultScene the hulls only show what the entities do.
 */
#include "city/core/CopyTransform.h"
#include "city/core/CullPhysics.h"
#include "city/core/EntityPools.h"
#include "city/core/GeneralSettings.h"
#include "city/run/CityRun.h"
#include "city/traffic/TrafficCarPool.h"
#include "city/traffic/TrafficFigures.h"
#include "city/traffic/TrafficSettings.h"
#include "city/traffic/hulls/HybridCarBaking.h"
#include "city/traffic/spawning/TrafficCarPoolPreset.h"
#include "city/vehicles/ArcadeVehicleController.h"
#include "city/vehicles/CarRuntimeAuthorings.h"
#include "city/vehicles/HullAdapters.h"
#include "engine/base/Log.h"
#include "engine/base/Workers.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/MeshComponents.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "tests/city/traffic/TestLights.h"

#include <gtest/gtest.h>

namespace city {

// Declared outside the unnamed namespace below, since a declaration inside it would name another
// type.
struct TrafficFiguresSystem;

// Counts the contacts that begin, so a touch still shows when the run is over.
struct Bumper : Component {
    int Bumps = 0;
    void OnContactEnter(const Contact&) override { ++Bumps; }
};
COMPONENT(Bumper) {}

// A controller that traffic knows nothing of: it hovers, and moves like a bicycle.
struct Glider : Component {
    static constexpr float MaxSteering = 40, WheelBase = 2.7f, Acceleration = 8;

    void OnStep() override {
        const IVehicleInput& input = *Owner().Get<IVehicleInput>();
        RigidBody& body = *Owner().Get<RigidBody>();
        const Vec3 forward = body.Rotation() * Forward;
        // The handbrake counts as full throttle backwards: it takes 8 m/s from the speed in a
        // second.
        const float change = (input.Handbrake ? -1 : input.Throttle) * Acceleration * GetStage().Time.FixedStep;
        // Stops at zero, so braking does not turn into driving backwards.
        const float speed = std::max(Dot(body.Velocity(), forward) + change, 0.0f);
        body.SetUsesGravity(false);
        body.SetVelocity(Flat(forward) * speed);
        // The yaw rate of a bicycle: at 10 m/s and a Steering of 1 it is 10 * tan(40 degrees) /
        // 2.7, about 3.1 rad/s. At a stand it does not turn.
        body.SetAngularVelocity(Up * (speed * std::tan(input.Steering * MaxSteering * DegreesToRadians) / WheelBase));
    }
};
COMPONENT(Glider) {}

namespace {

// Two by two corners are a ring.
const CityValues Ring{.Roads = {.Columns = 2, .Rows = 2, .StreetLength = 200}, .Cars = 50, .VisibleDistance = 80};

struct HybridCity : CityRun {
    // The values replace the whole plan of the scene, so fields that a test does not name take the
    // defaults of CityValues.
    explicit HybridCity(const CityValues& values, std::string_view scene = "Scenes/HybridCity")
        : CityRun(scene, [&](CityValues& plan) { plan = values; }) {}

    TrafficSettings& Traffic() { return *Stage().FindFirst<TrafficSettings>(); }
    std::vector<Entity> Cars() const { return Query<On<TrafficTag>>(Entities()).Snapshot(); }
    const LocalTransform& Place(Entity car) const { return Entities().Get<LocalTransform>(car); }
    float Speed(Entity car) const { return Entities().Get<SpeedComponent>(car).Value; }
    // Only for cars that have a hull.
    SceneObject& Hull(Entity car) const { return *Entities().Get<SceneObjectLink>(car).Object; }
    bool Drives(Entity car) const {
        return Hull(car).Get<PhysicsHybridEntityAdapter>()->CurrentPhysicsState() == PhysicsState::FullEnabled;
    }
    // Hulls that wait in a pool are inactive and not counted.
    size_t HullsInUse() { return Stage().FindAll<IVehicleEntityRef>().size(); }
    // The cull point stays with the car.
    void Watch(Entity car, float seconds) {
        for (float time = 0; time < seconds; time += 0.02f) {
            SetCullPoint(Place(car).Position);
            Frame(0.02f);
        }
    }
    // Changes the presets, which all cities of the stage share.
    void EditPairs(const std::function<void(std::vector<CarPrefabPair>&)>& edit) {
        edit(Stage().FindFirst<TrafficCarPoolGlobal>()->GetPreset(EntityType::HybridEntityScenePhysics)->Cars());
    }
};

TEST(HybridCars, NearHullsLeadAndFarOnesTrail) {
    HybridCity city(Ring);
    ASSERT_TRUE(city.Start());
    World::Default().CreateSystem<TrafficFiguresSystem>();
    city.Run(10);
    ASSERT_EQ(city.Cars().size(), 50u);
    struct Rest {
        float Seconds = 0, Speed = 0;
    };
    std::map<Entity, Rest> rests;  // for how long a hull has followed at one speed
    int led = 0, trailed = 0;
    for (int frame = 0; frame < 1500; ++frame) {
        // The view circles the middle at 100 m by 0.2 degrees a frame. 1500 frames make 300
        // degrees, so hulls come into view and leave it all the time.
        city.SetCullPoint(city.Builder()->Sights().Middle + AngleAxis(static_cast<float>(frame) / 5, Up) * Vec3(100, 0, 0));
        city.Frame();
        for (const Entity car : city.Cars()) {
            const float apart = Distance(city.Hull(car).Position(), city.Place(car).Position);
            const float away = Distance(city.Place(car).Position, city.CullPoint());
            // Sight ends at 80 m, but the lead may change a little early or late: between 75 and
            // 95 m either state is right. In the first frame the view has just jumped here.
            ASSERT_TRUE(city.Drives(car) ? away < 95 : away > 75 || frame == 0) << away;
            Rest& rest = rests[car];
            // The delay can only be measured at a steady speed, so the clock starts anew when the
            // hull leads or the speed has changed by more than 0.1.
            if (city.Drives(car) || std::abs(city.Speed(car) - rest.Speed) > 0.1f) rest = {0, city.Speed(car)};
            rest.Seconds += 1 / 60.0f;
            if (city.Drives(car)) {
                ASSERT_EQ(apart, 0);
                ++led;
            } else if (rest.Seconds > 1 && rest.Speed > 5) {
                // The hull trails by a tenth of a second: at 10 m/s it is 1 m behind, and 0.75 to
                // 1.25 m are let through.
                ASSERT_NEAR(apart / rest.Speed, 0.1f, 0.025f);
                ++trailed;
            }
        }
    }
    // Keeps the checks above from passing just because hardly any car came to them.
    EXPECT_GT(led, 5000);
    EXPECT_GT(trailed, 5000);
    EXPECT_EQ(city.Entities().Single<TrafficFigures>().OffRoad, 0);
}

TEST(HybridCars, AHullEndsInTheRightStateAndStaysNearAtAnyFrameRate) {
    HybridCity city(Ring);
    ASSERT_TRUE(city.Start());
    city.SetCullPoint(city.Builder()->Sights().Middle);  // out of sight of the ring
    city.Run(5);
    const Entity car = city.Cars().front();
    city.Watch(car, 0.06f);
    ASSERT_TRUE(city.Drives(car));
    city.SetCullPoint(city.Builder()->Sights().Middle);
    // The lead is not given back at once: after 0.06 s the hull still drives, after 0.26 s no
    // longer.
    city.Run(0.06);
    EXPECT_TRUE(city.Drives(car)) << "too soon";
    city.Run(0.2);
    EXPECT_FALSE(city.Drives(car));
    for (int frame = 0; frame < 50; ++frame) {
        const Vec3 before = city.Place(car).Position;
        // A frame of 0.3 s is longer than the usual delay of a tenth. The hull then stands where
        // the car was one frame ago, and no farther back.
        city.Frame(0.3f);
        ASSERT_EQ(city.Hull(car).Position(), before);
    }
}

TEST(HybridCars, AHullBacksUpToAPointAndDrivesOn) {
    CityValues alone = Ring;
    alone.Cars = 1;
    HybridCity city(alone);
    ASSERT_TRUE(city.Start());
    city.Run(1);
    const Entity car = city.Cars().front();
    city.Watch(car, 0.1f);
    const LocalTransform start = city.Place(car);
    // In the car's own axes: 8 m behind it and 0.8 m to the side.
    const Vec3 point = start.Position + start.Rotation * Vec3(0.8f, 0, -8);
    city.Entities().Add(car, TrafficCustomDestinationComponent{.Destination = point, .CustomDuration = 30});
    // The component goes when the car is done. The loop gives up after 20 s, before the 30 s of
    // CustomDuration have run out.
    for (int i = 0; i < 200 && city.Entities().Has<TrafficCustomDestinationComponent>(car); ++i) city.Watch(car, 0.1f);
    EXPECT_LT(Distance(city.Place(car).Position, point), 2.5f);
    // Within some 26 degrees of its old heading, so it has backed up and not turned round.
    EXPECT_GT(Dot(city.Place(car).Forward(), start.Forward()), 0.9f);
    city.Watch(car, 8);
    EXPECT_GT(Distance(city.Place(car).Position, point), 30);
}

TEST(HybridCars, ParkStraightWhereNobodySeesThem) {
    CityValues values = Ring;
    values.ParkingStreets = 1;
    HybridCity city(values);
    ASSERT_TRUE(city.Start());
    city.SetCullPoint(city.Builder()->Sights().Middle);  // out of sight of the ring
    const EntityManager& entities = city.Entities();
    std::vector<Entity> arriving = city.Cars();
    // Cars that stand parked from the start have no driver and are no arrivals.
    std::erase_if(arriving, [&](Entity car) { return !entities.Has<HasDriverTag>(car); });
    int parked = 0;
    for (int second = 0; second < 120; ++second) {
        city.Run(1, 0.05f);
        std::erase_if(arriving, [&](Entity car) {
            // A car that is gone or still driven stays in the list. One that has lost its driver
            // has parked; it is checked once and then leaves the list.
            if (!entities.Exists(car) || entities.Has<HasDriverTag>(car)) return false;
            const auto& place = entities.Get<LocalToWorld>(entities.Get<TrafficNodeLinkedComponent>(car).LinkedPlace);
            EXPECT_GT(Dot(city.Place(car).Forward(), place.Forward()), std::cos(2 * DegreesToRadians));
            ++parked;
            return true;
        });
    }
    EXPECT_GT(parked, 10);
}

TEST(HybridCars, AllHullsReturnToTheirPools) {
    HybridCity city(Ring);
    ASSERT_TRUE(city.Start());
    city.Run(2, 0.1f);
    // Counts the inactive hulls too, so a hull made anew in a later round would raise the number
    // at the end.
    const size_t made = city.Stage().FindAll<IVehicleEntityRef>(/*includeInactive=*/true).size();
    for (int round = 0; round < 5; ++round) {
        EXPECT_EQ(city.HullsInUse(), 50u);
        city.Traffic().ChangeDensity(0, /*destroyOnReduce=*/true);
        city.Run(0.2, 0.1f);
        // Neither count can be negative, so a sum of 0 means that both are.
        EXPECT_EQ(city.HullsInUse() + city.Cars().size(), 0u);
        city.Traffic().ChangeDensity(50, /*destroyOnReduce=*/false);
        city.Run(5, 0.1f);
    }
    EXPECT_EQ(city.Stage().FindAll<IVehicleEntityRef>(/*includeInactive=*/true).size(), made);
}

TEST(HybridCars, AModelWithoutAHullIsReportedAndItsCarsGoLikeOthers) {
    HybridCity city(Ring);
    city.EditPairs([](std::vector<CarPrefabPair>& pairs) {
        // Model 0 loses its hull, and the car of model 1 gets a second entry with the hull of
        // model 2.
        pairs[0].HullPrefab = nullptr;
        pairs.push_back({pairs[1].EntityPrefab, 1, pairs[2].HullPrefab});
    });
    LogCapture log;
    ASSERT_TRUE(city.Start());
    city.Run(2, 0.1f);
    // One complaint for the model, not one for each of its cars, and none for the double entry.
    EXPECT_EQ(log.Count(LogLevel::Error), 1);
    EXPECT_TRUE(log.Contains("Hybrid hull type 'HybridEntityScenePhysics' Model '0' not found."));
    for (const Entity car : city.Cars()) {
        if (city.Entities().Get<CarModelComponent>(car).Value != 1) continue;
        EXPECT_EQ(city.Hull(car).Name(), "Hatchback") << "of two entries the first counts";
    }
    city.Traffic().ChangeDensity(0, /*destroyOnReduce=*/true);
    city.Run(0.2, 0.1f);
    EXPECT_TRUE(city.Cars().empty());
}

TEST(HybridCars, AHullThatNobodySteersLeadsAndFollowsLikeATrain) {
    HybridCity city(Ring);
    city.Settings().trainSupport = true;
    city.EditPairs([](std::vector<CarPrefabPair>& pairs) {
        for (const CarPrefabPair& pair : pairs) {
            // Gone at once, as the next line already adds the adapter that takes its place.
            DestroyNow(pair.HullPrefab->Get<CarEntityAdapter>());
            pair.HullPrefab->Add<PhysicsHybridEntityAdapter>().Reset();
        }
    });
    ASSERT_TRUE(city.Start());
    city.SetCullPoint(city.Builder()->Sights().Middle);
    city.Run(5);
    const Entity head = city.Cars().front();
    // Out of view the hull may be a short way off; in view, below, both places must be exactly the
    // same.
    EXPECT_LT(Distance(city.Hull(head).Position(), city.Place(head).Position), 2.5f);
    city.Watch(head, 0.5f);
    EXPECT_TRUE(city.Drives(head));
    EXPECT_EQ(city.Hull(head).Position(), city.Place(head).Position);
}

TEST(HybridCars, AWagonLeadsAndFollowsWithoutACullStateOfItsOwn) {
    HybridCity city({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 0});
    city.Settings().trainSupport = true;
    ASSERT_TRUE(city.Start());
    SceneObject& hull = city.Stage().Create("Wagon");
    hull.Add<BoxCollider>();
    hull.Add<RigidBody>();
    hull.Add<PhysicsSwitcher>().Reset();
    auto& adapter = hull.Add<PhysicsHybridEntityAdapter>();
    // This entity has no component for its cull state, so the test itself tells the adapter each
    // state.
    const Entity wagon =
        city.Entities().Create(LocalTransform(), LocalToWorld(), SceneAdapterComponent(), CullPhysicsTag(),
                               VelocityComponent{{0, 0, 10}}, PhysicsHybridEntityAdapterLink{.Adapter = adapter});
    adapter.Initialize(wagon);
    // In the second round the entity jumps to 100 m while the hull rests near 10 m from the first,
    // and one frame must bring them together.
    for (const float z : {0.0f, 100.0f}) {
        adapter.SetPhysicsState(CullState::CloseToCamera);
        city.Entities().Set(wagon, LocalTransform{{0, 50, z}});
        city.Entities().Set(wagon, LocalToWorld{{0, 50, z}});
        city.Frame();
        EXPECT_EQ(hull.Position(), Vec3(0, 50, z)) << "it does not blend from where it rested last";
        adapter.SetPhysicsState(CullState::InViewOfCamera);
        city.Run(1);
        // At 10 m/s the wagon goes 10 m in the second that was run.
        EXPECT_NEAR(city.Place(wagon).Position.z, z + 10, 0.5f);
    }
}

TEST(HybridCars, AModelMadeOnlyForItsHullDrivesWithAnyController) {
    HybridCity city({.Roads = {.Columns = 3, .Rows = 3}, .Cars = 1, .VisibleDistance = 450});
    SceneObject& pattern = city.Stage().CreateTemplate("Glider");
    auto& authoring = pattern.Add<TrafficCarHybridSceneEntityAuthoring>();
    authoring.id = "Saloon";
    authoring.boundsSize = {1.8f, 1.4f, 4.6f};
    // The Glider multiplies Steering by the same angle, so both sides mean the same by it.
    authoring.maxSteeringAngle = Glider::MaxSteering;
    city.EditPairs([&](std::vector<CarPrefabPair>& pairs) {
        pairs.resize(1);
        pairs[0].EntityPrefab = pattern;
        SceneObject& hull = *pairs[0].HullPrefab;
        // The Glider takes over from this controller; otherwise both would drive the one body.
        DestroyNow(hull.Get<ArcadeVehicleController>());
        hull.Add<Glider>();
        hull.Get<ScriptSwitcher>()->Reset();
    });
    ASSERT_TRUE(city.Start());
    World::Default().CreateSystem<TrafficFiguresSystem>();
    city.Run(60, 0.02f);
    EXPECT_TRUE(city.Drives(city.Cars().front()));
    const TrafficFigures& figures = city.Entities().Single<TrafficFigures>();
    EXPECT_GT(figures.DistanceKm, 0.2);
    EXPECT_EQ(figures.OffRoad + figures.RedLightRuns, 0);
}

TEST(HybridCars, AHullThatAPlayerTakesOverGetsItsOwnEntityAndOthersStopBehindIt) {
    CityValues few = Ring;
    few.Cars = 12;
    HybridCity city(few);
    ASSERT_TRUE(city.Start());
    EntityManager& entities = city.Entities();
    const Entity car = city.Cars().front();
    city.Watch(car, 3);
    SceneObject& hull = city.Hull(car);
    hull.Get<MeshRenderer>()->mesh = "Cylinder";  // the cars' meshes belong to the view

    auto& adapter = *hull.Get<CarEntityAdapter>();
    adapter.Destroyed = true;
    // Ends the entity but leaves the hull, which gets a new entity below.
    adapter.DestroyEntityImmediate();
    for (Component* part : std::initializer_list<Component*>{&adapter, hull.Get<PhysicsSwitcher>(), hull.Get<ScriptSwitcher>()})
        Destroy(part);
    auto& hybrid = hull.Add<HybridEntityRuntimeAuthoring>();
    hybrid.AddHybridComponent<CopyTransformFromSceneObjectHybridComponent>();
    hybrid.AddHybridComponent<CustomRaycastTargetHybridComponent>();
    hull.Add<VelocityRuntimeAuthoring>().Reset();
    hull.Add<BoundsRuntimeAuthoring>().Reset();
    hull.Add<CarModelRuntimeAuthoring>().carModel = 3;
    // Comes after the parts have been added, so that the new entity is made with them.
    hybrid.ReinitEntity();
    // The hull stands with its brake on, in the way of the cars that come behind.
    hull.Get<IVehicleInput>()->Throttle = 0;
    hull.Get<IVehicleInput>()->Handbrake = true;
    const Entity own = hybrid.RelatedEntity();
    const Bumper& bumper = hull.Add<Bumper>();
    city.Run(90, 1 / 30.0f);

    EXPECT_FALSE(entities.Exists(car));
    // The hull must answer with its new entity, not with that of the adapter it had before.
    EXPECT_EQ(hull.Get<IHybridEntityRef>()->RelatedEntity(), own);
    EXPECT_EQ(city.Place(own).Position, hull.Position());
    EXPECT_EQ(entities.Get<CarModelComponent>(own).Value, 3);
    EXPECT_EQ(entities.Get<RigidBodyLink>(own).Body, hull.Get<RigidBody>());
    // The size of the cylinder that was set as its mesh above.
    EXPECT_LT(Distance(entities.Get<BoundsComponent>(own).Size, Vec3(1, 2, 1)), 0.01f);
    EXPECT_TRUE(std::ranges::any_of(
        city.Cars(), [&](Entity other) { return entities.Get<TrafficRaycastObstacleComponent>(other).Stops(); }));
    EXPECT_EQ(bumper.Bumps, 0);
}

TEST(HybridCars, ACarThatDiesGoesWithItsHull) {
    HybridCity city(Ring);
    ASSERT_TRUE(city.Start());
    const Entity car = city.Cars().front();
    city.Watch(car, 1);
    city.Entities().Switch<AliveTag>(car, false);
    city.Run(1);
    EXPECT_FALSE(city.Entities().Exists(car));
    EXPECT_EQ(city.HullsInUse(), city.Cars().size());
    EXPECT_TRUE(Assets::Load<GeneralSettingDataSimulation>("City/GeneralSettings")->PellowSimulation())
        << "the next city is one of entities again";
}

TEST(HybridCars, AModelOfAnotherTypeThanTheRestIsStillSeen) {
    for (const EntityType type : {EntityType::PureEntitySimplePhysics, EntityType::HybridEntityCustomPhysics}) {
        HybridCity city(Ring, CityRun::DefaultScene);
        city.Traffic().trafficCarSettingsConfig->EntityType = type;
        // One model with a type of its own among others that keep the type of the city.
        Assets::LoadTemplate("City/Cars/Saloon")->Add<VehicleOverrideTypeAuthoring>().EntityType =
            EntityType::HybridEntitySimplePhysics;
        ASSERT_TRUE(city.Start());
        city.Run(1);
        // Unequal bools mean just one of the two: a car with neither mesh nor hull would be
        // unseen, one with both drawn twice.
        for (const Entity car : city.Cars())
            ASSERT_NE(city.Entities().Has<MeshReference>(car), city.Entities().Has<SceneObjectLink>(car));
    }
}

TEST(HybridCars, InTheEntityWorldHullsOnlyShowTheirCars) {
    for (const EntityType type : {EntityType::HybridEntitySimplePhysics, EntityType::HybridEntityCustomPhysics}) {
        HybridCity city(Ring, CityRun::DefaultScene);
        city.Traffic().trafficCarSettingsConfig->EntityType = type;
        ASSERT_TRUE(city.Start());
        city.Run(3);
        const Entity car = city.Cars().front();
        // Taken before the frame, since the hull shows the car where it was one frame ago.
        const Vec3 before = city.Entities().Get<LocalToWorld>(car).Position;
        city.Frame();
        EXPECT_EQ(city.Hull(car).Position(), before);
        EXPECT_EQ(city.Hull(car).Get<IHybridEntityRef>()->RelatedEntity(), car);
        EXPECT_FALSE(city.Entities().Has<MeshReference>(car)) << "it would be drawn twice";
        EXPECT_EQ(city.HullsInUse(), city.Cars().size());
    }
}

TEST(HybridCars, TakeBendsOutOfViewAsSlowlyAsInView) {
    for (const std::string_view model : {"Saloon", "Lorry", "Bus"}) {
        HybridCity city({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 1, .VisibleDistance = 80});
        city.EditPairs([&](std::vector<CarPrefabPair>& pairs) {
            // A weight of 0 keeps the other models off the road, so the one car is of this model.
            for (CarPrefabPair& pair : pairs) pair.Weight = pair.ID() == model ? 1 : 0;
        });
        ASSERT_TRUE(city.Start());
        const Entity car = city.Cars().front();
        const auto speedInBends = [&](float metresAway) {
            float slowest = INFINITY;
            for (int frame = 0; frame < 2000; ++frame) {
                // Raising the point above the car puts it 0 or 150 m away, where 80 m is the limit
                // of sight.
                city.SetCullPoint(city.Place(car).Position + Up * metresAway);
                city.Frame(0.02f);
                const Vec3 heading = city.Place(car).Forward();
                // For a level heading the product is sine times cosine: 0 along the streets, 0.5
                // at 45 degrees. Above 0.4 the car is between about 27 and 63 degrees, in the
                // middle of a bend.
                if (std::abs(heading.x * heading.z) > 0.4f) slowest = std::min(slowest, city.Speed(car));
            }
            return slowest;
        };
        // Out of view comes second, so the car must end up not driving, which the next line
        // checks.
        const float inView = speedInBends(0), outOfView = speedInBends(150);
        EXPECT_FALSE(city.Drives(car));
        EXPECT_NEAR(outOfView, inView, 0.5f) << model;
    }
}

TEST(HybridCars, GoOnTurningWhenTheyComeIntoViewInABend) {
    HybridCity city({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 1, .VisibleDistance = 80});
    city.EditPairs([](std::vector<CarPrefabPair>& pairs) {
        for (CarPrefabPair& pair : pairs) pair.Weight = pair.ID() == "Bus" ? 1 : 0;
    });
    ASSERT_TRUE(city.Start());
    const Entity bus = city.Cars().front();
    const auto turnIn = [&](int frames, float metresAway) {
        const Vec3 before = city.Place(bus).Forward();
        for (int frame = 0; frame < frames; ++frame) {
            city.SetCullPoint(city.Place(bus).Position + Up * metresAway);
            city.Frame();
        }
        // The sine of the angle between the two headings, as both have length 1.
        return Length(Cross(before, city.Place(bus).Forward()));
    };
    const auto isInBend = [&] {
        const Vec3 heading = city.Place(bus).Forward();
        return std::abs(heading.x * heading.z) > 0.3f;
    };
    // Goes on out of view, a frame at a time, until the heading is more than about 18 degrees off
    // a street.
    for (int frame = 0; frame < 6000 && !isInBend(); ++frame) turnIn(1, 150);
    const float outOfView = turnIn(6, 150);
    // Two frames for the hull to take over, left out of both measures.
    turnIn(2, 0);
    ASSERT_TRUE(city.Drives(bus));
    // Six frames like those out of view, so the two turns can be compared.
    EXPECT_GT(turnIn(6, 0), outOfView / 2) << "it swings into the next lane";
}

TEST(HybridCars, LongOnesTouchNothingInNarrowStreetsEvenWithLongFrames) {
    HybridCity city({.Roads = {.Columns = 3, .Rows = 3}, .Cars = 24, .VisibleDistance = 450});
    city.EditPairs([](std::vector<CarPrefabPair>& pairs) {
        for (CarPrefabPair& pair : pairs) {
            pair.Weight = pair.ID() == "Bus" || pair.ID() == "Lorry" ? 1 : 0.1f;
            // Added to the prefab, so each hull made from it counts its own contacts.
            pair.HullPrefab->Add<Bumper>();
        }
    });
    ASSERT_TRUE(city.Start());
    city.SetCullPoint(city.Builder()->Sights().Middle + Vec3(20, 0, -20));
    city.Run(60, 1 / 30.0f);
    // At 10 m/s a car goes 1.25 m in one of these frames, against 0.33 m in those above.
    city.Run(60, 1 / 8.0f);
    for (const Bumper* hull : city.Stage().FindAll<Bumper>()) EXPECT_EQ(hull->Bumps, 0) << hull->Name();
}

TEST(HybridCars, KeepTheRulesOfTheRoadWithAnyNumberOfThreads) {
    // The workers are shared beyond this test, so their count is put back at the end.
    const int threadsBefore = Workers::Shared().Count();
    const auto run = [](int threads) {
        Workers::Shared().SetCount(threads);
        HybridCity city({.Roads = {.Columns = 3, .Rows = 3, .Lanes = 2, .StreetLength = 60}, .Cars = 40});
        // EXPECT and not ASSERT, which returns nothing, while this lambda has to return the
        // places.
        EXPECT_TRUE(city.Start());
        World::Default().CreateSystem<TrafficFiguresSystem>();
        city.SetCullPoint(city.Builder()->Sights().Middle);
        city.Run(40, 1 / 30.0f);
        const TrafficFigures& figures = city.Entities().Single<TrafficFigures>();
        EXPECT_EQ(figures.Overlaps + figures.RedLightRuns + figures.OffRoad + figures.NotANumber, 0);
        EXPECT_GT(figures.DistanceKm, 3);
        // Not the world's hash: the ids by which lanes are bound are drawn anew whenever roads are laid.
        std::vector<Vec3> places;
        for (const Entity car : city.Cars()) places.push_back(city.Place(car).Position);
        return places;
    };
    // Compared without a tolerance, so no result may depend on which thread was done first.
    EXPECT_EQ(run(1), run(3));
    Workers::Shared().SetCount(threadsBefore);
}

TEST(HybridCars, AllThatCastInOneFrameSeeTheirWall) {
    HybridCity city({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 0});
    ASSERT_TRUE(city.Start());
    EntityManager& entities = city.Entities();
    SceneObject& wall = city.Stage().Create("Wall");
    wall.SetLayer(Layers::IndexOf("Car"));
    // 50 m up, away from the streets and level with the cars below.
    wall.SetPosition({0, 50, 5});
    wall.Add<BoxCollider>().SetSize({4000, 4, 1});
    std::vector<Entity> cars;
    // 3600 / 3 makes 1200 cars, which all cast in the one frame below. The wall is 4000 m wide and
    // covers the whole row.
    for (float x = -1800; x < 1800; x += 3) {
        cars.push_back(entities.Create(TrafficTag(), HasDriverTag(), TrafficRaycastTag(), TrafficRaycastObstacleComponent(),
                                       LocalTransform{{x, 50, 0}}, TrafficPathComponent{.DestinationWayPoint = {x, 50, 100}},
                                       TrafficDestinationComponent(), SpeedComponent(), TrafficSettingsComponent(),
                                       BoundsComponent{{2, 1.4f, 4}}));
    }
    city.Frame();
    EXPECT_EQ(
        std::ranges::count_if(cars, [&](Entity car) { return entities.Get<TrafficRaycastObstacleComponent>(car).Stops(); }),
        1200);
}

TEST(HybridCars, OneThatPushesAgainstAWallBacksOffAgainAndAgainButNoneAtRed) {
    for (const bool isRed : {false, true}) {
        // Either one car with a wall before it, or eight cars held by red lights without a wall.
        HybridCity city({.Roads = {.Columns = 3, .Rows = 3}, .Cars = isRed ? 8 : 1, .VisibleDistance = 450});
        ASSERT_TRUE(city.Start());
        EntityManager& entities = city.Entities();
        HoldAllLights(entities, isRed ? LightState::Red : LightState::Green);
        if (!isRed) {
            const LocalTransform at = city.Place(city.Cars().front());
            SceneObject& wall = city.Stage().Create("Wall");
            // The wall is 1 m thick, so its near face is 0.7 - 0.5 = 0.2 m before the front of the
            // car.
            wall.SetPositionAndRotation(
                at.Position + at.Forward() * (entities.Get<BoundsComponent>(city.Cars().front()).Size.z / 2 + 0.7f),
                at.Rotation);
            wall.Add<BoxCollider>().SetSize({20, 8, 1});
        }
        std::vector<double> retreats;
        bool backsOff = false;
        for (double now = 0; now < 30; now += 0.02) {
            city.Frame(0.02f);
            // exchange stores the new state and gives back the old one, so a time is noted only in
            // the frame in which backing off begins.
            if (!std::exchange(backsOff, !Query<On<TrafficCustomDestinationComponent>>(entities).IsEmpty()) && backsOff)
                retreats.push_back(now);
        }
        // Waiting at red must not be taken for being stuck.
        EXPECT_EQ(retreats.empty(), isRed);
        if (isRed) continue;
        ASSERT_GE(retreats.size(), 4u);
        EXPECT_NEAR(retreats.front(), 2, 0.2);
    }
}

}  // namespace
}  // namespace city
