// What a frame's draw list costs the thread that draws, before the graphics driver gets it.
#include "city/ground/CityBlock.h"
#include "city/road/CityRoads.h"
#include "city/road/TrafficNode.h"
#include "city/traffic/Components.h"
#include "city/view/CityCamera.h"
#include "city/view/CityView.h"
#include "engine/baking/Baking.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/Stage.h"

#include <benchmark/benchmark.h>

namespace city {
namespace {

struct City {
    engine::Stage Stage{StageMode::Editing};
    EntityManager Entities;
    CityView View;
    Camera Eyes;

    explicit City(int cars) {
        BuildCityRoads(Stage, {.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200});
        const auto layout = MakeRecord(*CityLayout::Of(Stage.ActiveScene().Roots()));
        SceneObject* blocks = &PlaceLayout(layout, Stage.Create("City"));
        LoadBaked(Entities, Bake({&blocks, 1}));
        UpdateSections(Entities);
        const CitySights& sights = layout->Sights;
        CityCamera camera;
        camera.LookFrom(sights.Middle + Vec3(0, 1, -1) * sights.Radius, 0, 45);
        Eyes = camera.View(1.6f);
        Eyes.Far = 20'000;

        constexpr MeshId Models[] = {MeshNamed("Saloon"), MeshNamed("Hatchback"), MeshNamed("Van"), MeshNamed("Taxi")};
        const std::vector<TrafficNode*> nodes = Stage.FindAll<TrafficNode>();
        for (int i = 0; i < cars; ++i) {
            const SceneObject& node = nodes[static_cast<size_t>(i) % nodes.size()]->Owner();
            const Vec3 position = node.Position() + node.Forward() * (6.0f * static_cast<float>(i / nodes.size()));
            Entities.Create(CarTag(), LocalToWorld{.Position = position, .Rotation = node.Rotation()},
                            MeshReference{.Mesh = Models[i % 4]}, CarWheelsComponent(), SpeedComponent{10},
                            TrafficMovementComponent{.TargetSpeed = 10});
        }
    }
};

void DrawList(benchmark::State& state) {
    City city(static_cast<int>(state.range(0)));
    MeshList list;
    double now = 0;
    const auto frame = [&] {
        list.Begin(city.Eyes);
        city.View.AddTo(list, city.Entities, now += 1 / 60.0, 0.02f);
    };
    frame();  // makes the meshes
    for (auto _ : state) frame();
    state.counters["seen"] = static_cast<double>(list.Count(MeshList::Eye));
}
BENCHMARK(DrawList)->Arg(0)->Arg(20'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
