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

TEST(Traffic, SlidesAsideForWhoeverPushesIt) {
    TestWorld world;
    TestPeer& ann = world.Join(1);
    world.Server.Do([] { PutAtDoor(1); });
    ann.Do([] { AskFor(0); });
    world.Run(5);
    const SceneObject* taxi = nullptr;
    const auto [place, rotation] = ann.Do([&] {
        taxi = std::ranges::max_element(Traffic(), {}, &WaypointCar::Speed)->Object.Get();
        return std::pair(taxi->Position() + taxi->Forward() * 12.0f + Up * 0.1f, taxi->Rotation() * AngleAxis(180, Up));
    });
    world.Server.Do([&] { Car().Owner().Get<NetworkTransform>()->Teleport(place, rotation); });
    const auto isAhead = [&] { return ann.Do([&] { return taxi->ToLocal(Car().Owner().Position()).z > 0; }); };
    world.Run(1.5f);
    EXPECT_TRUE(isAhead());
    ann.Do([] { Input::Current().Press(Key::W); });
    world.Run(5);
    EXPECT_FALSE(isAhead()) << "she has got past it";
}

TEST(Traffic, HardlySlidesAsideIfItIsALorry) {
    TestWorld world;
    TestPeer& ann = world.Join(1);
    world.Run(5);
    ann.Do([] {
        float cars = 0, lorries = 0;  // the fastest of each kind, m/s
        for (const WaypointCar& each : Traffic()) {
            if (!each.IsDriving()) continue;
            const Vec3 beside = each.Object->Position() - each.Object->Right() * 3.0f;
            float& fastest = each.Shape.Length > 8 ? lorries : cars;
            fastest = std::max(fastest, Length(ShoveTraffic(*each.Object, beside, 0.02f)));
        }
        EXPECT_GT(cars, 1);
        EXPECT_GT(lorries, 0) << "none is there";
        EXPECT_LT(lorries, 0.2f);
    });
}

}  // namespace
}  // namespace game
