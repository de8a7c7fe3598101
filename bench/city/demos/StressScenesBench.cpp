/*
 * Times whole frames of two demo scenes, each frame together with the filling of its draw list. A
 * benchmark builds a Scene, puts its own settings into the authoring component it finds there, and
 * leaves warm-up and timing to Measure(). The default world is made and disposed of with the
 * Scene, so there should be one Scene at a time.
 */
#include "city/demos/crowds/PedestrianAnimationTestSpawner.h"
#include "city/demos/race/VehicleCustomStress.h"
#include "engine/base/Workers.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/SceneView.h"

#include <benchmark/benchmark.h>

#include <chrono>

namespace city {
namespace {

struct Scene {
    Scene(std::string_view name, int threads) {
        Workers::Shared().SetCount(threads);
        World::CreateDefault();
        Stage.LoadScene(name);
    }
    ~Scene() { World::DisposeDefault(); }

    void Frame() {
        Loop.Frame();
        View.Fill(List, {.Eyes = SceneCamera::Main(Stage)->View()}, DrawnScene::Of(Stage));
    }
    void Measure(benchmark::State& state) {
        // These frames are not timed, which keeps the first ones after loading out of the figure.
        for (int i = 0; i < 120; ++i) Frame();
        for (auto _ : state) Frame();
        state.counters["seen"] = static_cast<double>(List.Count(MeshList::Eye));
    }

    // Declared before Loop, which is built from it and has to be destroyed first.
    engine::Stage Stage;
    FrameLoop Loop{Stage};
    SceneView View;
    MeshList List;
};

// A frame and its draw list, with all cars on their way. Arguments: cars in each of the ten rows, and threads.
void Race(benchmark::State& state) {
    Scene scene("Scenes/CarRace", static_cast<int>(state.range(1)));
    VehicleCustomStressSpawnSettings grid;
    grid.countPerRow = static_cast<int>(state.range(0));
    // Injected before Measure() runs the first frame. The result of FindFirst() is used unchecked,
    // so the scene must hold this component.
    scene.Stage.FindFirst<SpawnpointRuntimeAuthoring>()->InjectConfig(grid);
    scene.Measure(state);
    state.counters["cars"] = Query<On<VehicleInputReader>>(World::Default().Entities()).Count();
}
BENCHMARK(Race)->ArgsProduct({{50, 250}, {1, 8}})->Iterations(300)->UseRealTime()->Unit(benchmark::kMillisecond);

// The same for people. `appears_ms` is what it takes until they stand there.
void Crowd(benchmark::State& state, PedestrianAnimationTestSpawner::NpcRigType rigType) {
    Scene scene("Scenes/CrowdTest", static_cast<int>(state.range(0)));
    auto& people = *scene.Stage.FindFirst<PedestrianAnimationTestSpawner>();
    PedestrianTestAnimationSpawnerConfig config;
    config.npcRigType = rigType;
    config.objectInRowCount = 100;
    people.InjectConfig(config);
    // One frame before the clock starts, so that the scene's first frame is not counted in
    // appears_ms.
    scene.Frame();
    const auto began = std::chrono::steady_clock::now();
    people.Respawn();
    // Timed along with Respawn(): the figure covers the first frame with the new people, draw list
    // included.
    scene.Frame();
    state.counters["appears_ms"] = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - began).count();
    scene.Measure(state);
    state.counters["people"] = people.CurrentCount();
}
BENCHMARK_CAPTURE(Crowd, Rigs, PedestrianAnimationTestSpawner::NpcRigType::HybridLegacy)
    ->Arg(1)
    ->Arg(8)
    ->Iterations(200)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Crowd, Skins, PedestrianAnimationTestSpawner::NpcRigType::PureGPU)
    ->Arg(1)
    ->Arg(8)
    ->Iterations(200)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
