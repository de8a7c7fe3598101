#include "bench/Compare.h"
#include "city/core/CullPhysics.h"
#include "city/run/CityRun.h"
#include "city/traffic/Components.h"
#include "engine/entities/World.h"

// What bodies cost in a city of 20,000 cars, about 1,000 of them in view. A frame is one fixed step. Compare the rows with that
// of "bodies:0", which has none; 1 are simple, 2 sprung.
namespace city {
namespace {

constexpr float Step = 0.02f;
constexpr int Turns = 9;

void TrafficBodies(benchmark::State& state) {
    CityRun city({.Roads = {.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200},
                  .Cars = 20000,
                  .LivingDistance = 10000,
                  .VisibleDistance = 870,
                  .Bodies = static_cast<CarBodies>(state.range(0))});
    city.Start();
    const Vec3 middle = city.CullPoint();
    const auto lookTo = [&](int side) { city.SetCullPoint(middle + Right * (side % 2 ? 1000.0f : -1000.0f)); };
    lookTo(0);
    city.Run(20, Step);
    World::Default().Times();

    std::vector<double> steps;
    for (auto _ : state) state.SetIterationTime(steps.emplace_back(Seconds([&] { city.Frame(Step); })));
    fmt::print("{}\n", World::Default().Times());
    const int bodies = LiveBodies<On<TrafficTag>>(city.Entities()).Count();

    // All bodies are parked, and as many others come to life. That happens in the frame after the camera has turned.
    std::vector<double> turns;
    for (int side = 1; side <= Turns; ++side) {
        lookTo(side);
        double& longest = turns.emplace_back();
        World::Default().Times();
        for (int frame = 0; frame < 4; ++frame) longest = std::max(longest, Seconds([&] { city.Frame(Step); }));
        if (side == Turns) fmt::print("The four frames of a turn:\n{}\n", World::Default().Times());
        city.Run(0.5, Step);
    }
    const auto median = [](std::vector<double>& times) { return std::ranges::sort(times), times[times.size() / 2] * 1000; };
    state.SetLabel(fmt::format("{} bodies, a step {:.2f} ms, turning round {:.2f} ms", bodies, median(steps), median(turns)));
}
BENCHMARK(TrafficBodies)->ArgName("bodies")->DenseRange(0, 2)->Iterations(300)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
