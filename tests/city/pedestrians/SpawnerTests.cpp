#include "city/pedestrians/PedestrianEntitySpawnerSystem.h"
#include "city/pedestrians/PedestrianFigures.h"
#include "engine/base/Random.h"
#include "tests/city/pedestrians/TestStreet.h"

#include <gtest/gtest.h>

namespace city {
namespace {

using Type = PedestrianNodeType;

struct Spawning : TestStreet {
    explicit Spawning(const PedestrianSpawnSettings& settings, const Change& change = {}) : TestStreet(change) {
        SharedRandom() = RandomGenerator(1);  // whatever ran before
        Config<PedestrianSpawnSettingsReference>(settings);
        Join(West, East);
        for (const Entity node : {West, East}) Entities.Add(node, ComponentSet::Of<CullStateComponent, InPermittedRangeTag>());
    }
    std::vector<Entity> People() { return Query<On<PedestrianMovementSettings>>(Entities).Snapshot(); }
    void BringIntoView() {
        for (const Entity node : {West, East}) Entities.Switch<InPermittedRangeTag>(node, false);
    }

    const Entity West = Node({0, 0, 0}), East = Node({100, 0, 0});
    PedestrianEntitySpawnerSystem& Spawner = *World.FindSystem<PedestrianEntitySpawnerSystem>();
};

TEST(PeopleSpawner, KeepsTheirNumberWithinTheLimitForEachNode) {
    Spawning street({.MinPedestrianCount = 1000, .MaxPedestrianPerNode = 10, .MinSpawnDelay = 1, .MaxSpawnDelay = 2});
    street.Spawner.Launch();
    EXPECT_EQ(street.People().size(), 20u);

    street.Spawner.Clear();
    street.Run(0.5f);
    EXPECT_EQ(street.People().size(), 0u);
    street.Run(2);
    EXPECT_EQ(street.People().size(), 20u);

    street.Spawner.ForceSpawnCount = 7;
    street.Run(0.1f);
    EXPECT_EQ(street.People().size(), 27u);
}

TEST(PeopleSpawner, NeighboursLookDifferent) {
    Spawning street({.MinPedestrianCount = 1000, .MaxPedestrianPerNode = 10});
    street.Spawner.Launch();
    const std::vector<Entity> people = street.People();
    const auto skin = [&](Entity one) { return street.Entities.Get<PedestrianCommonSettings>(one).SkinIndex; };
    for (const Entity one : people) {
        for (const Entity other : people) {
            const bool areNear = one != other && Distance(street.Position(one), street.Position(other)) < 20;
            EXPECT_FALSE(areNear && skin(one) == skin(other));
        }
    }
}

TEST(PeopleSpawner, FarStreetsMakeNoRoomForPeople) {
    Spawning street({.MinPedestrianCount = 1000, .MaxPedestrianPerNode = 10});
    street.Entities.Add<CulledEventTag>(street.Node({5000, 0, 0}));
    street.Spawner.Launch();
    EXPECT_EQ(street.People().size(), 20u);
    EXPECT_EQ(street.Entities.Single<FullPavements>().People, 20) << "the player is told";
}

TEST(PeopleSpawner, InViewPeopleOnlyComeOutOfDoors) {
    Spawning street({.MinPedestrianCount = 5});
    street.Spawner.Launch();
    street.BringIntoView();
    street.Spawner.Clear();
    street.Run(1);
    EXPECT_TRUE(street.People().empty());

    const Entity door = street.Node({0, 0, 9}, Type::House);
    street.Entities.Add<NodeCanSpawnInVisionTag>(door);
    street.Join(door, street.West);
    street.Run(0.01f);
    EXPECT_EQ(street.People().size(), 5u);
    for (const Entity person : street.People()) EXPECT_LT(Distance(street.Position(person), street.Position(door)), 0.1);
}

// It would be their death.
TEST(PeopleSpawner, NobodyAppearsUnderACar) {
    Spawning street({.MinPedestrianCount = 5});
    const Entity door = street.Node({0, 0, 9}, Type::House);
    street.Join(door, street.West);
    const Entity car = street.Car(street.Position(door));
    street.Run(0.01f);
    street.Spawner.Spawn(1, door);
    street.Run(0.01f);
    EXPECT_TRUE(street.People().empty());

    street.Entities.Destroy(car);
    street.Run(0.01f);
    street.Spawner.Spawn(1, door);
    street.Run(0.01f);
    EXPECT_EQ(street.People().size(), 1u);
}

// The next house may stand further out than its door.
TEST(PeopleSpawner, WhoComesOutOfADoorGoesOntoThePavementBeforeTurning) {
    Spawning street({});
    const Entity door = street.Node({0, 0, 0.9f}, Type::House);
    street.Lead(door, street.West);
    street.Spawner.Spawn(1, door);
    street.Run(0.01f);
    ASSERT_EQ(street.People().size(), 1u);
    const Entity person = street.People()[0];
    EXPECT_TRUE(street.RunUntil(5, [&] { return street.Aim(person) == street.East; }));
    EXPECT_LT(street.Position(person).z, 0.61f);
}

TEST(PeopleSpawner, WhoAppearsAtACrosswalkWaitsAtItsEnd) {
    Spawning street({.MinPedestrianCount = 10});
    const Entity light = street.Entities.Create(LightHandlerComponent{.State = LightState::Red});
    for (const Entity end : {street.West, street.East}) street.Entities.Set(end, NodeLightSettingsComponent{light, true, 0});
    street.Spawner.Launch();
    street.Run(3);
    for (const Entity person : street.People()) {
        EXPECT_EQ(street.State(person), ActionState::WaitForGreenLight);
        EXPECT_EQ(std::abs(street.Position(person).x - 50), 50);
    }
}

TEST(PeopleSpawner, ASeatIsPromisedOnce) {
    Spawning street({});
    const Entity bench = street.Node({0, 0, 9}, Type::Sit);
    street.Entities.Set(bench, NodeCapacityComponent{1, 1});
    street.Entities.Add<NodeHasCapacityOptionTag>(bench);
    street.Lead(bench, street.West);
    street.Spawner.Spawn(3, bench);
    street.Run(0.01f);
    EXPECT_EQ(street.People().size(), 3u);
    EXPECT_EQ(std::ranges::count(street.People(), bench, [&](Entity person) { return street.Aim(person); }), 1);
}

// Between the walkway and the houses.
TEST(PeopleSpawner, GroupsTalkOnlyWhereTalkingIsOnAndOutOfTheWay) {
    for (const bool isOn : {true, false}) {
        Spawning street({.MinPedestrianCount = 2}, [&](auto& on, auto&) { on.talkingSupport = isOn; });
        street.Config<TalkSpawnSettingsReference>(TalkSpawnSettings{1, 10, 50});
        const Entity door = street.Node({50, 0, 2}, Type::House);
        for (const Entity node : {street.West, street.East}) street.Lead(node, door);
        street.Spawner.Launch();
        street.Run(0.1f);
        const std::vector<Entity> pair = street.People();
        ASSERT_EQ(pair.size(), 2u);
        EXPECT_EQ(street.State(pair[0]) == ActionState::Talking, isOn);
        if (!isOn) continue;
        const Vec3 way = street.Position(pair[1]) - street.Position(pair[0]);
        EXPECT_NEAR(Length(way), 1.2, 0.45);
        EXPECT_NEAR((street.Position(pair[0]) + way / 2.0f).z, 0.6, 0.3);
        EXPECT_GT(Dot(street.Entities.Get<LocalTransform>(pair[0]).Forward(), Normalized(way)), 0.9);
        EXPECT_LT(Dot(street.Entities.Get<LocalTransform>(pair[1]).Forward(), Normalized(way)), -0.9);
    }
}

}  // namespace
}  // namespace city
