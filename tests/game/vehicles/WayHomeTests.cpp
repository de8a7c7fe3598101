#include "engine/physics/Colliders.h"
#include "game/generator/CityGate.h"
#include "game/rig/ThirdPersonController.h"
#include "game/vehicles/VehicleMeshesDeformation.h"
#include "tests/game/vehicles/Garage.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// Whoever has come down in the country gets back into the city.
TEST(WayHome, LeadsThroughEveryKindOfGate) {
    TestWorld world;
    TestPeer& ann = world.Join(1);
    const auto gates = [] { return Me().Place()->FindAll<CityGate>(); };
    std::map<float, size_t> kinds;  // by their width
    ann.Do([&] {
        for (size_t i = 0; const CityGate* gate : gates()) kinds.try_emplace(gate->size.z, i++);
    });
    EXPECT_GE(kinds.size(), 2U);
    // Metres inwards from the gate where somebody ends who has walked towards it.
    const auto walk = [&](size_t number, float from) {
        world.Server.Do([&] {
            const SceneObject& gate = PlayerNumber(1).Place()->FindAll<CityGate>().at(number)->Owner();
            PlayerNumber(1).Owner().Get<NetworkTransform>()->Teleport(gate.ToWorld({from, 0, 0}), Identity);
        });
        world.Run(0.2f);
        ann.Do([&] {
            const float inwards = gates().at(number)->Owner().EulerAngles().y + 90;
            Me().Owner().Get<ThirdPersonController>()->LookAlong(from < 0 ? inwards : inwards + 180);
            Input::Current().Press(Key::W);
        });
        world.Run(3);
        ann.Do([] { Input::Current().ReleaseAll(); });
        return ann.Do([&] { return gates().at(number)->Owner().ToLocal(Me().Owner().Position()).x; });
    };
    for (const auto& [width, number] : kinds) {
        EXPECT_GT(walk(number, -1.5f), 0.5f) << width;
        world.Run(1);
        EXPECT_LT(walk(number, 1.5f), 0) << width;
    }
}

// The middle of the nearest stretch of the river.
Vec3 PlaceInWater() {
    std::vector<Vec3> places;
    for (const SceneObject* water : Me().Place()->FindAllWithTag("Water"))
        places.push_back(Flat(water->ToWorld(water->Get<BoxCollider>()->Center())));
    return *std::ranges::min_element(places, {}, [](const Vec3& place) { return Distance(place, Me().Owner().Position()); });
}

TEST(Water, CarriesNeitherPeopleNorVehicles) {
    TestWorld world;
    TestPeer &ann = world.Join(1), &bob = world.Join(2);
    const Vec3 water = ann.Do(PlaceInWater);
    const auto put = [](const SceneObject& object, const Vec3& at) { object.Get<NetworkTransform>()->Teleport(at, Identity); };
    const Vec3 stood = ann.Do([] { return PlaceOf(1); });
    world.Server.Do([&] { put(PlayerNumber(1).Owner(), water); });
    world.Run(1);
    for (TestPeer* peer : {&world.Server, &ann, &bob}) EXPECT_LT(Distance(peer->Do([] { return PlaceOf(1); }), stood), 0.5f);

    constexpr Vec3 Meadow{0, 0, 700}, Runway{41, 0, 14};
    for (const auto& [vehicle, land] : {std::pair(0, Meadow), std::pair(3, Runway)}) {  // a car and the aeroplane
        SCOPED_TRACE(vehicle);
        const auto place = [&] { return Car(vehicle).Owner().Position() - Car(vehicle).Place()->Origin(); };
        const auto* dents = world.Server.Do([&] { return Car(vehicle).Owner().Get<VehicleMeshesDeformation>(); });
        const Vec3 home = bob.Do(place);
        world.Server.Do([&] { PutAtDoor(1, 0, vehicle); });
        world.Run(0.3f);
        ann.Do([&] { AskFor(0, vehicle); });
        world.Run(1.5f);
        ASSERT_TRUE(ann.Do([] { return Person(1).IsInVehicle(); }));
        world.Server.Do([&] { put(Car(vehicle).Owner(), Meadow + Car(vehicle).Place()->Origin()); });
        world.Run(0.5f);
        world.Server.Do([&] {
            if (dents) Car().Owner().Get<VehicleMeshesDeformation>()->CmdDent({Forward * 2.3f, -Forward * 12.0f});
            put(Car(vehicle).Owner(), water);
        });
        ann.Do([&] { Car(vehicle).Owner().Get<RigidBody>()->SetVelocity(Forward * 10.0f); });
        world.Run(3);
        for (TestPeer* peer : {&world.Server, &ann, &bob}) {
            EXPECT_LT(Distance(peer->Do(place), home), 9) << "or beside who stands there";
            EXPECT_LT(Distance(peer->Do([] { return PlaceOf(1); }), land), 5) << "where she was last on the ground";
        }
        EXPECT_FALSE(ann.Do([] { return Person(1).IsInVehicle() || *HealthOf(1).isDeath; }));
        EXPECT_TRUE(!dents || dents->dents->empty());
    }
}

TEST(Water, LiesBehindAWallOutsideTheCityToo) {
    constexpr Vec3 Bank{35, 0, 260}, Quay{56, 0, 260};
    TestWorld world;
    TestPeer& ann = world.Join(1);
    world.Server.Do([] { PutAtDoor(1); });
    world.Run(0.3f);
    ann.Do([] { AskFor(); });
    world.Run(1.5f);
    world.Server.Do(
        [&] { Car().Owner().Get<NetworkTransform>()->Teleport(Car().Place()->Origin() + Bank, AngleAxis(90, Up)); });
    ann.Do([] { Input::Current().Press(Key::W); });
    float farthest = 0;
    for (int moment = 0; moment < 50; ++moment) {
        world.Run(0.1f);
        farthest = std::max(farthest, ann.Do([] { return Car().Owner().Position().x; }));
    }
    EXPECT_GT(farthest, Bank.x + 10);
    EXPECT_LT(farthest, Quay.x);
}

}  // namespace
}  // namespace game
