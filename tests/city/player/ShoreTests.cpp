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

TEST(Shore, KeepsWhoGetsOutOfACarOnTheLand) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) {
            plan.Cars = plan.People = 0;
            Assets::Load<PlayerSpawnDataConfig>("City/OnFoot/NewPlayer")->currentSpawnPlayerType = SpawnPlayerType::Car;
        });
        const std::vector<Ring>& shore = thief.Entities().Single<CityLayoutReference>().Layout->Shore;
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

}  // namespace
}  // namespace city
