#include "city/core/DamageEvents.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/HashMapHelper.h"
#include "city/core/Health.h"
#include "city/npc/BulletEntities.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/physics/Components.h"

#include <gtest/gtest.h>

namespace city {

struct BulletLifeTimeSystem;
struct BulletMovementSystem;
struct BulletRaycastSystem;
struct NpcBulletCollisionSystem;
struct TrafficBulletCollisionSystem;

namespace {

enum class Mode { Calculated, Raycast };

// A street with cars at rest, along z.
struct Range {
    engine::World World;
    EntityManager& Entities = World.Entities();

    explicit Range(Mode mode = Mode::Calculated) {
        World.CreateSystem<BulletLifeTimeSystem>();
        Entities.Create(NpcHashMap{.NpcMultiHashMap = &people_});
        if (mode == Mode::Raycast) {
            World.CreateSystem<BulletRaycastSystem>();
            return;
        }
        World.CreateSystem<BulletMovementSystem>();
        World.CreateSystem<TrafficBulletCollisionSystem>();
        World.CreateSystem<NpcBulletCollisionSystem>();
    }
    Entity AddCar(float ahead, FactionType side = FactionType::City) {
        constexpr Vec3 Size{1.8f, 1.5f, 4.5f};
        return Entities.Create(CarTag(), CarModelComponent(), BoundsComponent{.Size = Size}, HealthComponent(10),
                               FactionTypeComponent{side}, LocalTransform{.Position{0, 0, ahead}},
                               LocalToWorld{.Position{0, 0, ahead}}, VelocityComponent(), PhysicsWorldIndex(),
                               BodyCollider{PhysicsShape::Box(Size, {{0, Size.y / 2, 0}})});
    }
    void AddWall(float ahead) {
        constexpr Vec3 Size{8, 3, 0.3f};
        Entities.Create(LocalTransform{.Position{0, 0, ahead}}, LocalToWorld{.Position{0, 0, ahead}}, PhysicsWorldIndex(),
                        BodyCollider{PhysicsShape::Box(Size, {{0, Size.y / 2, 0}})});
    }
    void AddPerson(Entity person, float ahead, float height = 0) {
        standing_.push_back({.Entity = person, .Position{0, height, ahead}, .ColliderRadius = 0.4f});
        people_.File(standing_);
    }
    Entity Fire(FactionType side, float height = 1.2f) {
        const Entity bullet =
            Entities.Create(BulletComponent{side}, BulletStatsComponent{.FlySpeed = 60, .LifeTime = 2, .Damage = 1},
                            BulletWayComponent{{0, height, 0}, {0, height, 0}}, LocalTransform{.Position{0, height, 0}},
                            LocalToWorld{.Position{0, height, 0}});
        PoolEntityUtils::AddPoolComponents(Entities, bullet);
        return bullet;
    }
    void Run(float seconds, float frame) {
        for (float time = 0; time < seconds; time += frame) World.Frame(frame);
    }
    int HitsOnTheirWay() {
        EventStream<DamageHitData>& hits = *Entities.Single<DamageEvents>().Hits;
        int count = 0;
        hits.Consume([&](const DamageHitData& hit) {
            hits.CreateConsumerWriter().Write(hit);
            ++count;
        });
        return count;
    }
    int HealthOf(Entity target) const { return Entities.Get<HealthComponent>(target).Value; }

private:
    std::vector<NpcHashEntityComponent> standing_;
    PeopleGrid people_;
};

TEST(Bullets, FlyPastWrecksWhichWouldBeCoverForOneSideAlone) {
    for (const Mode mode : {Mode::Calculated, Mode::Raycast}) {
        SCOPED_TRACE(static_cast<int>(mode));
        Range range(mode);
        const Entity wreck = range.AddCar(20), behind = range.AddCar(26);
        range.Entities.Edit<HealthComponent>(wreck).Value = 0;
        range.Fire(FactionType::Player);
        range.Run(1, 1 / 60.0f);
        EXPECT_EQ(range.HealthOf(behind), 9);
    }
}

TEST(Bullets, HurtTheFirstCarInTheirWayOnceAtAnyFrameRateAndSpareTheirOwnSide) {
    for (const Mode mode : {Mode::Calculated, Mode::Raycast}) {
        for (const float rate : {15.0f, 60.0f, 144.0f}) {
            SCOPED_TRACE(fmt::format("mode {}, {} frames a second", static_cast<int>(mode), rate));
            Range range(mode);
            const Entity near = range.AddCar(20), far = range.AddCar(26);
            range.Fire(FactionType::City);
            range.Run(1, 1 / rate);
            EXPECT_EQ(range.HealthOf(near), 10);

            const Entity bullet = range.Fire(FactionType::Player);
            while (!range.Entities.IsOn<PooledEventTag>(bullet)) range.World.Frame(1 / rate);
            EXPECT_EQ(range.HitsOnTheirWay(), 1);
            EXPECT_EQ(range.HealthOf(near), 10);
            range.World.Frame(1 / rate);
            EXPECT_EQ(range.HealthOf(near), 9) << "a frame after it struck";
            range.Run(1, 1 / rate);
            EXPECT_EQ(range.HealthOf(near), 9);
            EXPECT_EQ(range.HealthOf(far), 10);
        }
    }
}

TEST(Bullets, HurtWhoStandsBeforeACarButNeitherTheDeadNorWhoStandsOnABridge) {
    for (const Mode mode : {Mode::Calculated, Mode::Raycast}) {
        SCOPED_TRACE(static_cast<int>(mode));
        Range range(mode);
        const Entity dead = range.Entities.Create(HealthComponent(4), AliveTag()),
                     living = range.Entities.Create(HealthComponent(4)), above = range.Entities.Create(HealthComponent(4));
        range.Entities.Switch<AliveTag>(dead, false);
        const Entity car = range.AddCar(20);
        range.AddPerson(dead, 10);
        range.AddPerson(above, 12, /*height=*/5);
        range.AddPerson(living, 15);
        range.Fire(FactionType::Player);
        range.Run(1, 1 / 15.0f);
        EXPECT_EQ(range.HealthOf(dead), 4);
        EXPECT_EQ(range.HealthOf(above), 4);
        EXPECT_EQ(range.HealthOf(living), 3);
        EXPECT_EQ(range.HealthOf(car), 10);
    }
}

TEST(Bullets, StopAtWallsOnlyWhenTheyAreRays) {
    for (const Mode mode : {Mode::Calculated, Mode::Raycast}) {
        Range range(mode);
        range.AddWall(10);
        const Entity car = range.AddCar(20);
        range.Fire(FactionType::Player);
        range.Run(1, 1 / 60.0f);
        EXPECT_EQ(range.HealthOf(car), mode == Mode::Raycast ? 10 : 9);
    }
}

TEST(Bullets, HitCarsBesideTheirMiddleAndSpareTheirOwnSide) {
    for (const Mode mode : {Mode::Calculated, Mode::Raycast}) {
        SCOPED_TRACE(static_cast<int>(mode));
        Range range(mode);
        const Entity near = range.AddCar(20), far = range.AddCar(26, FactionType::Player);
        range.Fire(FactionType::Player);
        range.Run(1, 1 / 60.0f);
        EXPECT_EQ(range.HealthOf(near), 9);
        range.Fire(FactionType::City);
        range.Run(1, 1 / 60.0f);
        EXPECT_EQ(range.HealthOf(near), 9);
        EXPECT_EQ(range.HealthOf(far), 9);
        range.Fire(FactionType::All, /*height=*/1.7f);  // from a shoulder
        range.Run(1, 1 / 60.0f);
        EXPECT_EQ(range.HealthOf(near), 8);
        range.Fire(FactionType::All, /*height=*/2.6f);  // over the roofs
        range.Run(1, 1 / 60.0f);
        EXPECT_EQ(range.HealthOf(near), 8);
    }
}

}  // namespace
}  // namespace city
