#include "game/generator/CityGate.h"
#include "game/rig/ThirdPersonController.h"
#include "tests/game/vehicles/Garage.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// Whoever has come down in the country, in the river or in the sea gets back into the city. Nobody walks into the water.
TEST(WayHome, LeadsThroughEveryKindOfGate) {
    TestWorld world;
    TestPeer& ann = world.Join(1);
    const auto gates = [] { return Me().Place()->FindAll<CityGate>(); };
    std::map<std::pair<int, int>, size_t> kinds;  // by the ground before them
    ann.Do([&] {
        for (size_t i = 0; const CityGate* gate : gates())
            kinds.try_emplace({std::lround(gate->size.x * 10), std::lround(gate->size.z * 10)}, i++);
    });
    EXPECT_GE(kinds.size(), 4U);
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
    for (const auto& [kind, number] : kinds) {
        const bool isOnlyIn = ann.Do([&] { return gates().at(number)->center.x < 0; });
        EXPECT_GT(walk(number, -1.5f), 0.5f) << kind.first << " " << kind.second;
        world.Run(1);
        EXPECT_EQ(walk(number, 1.5f) > 0, isOnlyIn) << kind.first << " " << kind.second;
    }
}

}  // namespace
}  // namespace game
