/*
 * A small city without cars is run, a heavy body is sent against a bench, and the seats there are
 * watched through the nodes that offer them. They must be withdrawn once the bench is pushed away
 * and come back when it has been put in its place out of sight. The bench is chosen at run time,
 * because the body needs free space beside it.
 */
#include "city/core/CullComponents.h"
#include "city/graph/Components.h"
#include "city/pedestrians/Components.h"
#include "city/props/Components.h"
#include "city/run/CityRun.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/Components.h"
#include "engine/physics/PhysicsWorld.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(Benches, GiveWayToACarAndAreOfferedAgainOnceTheyStand) {
    CityRun city({.Roads = {.Columns = 3, .Rows = 3}, .Cars = 0, .People = 10, .VisibleDistance = 300});
    ASSERT_TRUE(city.Start());
    city.Run(0.2);
    EntityManager& entities = city.Entities();
    constexpr Vec3 Hull{0.6f, 1.2f, 1.8f};  // narrow: most benches stand at a wall
    const auto isClearBeside = [&](Entity bench) {
        const LocalTransform& at = entities.Get<LocalTransform>(bench);
        const Vec3 middle = at.Position + Up * 0.8f, aside = at.Right();
        // The box is swept from 2.5 m to 1.9 m beside the bench. At 1.8 long it covers the ground
        // from 3.4 m to 1.0 m, including the spot where the body will start.
        return !PhysicsWorld::Of(World::Default())
                    .CastShape(PhysicsShape::Box(Hull), LookRotation(aside), middle - aside * 2.5f, middle - aside * 1.9f);
    };
    const std::vector<Entity> benches = Query<On<PropSeatsComponent>>(entities).Snapshot();
    const auto found = std::ranges::find_if(benches, isClearBeside);
    ASSERT_NE(found, benches.end());
    const Entity bench = *found;
    const Vec3 node = entities.Get<PropSeatsComponent>(bench).Node;
    const auto isOffered = [&] {
        bool isFree = false;
        Query<const NodeSeatSettingsComponent, const NodeCapacityComponent>(entities).Each(
            [&](const NodeSeatSettingsComponent& seats, const NodeCapacityComponent& places) {
                // Seats are matched to the bench by position, and one free place is enough.
                isFree |= Distance(seats.InitialPosition, node) < 0.1f && places.IsAvailable();
            });
        return isFree;
    };
    EXPECT_TRUE(isOffered());

    // Something of a car's length and weight slides along it at 30 km/h.
    const LocalTransform placed = entities.Get<LocalTransform>(bench);
    // The box is lifted by half its height of 1.2, so that it stands on the ground.
    const BodyCollider hull{PhysicsShape::Box(Hull, {{0, 0.6f, 0}}), {CollisionCategories::Cars}, 0.3f};
    entities.Create(LocalTransform{placed.Position - placed.Right() * 2.5f, LookRotation(placed.Right())}, PhysicsWorldIndex{},
                    hull, BodyVelocity{placed.Right() * 8.0f}, MassOf(hull.Shape, 1500));
    city.Run(0.5);
    EXPECT_GT(Distance(entities.Get<LocalTransform>(bench).Position, placed.Position), 0.5f);
    EXPECT_FALSE(isOffered());

    // From 600 up the bench is beyond the visible distance of 300, so it can be put back unseen,
    // exactly where it was.
    city.SetCullPoint({0, 600, 0});
    city.Run(0.1, 0.02f);
    EXPECT_TRUE(isOffered());
    EXPECT_EQ(entities.Get<LocalTransform>(bench).Position, placed.Position);
}

}  // namespace
}  // namespace city
