// Props and light triggers, in a city with its traffic.
#include "city/graph/LightTriggers.h"
#include "city/props/Components.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/run/CityRun.h"
#include "engine/entities/Query.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

#include <set>

namespace city {
namespace {

int CountDamaged(EntityManager& entities) { return Query<On<PropsComponent, PropsDamagedTag>>(entities).Count(); }

TEST(StreetProps, OrdinaryTrafficLeavesThemStanding) {
    CityRun city({.Roads = {.Columns = 3, .Rows = 3}, .ParkingStreets = 0.5f, .Cars = 60, .VisibleDistance = 100});
    ASSERT_TRUE(city.Start());
    city.Run(60, 0.04f);
    EXPECT_EQ(CountDamaged(city.Entities()), 0);
}

TEST(StreetProps, ACarOfTheTrafficKnocksOverWhatStandsInItsLane) {
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 20, .VisibleDistance = 30});
    const Vec3 lane = TrafficNodeExtension::GetLanePosition(*city.Stage().FindFirst<TrafficNode>(), 0, /*external=*/false);
    city.Stage().Copy(*Assets::LoadTemplate("Props/Hydrant"), &city.SubScene()).SetPosition(lane);
    city.SetCullPoint(lane);
    ASSERT_TRUE(city.Start());
    for (int second = 0; second < 60 && CountDamaged(city.Entities()) == 0; ++second) city.Run(1, 0.04f);
    EXPECT_EQ(CountDamaged(city.Entities()), 1);
}

TEST(StreetProps, AreSolidToTheSceneObjectsOfTheHybridWorld) {
    CityRun city("Scenes/HybridCity", [](CityValues& plan) { plan = {.Roads = {.Columns = 3, .Rows = 3}, .Cars = 0}; });
    ASSERT_TRUE(city.Start());
    Query<const LocalToWorld, On<HydrantTag>> hydrants(city.Entities());
    ASSERT_GT(hydrants.Count(), 0);
    hydrants.Each([](const LocalToWorld& at) { EXPECT_TRUE(CastRay(at.Position + Up, -Up, 0.5f)); });

    // Something of a car's weight slides into one.
    const Entity hydrant = hydrants.Snapshot().front();
    const Vec3 place = city.Entities().Get<LocalToWorld>(hydrant).Position;
    city.SetCullPoint(place);
    SceneObject& car = city.Stage().Create("Car");
    car.SetPosition(place + Vec3(-2, 0.7f, 0));
    car.Add<BoxCollider>().SetSize({1.5f, 1, 1.5f});
    car.Add<RigidBody>().SetMass(1500);
    car.Get<RigidBody>()->SetVelocity({10, 0, 0});
    city.Run(0.5);
    EXPECT_TRUE(city.Entities().IsOn<PropsDamagedTag>(hydrant));
    EXPECT_GT(Distance(city.Entities().Get<LocalToWorld>(hydrant).Position, place), 0.3f);
    DestroyNow(&car);
    city.SetCullPoint({0, 600, 0});
    city.Run(0.3);
    EXPECT_LT(Distance(city.Entities().Get<LocalToWorld>(hydrant).Position, place), 0.01f) << "it is put back";
    EXPECT_TRUE(CastRay(place + Up, -Up, 0.5f));
}

TEST(LightTriggers, LetTheCarsThroughThatComeToTheirRedLight) {
    CityRun city({.Roads = {.Columns = 3, .Rows = 3}, .Cars = 40});
    for (TrafficNode* node : city.Stage().FindAll<TrafficNode>()) {
        if (node->trafficLightCrossroad->trafficNodes.size() != 4) continue;
        node->trafficNodeType = TrafficNodeType::TriggerLight;
        node->Owner().Add<TrafficNodeLightTriggerAuthoring>().Reset();
        break;
    }
    ASSERT_TRUE(city.Start());
    EntityManager& entities = city.Entities();
    const Entity lane = Query<const LightTrigger>(entities).Single();
    std::set<Entity> passed;
    for (int frame = 0; frame < 3000 && passed.size() < 2; ++frame) {
        city.Frame(0.04f);
        if (entities.Get<LightTrigger>(lane).Passed) passed.insert(entities.Get<LightTriggerBinding>(lane).TriggerEntity);
    }
    EXPECT_EQ(passed.size(), 2u);
}

}  // namespace
}  // namespace city
