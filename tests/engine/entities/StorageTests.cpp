#include "engine/entities/CommandBuffer.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Misuse.h"
#include "engine/entities/Query.h"
#include "engine/entities/RecordRef.h"

#include <gtest/gtest.h>

using namespace engine;

namespace {

struct Speed {
    float Value = 3;
};
struct PlayerTag {};
struct CulledTag : Switchable {};
struct Engine : Switchable {
    int Gear = 1;
};
struct Wheel : BufferElement {
    Entity Value;
};
struct Follows {
    float Distance = 2;
    Entity Leader;
};

TEST(EntityManager, LivesThroughAFirstDay) {
    EntityManager entities;
    const Entity car = entities.Create(Speed{5}, PlayerTag{});
    entities.Add<CulledTag>(car);
    EXPECT_EQ(entities.Get<Speed>(car).Value, 5);
    EXPECT_TRUE(entities.IsOn<CulledTag>(car));
    entities.Switch<CulledTag>(car, false);
    EXPECT_FALSE(entities.IsOn<CulledTag>(car));
    EXPECT_TRUE(entities.Has<CulledTag>(car));
    entities.Add(car, Engine{.Gear = 4});
    EXPECT_EQ(entities.Get<Engine>(car).Gear, 4);
    EXPECT_FALSE(entities.IsOn<CulledTag>(car));

    Query<Speed, On<Engine>> cars{entities};
    cars.Each([](Entity, Speed& speed) { speed.Value += 1; });
    cars.Parallel([](Step at, Speed& speed) { speed.Value += at.Index + 1; });
    EXPECT_EQ(entities.Get<Speed>(car).Value, 7);
    EXPECT_TRUE((Query<On<CulledTag>>{entities}.IsEmpty()));

    CommandBuffer later(entities);
    const Entity second = later.Create(Speed{1});
    const Entity third = later.Create(Follows{.Leader = second});
    later.Append(third, Wheel{.Value = third});
    later.Destroy(car);
    later.Play();
    EXPECT_FALSE(entities.Exists(car));
    const Entity follower = entities.SingleEntity<Follows>();
    EXPECT_EQ(entities.Get<Speed>(entities.Get<Follows>(follower).Leader).Value, 1);
    EXPECT_EQ(entities.Get<Wheel>(follower)[0].Value, follower);
}

}  // namespace
