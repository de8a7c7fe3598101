#include "engine/base/Workers.h"
#include "tests/city/player/RandomRider.h"

#include <benchmark/benchmark.h>

namespace city {
namespace {

// An hour in the traffic of a small city, with random choices. It is read for its counters, which should be 0 but for km, ways
// and lanes. Arguments: the seed, and the number of cars.
void AnHourOfRandomChoices(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    for (auto _ : state) {
        const int seed = static_cast<int>(state.range(0)), cars = static_cast<int>(state.range(1));
        RandomRider rider({.Cars = cars, .People = 200, .Seed = seed}, static_cast<uint32_t>(seed));
        if (!rider.Start()) return state.SkipWithError("the city does not start");
        rider.Ride(3600);
        state.counters.insert({{"overlaps", rider.Figures().Overlaps},
                               {"red", rider.Figures().RedLightRuns},
                               {"off road", rider.Figures().OffRoad},
                               {"wrong ways", rider.WrongWays},
                               {"ways", rider.Ways},
                               {"lanes", rider.Lanes},
                               {"km", rider.Figures().DistanceKm}});
    }
}
BENCHMARK(AnHourOfRandomChoices)->ArgsProduct({{1, 2, 3}, {60, 200}})->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
