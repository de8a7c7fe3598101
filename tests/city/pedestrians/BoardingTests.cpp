#include "city/core/EntityPools.h"
#include "city/transport/Components.h"
#include "tests/city/pedestrians/TestStreet.h"

#include <gtest/gtest.h>

namespace city {
namespace {

using Type = PedestrianNodeType;

// A station beside a walkway, and the lane of its stop 10 m to the left.
struct Stop : TestStreet {
    explicit Stop(int places, const Change& change = {}) : TestStreet(change) {
        Join(Walkway, Station);
        Entities.Add(Station, ComponentSet::Of<WaitQueueElement, WaitQueueComponent, NodeProcessWaitQueueTag>());
        Entities.Add(Station, NodeIdleComponent{40, 60});
        Entities.Add(Station, NodeLinkedTrafficNodeComponent{Lane});
        Entities.Set(Station, NodeCapacityComponent{places, places});
    }

    std::vector<Entity> Queue(int count) {
        std::vector<Entity> people;
        while (count-- > 0) people.push_back(Person(Walkway, Station));
        Run(4);
        return people;
    }
    // With a door on either side. Its passengers are still getting out.
    Entity Vehicle(float z, int seats) {
        const Entity vehicle = Car({-10, 0, z});
        Entities.Add(vehicle, CarCapacityComponent{10, seats});
        Entities.Add(vehicle, TrafficPublicExitSettingsComponent{.EnterExitDelayDuration = {1, 1}});
        Entities.Add<TrafficPublicExitCompleteTag>(vehicle);
        Entities.Switch<TrafficPublicExitCompleteTag>(vehicle, false);
        for (const float side : {-1.0f, 1.0f}) {
            const Vec3 at = Position(vehicle) + Right * side;
            const Entity door = Entities.Create(LocalTransform{at}, LocalToWorld{at}, VehicleLinkComponent{vehicle},
                                                NodeSettingsComponent{.NodeType = Type::TrafficPublicEntry});
            Entities.AddBuffer<VehicleEntryElement>(vehicle).Add({.EntryPointEntity = door, .RightSide = side > 0});
        }
        return vehicle;
    }
    void Halt(Entity vehicle) { Entities.Edit<TrafficNodeCapacityComponent>(Lane).CarEntity = vehicle; }
    size_t Waiting() const { return Entities.Get<WaitQueueElement>(Station).size(); }
    int Seats(Entity vehicle) const { return Entities.Get<CarCapacityComponent>(vehicle).AvailableCapacity; }

    const Entity Walkway = Node({5, 0, 0}), Station = Node(Zero, Type::TrafficPublicStopStation);
    const Entity Lane = Entities.Create(TrafficNodeCapacityComponent());
};

TEST(Stations, FiveWaitForThreeSeatsAndTwoComeBack) {
    Stop stop(-1, [](auto& on, auto&) { on.trafficParkingSupport = false; });
    const std::vector<Entity> people = stop.Queue(5);
    const Entity bus = stop.Vehicle(0, 3);
    const auto walking = [&] {
        return std::ranges::count_if(people, [&](Entity person) { return stop.State(person) != ActionState::Idle; });
    };
    stop.Halt(bus);
    stop.Run(5);
    EXPECT_EQ(walking(), 0);

    stop.Entities.Switch<TrafficPublicExitCompleteTag>(bus, true);
    for (const int sent : {1, 2, 3, 4, 5}) {
        stop.Run(sent == 1 ? 0.5f : 1);
        EXPECT_EQ(walking(), sent);
    }
    EXPECT_EQ(stop.Waiting(), 5u) << "with an empty queue, the bus would leave before they are at its door";
    stop.Run(16);
    EXPECT_EQ(stop.Seats(bus), 0);
    EXPECT_EQ(std::ranges::count_if(people, [&](Entity person) { return stop.Entities.Exists(person); }), 2);
    EXPECT_EQ(stop.Waiting(), 2u);
    EXPECT_EQ(stop.Entities.Get<WaitQueueComponent>(stop.Station).ActivatedCount, 0);
}

TEST(Stations, WhoFindsNoPlaceWalksOnAndWhoLeavesGivesTheirsBack) {
    Stop stop(2);
    const auto freePlaces = [&] { return stop.Entities.Get<NodeCapacityComponent>(stop.Station).CurrentCount; };
    std::vector<Entity> people = stop.Queue(3);
    const auto turnedAway = std::ranges::find(people, stop.Walkway, [&](Entity person) { return stop.Aim(person); });
    ASSERT_NE(turnedAway, people.end());
    stop.Entities.Destroy(*turnedAway);
    people.erase(turnedAway);
    EXPECT_EQ(freePlaces(), 0);

    stop.Entities.Destroy(people[0]);
    stop.Run(0.1f);
    EXPECT_EQ(freePlaces(), 1);
    EXPECT_FALSE(stop.Entities.Exists(people[0]));
    EXPECT_TRUE(stop.RunUntil(60, [&] { return freePlaces() == 2 && stop.Aim(people[1]) == stop.Walkway; }));
}

TEST(Stations, PeopleGetAwayFromOneThatWasUnloaded) {
    Stop stop(-1);
    const Entity person = stop.Person(stop.Walkway, stop.Station);
    ASSERT_TRUE(stop.RunUntil(5, [&] { return stop.Entities.Has<ProcessEnterTrafficStationNodeTag>(person); }));
    stop.Entities.Destroy(stop.Station);
    EXPECT_TRUE(stop.RunUntil(5, [&] { return stop.Position(person).x > 3; }));
}

TEST(Stations, PeopleTakeTheNearestWagonWithASeat) {
    Stop stop(-1);
    stop.Queue(1);
    const Entity head = stop.Vehicle(12, 1), free = stop.Vehicle(6, 1), full = stop.Vehicle(0, 0);
    for (const Entity wagon : {free, full}) stop.Entities.AddBuffer<TrafficWagonElement>(head).Add({.Entity = wagon});
    stop.Entities.Switch<TrafficPublicExitCompleteTag>(free, true);
    stop.Halt(head);
    EXPECT_TRUE(stop.RunUntil(15, [&] { return stop.Seats(free) == 0; }));
}

TEST(Stations, NobodyBoardsAVehicleThatHasMovedOff) {
    Stop stop(-1);
    const Entity person = stop.Queue(1).front(), bus = stop.Vehicle(0, 1);
    stop.Entities.Switch<TrafficPublicExitCompleteTag>(bus, true);
    stop.Halt(bus);
    stop.Run(1);
    stop.Halt({});
    stop.Entities.Edit<LocalTransform>(stop.Aim(person)).Position.z += 0.3f;
    EXPECT_TRUE(stop.RunUntil(20, [&] { return stop.Waiting() == 1; }));
    EXPECT_EQ(stop.Seats(bus), 1);
}

TEST(ParkedCars, OfTwoWhoReachOneTogetherOneDrivesOff) {
    TestStreet street;
    const Entity walkway = street.Node({5, 0, 0}), door = street.Node(Zero, Type::CarParking), car = street.Car({-2, 0, 0});
    const Entity place = street.Entities.Create(TrafficNodeCapacityComponent{0, door, car});
    street.Join(walkway, door);
    street.Entities.Add(door, NodeLinkedTrafficNodeComponent{place});
    street.Entities.Set(door, NodeCapacityComponent{1, 1});
    const Entity first = street.Person(walkway, door), second = street.Entities.Copy(first);

    street.Run(4);
    EXPECT_FALSE(street.Entities.Exists(first));
    EXPECT_EQ(street.Aim(second), walkway);
    EXPECT_TRUE(street.Entities.Has<ParkingDriverRequestTag>(car));
    EXPECT_EQ(street.Entities.Get<TrafficNodeCapacityComponent>(place).Capacity, 1);
    EXPECT_FALSE(street.Entities.Get<NodeCapacityComponent>(door).IsAvailable());
}

}  // namespace
}  // namespace city
