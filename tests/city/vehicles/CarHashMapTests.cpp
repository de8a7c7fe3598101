/*
 * These tests fill a world with bare car entities, let a frame run so that the map of cars is
 * rebuilt, and then ask that map who is near a point. Near collects what the map reports in the
 * order in which it comes, so the expected lists check order and repeats as well as membership. A
 * change to the entities shows in the map only after the next frame.
 */
#include "city/vehicles/CarHashMap.h"

#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

#include <gtest/gtest.h>

namespace city {
namespace {

struct CarHashMapTest : testing::Test {
    World world;

    Entity Car(const Vec3& position) {
        return world.Entities().Create(CarTag(), BoundsComponent{.Size = {2, 1, 4}}, LocalTransform{.Position = position},
                                       LocalToWorld{.Position = position});
    }
    // The callback answers false for each car to let the search go on.
    std::vector<Entity> Near(const Vec3& position, float reach) {
        std::vector<Entity> found;
        world.Entities().Single<CarHashMap>().Cars->Near(position, reach, [&](const CarHashEntityComponent& car) {
            found.push_back(car.Entity);
            return false;
        });
        return found;
    }
};

TEST_F(CarHashMapTest, FindsCarsAround) {
    const Entity bridge = Car({5, 20, 5}), street = Car({5, 0, 5}), beside = Car({-4, 0, 5}), border = Car({10, 0, 5});
    const Entity faraway = Car({2565, 0, 5});  // in the same bucket as the first two
    world.Frame();
    // Both cars are 1 away along x and along z, thus 1.41 in a straight line, and still count: the
    // reach is no radius of a circle.
    EXPECT_EQ(Near({6, 0, 6}, 1), (std::vector{bridge, street}));  // whatever their height, in their order
    // The car at -4 is exactly 10 away along x and is included.
    EXPECT_EQ(Near({6, 0, 6}, 10), (std::vector{beside, bridge, street, border}));
    EXPECT_EQ(Near({12, 0, 6}, 2), std::vector{border});
    EXPECT_EQ(Near({2565, 0, 5}, 50), std::vector{faraway});
    EXPECT_EQ(Near({1000, 0, 5}, 1e6f).size(), 5);
    // Coordinates too large for a cell, or not a number, must give an empty answer.
    EXPECT_TRUE(Near({1e12f, 0, NAN}, 10).empty());

    const Entity gone[] = {bridge, street, beside, border, faraway};
    world.Entities().Destroy(gone);
    world.Frame();
    EXPECT_TRUE(world.Entities().Single<CarHashMap>().Cars->IsEmpty());
}

TEST_F(CarHashMapTest, FindsEachOfThousandsOnce) {
    std::vector<Entity> cars;
    // Rows hold 70 cars, 37 apart along x and 41 along z. Car 71 stands at (-963, -959) and is
    // sought from (-953, -969), so its nearest neighbours are 27 and 31 away on one axis, beyond
    // the reach of 12.
    for (int i = 0; i < 5000; ++i) cars.push_back(Car({i % 70 * 37.0f - 1000, 0, i / 70 * 41.0f - 1000}));
    world.Frame();
    for (int i = 0; i < 5000; ++i)
        ASSERT_EQ(Near({i % 70 * 37.0f - 990, 0, i / 70 * 41.0f - 1010}, 12), std::vector{cars[i]}) << i;
}

TEST_F(CarHashMapTest, KnowsWhatACarHas) {
    const Entity plain = Car({0, 0, 0}), full = Car({50, 0, 0});
    world.Entities().Add(full, CarModelComponent{.Value = 3});
    world.Entities().Add(full, VelocityComponent{.Value = {0, 0, 9}});
    world.Entities().Add(full, HealthComponent(12));
    world.Entities().Add(full, FactionTypeComponent{.Value = FactionType{2}});
    world.Frame();
    const auto at = [&](float x) {
        CarHashEntityComponent found;
        // Answering true ends the search at the first car. If none is near, the entry keeps its
        // defaults, and the check of the entity would notice.
        world.Entities().Single<CarHashMap>().Cars->Near({x, 0, 0}, 1, [&](const auto& car) { return found = car, true; });
        return found;
    };
    EXPECT_EQ(at(0).Entity, plain);
    EXPECT_EQ(std::tuple(at(0).CarModel, at(0).Health, at(0).FactionType), std::tuple(-1, -1, FactionType::All));
    EXPECT_EQ(std::tuple(at(50).CarModel, at(50).Health, at(50).FactionType), std::tuple(3, 12, FactionType{2}));
    EXPECT_EQ(at(50).Velocity, Vec3(0, 0, 9));
}

}  // namespace
}  // namespace city
