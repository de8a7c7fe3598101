/*
 * Both benchmarks first take the median time of an undisturbed frame, then disturb the crowd
 * around the cull point and report how much longer the following frames take. The results are in
 * the counters; the time of an iteration also holds the quiet frames and the pauses between
 * rounds.
 */
#include "city/core/DamageEvents.h"
#include "city/crowd/Components.h"
#include "city/pedestrians/AreaTriggerUtils.h"
#include "city/run/CityRun.h"
#include "engine/base/Workers.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

#include <ctime>

// What a shot and falling bodies add to the frames of a city with 5000 people: processor time, on one thread.
namespace city {
namespace {

// A city that has already run for five seconds when the constructor returns, so that the start is
// not part of a measurement. The worker count is set before the start.
struct PeopledCity : CityRun {
    PeopledCity() : CityRun({.Roads = {.Columns = 10, .Rows = 10}, .Cars = 0, .People = 5000, .LivingDistance = 2000}) {
        Workers::Shared().SetCount(1);
        Start();
        Run(5);
    }

    // Nearest first.
    std::vector<Entity> People() const {
        std::vector<Entity> people = Query<On<StateComponent, HasSkinTag>>(Entities()).Snapshot();
        std::ranges::sort(people, {}, [&](Entity person) { return DistanceTo(person); });
        return people;
    }
    float DistanceTo(Entity person) const { return Distance(Entities().Get<LocalTransform>(person).Position, CullPoint()); }

    // `std::clock` counts the processor time of the whole process, so time spent waiting is left
    // out.
    double MsOfFrame() {
        const std::clock_t begin = std::clock();
        Frame();
        return 1000.0 * static_cast<double>(std::clock() - begin) / CLOCKS_PER_SEC;
    }
    // The median of 101 frames: `nth_element` puts the value with 50 on either side at index 50,
    // and a few slow frames hardly move it. The city moves on by those frames.
    double MsOfQuietFrame() {
        std::vector<double> frames;
        for (int i = 0; i < 101; ++i) frames.push_back(MsOfFrame());
        std::ranges::nth_element(frames, frames.begin() + 50);
        return frames[50];
    }
};

// In the frames in which they notice it and begin to run.
void AShotFrightens500People(benchmark::State& state) {
    PeopledCity city;
    std::vector<double> worst;
    for (auto _ : state) {
        const double quiet = city.MsOfQuietFrame();
        // People are sorted by distance, so the one at index 500 has 500 before him, and his
        // distance is the radius that takes them in. There must be more than 500 people.
        AreaTriggerUtils::CreateScaryTrigger(World::Default(), city.CullPoint(),
                                             {.Distance = city.DistanceTo(city.People()[500]), .Duration = 0.1f});
        double most = 0;
        // Only the slowest of five frames counts. Starting from 0 keeps the result from going
        // negative when all are faster than the quiet one.
        for (int frame = 0; frame < 5; ++frame) most = std::max(most, city.MsOfFrame() - quiet);
        worst.push_back(most);
        state.counters["running"] = Query<On<ScaryRunningTag>>(city.Entities()).Count();
        city.Run(7);
    }
    std::ranges::sort(worst);
    // With 15 rounds this is index 7, the median of the worst frames.
    state.counters["ms more"] = worst[worst.size() / 2];
}

void TwentyFiveFallingBodies(benchmark::State& state) {
    PeopledCity city;
    double more = 0, first = 0;
    constexpr int Frames = 120;
    for (auto _ : state) {
        const double quiet = city.MsOfQuietFrame();
        const auto hits = city.Entities().Single<DamageEvents>().CreateConsumerWriter();
        const std::vector<Entity> people = city.People();
        for (int i = 0; i < 25; ++i)
            hits.Write({.DamagedEntity = people[i], .Damage = 9999, .HitDirection = Right, .ForceMultiplier = 2});
        // This frame follows the writing of the hits and is not timed. The next one goes into
        // `first`, the 120 after it into `more`.
        city.Frame();
        first += city.MsOfFrame() - quiet;
        for (int frame = 0; frame < Frames; ++frame) more += city.MsOfFrame() - quiet;
        city.Run(5);
    }
    const auto rounds = static_cast<double>(state.iterations());
    // `more` is averaged over frames and rounds, `first` over rounds only, as it gets one frame a
    // round.
    state.counters.insert({{"ms more", more / Frames / rounds}, {"ms more as they die", first / rounds}});
}

BENCHMARK(AShotFrightens500People)->Iterations(15)->Unit(benchmark::kMillisecond);
BENCHMARK(TwentyFiveFallingBodies)->Iterations(8)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
