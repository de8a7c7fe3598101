#include "city/player/cars/NearestCar.h"

#include <benchmark/benchmark.h>

namespace city {
namespace {

// The player stands in an empty street, and that many cars drive elsewhere: from 100 m on, one every 8 m.
void NearestCarToTake(benchmark::State& state) {
    constexpr int Row = 200;
    std::vector<CarHashEntityComponent> cars(static_cast<size_t>(state.range(0)));
    for (size_t i = 0; i < cars.size(); ++i) {
        cars[i] = {.CarModel = 0,
                   .Position = {100 + 8 * static_cast<float>(i % Row), 0, 8 * static_cast<float>(i / Row)},
                   .BoundsSize = {1.8f, 1.5f, 4.6f}};
    }
    CarGrid grid;
    grid.File(cars);
    const auto isWanted = [](const CarHashEntityComponent& car) { return car.CarModel >= 0; };
    for (auto _ : state) benchmark::DoNotOptimize(FindNearestCar(grid, Zero, isWanted));
}
BENCHMARK(NearestCarToTake)->Arg(0)->Arg(100)->Arg(20000);

}  // namespace
}  // namespace city
