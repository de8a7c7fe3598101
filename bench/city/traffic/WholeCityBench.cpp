#include "city/run/CityRun.h"
#include "engine/base/Workers.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <map>

// The whole city lives at once: as many people as cars on streets that have room for them, with bodies near the camera. All
// threads and a single one take turns, so that both meet the same city and the same machine. Prints what each system takes.
// Arguments: cars, threads.
namespace city {
namespace {

class Turns {
public:
    Turns(CityRun& city, int threads) : city_(city), threads_(threads) {}

    void Take(int frames) {
        constexpr int WarmUp = 5;
        Workers::Shared().SetCount(threads_);
        city_.Run(WarmUp / 60.0);
        World::Default().Costs();
        for (int i = 0; i < frames; ++i) {
            const auto start = std::chrono::steady_clock::now();
            city_.Frame();
            frames_.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
        }
        schedule_ = World::Default().Costs();
        for (const World::Cost& cost : schedule_) turns_[cost.Name].push_back(cost.Microseconds / 1000);
    }

    // Of a frame, in milliseconds.
    double Share(double share) { return Rank(frames_, share); }
    // Others on the machine disturb only upwards, so a low one of the turns tells most.
    double MsOf(std::string_view system) { return Rank(turns_[system], 0.25); }
    const std::vector<World::Cost>& Schedule() const { return schedule_; }

private:
    static double Rank(std::vector<double>& values, double share) {
        if (values.empty()) return 0;
        std::ranges::sort(values);
        return values[static_cast<size_t>(share * static_cast<double>(values.size() - 1))];
    }

    CityRun& city_;
    int threads_;
    std::vector<double> frames_;
    std::map<std::string_view, std::vector<double>> turns_;  // milliseconds a frame, by system
    std::vector<World::Cost> schedule_;                      // of the last turn
};

void WholeCity(benchmark::State& state) {
    const int cars = static_cast<int>(state.range(0)), threads = static_cast<int>(state.range(1));
    const int crossings = static_cast<int>(std::sqrt(cars / 25.0));
    Workers::Shared().SetCount(threads);
    CityRun city({.Roads = {.Columns = crossings, .Rows = crossings, .Lanes = 2, .StreetLength = 200},
                  .ParkingStreets = 0.15f,
                  .Cars = cars,
                  .People = cars,
                  .Seed = 3,
                  .LivingDistance = 20000,
                  .Bodies = CarBodies::Simple});
    city.Start();
    city.Run(10);
    Turns all(city, threads), one(city, 1);
    for (auto _ : state) {
        all.Take(100);
        one.Take(10);
    }

    fmt::print("{:>10}{:>10}{:>8}\n", "ms", "1 thread", "MB");
    for (const World::Cost& cost : all.Schedule()) {
        const double ms = all.MsOf(cost.Name), alone = one.MsOf(cost.Name);
        if (std::max(ms, alone) < 0.05) continue;
        fmt::print("{:10.2f}{:10.2f}{:8.1f}  {:{}}{}\n", ms, alone, cost.Bytes / 1e6, "", 2 * cost.Depth, cost.Name);
    }
    state.counters.insert({{"median", all.Share(0.5)},
                           {"99 of 100", all.Share(0.99)},
                           {"1 thread: median", one.Share(0.5)},
                           {"1 thread: 99 of 100", one.Share(0.99)},
                           {"times as fast", one.Share(0.5) / all.Share(0.5)}});
}
BENCHMARK(WholeCity)->Args({100000, 8})->Args({20000, 8})->Args({2000, 8})->Iterations(20)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
