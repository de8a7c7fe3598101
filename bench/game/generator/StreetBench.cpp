// What the cars of a generated city cost, and what happens to them in twenty minutes.
#include "tests/game/generator/streets/StreetCity.h"

#include <benchmark/benchmark.h>

namespace game {
namespace {

void DriveCars(benchmark::State& state) {
    StreetCity city;
    city.Gen.gridX = 7, city.Gen.gridZ = 6;
    city.Generate(static_cast<int>(state.range(0)));
    for (int frame = 0; frame < 600; ++frame) city.Stage.Frame();
    for (auto _ : state) city.Traffic().OnFrame();
}
BENCHMARK(DriveCars)->Arg(100)->Arg(300)->UseRealTime()->Unit(benchmark::kMillisecond);

void TwentyMinutes(benchmark::State& state) {
    constexpr float Frame = 1 / 30.0f;
    for (auto _ : state) {
        StreetCity city;
        city.Gen.seed = static_cast<int>(state.range(0));
        city.Generate(/*cars=*/200);
        WaypointTrafficFigures figures;
        for (float time = 0; time < 20 * 60; time += Frame) {
            city.Stage.Frame(Frame);
            figures.Count(city.Traffic(), Frame);
        }
        state.counters = {{"overlaps", figures.Overlaps},
                          {"red_light_runs", figures.RedLightRuns},
                          {"longest_standing_s", figures.LongestStanding},
                          {"mean_speed", figures.Driven / 200 / (20 * 60)}};
    }
}
BENCHMARK(TwentyMinutes)->Arg(1)->Arg(2)->Arg(3)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace game
