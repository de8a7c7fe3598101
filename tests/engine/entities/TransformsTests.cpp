/*
 * Checks that world places follow from local ones through chains of parents, and that only real
 * movement counts as a change. The fixture creates entities with both transforms; the tests link
 * or edit them, and a world frame then brings LocalToWorld up to date.
 */
#include "engine/entities/Transforms.h"

#include "engine/entities/System.h"
#include "engine/entities/World.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

const Quat RightTurn = AngleAxis(90, Up);  // takes forward to right

class TransformsTest : public ::testing::Test {
protected:
    Entity Place(const Vec3& position, const Quat& rotation = Identity, float scale = 1) {
        return entities_.Create(LocalTransform{position, rotation, scale}, LocalToWorld{});
    }
    void ExpectAt(Entity entity, const Vec3& position, const Vec3& forward) {
        const LocalToWorld& place = entities_.Get<LocalToWorld>(entity);
        EXPECT_LT(Distance(place.Position, position), 1e-4f)
            << place.Position.x << " " << place.Position.y << " " << place.Position.z;
        EXPECT_LT(Distance(place.Forward(), forward), 1e-4f);
    }
    World world_;
    // Bound to world_, so it must stay declared after it.
    EntityManager& entities_ = world_.Entities();
};

TEST_F(TransformsTest, ChildrenFollowTheirParents) {
    const Entity train = Place({10, 0, 0}, RightTurn);
    // Five behind a train facing right is x = 10 - 5 = 5. Two right turns face the wagon
    // backwards, and its scale doubles the wheel's offset: x = 5 - 2 * 1 = 3.
    const Entity wagon = Place({0, 0, -5}, RightTurn, 2);
    const Entity wheel = Place({1, 0, 0});
    entities_.Add(wagon, Parent{train});
    entities_.Add(wheel, Parent{wagon});
    world_.Frame();
    ExpectAt(train, {10, 0, 0}, Right);
    ExpectAt(wagon, {5, 0, 0}, -Forward);
    ExpectAt(wheel, {3, 0, 0}, -Forward);

    entities_.Edit<LocalTransform>(train).Position.y = 7;
    world_.Frame();
    ExpectAt(wheel, {3, 7, 0}, -Forward);

    entities_.Destroy(train);
    world_.Frame();
    ExpectAt(wagon, {0, 0, -5}, Right);

    // No place is expected here; the frame only has to come to an end.
    entities_.Add(wagon, Parent{wheel});  // a circle
    world_.Frame();
}

struct WatchSystem : System {
    Query<const LocalToWorld, Changed<LocalToWorld>> moved_;
    int Moved = 0;
    void OnUpdate() override { Moved = moved_.Count(); }
};
SYSTEM(WatchSystem).In<LateSimulationPhase>();

TEST_F(TransformsTest, WhatStandsStillDoesNotCountAsChanged) {
    const auto* watch = world_.CreateSystem<WatchSystem>();
    const Entity car = Place({1, 2, 3});
    entities_.Add(Place({1, 0, 0}), Parent{car});
    world_.Frame();
    EXPECT_EQ(watch->Moved, 2);
    world_.Frame();
    EXPECT_EQ(watch->Moved, 0);
    // One edit counts twice, because the child's world place moves along with the car.
    entities_.Edit<LocalTransform>(car).Position.x = 2;
    world_.Frame();
    EXPECT_EQ(watch->Moved, 2);
}

}  // namespace
}  // namespace engine
