// Props and light triggers, in a city with its traffic.
#include "city/graph/LightTriggers.h"
#include "city/player/GeneralSettingData.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"
#include "city/props/Components.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/run/CityRun.h"
#include "engine/entities/Query.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

#include <set>

namespace city {
namespace {

// Counts only props whose damaged tag is switched on.
int CountDamaged(EntityManager& entities) { return Query<On<PropsComponent, PropsDamagedTag>>(entities).Count(); }

TEST(StreetProps, OrdinaryTrafficLeavesThemStanding) {
    CityRun city({.Roads = {.Columns = 3, .Rows = 3}, .ParkingStreets = 0.5f, .Cars = 60, .VisibleDistance = 100});
    ASSERT_TRUE(city.Start());
    // A minute in steps of 0.04 s, which is 1500 frames.
    city.Run(60, 0.04f);
    EXPECT_EQ(CountDamaged(city.Entities()), 0);
}

TEST(StreetProps, ACarOfTheTrafficKnocksOverWhatStandsInItsLane) {
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 20, .VisibleDistance = 30});
    // The middle of the traffic is found through the first node: its lane 0, where cars are sure
    // to come by.
    const Vec3 lane = TrafficNodeExtension::GetLanePosition(*city.Stage().FindFirst<TrafficNode>(), 0, /*external=*/false);
    // Put into the subscene before Start, so that the hydrant becomes a prop like those the city
    // has by itself.
    city.Stage().Copy(*Assets::LoadTemplate("Props/Hydrant"), &city.SubScene()).SetPosition(lane);
    city.SetCullPoint(lane);
    ASSERT_TRUE(city.Start());
    // Ends with the first prop knocked over, and after a minute at the latest.
    for (int second = 0; second < 60 && CountDamaged(city.Entities()) == 0; ++second) city.Run(1, 0.04f);
    EXPECT_EQ(CountDamaged(city.Entities()), 1);
}

TEST(StreetProps, FallBeforeTheSceneObjectsOfTheHybridWorldAlsoWhereNoneBreaks) {
    for (const bool canBreak : {true, false}) {
        CityRun city("Scenes/HybridCity", [](CityValues& plan) { plan = {.Roads = {.Columns = 3, .Rows = 3}, .Cars = 0}; });
        // Set before Start, since the city is made according to it.
        city.Settings().propsDamageSystemSupport = canBreak;
        ASSERT_TRUE(city.Start());
        Query<const LocalToWorld, On<HydrantTag>> hydrants(city.Entities());
        ASSERT_GT(hydrants.Count(), 0);
        // The ray starts 1 m above the foot and goes down 0.5 m, so it hits only a body that is
        // more than half a metre high.
        hydrants.Each([](const LocalToWorld& at) { EXPECT_TRUE(CastRay(at.Position + Up, -Up, 0.5f)); });

        // Something of a car's weight slides into one.
        const Entity hydrant = hydrants.Snapshot().front();
        const Vec3 place = city.Entities().Get<LocalToWorld>(hydrant).Position;
        city.SetCullPoint(place);
        SceneObject& car = city.Stage().Create("Car");
        // The box is 1.5 m wide, so its front is 1.25 m from the hydrant's middle. At 10 m/s it
        // gets there in about an eighth of a second, well within the half second that is run.
        car.SetPosition(place + Vec3(-2, 0.7f, 0));
        car.Add<BoxCollider>().SetSize({1.5f, 1, 1.5f});
        car.Add<RigidBody>().SetMass(1500);
        car.Get<RigidBody>()->SetVelocity({10, 0, 0});
        city.Run(0.5);
        // The effect belongs to breaking, so it is there only where that is supported. Falling
        // over, checked next, happens in both cases.
        EXPECT_EQ(static_cast<bool>(city.Entities().Get<PropsVFXData>(hydrant).RelatedEntity), canBreak) << "it spouts water";
        EXPECT_GT(Distance(city.Entities().Get<LocalToWorld>(hydrant).Position, place), 0.3f);
        // The car goes first, or it would be in the way of the hydrant that is put back.
        DestroyNow(&car);
        // 600 m up, everything is out of sight, which is when props are restored.
        city.SetCullPoint({0, 600, 0});
        city.Run(0.3);
        EXPECT_LT(Distance(city.Entities().Get<LocalToWorld>(hydrant).Position, place), 0.01f) << "it is put back";
        // Its body must be back as well, not just the place of the entity.
        EXPECT_TRUE(CastRay(place + Up, -Up, 0.5f));
    }
}

// In the hybrid world, the living and the dead have bodies there.
TEST(StreetProps, StandWhenSomebodyWalksOrIsThrownIntoThem) {
    CityRun city("Scenes/HybridCity", [](CityValues& plan) { plan = {.Roads = {.Columns = 2, .Rows = 2}, .Cars = 0}; });
    ASSERT_TRUE(city.Start());
    SceneObject& person = city.Stage().Create("Person");
    person.Add<CapsuleCollider>().SetHeight(1.8f);
    // Gathered beforehand, so the walk below goes to where the props stood at the start, even if
    // one should move.
    std::vector<Vec3> places;
    Query<const LocalToWorld, On<PropsComponent>>(city.Entities()).Each([&](const LocalToWorld& at) {
        places.push_back(at.Position);
    });
    ASSERT_GT(places.size(), 20u);
    for (const std::string_view layer : {"Character", "Fallen"}) {
        person.SetLayer(Layers::IndexOf(layer));
        for (const Vec3& place : places) {
            // From 1 m before the prop to 1 m behind it in steps of 10 cm, one frame each. The
            // capsule is 1.8 m high, so a middle at 0.9 m sets its feet on the ground.
            for (float way = -1; way < 1; way += 0.1f) {
                person.SetPosition(place + Vec3(way, 0.9f, 0));
                city.Frame();
            }
        }
        EXPECT_EQ(CountDamaged(city.Entities()), 0) << layer;
    }
}

// Both bodies of a player, in both worlds.
TEST(StreetProps, ABenchIsInTheWayOfAPlayerUntilACarHasKnockedItOver) {
    for (const auto controller : {PlayerControllerType::BuiltIn, PlayerControllerType::BuiltInCustom}) {
        for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
            SCOPED_TRACE(fmt::format("{} {}", static_cast<int>(controller), static_cast<int>(world)));
            // The session outlives a city, so each round has to begin without the one before.
            PlayerSession::Forget();
            CityRun city("Scenes/CityOnFoot", [&](CityPlan& plan) {
                static_cast<CityValues&>(plan) = {.Roads = {.Columns = 3, .Rows = 3}, .Cars = 0, .People = 20};
                // A cast to a reference throws if the plan holds settings of another type, so the
                // test can't go on with the wrong ones.
                auto& settings = dynamic_cast<GeneralSettingData&>(*plan.settings);
                settings.playerControllerType = controller;
                settings.worldSimulationType = world;
            });
            ASSERT_TRUE(city.Start());
            SceneObject& player = *city.Stage().FindFirst<PlayerActorTracker>()->Actor();
            // Asks the entity and not the scene object, since the two worlds move different ones
            // of them.
            const auto place = [&] {
                const Entity self = player.Get<PlayerActor>()->RelatedEntity();
                return city.Entities().Get<LocalToWorld>(self).Position;
            };
            Entity bench;
            Vec3 middle;
            Query<const LocalToWorld, const PropGroundElement, On<PropSeatsComponent>>(city.Entities())
                .Each([&](Entity prop, const LocalToWorld& at, std::span<const PropGroundElement> ground) {
                    const Vec3 here = at.Position + at.Rotation * ground[0].Middle;
                    // Keeps the bench nearest to the player. The first one is always taken, as
                    // there is nothing yet to compare it with.
                    if (bench && Distance(here, place()) > Distance(middle, place())) return;
                    bench = prop;
                    middle = here;
                });
            ASSERT_TRUE(bench);
            const auto stands = [&] {
                // Puts the player into the middle of the bench, both as object and as entity,
                // because which of them leads depends on the world. After two seconds the result
                // tells how far it was pushed out, leaving height aside.
                player.SetPosition(middle + Up * 0.1f);
                if (auto* at = city.Entities().TryEdit<LocalTransform>(player.Get<PlayerActor>()->RelatedEntity()))
                    at->Position = middle + Up * 0.1f;
                city.Run(2);
                return Distance(Flat(place()), Flat(middle));
            };
            EXPECT_GT(stands(), 0.4f);
            if (world == WorldSimulationType::HybridScene) continue;  // there its body would have to fall
            // Switching the tag on stands in for the car here. The player must then stay within 10
            // cm of where it is put.
            city.Entities().Switch<PropsDamagedTag>(bench, true);
            EXPECT_LT(stands(), 0.1f);
        }
    }
}

TEST(LightTriggers, LetTheCarsThroughThatComeToTheirRedLight) {
    CityRun city({.Roads = {.Columns = 3, .Rows = 3}, .Cars = 40});
    // Changes just one node, at a crossroad with four, and stops there, because Single() below
    // needs exactly one trigger.
    for (TrafficNode* node : city.Stage().FindAll<TrafficNode>()) {
        if (node->trafficLightCrossroad->trafficNodes.size() != 4) continue;
        node->trafficNodeType = TrafficNodeType::TriggerLight;
        node->Owner().Add<TrafficNodeLightTriggerAuthoring>().Reset();
        break;
    }
    ASSERT_TRUE(city.Start());
    EntityManager& entities = city.Entities();
    const Entity lane = Query<const LightTrigger>(entities).Single();
    // A set, since the same car may be seen passing in several frames and must count once.
    std::set<Entity> passed;
    // At 0.04 s a frame this gives two cars up to 120 seconds to come through.
    for (int frame = 0; frame < 3000 && passed.size() < 2; ++frame) {
        city.Frame(0.04f);
        if (entities.Get<LightTrigger>(lane).Passed) passed.insert(entities.Get<LightTriggerBinding>(lane).TriggerEntity);
    }
    EXPECT_EQ(passed.size(), 2u);
}

}  // namespace
}  // namespace city
