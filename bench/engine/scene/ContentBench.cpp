/*
 * Times how long a scene takes to be saved to a file and to be loaded from it. The components have
 * their fields described by COMPONENT, and MakeCity fills them with numbers, lists and references
 * between objects. Both benchmarks work in a temporary folder, which Folder makes the root of the
 * assets and removes at the end; LoadScene first writes the file that it then reads.
 */
#include "engine/scene/Assets.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <benchmark/benchmark.h>

#include <filesystem>

namespace engine {

struct BenchNode : Component {
    int LaneCount = 1;
    float LaneWidth = 3;
    std::vector<Ref<BenchNode>> Connected;
};
struct BenchPath : Component {
    std::vector<Vec3> Points;
    Ref<BenchNode> Source, Target;
};
struct BenchLight : Component {
    float Duration = 3;
};
COMPONENT(BenchNode) {
    field("LaneCount", &BenchNode::LaneCount).Range(1, 8);
    field("LaneWidth", &BenchNode::LaneWidth).Range(0, 10);
    field("Connected", &BenchNode::Connected);
}
COMPONENT(BenchPath) {
    field("Points", &BenchPath::Points);
    field("Source", &BenchPath::Source);
    field("Target", &BenchPath::Target);
}
COMPONENT(BenchLight) { field("Duration", &BenchLight::Duration); }

namespace {

// Segments of 100 nodes each, as a city's roads have them: 3 components, 5 path points, 4 references an object.
void MakeCity(Stage& stage, int objects) {
    SceneObject* segment = nullptr;
    BenchNode* last = nullptr;
    for (int i = 0; i < objects; ++i) {
        if (i % 100 == 0) segment = &stage.Create("Segment");
        SceneObject& object = stage.Create("Traffic Node", segment);
        // The z is not rounded: object 250 is at x = 85, z = 2.5 in its segment.
        object.SetLocalPosition({static_cast<float>(i % 100) * 1.7f, 0, static_cast<float>(i) / 100});
        object.SetLocalRotation(FromEuler({0, static_cast<float>(i % 4) * 90, 0}));
        auto& node = object.Add<BenchNode>();
        node.LaneCount = 2;
        // The very first node has none before it and refers to itself. Later segments go on from
        // the last node of the one before, so some references cross from one segment to another.
        if (!last) last = &node;
        node.Connected = {last, node};
        auto& path = object.Add<BenchPath>();
        path.Source = last;
        path.Target = node;
        for (int point = 0; point < 5; ++point)
            path.Points.emplace_back(static_cast<float>(i + point) * 0.37f, 0, static_cast<float>(point) * 1.1f);
        object.Add<BenchLight>();
        last = &node;
    }
}

struct Folder {
    Folder() { Assets::SetRoot(std::filesystem::temp_directory_path() / "content-bench"); }
    // Removes whatever is the root at this moment, so no other root may be set while a Folder
    // lives.
    ~Folder() { std::filesystem::remove_all(Assets::Root()); }
};

void LoadScene(benchmark::State& state) {
    Folder folder;
    {
        // In a block of its own, so that the stage that wrote the file is gone before the loading
        // begins.
        Stage stage(StageMode::Editing);
        MakeCity(stage, static_cast<int>(state.range(0)));
        stage.SaveScene(stage.ActiveScene(), "City");
    }
    for (auto _ : state) {
        auto stage = std::make_unique<Stage>(StageMode::Editing);
        benchmark::DoNotOptimize(stage->LoadScene("City"));
        // Taking down the loaded stage is not timed, but making the empty one is.
        state.PauseTiming();
        stage.reset();
        state.ResumeTiming();
    }
    const auto size = static_cast<double>(std::filesystem::file_size(Assets::Root() + "/City.scene"));
    state.counters["MB"] = size / 1e6;
    // The size is that of one iteration; this kind of counter multiplies it by the iterations
    // before it divides by the time.
    state.counters["MB/s"] = benchmark::Counter(size / 1e6, benchmark::Counter::kIsIterationInvariantRate);
}
BENCHMARK(LoadScene)->Arg(10'000)->Arg(200'000)->Unit(benchmark::kMillisecond);

void SaveScene(benchmark::State& state) {
    Folder folder;
    Stage stage(StageMode::Editing);
    MakeCity(stage, static_cast<int>(state.range(0)));
    for (auto _ : state) stage.SaveScene(stage.ActiveScene(), "City");
}
BENCHMARK(SaveScene)->Arg(10'000)->Arg(200'000)->Unit(benchmark::kMillisecond);

}  // namespace

}  // namespace engine
