#include "engine/entities/System.h"
#include "engine/entities/World.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

// What a car has: records and switches.
struct Fuel {
    float Litres = 0;
};
struct EngineRunning : Switchable {};

// The rule, a plain function.
float Burn(float litres, float seconds) { return std::max(0.0f, litres - 0.5f * seconds); }

// The system brings the two together, for all cars that have fuel and run.
struct FuelSystem : System {
    Query<Fuel, Touch<EngineRunning>, On<EngineRunning>> cars_{Required};

    void OnUpdate() override {
        cars_.Parallel([seconds = Time().Delta](Fuel& fuel, Touch<EngineRunning> running) {
            fuel.Litres = Burn(fuel.Litres, seconds);
            if (fuel.Litres == 0) running.Switch(false);
        });
    }
};
SYSTEM(FuelSystem).In<SimulationPhase>();

TEST(FuelSystem, StopsTheEngineOfAnEmptyCar) {
    World world;
    world.CreateSystem<FuelSystem>();
    const Entity full = world.Entities().Create(Fuel{40}, EngineRunning{});
    const Entity nearlyEmpty = world.Entities().Create(Fuel{0.1f}, EngineRunning{});

    for (int frame = 0; frame < 60; ++frame) world.Frame();

    EXPECT_TRUE(world.Entities().IsOn<EngineRunning>(full));
    EXPECT_FALSE(world.Entities().IsOn<EngineRunning>(nearlyEmpty));
}

}  // namespace
}  // namespace engine
