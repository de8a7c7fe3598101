#include "game/generator/ShoveTraffic.h"
#include "game/generator/streets/traffic/WaypointTraffic.h"
#include "tests/game/vehicles/Garage.h"

#include <gtest/gtest.h>

namespace game {
namespace {

std::span<const WaypointCar> Traffic() { return Car().Place()->FindAll<WaypointTraffic>().front()->Cars(); }

// Metres by which a car of the traffic stands in the player's.
float DeepestInside() {
    float deepest = 0;
    for (const WaypointCar& each : Traffic()) {
        if (!each.IsDriving()) continue;
        const Vec3 seen = glm::abs(each.Object->ToLocal(Car().Owner().Position()));
        deepest = std::max(deepest, std::min((each.Shape.Length + 4.5f) / 2 - seen.z, (each.Shape.Width + 1.8f) / 2 - seen.x));
    }
    return deepest;
}

// Ann sees other cars than Bob, and drives as if his were not there.
TEST(Traffic, MakesWayForACarThatSomebodyElseDrives) {
    TestWorld world;
    TestPeer &ann = world.Join(1), &bob = world.Join(2);
    world.Server.Do([] { PutAtDoor(1); });
    ann.Do([] { AskFor(0); });
    world.Run(5);
    for (int meeting = 0; meeting < 3; ++meeting) {
        const auto [place, rotation] = bob.Do([] {
            const SceneObject& ahead = *std::ranges::max_element(Traffic(), {}, &WaypointCar::Speed)->Object;
            return std::pair(ahead.Position() - ahead.Forward() * 25.0f + Up * 0.1f, ahead.Rotation());
        });
        world.Server.Do([&] { Car().Owner().Get<NetworkTransform>()->Teleport(place, rotation); });
        world.Run(0.2f);
        for (int frame = 0; frame < 150; ++frame) {
            ann.Do([&] { Car().Owner().Get<RigidBody>()->SetVelocity(rotation * Forward * 18.0f); });
            world.Frame();
            ASSERT_LT(bob.Do(DeepestInside), 0.7f) << meeting << " " << frame;
        }
    }
}

// It stands because of her, and finds back to its lane once she lets go.
TEST(Traffic, RollsBeforeWhoeverPushesItAndDrivesOnAfterwards) {
    TestWorld world;
    TestPeer& ann = world.Join(1);
    world.Server.Do([] { PutAtDoor(1); });
    ann.Do([] { AskFor(0); });
    world.Run(5);
    const WaypointCar* van = nullptr;
    const auto [place, rotation] = ann.Do([&] {
        const auto speedOfVan = [](const WaypointCar& car) {
            return car.Shape.Height > 2 && car.Shape.Length < 7 ? car.Speed : -1;
        };
        van = &*std::ranges::max_element(Traffic(), {}, speedOfVan);
        const SceneObject& object = *van->Object;
        return std::pair(object.Position() + object.Forward() * 12.0f + Up * 0.1f, object.Rotation() * AngleAxis(180, Up));
    });
    world.Server.Do([&] { Car().Owner().Get<NetworkTransform>()->Teleport(place, rotation); });
    world.Run(1.5f);
    const Vec3 before = ann.Do([&] { return van->Object->Position(); });
    ann.Do([] { Input::Current().Press(Key::W); });
    world.Run(5);
    EXPECT_GT(ann.Do([&] { return Dot(van->Object->Position() - before, rotation * Forward); }), 1.5f);
    EXPECT_TRUE(ann.Do([&] { return van->IsAstray; }));
    ann.Do([] { Input::Current().Release(Key::W); });
    world.Server.Do([] { PutOnTrack(); });
    world.Run(15);
    EXPECT_FALSE(ann.Do([&] { return van->IsAstray; }));
}

TEST(Traffic, GivesWayMoreSlowlyTheHeavierItIs) {
    TestWorld world;
    TestPeer& ann = world.Join(1);
    world.Run(5);
    ann.Do([] {
        float cars = 0, lorries = 0;  // the fastest of each kind, m/s
        for (const WaypointCar& each : Traffic()) {
            const Vec3 side = -each.Object->Right();
            float& fastest = each.Shape.Length > 8 ? lorries : cars;
            for (int step = 0; step < 100 && each.IsDriving(); ++step)
                fastest = std::max(fastest, Length(ShoveTraffic(*each.Object, {each.Object->Position() + side, -side, 0.02f})));
        }
        EXPECT_GT(cars, 1);
        EXPECT_GT(lorries, 0.2f);
        EXPECT_LT(lorries, cars / 2);
    });
}

// It neither flies away nor spins on the spot.
TEST(Traffic, LurchesWhenSomebodyRunsIntoIt) {
    TestWorld world;
    TestPeer& ann = world.Join(1);
    world.Run(5);
    std::vector<std::pair<const WaypointCar*, RigidTransform>> struck;
    ann.Do([&] {
        for (const WaypointCar& each : Traffic()) {
            if (!each.IsDriving()) continue;
            const SceneObject& object = *each.Object;
            const Vec3 corner = object.Position() + object.Forward() * each.Shape.Front;
            ShoveTraffic(object, {.Point = corner, .Way = object.Right(), .Seconds = 0.02f, .Speed = 30});
            struck.emplace_back(&each, RigidTransform{object.Position(), object.Rotation()});
        }
    });
    world.Run(1);
    ann.Do([&] {
        float furthest = 0;
        for (const auto& [car, before] : struck) {
            furthest = std::max(furthest, Distance(car->Object->Position(), before.Position));
            EXPECT_GT(Dot(car->Object->Forward(), before.Rotation * Forward), 0.9f);
        }
        EXPECT_GT(furthest, 0.5f);
        EXPECT_LT(furthest, 3);
    });
}

}  // namespace
}  // namespace game
