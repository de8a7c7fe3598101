#include "Thief.h"
#include "city/core/HybridEntity.h"
#include "city/ground/Components.h"
#include "city/player/PlayerSession.h"
#include "city/player/PlayerSpawnDataConfig.h"
#include "city/vehicles/VehiclePhysics.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Layers.h"

#include <gtest/gtest.h>

namespace city {
namespace {

void Put(Thief& thief, const Vec3& place, const Quat& rotation) {
    SceneObject& hull = *thief.Actor();
    const Entity car = thief.Car();
    if (auto* body = hull.Get<RigidBody>()) {
        hull.SetPositionAndRotation(place, rotation);
        body->SetVelocity(Zero);
        body->SetAngularVelocity(Zero);
    } else {
        thief.Entities().Set(car, LocalTransform{.Position = place, .Rotation = rotation});
        thief.Entities().Set(car, BodyVelocity{});
        thief.Entities().Set(car, VelocityComponent{});
        VehiclePhysics::Restart(thief.Entities(), car, static_cast<float>(thief.City.Stage().Time.Now().Elapsed));
    }
    thief.City.Run(0.5);
}

void Push(Thief& thief, const Vec3& velocity) {
    if (auto* body = thief.Actor()->Get<RigidBody>()) return body->SetVelocity(velocity);
    thief.Entities().Set(thief.Car(), BodyVelocity{.Linear = velocity});
    thief.Entities().Set(thief.Car(), VelocityComponent{velocity});
}

// In an empty city.
struct Driver : Thief {
    explicit Driver(WorldSimulationType world)
        : Thief(world, [](CityPlan& plan) {
              plan.Cars = plan.People = 0;
              StartInACar(plan);
          }) {}

    const std::vector<Ring>& Shore() { return Entities().Single<CityLayoutReference>().Layout->Shore; }
};

TEST(Shore, KeepsWhoGetsOutOfACarOnTheLand) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        Driver thief(world);
        const std::vector<Ring>& shore = thief.Shore();
        const Edge wall = EdgeOf(shore[0], 0);
        const Vec3 along = AtHeight(wall.Direction()), inland = AtHeight(LeftOf(wall.Direction()));
        const Vec3 place = AtHeight(wall.At(wall.Length() / 2)) + inland * 3.0f;
        Put(thief, place, LookRotation(-inland));
        for (const Vec3& near : {along * 2.0f, along * -2.0f, inland * 3.2f}) {
            SceneObject& other = thief.City.Stage().Create("Another car");
            other.SetLayer(Layers::IndexOf("Car"));
            other.SetPositionAndRotation(place + near + Up, LookRotation(near));
            other.Add<BoxCollider>().SetSize({5, 2, 1.5f});
        }
        thief.GetOut();
        ASSERT_TRUE(thief.Character());
        EXPECT_TRUE(IsInside(shore, FromAbove(thief.Actor()->Position())));
    }
}

TEST(Shore, ScrapingAlongItsWallCostsSpeed) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        Driver thief(world);
        Edge wall = EdgeOf(thief.Shore()[0], 0);
        for (size_t i = 1; i < thief.Shore()[0].size(); ++i)  // the longest
            if (const Edge other = EdgeOf(thief.Shore()[0], i); other.Length() > wall.Length()) wall = other;
        const Vec3 inland = AtHeight(LeftOf(wall.Direction()));
        const Vec3 way = AngleAxis(30, Up) * AtHeight(wall.Direction());
        Put(thief, AtHeight(wall.At(10)) + inland * 5.0f, LookRotation(way));
        Push(thief, way * 20.0f);
        thief.Drive(1.5f, 1);  // he goes on steering into it
        const Vec3 before = thief.Actor()->Position();
        thief.Drive(0.5f, 1);
        const float speed = Distance(thief.Actor()->Position(), before) / 0.5f;
        EXPECT_LT(speed, 15);
        EXPECT_GT(speed, 5) << "it still gets on";
    }
}

}  // namespace
}  // namespace city
