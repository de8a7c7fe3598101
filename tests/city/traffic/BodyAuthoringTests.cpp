/*
 * Tests what the authoring components make of scene objects: bodies that come and go with the
 * view, obstacles, selection, routes, trackers and vehicles. Most tests build objects in an
 * EmptyCity, call Start, run some time and then ask the entities or the physics world. What Object
 * and Box make lies in the sub scene; what Stage().Create makes alone lies outside it.
 */
#include "city/core/CopyTransform.h"
#include "city/core/CullPhysics.h"
#include "city/core/GeneralSettings.h"
#include "city/core/SimpleRoute.h"
#include "city/pedestrians/Components.h"
#include "city/run/CityRun.h"
#include "city/vehicles/CarEntityAuthoringBase.h"
#include "city/vehicles/EntitySelectionService.h"
#include "city/vehicles/ObstacleAuthoring.h"
#include "city/vehicles/VehicleAuthoring.h"
#include "engine/base/Log.h"
#include "engine/entities/World.h"
#include "engine/physics/PhysicsWorld.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// A city without cars, in which one sees for 50 m.
struct EmptyCity : CityRun {
    EmptyCity() : CityRun({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 0, .VisibleDistance = 50}) {}

    SceneObject& Object(const Vec3& position) {
        SceneObject& object = Stage().Create("Thing", &SubScene());
        object.SetPosition(position);
        return object;
    }
    SceneObject& Box(const Vec3& position) {
        SceneObject& box = Object(position);
        // The category that HasBodyAt looks for.
        box.Add<PhysicsShapeAuthoring>().belongsTo = CollisionCategories::Cars;
        return box;
    }
    bool HasBodyAt(const Vec3& place) const {
        // Only the category of the boxes counts, so the ground beneath cannot answer for a missing
        // body.
        constexpr CollisionFilter Boxes{.CollidesWith = CollisionCategories::Cars};
        return PhysicsWorld::Of(World::Default()).CastRay(place + Up * 2.0f, place, {Boxes}).has_value();
    }
    void LookFrom(const Vec3& place) {
        SetCullPoint(place);
        // Gives the culling time to follow the new point.
        Run(0.5);
    }
};

constexpr Vec3 Outskirts{0, 0.5f, -300};

TEST(PhysicsCulling, ParksWhatAsksForItWhileNobodyIsNear) {
    for (const bool parksStanding : {true, false}) {
        EmptyCity city;
        city.Settings().cullStaticPhysics = parksStanding;
        const Vec3 standing = Outskirts, moving = Outskirts + Right * 3.0f, removed = Outskirts + Right * 6.0f;
        city.Box(standing).Add<CullPhysicsEntityAuthoring>();
        SceneObject& crate = city.Box(moving);
        crate.Add<PhysicsBodyAuthoring>();
        crate.Add<CullPhysicsEntityAuthoring>().preinitEnabling = true;
        city.Box(removed).Add<RemovePhysicsAuthoring>();
        ASSERT_TRUE(city.Start());

        // Goes there and back more than once, so a body that is parked but not brought back would
        // show. 200 and 900 m lie beyond the 50 m of sight, 10 m within.
        for (const float distance : {200.0f, 10.0f, 200.0f, 10.0f, 900.0f, 10.0f}) {
            SCOPED_TRACE(testing::Message() << parksStanding << " at " << distance);
            city.LookFrom(Outskirts + Forward * distance);
            EXPECT_EQ(city.HasBodyAt(moving), distance < 50);
            // A standing box is parked only if cullStaticPhysics is on; the crate, which has a
            // PhysicsBodyAuthoring, is parked in both rounds.
            EXPECT_EQ(city.HasBodyAt(standing), distance < 50 || !parksStanding);
            EXPECT_FALSE(city.HasBodyAt(removed));
        }
    }
}

TEST(Obstacles, MayTakeTheirSizeFromTheirHoleInTheNavigationMesh) {
    EmptyCity city;
    SceneObject& object = city.Object(Outskirts);
    auto& hole = object.Add<NavMeshObstacle>();
    // Three different numbers, so that swapped axes would show.
    hole.Size = {2, 1, 5};
    object.Add<ObstacleAuthoring>().navMeshObstacle = hole;
    ASSERT_TRUE(city.Start());
    EXPECT_EQ(city.Entities().Get<BoundsComponent>(Query<On<ObstacleTag>>(city.Entities()).Single()).Size, Vec3(2, 1, 5));
}

TEST(Selection, FindsThePeopleOfACity) {
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 0, .People = 10});
    city.Settings().hasPedestrian = true;
    ASSERT_TRUE(city.Start());
    city.Run(1);
    Query<const LocalTransform, On<PedestrianMovementSettings>> people(city.Entities());
    ASSERT_GT(people.Count(), 0);
    people.Each([&](Entity person, const LocalTransform& at) {
        const EntitySelectionService& selection = *EntitySelectionService::Instance();
        // The search starts 8 m beside the person and reaches 9 m, so it must find them; a count
        // of 1 also rules out doubles.
        EXPECT_EQ(std::ranges::count(selection.SelectEntities(at.Position + Right * 8.0f, SelectionType::Any, 9), person), 1);
        // The city has no cars, so a search for traffic finds nothing even on the person's spot.
        EXPECT_FALSE(selection.SelectEntity(at.Position, SelectionType::Traffic));
    });
}

TEST(Routes, TakeASceneObjectAlong) {
    EmptyCity city;
    SceneObject& object = city.Stage().Create("Follower");
    object.SetPosition(Outskirts);
    auto& route = object.Add<SimpleRoute>();
    route.showRoute = true;
    // The first point lies 10 m away. After the one second below the object has gone about 4 m, so
    // it has not yet turned back.
    route.points = {city.Object(Outskirts + Right * 10.0f), city.Object(Outskirts)};
    auto& follower = object.Add<SimpleRouteFollowerAuthoring>();
    follower.route = route;
    follower.hybridEntity = true;
    ASSERT_TRUE(city.Start());
    const float before = object.Position().x;
    city.Run(1);
    EXPECT_NEAR(object.Position().x - before, 4, 0.2f);
}

TEST(Trackers, MoveAnotherObjectWithTheirEntity) {
    EmptyCity city;
    ASSERT_TRUE(city.Start());
    // Both are made after Start, so the entity comes into being at run time.
    SceneObject &owner = city.Stage().Create("Owner"), &marker = city.Stage().Create("Marker");
    auto& authoring = owner.Add<RuntimeEntityAuthoring>();
    owner.Add<EntityHybridTrackerRuntimeAuthoring>().objectToTrack = marker;
    // Time for the entity and its tracker to be set up before the entity is moved.
    city.Run(0.1);
    city.Entities().Edit<LocalTransform>(authoring.GetEntity()).Position = Outskirts;
    city.Run(0.1);
    EXPECT_EQ(marker.Position(), Outskirts);
    // Only the marker follows the entity; the object that owns it stays.
    EXPECT_EQ(owner.Position(), Zero);
}

TEST(VehicleBaking, RefusesSpringsThatCannotCarryTheCar) {
    EmptyCity city;
    for (const float stiffness : {40.0f, 4.0f}) {
        // The stiffness also serves as the place, so the two cars stand 36 m apart.
        SceneObject& car = city.Box(Outskirts + Right * stiffness);
        car.Add<PhysicsBodyAuthoring>();
        car.Add<CarWheelAuthoring>().wheels.resize(4);
        car.Add<VehicleAuthoring>().Stiffness = stiffness;
    }
    LogCapture log;
    city.Start();
    EXPECT_TRUE(log.Contains("too weak"));
    // The car with a stiffness of 40 is baked, the one with 4 refused.
    EXPECT_EQ(Query<const VehicleEngine>(city.Entities()).Count(), 1);
}

TEST(VehicleTemplates, CarryWhatIsAskedForToAnotherCar) {
    EmptyCity city;
    SceneObject &first = city.Object(Zero), &second = city.Object(Zero);
    first.Add<PhysicsBodyAuthoring>().mass = 900;
    auto& tuned = first.Add<VehicleAuthoring>();
    tuned.Stiffness = 25;
    tuned.CustomSteeringLimit = true;
    auto& body = second.Add<PhysicsBodyAuthoring>();
    auto& other = second.Add<VehicleAuthoring>();

    VehicleCustomTemplate tuning;
    tuning.SaveToTemplate(tuned);
    // Settings brings the stiffness, but neither the steering limit nor the mass. The mass comes
    // with PhysicsSettings.
    tuning.CopyFromTemplate(other, CopySettingsType::Settings);
    EXPECT_EQ(other.Stiffness, 25);
    EXPECT_FALSE(other.CustomSteeringLimit);
    EXPECT_NE(body.mass, 900);
    tuning.CopyFromTemplate(other, CopySettingsType::PhysicsSettings);
    EXPECT_EQ(body.mass, 900);
}

}  // namespace
}  // namespace city
