// What pictures cost where the processor draws them.
#include "engine/entities/World.h"
#include "engine/render/Effects.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Stage.h"
#include "engine/window/Renderer.h"
#include "engine/window/Window.h"

#include <benchmark/benchmark.h>

namespace engine {
namespace {

// A burning car before the camera, at so many metres: its smoke fills much of the picture.
void Smoke(benchmark::State& state) {
    Window window = Window::Hidden();
    Renderer renderer(DrawingQuality::OfLevel(1));
    World::CreateDefault();
    {
        // This block ends the stage before DisposeDefault is called, so its objects go while the
        // default world still exists.
        Stage stage;
        auto& camera = stage.Create("Camera").Add<SceneCamera>();
        camera.Owner().SetTag("MainCamera");
        camera.Owner().SetPosition({0, 2.5f, -static_cast<float>(state.range(0))});
        auto& smoke = stage.Create("Smoke").Add<ParticleEffect>();
        smoke.looping = true;
        smoke.rate = 16;
        smoke.startLifetime = 4;
        smoke.startSize = 1.3f;
        smoke.startColor = {0.15f, 0.15f, 0.16f, 0.85f};
        smoke.spread = 22;
        smoke.radius = 0.45f;
        smoke.speed = 1.8f;
        smoke.force = {0.3f, 0.9f, 0.1f};
        smoke.drag = 0.6f;
        smoke.growth = 3.2f;
        smoke.Clear();
        smoke.Play();
        // 250 frames of 0.02 seconds make 5 seconds, longer than the lifetime of 4. The first
        // particles have gone by then, and the smoke keeps about the same size while it is timed.
        for (int frame = 0; frame < 250; ++frame) stage.Frame(0.02f);
        // The stage moves on before each picture, so the smoke differs from one to the next.
        // Reading the picture back is part of the measured time.
        const auto draw = [&] {
            stage.Frame(0.02f);
            renderer.Draw(stage, {1280, 720});
            benchmark::DoNotOptimize(renderer.Read());
        };
        // One picture is drawn outside the loop, so that what only the first one costs is not
        // counted.
        draw();
        for (auto _ : state) draw();
    }
    World::DisposeDefault();
}
BENCHMARK(Smoke)->Arg(100)->Arg(8)->Arg(3)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->Iterations(60);

}  // namespace
}  // namespace engine
