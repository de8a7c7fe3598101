/*
 * Checks when a lane counts as free: a car may cover it by standing there, or book it through its
 * capacity from far away. Both ways end in the same tag, which is read after the world has run
 * some frames. A last test compares the defaults of the road config authorings with those of the
 * records they create.
 */
#include "city/graph/RoadConfigAuthoring.h"
#include "city/graph/TrafficNodeCapacityUtils.h"
#include "city/graph/TrafficNodes.h"
#include "city/vehicles/Components.h"
#include "engine/entities/CommandBuffer.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

#include <gtest/gtest.h>

namespace city {
namespace {

struct LaneWorld {
    World world;
    // Refers into the world above, which therefore has to be declared first.
    EntityManager& entities = world.Entities();
    Entity lane;  // a parking place that looks north

    explicit LaneWorld(CalculateMethod method = CalculateMethod::HighAccuracy) {
        entities.Create(TrafficRoadOverlapConfigReference{MakeRecord(TrafficRoadOverlapConfig{.CalculateMethod = method})});
        lane = TrafficNodes::Create(entities, {500, 1, 0}, Identity, {.TrafficNodeType = TrafficNodeType::Parking});
        entities.Switch<CulledEventTag>(lane, false);
    }
    Entity Car(const Vec3& fromLane) {
        const Vec3 place = Vec3(500, 1, 0) + fromLane;
        // The place goes into both transforms, so the car has its world position before the first
        // frame.
        return entities.Create(CarTag(), BoundsComponent{.Size = {2, 1.5f, 4.5f}}, LocalTransform{.Position = place},
                               LocalToWorld{.Position = place});
    }
    bool IsFree() {
        // Frames have to run before the tag reflects cars that were just added, destroyed, linked
        // or unlinked. Each call therefore moves the world on by two.
        for (int frame = 0; frame < 2; ++frame) world.Frame();
        return entities.IsOn<TrafficNodeAvailableTag>(lane);
    }
};

TEST(TrafficNodeAvailability, CarsCoverTheLanesTheyStandOn) {
    struct {
        Vec3 Car;
        CalculateMethod Method;
        // Both reaches are 1.15 times the car's size: 2 * 1.15 = 2.3 and 4.5 * 1.15 = 5.175. At 3
        // m the lane is thus free beside the car but taken ahead of it, and 5.2 m ahead is just
        // out of reach. The low accuracy takes the lane even 3 m beside the car.
        bool IsFree;
    } const cases[] = {
        {{3, 0, 0}, CalculateMethod::HighAccuracy, true},    // beside it: reaches 2.3 m
        {{0, 0, 3}, CalculateMethod::HighAccuracy, false},   // ahead: reaches 5.175 m
        {{0, 0, -3}, CalculateMethod::HighAccuracy, false},  //
        {{0, 0, 0}, CalculateMethod::HighAccuracy, false},   // exactly on it
        {{0, 0, 5.2f}, CalculateMethod::HighAccuracy, true}, {{3, 0, 0}, CalculateMethod::LowAccuracy, false},
    };
    for (const auto& one : cases) {
        LaneWorld city(one.Method);
        // Asked before the car comes and again after it is gone, so that a taken lane can be put
        // down to this car.
        EXPECT_TRUE(city.IsFree());
        const Entity car = city.Car(one.Car);
        EXPECT_EQ(city.IsFree(), one.IsFree) << one.Car.x << " " << one.Car.z;
        city.entities.Destroy(car);
        EXPECT_TRUE(city.IsFree());
    }
}

TEST(TrafficNodeAvailability, AParkingPlaceHoldsOneCar) {
    LaneWorld city;
    const TrafficRoadConfig config = TrafficRoadConfigAuthoring().CreateConfigBlob();
    // Both cars stand far off the lane, so whatever takes it in this test is the booking and not
    // their bodies.
    const Entity first = city.Car({50, 0, 0}), second = city.Car({90, 0, 0});
    const auto arrive = [&](Entity car) {
        CommandBuffer commands(city.entities);
        const bool holds = TrafficNodeCapacityUtils::TryToLinkNode(city.entities, commands, config, car, city.lane);
        // Played before returning, so that the next arrival already finds what this one recorded.
        commands.Play();
        return holds;
    };

    EXPECT_FALSE(arrive(first)) << "an unlimited node books nothing";
    city.entities.Edit<TrafficNodeCapacityComponent>(city.lane).Capacity = 1;
    // The same car may arrive twice: it keeps its place and needs no second one, which a capacity
    // of 1 would not have.
    EXPECT_TRUE(arrive(first) && arrive(first));
    EXPECT_FALSE(arrive(second));
    EXPECT_FALSE(city.IsFree());
    EXPECT_EQ(city.entities.Get<TrafficNodeLinkedComponent>(first).LinkedPlace, city.lane);

    // Tells whether there was a booking to give back, hence true once and then false.
    EXPECT_TRUE(TrafficNodeCapacityUtils::UnlinkNode(city.entities.Edit<TrafficNodeCapacityComponent>(city.lane)));
    EXPECT_FALSE(TrafficNodeCapacityUtils::UnlinkNode(city.entities.Edit<TrafficNodeCapacityComponent>(city.lane)));
    EXPECT_TRUE(city.IsFree());
    EXPECT_TRUE(arrive(second));
}

TEST(RoadConfigs, DefaultsOfSettingsAreThoseOfTheirRecords) {
    // The defaults stand in two places, so a change to one has to be made in the other too.
    EXPECT_EQ(TrafficRoadConfigAuthoring().CreateConfigBlob(), TrafficRoadConfig());
    EXPECT_EQ(RoadStreamingConfigAuthoring().CreateConfigBlob(), RoadStreamingConfig());
}

}  // namespace
}  // namespace city
