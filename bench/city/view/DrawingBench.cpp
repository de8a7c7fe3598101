// What a frame's draw list costs, before the graphics driver gets it.
#include "city/ground/CityBlock.h"
#include "city/road/CityRoads.h"
#include "city/road/TrafficNode.h"
#include "city/traffic/Components.h"
#include "city/view/CityCamera.h"
#include "engine/baking/Baking.h"
#include "engine/base/Workers.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/SceneView.h"
#include "engine/scene/Stage.h"

#include <benchmark/benchmark.h>

namespace city {
namespace {

// A baked city with cars as plain entities, seen from above. The stage serves only to build it:
// once the entities are made its scene is unloaded, so that the draw list is filled from the
// entities.
struct City {
    engine::Stage Stage{StageMode::Editing};
    EntityManager Entities;
    Camera Eyes;

    explicit City(int cars) {
        BuildCityRoads(Stage, {.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200});
        const auto layout = MakeRecord(*CityLayout::Of(Stage.ActiveScene().Roots()));
        SceneObject* blocks = &PlaceLayout(layout, Stage.Create("City"));
        // Only the placed blocks are baked, as a span of one root. UpdateSections then follows the
        // load, as in the other places that load baked scenes.
        LoadBaked(Entities, Bake({&blocks, 1}));
        UpdateSections(Entities);
        const CitySights& sights = layout->Sights;
        CityCamera camera;
        // One radius up and one radius back puts the camera 45 degrees above the middle, which
        // goes with the 45 passed as an angle.
        camera.LookFrom(sights.Middle + Vec3(0, 1, -1) * sights.Radius, 0, 45);
        Eyes = camera.View(1.6f);
        // The grid spans 29 * 200 m = 5.8 km, so the far plane is moved out beyond it.
        Eyes.Far = 20'000;

        constexpr MeshId Models[] = {MeshNamed("Saloon"), MeshNamed("Hatchback"), MeshNamed("Van"), MeshNamed("Taxi")};
        const std::vector<TrafficNode*> nodes = Stage.FindAll<TrafficNode>();
        for (int i = 0; i < cars; ++i) {
            const SceneObject& node = nodes[static_cast<size_t>(i) % nodes.size()]->Owner();
            // Cars go round all nodes first, then start again 6 m further on. With 1,000 nodes,
            // car 2,500 stands at node 500, 12 m ahead of it. Any cars at all need at least one
            // node, as its number is the divisor.
            const Vec3 position = node.Position() + node.Forward() * (6.0f * static_cast<float>(i / nodes.size()));
            Entities.Create(CarTag(), LocalToWorld{.Position = position, .Rotation = node.Rotation()},
                            MeshReference{.Mesh = Models[i % 4]}, CarWheelsComponent(), SpeedComponent{10},
                            TrafficMovementComponent{.TargetSpeed = 10});
        }
        // Only now, since `nodes` points into this scene and the loop above reads it.
        Stage.UnloadScene(Stage.ActiveScene());  // as after baking
        Stage.EndFrame();
    }
};

// The first argument is the number of threads. `step` is the game's own work that counts too.
void Measure(
    benchmark::State& state, const Camera& eyes, DrawnScene scene, const std::function<void()>& step = [] {}) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    SceneView view;
    MeshList list;
    // `scene` is a copy, so its clock can run on here without touching the caller's. `step` comes
    // first and is part of the measured time.
    const auto frame = [&] {
        step();
        scene.WorldTime += 1 / 60.0;
        view.Fill(list, {eyes}, scene);
    };
    frame();  // makes the meshes
    for (auto _ : state) frame();
    // Both counters describe the last frame filled, not a sum over the iterations.
    state.counters["seen"] = static_cast<double>(list.Count(MeshList::Eye) + list.Count(MeshList::SeeThrough));
    state.counters["calls"] = static_cast<double>(list.Calls(MeshList::Eye).size() + list.Calls(MeshList::SeeThrough).size());
}

void DrawList(benchmark::State& state) {
    // Measure takes the threads from the first argument; this is the second. With 0 cars the city
    // alone is drawn.
    City city(static_cast<int>(state.range(1)));
    Measure(state, city.Eyes, {city.Stage, &city.Entities});
}
// With a fixed count, the city is built only once.
BENCHMARK(DrawList)->ArgsProduct({{1, 8}, {0, 20'000}})->Iterations(1000)->Unit(benchmark::kMillisecond)->UseRealTime();

// The others stand on a square of 200 m, all in view and in the reach of the shadows.
const Camera OverTheSquare{.Position = {0, 150, -150}, .Rotation = FromEuler({45, 0, 0})};

Vec3 OnTheSquare(int i, int count) {
    // The side is rounded up so that every index finds a place. For 100 things it is 10, with 20 m
    // between them, and number 37 lands at (7, 3) * 20 - 100, that is x = 40, z = -40.
    const auto side = static_cast<int>(std::ceil(std::sqrt(count)));
    return Vec3(i % side, 0, i / side) * (200.0f / static_cast<float>(side)) - Vec3(100, 0, 100);
}

// The parameter makes each of the four a type of its own. Components and INSTANCE_VALUE go by
// type, so aliases of one plain struct would clash.
template <int Which>
struct Number {
    float Value = Which;
};
using Time = Number<0>;
using TargetTime = Number<1>;
using Transition = Number<2>;
using TargetStep = Number<3>;
struct TargetOffset {
    Vec2 Value{-1, -1};
};
INSTANCE_VALUE(Time, "_Time");
INSTANCE_VALUE(TargetTime, "_TargetTime");
INSTANCE_VALUE(Transition, "_Transition");
INSTANCE_VALUE(TargetStep, "_TargetStep");
INSTANCE_VALUE(TargetOffset, "_TargetOffset");
// `_Clip` is the only value without an INSTANCE_VALUE: it comes from the copied material, while
// the others come from each entity.
SHADER_PIECE(Clips,
             {.Values = {{"_Time"}, {"_TargetTime"}, {"_Transition"}, {"_TargetStep"}, {"_TargetOffset", 2}, {"_Clip"}}});
MATERIAL("Clips", {.Shader = "Clips"});

// Like a crowd: a copy of the mesh and of the material for each of 216 clips, in no order.
void EntitiesWithFiveValues(benchmark::State& state) {
    constexpr int Count = 100'000, Clips = 216;
    const engine::Stage stage;
    EntityManager entities;
    // The entities carry only ids, so these two vectors must keep the copies alive until Measure
    // is done.
    std::vector<MeshCopy> meshes;
    std::vector<std::shared_ptr<Material>> materials;
    for (int clip = 0; clip < Clips; ++clip) {
        meshes.emplace_back(MeshNamed("Capsule"));
        materials.emplace_back(Material::Find("Clips").Copy())->Set("_Clip", clip);
    }
    for (int i = 0; i < Count; ++i) {
        // Multiplying wraps around at 32 bits and the division drops the low eight, which scatters
        // neighbours: entities 0, 1 and 2 get the clips 0, 25 and 203. The order is the same in
        // every run.
        const size_t clip = static_cast<uint32_t>(i) * 2654435761u / 256 % Clips;
        entities.Create(LocalToWorld{.Position = OnTheSquare(i, Count)},
                        MeshReference{.Mesh = meshes[clip].Id(), .Material = materials[clip]->Id()}, Time(), TargetTime(),
                        Transition(), TargetStep(), TargetOffset());
    }
    Measure(state, OverTheSquare, {stage, &entities});
}
BENCHMARK(EntitiesWithFiveValues)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

// Ten to a parent. In the variant 1 each has a material of its own.
void SceneObjects(benchmark::State& state) {
    constexpr int Count = 10'000;
    engine::Stage stage;
    SceneObject* parent = nullptr;
    for (int i = 0; i < Count; ++i) {
        if (i % 10 == 0) parent = &stage.Create("House");
        auto& storey = stage.Create("Storey", parent).Add<MeshRenderer>();
        storey.mesh = i % 3 ? "Box" : "Cylinder";
        storey.Owner().SetPosition(OnTheSquare(i, Count));
        // The colour is made from the index, so no two storeys share a material with equal values.
        if (state.range(1)) storey.OwnMaterial().Set("Color_Main", Rgb(static_cast<uint32_t>(i)));
    }
    Measure(state, OverTheSquare, {stage});
}
BENCHMARK(SceneObjects)->ArgsProduct({{1, 8}, {0, 1}})->Unit(benchmark::kMillisecond)->UseRealTime();

// Smoke on things that move, with the stage's frame.
void RunningEffects(benchmark::State& state) {
    constexpr int Count = 100;
    engine::Stage stage;
    for (int i = 0; i < Count; ++i) stage.Copy(*Assets::LoadTemplate("Effects/Smoke")).SetPosition(OnTheSquare(i, Count));
    const auto step = [&] {
        // The direction turns by a degree a frame while each step is 0.1 m, so the smoke goes
        // round a circle of 36 m and is back after 360 frames. It depends on stage.Frame() below
        // to move the count on.
        const Vec3 way = AngleAxis(static_cast<float>(stage.Time.Now().Frame % 360), Up) * Forward * 0.1f;
        for (SceneObject* smoke : stage.ActiveScene().Roots()) smoke->SetPosition(smoke->Position() + way);
        stage.Frame();
    };
    // Running in, so that the effects are already under way when measuring starts.
    for (int frame = 0; frame < 300; ++frame) step();
    Measure(state, OverTheSquare, {stage}, step);
}
BENCHMARK(RunningEffects)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace city
