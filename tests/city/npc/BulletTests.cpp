#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/HashMapHelper.h"
#include "city/core/Health.h"
#include "city/npc/BulletEntities.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

#include <gtest/gtest.h>

namespace city {

struct BulletLifeTimeSystem;
struct BulletMovementSystem;
struct NpcBulletCollisionSystem;
struct TrafficBulletCollisionSystem;

namespace {

// A street with cars at rest, along z.
struct Range {
    engine::World World;
    EntityManager& Entities = World.Entities();

    Range() {
        World.CreateSystem<BulletMovementSystem>();
        World.CreateSystem<BulletLifeTimeSystem>();
        World.CreateSystem<TrafficBulletCollisionSystem>();
        World.CreateSystem<NpcBulletCollisionSystem>();
        Entities.Create(NpcHashMap{.NpcMultiHashMap = &people_});
    }
    Entity AddCar(float ahead, FactionType side = FactionType::City) {
        return Entities.Create(CarTag(), CarModelComponent(), BoundsComponent{.Size{1.8f, 1.5f, 4.5f}}, HealthComponent(10),
                               FactionTypeComponent{side}, LocalTransform{.Position{0, 0, ahead}},
                               LocalToWorld{.Position{0, 0, ahead}}, VelocityComponent());
    }
    void AddPerson(Entity person, float ahead) {
        standing_.push_back({.Entity = person, .Position{0, 0, ahead}, .ColliderRadius = 0.4f});
        std::vector<int> keys;
        for (const auto& one : standing_) keys.push_back(HashMapHelper::GetHashMapPosition(one.Position, 10));
        people_.File(keys, [&](int i) { return standing_[i]; });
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
    int HealthOf(Entity target) const { return Entities.Get<HealthComponent>(target).Value; }

private:
    std::vector<NpcHashEntityComponent> standing_;
    KeyedLists<NpcHashEntityComponent> people_;
};

TEST(Bullets, HurtTheFirstInTheirWayOnceAtAnyFrameRate) {
    for (const float rate : {15.0f, 60.0f, 144.0f}) {
        SCOPED_TRACE(rate);
        Range range;
        const Entity person = range.Entities.Create(HealthComponent(4)), near = range.AddCar(20);
        range.AddPerson(person, 15);
        range.Fire(FactionType::Player);
        range.Run(1, 1 / rate);
        EXPECT_EQ(range.HealthOf(person), 3);
        EXPECT_EQ(range.HealthOf(near), 10);
    }
}

TEST(Bullets, HitCarsBesideTheirMiddleAndSpareTheirOwnSide) {
    Range range;
    const Entity near = range.AddCar(20), far = range.AddCar(26, FactionType::Player);
    range.Fire(FactionType::Player);
    range.Run(1, 1 / 60.0f);
    EXPECT_EQ(range.HealthOf(near), 9);
    range.Fire(FactionType::City);
    range.Run(1, 1 / 60.0f);
    EXPECT_EQ(range.HealthOf(near), 9);
    EXPECT_EQ(range.HealthOf(far), 9);
    range.Fire(FactionType::All, /*height=*/2.6f);  // over the roofs
    range.Run(1, 1 / 60.0f);
    EXPECT_EQ(range.HealthOf(near), 9);
}

}  // namespace
}  // namespace city
