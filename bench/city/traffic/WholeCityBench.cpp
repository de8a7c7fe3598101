#include "city/run/CityRun.h"
#include "engine/base/Workers.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <map>

// The whole city lives at once: as many people as cars, on streets that have room for them, with bodies near the camera. All
// threads and a single one take turns, so that both meet the same city and the same machine. Prints what each system takes as a
// table. Arguments: cars, threads.
namespace city {
namespace {

class CityTurns {
public:
    CityTurns(CityRun& city, int threads) : city_(city), threads_(threads) {}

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
    CityTurns all(city, threads), one(city, 1);
    for (auto _ : state) {
        all.Take(100);
        one.Take(10);
    }

    std::vector<World::Cost> systems = all.Schedule();
    double bytes = 0;
    for (const World::Cost& cost : systems) bytes += cost.Depth == 0 ? cost.Bytes : 0;
    constexpr double Least = 0.3;  // ms on one thread
    std::erase_if(systems, [&](const auto& cost) { return !cost.Name.ends_with("System") || one.MsOf(cost.Name) < Least; });
    std::ranges::sort(systems, std::greater(), [&](const World::Cost& cost) { return one.MsOf(cost.Name); });

    fmt::print("| {} cars and people | {} threads, ms | one, ms | MB |\n|---|---|---|---|\n", cars, threads);
    const auto print = [](std::string_view name, double ms, double alone, double bytes) {
        fmt::print("| {} | {:.2f} | {:.1f} | {:.0f} |\n", name, ms, alone, bytes / 1e6);
    };
    print("the whole frame", all.Share(0.5), one.Share(0.5), bytes);
    for (const World::Cost& cost : systems) print(cost.Name, all.MsOf(cost.Name), one.MsOf(cost.Name), cost.Bytes);
    state.counters.insert({{"median", all.Share(0.5)},
                           {"99 of 100", all.Share(0.99)},
                           {"1 thread: median", one.Share(0.5)},
                           {"1 thread: 99 of 100", one.Share(0.99)},
                           {"times as fast", one.Share(0.5) / all.Share(0.5)}});
}
BENCHMARK(WholeCity)->Args({100000, 8})->Args({20000, 8})->Args({2000, 8})->Iterations(20)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
