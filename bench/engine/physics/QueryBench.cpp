/*
 * Times rays, sphere casts and overlaps in a city of 100,000 boxes. Run builds the city, asks once
 * without the clock and then times the query it was given, which draws its places and directions
 * from the city's own generator. FirstQuery times that first question by itself.
 */
#include "engine/base/Random.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Stage.h"

#include <benchmark/benchmark.h>

namespace engine {
namespace {

// A city of 100,000 boxes on 4 x 4 km; one in 200 is a node on a layer of its own.
struct BigCity {
    Stage stage{StageMode::Editing};
    std::vector<SceneObject*> things;
    RandomGenerator random{5};

    BigCity() {
        for (int i = 0; i < 100'000; ++i) {
            SceneObject& thing = stage.Create("thing");
            thing.SetPosition(Place(1));
            thing.SetRotation(AngleAxis(random.NextFloat(0, 360), Up));
            thing.SetLayer(i % 200 == 0 ? 5 : 0);
            // The parts of a braced list are evaluated from left to right, so the same seed gives
            // each box the same size in every run.
            thing.Add<BoxCollider>().SetSize({random.NextFloat(1, 12), random.NextFloat(1, 20), random.NextFloat(1, 12)});
            things.push_back(&thing);
        }
    }
    Vec3 Place(float height) {
        const float x = random.NextFloat(-2000, 2000);
        return {x, height, random.NextFloat(-2000, 2000)};
    }
    Vec3 Direction() { return AngleAxis(random.NextFloat(0, 360), Up) * Forward; }
};

void FirstQuery(benchmark::State& state) {
    for (auto _ : state) {
        // Building and destroying the city take place while the clock stands still, so just the
        // first ray after the building is measured.
        state.PauseTiming();
        auto city = std::make_unique<BigCity>();
        state.ResumeTiming();
        benchmark::DoNotOptimize(CastRay(Zero, Forward));
        state.PauseTiming();
        city.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(FirstQuery)->Unit(benchmark::kMillisecond)->Iterations(5);

template <typename Query>
void Run(benchmark::State& state, Query query) {
    BigCity city;
    // Takes the cost that FirstQuery measures out of the timed loop.
    CastRay(Zero, Forward);
    for (auto _ : state) benchmark::DoNotOptimize(query(city));
}
void NearestHit(benchmark::State& state) {
    Run(state, [](BigCity& city) { return CastRay(city.Place(1), city.Direction()); });
}
void NearestOnRareLayer(benchmark::State& state) {
    // The bit of layer 5, on which the constructor puts every 200th box, so 500 of them can be
    // hit.
    Run(state, [](BigCity& city) { return CastRay(city.Place(1), city.Direction(), 500, {.Layers = 1 << 5}); });
}
void AllHitsOfASphere(benchmark::State& state) {
    Run(state, [](BigCity& city) { return CastSphereAll(city.Place(1), 0.5f, city.Direction(), 50); });
}
void Overlaps(benchmark::State& state) {
    Run(state, [](BigCity& city) { return OverlapSphere(city.Place(1), 5); });
}
void MoveAndAsk(benchmark::State& state) {
    Run(state, [](BigCity& city) {
        // The box stays where it was moved, so the city changes a little with each iteration, and
        // each ray follows a change.
        SceneObject& thing = *city.things[city.random.NextInt(0, 100'000)];
        thing.SetPosition(thing.Position() + city.Direction() * 2.0f);
        return CastRay(thing.Position(), Up, 100);
    });
}
BENCHMARK(NearestHit);
BENCHMARK(NearestOnRareLayer);
BENCHMARK(AllHitsOfASphere);
BENCHMARK(Overlaps);
BENCHMARK(MoveAndAsk);

}  // namespace
}  // namespace engine
