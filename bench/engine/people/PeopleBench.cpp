/*
 * Measures a crowd in two ways: what a frame of animation and the listing of its meshes cost
 * together, and what it takes to make people from their recipes. The first benchmark copies
 * templates onto a stage, sets up an animator for each copy and times whole frames. The second
 * times the templates themselves, with a new stage in each iteration.
 */
#include "engine/animation/Animator.h"
#include "engine/base/Workers.h"
#include "engine/people/Person.h"
#include "engine/render/SceneView.h"
#include "engine/scene/AssetsIn.h"
#include "engine/scene/Stage.h"

#include <benchmark/benchmark.h>

namespace engine {

namespace {

// 1,000 people in view, who blend two or three gaits and aim on a second layer. The argument is the number of threads.
void AnimateAndList(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    Stage stage;
    const std::vector<PersonRecipe*> recipes = AssetsIn<PersonRecipe>("People/PassersBy");
    for (int i = 0; i < 1000; ++i) {
        SceneObject& person = stage.Copy(recipes.at(i % recipes.size())->Template());
        // Rows of 25: x runs from -14.4 to 14.4 and z from 18 to 64.8, as i / 25 is an integer
        // division that ends at 39.
        person.SetPosition({(i % 25 - 12) * 1.2f, 0, 18 + i / 25 * 1.2f});
        Animator& animator = *person.Get<Animator>();
        animator.controller = Assets::Load<AnimatorController>("People/Controllers/OnFoot");
        animator.SetFloat("VelocityZ", 0.5f + 0.003f * i);
        animator.SetBool("IsAiming", true);
    }
    SceneView view;
    MeshList list;
    // Thirty frames pass before the clock starts, so the first ones after the setup are not in the
    // result.
    for (int frame = 0; frame < 30; ++frame) stage.Frame();
    for (auto _ : state) {
        stage.Frame();
        view.Fill(list, {.Eyes = {.Position = Up * 2.0f}}, DrawnScene::Of(stage));
    }
    state.counters["seen"] = static_cast<double>(list.Count(MeshList::Eye));
}
BENCHMARK(AnimateAndList)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

// From their files to meshes and templates.
void GenerateEverybody(benchmark::State& state) {
    for (auto _ : state) {
        Stage stage;
        for (const char* folder : {"People", "People/PassersBy"}) {
            for (const PersonRecipe* recipe : AssetsIn<PersonRecipe>(folder)) benchmark::DoNotOptimize(&recipe->Template());
        }
    }
}
BENCHMARK(GenerateEverybody)->Unit(benchmark::kMillisecond);

}  // namespace

}  // namespace engine
