/*
 * Measures how long it takes to work out the ground layout of a city from its roads and to place
 * furniture on it, and checks the outlines that come out. Each benchmark builds roads in a stage
 * of its own and takes the layout from the roots of the active scene. The last one is read for its
 * counters rather than its time.
 */
#include "city/ground/Furnisher.h"
#include "city/road/CityRoads.h"
#include "city/road/PedestrianNode.h"
#include "engine/base/Random.h"
#include "engine/base/Workers.h"
#include "engine/render/Triangulate.h"
#include "engine/scene/Stage.h"

#include <benchmark/benchmark.h>

namespace city {
namespace {

constexpr CityRoadsPlan Cities[] = {{.Columns = 6, .Rows = 6}, {.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200}};

// Arguments: the city, threads.
void Layout(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(1)));
    Stage stage(StageMode::Editing);
    BuildCityRoads(stage, Cities[state.range(0)]);
    for (auto _ : state) benchmark::DoNotOptimize(CityLayout::Of(stage.ActiveScene().Roots()));
}
// The work can be spread over several threads, so wall-clock time is what shows the gain from 1 to
// 8.
BENCHMARK(Layout)->ArgsProduct({{0, 1}, {1, 8}})->UseRealTime()->Unit(benchmark::kMillisecond);

// 10,000 spots at the kerbs of the large city, and a node joined at each.
void Furnish(benchmark::State& state) {
    Stage stage(StageMode::Editing);
    BuildCityRoads(stage, Cities[1]);
    // The layout is copied into a local that outlives the loop, since the furnisher is handed a
    // pointer to it.
    const CityLayout layout = *CityLayout::Of(stage.ActiveScene().Roots());
    SceneObject& furniture = stage.Create("Furniture");
    for (auto _ : state) {
        Furnisher furnisher(&layout, stage.ActiveScene().Roots(), furniture);
        for (int i = 0; i < 10'000; ++i) {
            SceneObject& object = stage.Create("Bench", &furniture);
            object.SetPosition(furnisher.TakeSpot({.Size = {2, 0.6f}})->Position);
            furnisher.JoinToWalkway(object.Add<PedestrianNode>());
        }
    }
}
// One iteration, because the benches stay in the stage: a second would start with 10,000 objects
// more.
BENCHMARK(Furnish)->Iterations(1)->Unit(benchmark::kMillisecond);

// The outlines of 50 cities of any kind, some of them turned. Those that their triangles don't cover once are wrong.
void Outlines(benchmark::State& state) {
    constexpr double Rounding = 0.001;  // metres, all around
    int outlines = 0, wrong = 0;
    for (auto _ : state) {
        // The seed is the number of outlines checked so far. It grows from city to city and is the
        // same in each run, so a wrong outline can be found again.
        RandomGenerator random = RandomGenerator::FromIndex(static_cast<uint32_t>(outlines));
        CityRoadsPlan plan{.Columns = random.NextInt(3, 15), .Rows = random.NextInt(3, 15), .Lanes = random.NextInt(1, 4)};
        // The upper bound is exclusive, so side streets get from 1 to as many lanes as the main
        // ones.
        plan.SideLanes = random.NextInt(1, plan.Lanes + 1);
        plan.StreetLength = random.NextFloat(50, 240);
        plan.MissingStreets = random.NextFloat(0, 0.15f);
        Stage stage(StageMode::Editing);
        BuildCityRoads(stage, plan);
        const Quat turn = AngleAxis(random.NextInt(0, 2) == 0 ? 0 : random.NextFloat(0, 90), Up);
        // Position and rotation get the same turn about the origin, so the city turns as a whole.
        // The turn replaces the rotation that a root had.
        for (SceneObject* root : stage.ActiveScene().Roots()) root->SetPositionAndRotation(turn * root->Position(), turn);
        const CityLayout layout = *CityLayout::Of(stage.ActiveScene().Roots());
        for (const GroundTile& tile : layout.Tiles) {
            for (const auto& [kind, outline] : tile.Areas) {
                const std::vector<uint32_t> corners = Triangulate(outline);
                double covered = 0, around = 0;
                for (size_t i = 0; i < corners.size(); i += 3)
                    covered += AreaOf({outline[corners[i]], outline[corners[i + 1]], outline[corners[i + 2]]});
                for (size_t i = 0; i < outline.size(); ++i) around += EdgeOf(outline, i).Length();
                // A gap makes the sum of the triangles too small, an overlap too large. The
                // tolerance grows with the perimeter: an outline of 20 by 10 m is 60 m around and
                // may be off by 0.06 square metres.
                wrong += std::abs(covered - AreaOf(outline)) > around * Rounding;
                ++outlines;
            }
        }
    }
    state.counters["outlines"] = outlines;
    state.counters["wrong"] = wrong;
}
BENCHMARK(Outlines)->Iterations(50)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
