/*
 * Measures the way of a scene from authoring objects to entities: baking it, loading the result
 * into a world, and switching its sections on and off. One generator makes the objects for all the
 * benchmarks; the callback it takes decides which section each road goes to. The bakers turn the
 * authoring components into the small entity components declared next to them. Loading is followed
 * by UpdateSections throughout, and a switched section takes effect through the same call.
 */
#include "engine/baking/Baking.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <benchmark/benchmark.h>

namespace engine {

struct BenchRoad : Component {
    // Leads to the next road made, across blocks and sections; the last road's stays empty.
    Ref<BenchRoad> next;
    int section = 0;
};
struct BenchHouse : Component {
    float height = 10;
};
COMPONENT(BenchRoad) {
    field("next", &BenchRoad::next);
    field("section", &BenchRoad::section);
}
COMPONENT(BenchHouse) { field("height", &BenchHouse::height); }

namespace {

struct Road {
    Entity Next;
    float Length = 0;
};
struct RoadPoint : BufferElement {
    Vec3 Position;
};
struct House {
    float Height = 0;
};

}  // namespace

BAKER(BenchRoad) {
    const Entity self = baker.Self(Place::Fixed);
    // The reference between components becomes one between entities. An empty `next`, as at the
    // end of the chain, goes through here as well.
    baker.Add(self, Road{.Next = baker.Of(authoring.next, Place::Fixed), .Length = 20});
    Elements<RoadPoint> points = baker.Entities().AddBuffer<RoadPoint>(self);
    for (int i = 0; i < 5; ++i) points.Add({.Position = Vec3(i, 0, 0)});
    // Section 0 is the default and gets no component, so roads with 0 stay with the houses.
    if (authoring.section) baker.Add(self, SceneSection{.Section = authoring.section});
}
BAKER(BenchHouse) { baker.Add(baker.Self(Place::Fixed), House{.Height = authoring.height}); }

namespace {

// Every fourth object is a road; the others hold houses or only keep order. `section` says where a road lies.
template <typename Section>
void MakeCity(Stage& stage, int objects, const Section& section) {
    SceneObject* block = nullptr;
    BenchRoad* last = nullptr;
    for (int i = 0; i < objects; ++i) {
        // True for the first object already, so `block` is set before it serves as a parent.
        if (i % 100 == 0) block = &stage.Create("Block");
        SceneObject& object = stage.Create("Object", block);
        object.SetLocalPosition({static_cast<float>(i % 1000), 0, static_cast<float>(i / 1000)});
        if (i % 4 == 0) {
            BenchRoad& road = object.Add<BenchRoad>();
            road.section = section(i);
            // Roads are linked in order of creation, so a link may leave its section: with i / 200
            // + 1, road 196 in section 1 points to road 200 in section 2.
            if (last) last->next = road;
            last = &road;
        }
        // Odd objects get a house. Those with i % 4 == 2 get neither and are left as bare nodes of
        // the hierarchy.
        if (i % 2) object.Add<BenchHouse>();
    }
}

void BakeCity(benchmark::State& state) {
    Stage stage(StageMode::Editing);
    MakeCity(stage, static_cast<int>(state.range(0)), [](int) { return 0; });
    for (auto _ : state) benchmark::DoNotOptimize(Bake(stage.ActiveScene().Roots()));
}
BENCHMARK(BakeCity)->Arg(10'000)->Arg(200'000)->Unit(benchmark::kMillisecond);

void LoadBakedCity(benchmark::State& state) {
    Stage stage(StageMode::Editing);
    MakeCity(stage, static_cast<int>(state.range(0)), [](int) { return 0; });
    // Baked once outside the loop; each iteration loads the same result.
    const auto baked = Bake(stage.ActiveScene().Roots());
    World world;
    for (auto _ : state) {
        const int scene = LoadBaked(world.Entities(), baked);
        UpdateSections(world.Entities());
        // Unloading is kept off the clock, and it stops the scenes from piling up in the world.
        state.PauseTiming();
        UnloadBaked(world.Entities(), scene);
        state.ResumeTiming();
    }
}
BENCHMARK(LoadBakedCity)->Arg(10'000)->Arg(200'000)->Unit(benchmark::kMillisecond);

// 1,000 sections with 50 roads each, next to 100,000 houses in section 0.
struct Streaming {
    Stage TheStage{StageMode::Editing};
    std::shared_ptr<const BakedScene> Baked;
    World TheWorld;
    // Refers into TheWorld and therefore has to be declared after it, as members are initialised
    // in order of declaration.
    EntityManager& Entities = TheWorld.Entities();
    std::vector<Entity> Sections;

    Streaming() {
        // Objects 0 to 199 go to section 1 and the last 200 to section 1,000. One in four of them
        // is a road, hence 50 in each.
        MakeCity(TheStage, 200'000, [](int i) { return i / 200 + 1; });
        Baked = Bake(TheStage.ActiveScene().Roots());
        LoadBaked(Entities, Baked);
        UpdateSections(Entities);
        Query<const SceneSectionData> sections(Entities);
        // Section 0 is left out, so that the houses are never switched.
        for (const Entity section : sections.Snapshot())
            if (Entities.Get<SceneSectionData>(section).Section) Sections.push_back(section);
    }
    void Request(Entity section, bool on) {
        Entities.Switch<SectionRequest>(section, on);
        UpdateSections(Entities);
    }
};

void LoadAllSections(benchmark::State& state) {
    Streaming city;
    for (auto _ : state) {
        // A new world each time, so that no load meets the remains of another; making and
        // destroying it counts in the time.
        World world;
        LoadBaked(world.Entities(), city.Baked);
        UpdateSections(world.Entities());
    }
}
BENCHMARK(LoadAllSections)->Unit(benchmark::kMillisecond);

// Loads it, or unloads it.
void SwitchOneSection(benchmark::State& state) {
    Streaming city;
    const bool loads = state.range(0);
    size_t next = 0;
    for (auto _ : state) {
        // Takes the sections in turn, so that one switch does not simply repeat the last.
        const Entity section = city.Sections[next++ % city.Sections.size()];
        // The opposite switch is done off the clock, before a measured load or after a measured
        // unload. Either way the section is requested again at the end of the iteration.
        if (loads) {
            state.PauseTiming();
            city.Request(section, false);
            state.ResumeTiming();
        }
        city.Request(section, loads);
        if (!loads) {
            state.PauseTiming();
            city.Request(section, true);
            state.ResumeTiming();
        }
    }
}
BENCHMARK(SwitchOneSection)->ArgName("on")->Arg(1)->Arg(0)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace engine
