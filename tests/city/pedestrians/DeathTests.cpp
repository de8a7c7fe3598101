#include "city/core/Components.h"
#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/core/HybridEntity.h"
#include "city/crowd/Components.h"
#include "city/pedestrians/PedestrianFigures.h"
#include "city/pedestrians/PedestrianRagdolls.h"
#include "city/run/CityRun.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "tests/city/pedestrians/TestStreet.h"

#include <gtest/gtest.h>

namespace city {

struct PedestrianFiguresSystem;

struct Fainting : Component, INpcHitReaction {
    int Deaths = 0;
    void HandleHitReaction(const Vec3&, const Vec3&) override {}
    void ActivateDeathEffect(const Vec3&) override { ++Deaths; }
};
COMPONENT(Fainting) {}

namespace {

std::vector<PedestrianRagdoll*> Bodies() { return Stage::Current().FindAll<PedestrianRagdoll>(); }

TEST(Death, WhoIsHitByACarFallsAsABodyAndFrightensOthers) {
    CityRun city({.Roads = {.Columns = 3, .Rows = 3, .Lanes = 1}, .Cars = 0, .People = 60});
    ASSERT_TRUE(city.Start());
    city.Run(1);
    EntityManager& entities = city.Entities();
    const std::vector<Entity> people = Query<On<StateComponent, InViewOfCameraTag, HasSkinTag>>(entities).Snapshot();
    ASSERT_GE(people.size(), 3u);
    // On the crossing, where nothing stands: two side by side, and somebody 4 m off.
    const Vec3 place = city.Builder()->Sights().Crossing;
    for (int i = 0; i < 3; ++i)
        entities.Edit<LocalTransform>(people[i]).Position = place + Forward * (i < 2 ? 0.1f + i * 0.6f : 4.6f);

    const LocalTransform at{place - Right, AngleAxis(90, Up)};
    const Entity car = entities.Create(at, LocalToWorld{at.Position, at.Rotation}, VelocityComponent{Right * 10.0f});
    CarComponents::Add(entities, car, {.Bounds = {{2, 1.4f, 4}, {0, 0.7f, 0}}, .CarType = CarType::Traffic});
    city.Frame();
    entities.Destroy(car);
    city.Run(0.1);
    EXPECT_FALSE(entities.Exists(people[0]) || entities.Exists(people[1]));
    EXPECT_TRUE(entities.IsOn<ScaryRunningTag>(people[2]));

    const std::vector<PedestrianRagdoll*> bodies = Bodies();
    ASSERT_EQ(bodies.size(), 2u);
    city.Run(4.5);
    for (const PedestrianRagdoll* body : bodies) {
        const std::vector<RigidBody*> parts = body->Owner().GetAllInChildren<RigidBody>();
        for (const RigidBody* part : parts) {
            EXPECT_LT(Length(part->Velocity()), 0.02f);
            EXPECT_GT(part->WorldCenterOfMass().y, 0.03f);
            EXPECT_LT(part->WorldCenterOfMass().y, 0.5f);
        }
        EXPECT_GT(parts.front()->Position().x, place.x + 4);  // the car takes them along
    }
    city.Camera().Owner().SetPositionAndRotation(place + Up * 30.0f, LookRotation(-Up, Forward));
    city.Run(20);
    EXPECT_EQ(Bodies(), bodies) << "before one's eyes";
    city.Camera().Owner().SetRotation(LookRotation(Up, Forward));
    city.Run(9);
    EXPECT_EQ(Bodies(), bodies) << "one may just have turned round";
    city.Run(2);
    EXPECT_TRUE(Bodies().empty());
}

TEST(Death, NobodyIsRunOverByATrainOnTheBridgeAboveHim) {
    for (const float height : {3.0f, 0.0f}) {
        TestStreet street;
        street.World.CreateSystem<PedestrianFiguresSystem>();
        const Entity west = street.Node({0, 0, 0}), east = street.Node({20, 0, 0});
        street.Join(west, east);
        street.Person(west, east);
        const LocalTransform at{{0, height, 0}};
        const Entity train = street.Entities.Create(at, LocalToWorld{at.Position}, VelocityComponent{Forward});
        CarComponents::Add(street.Entities, train, {.Bounds = {{3, 4, 16}, {0, 2, 0}}, .CarType = CarType::Traffic});
        street.Run(0.1f);
        EXPECT_EQ(street.Entities.Single<PedestrianFigures>().RunOver, height > 0 ? 0 : 1);
    }
}

TEST(Death, TheDeadStayAsTheyLieWhoeverFallsOntoThem) {
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 0, .People = 10});
    ASSERT_TRUE(city.Start());
    const Vec3 place = city.Builder()->Sights().Crossing;
    city.Camera().Owner().SetPositionAndRotation(place + Up * 30.0f, LookRotation(-Up, Forward));
    const auto fall = [&](float turn) {
        const Quat rotation = AngleAxis(turn, Up);
        city.Stage().FindFirst<PedestrianRagdollSpawner>()->SpawnRagdoll(0, place, rotation, rotation * Forward, 1);
        city.Run(4.5);
    };
    fall(0);
    const RigidBody* hips = Bodies().front()->Owner().GetInChildren<RigidBody>();
    const RigidTransform rest{hips->Position(), hips->Rotation()};
    for (int other = 1; other < 15; ++other) fall(static_cast<float>(other) * 50);
    EXPECT_EQ(Bodies().size(), 15u) << "before one's eyes";
    EXPECT_EQ(hips->Position(), rest.Position);
    EXPECT_EQ(hips->Rotation(), rest.Rotation);
}

// Somebody who is seen, in a city without pictures.
struct Street : TestStreet {
    explicit Street(RagdollType type)
        : TestStreet([type](auto&, auto& people) {
              people.pedestrianRigType = NpcRigType::HybridLegacy;
              people.ragdollType = type;
          }) {
        Config<ScaryTriggerConfigReference>(ScaryTriggerConfig{.DeathTriggerDuration = 100});
        Join(West, East);
        Entities.Switch<InViewOfCameraTag>(Victim, true);
        Entities.Switch<HasSkinTag>(Victim, true);
    }
    int DangersOnceItIsDead() {
        Entities.Switch<AliveTag>(Victim, false);
        Run(0.5f);
        return Query<On<TriggerComponent>>(Entities).Count();
    }
    const Entity West = Node({-40, 0, 0}), East = Node({40, 0, 0});
    const Entity Victim = Person(West, East);
};

TEST(Death, OnlyARigThatCanFallStaysAndEachDeathFrightensOnce) {
    const struct {
        RagdollType Type;
        bool CanFall, Falls;
    } cases[] = {{RagdollType::Default, true, false}, {RagdollType::Custom, true, true}, {RagdollType::Custom, false, false}};
    for (const auto& [type, canFall, falls] : cases) {
        Stage stage;
        SceneObject& rig = stage.Create("Rig");
        const auto* reaction = canFall ? &rig.Add<Fainting>() : nullptr;
        Street street(type);
        street.Entities.Add(street.Victim, SceneObjectLink{.Object = rig});
        EXPECT_EQ(street.DangersOnceItIsDead(), 1);
        EXPECT_EQ(street.Entities.Exists(street.Victim), falls);
        EXPECT_EQ(reaction && reaction->Deaths == 1, falls);
    }
}

TEST(Death, WhoIsOutOfViewOrNowhereIsJustGone) {
    for (const bool isNowhere : {true, false}) {
        Street street(RagdollType::Custom);
        if (isNowhere) street.Entities.Edit<LocalTransform>(street.Victim).Position.x = NAN;
        else street.Entities.Switch<InViewOfCameraTag>(street.Victim, false);
        EXPECT_EQ(street.DangersOnceItIsDead(), 0);
        EXPECT_FALSE(street.Entities.Exists(street.Victim));
    }
}

}  // namespace
}  // namespace city
