/*
 * Times the daily work of a stage: creating, copying, destroying and finding objects, running
 * their frames, events and routines. A few small components serve as the load, and each benchmark
 * builds its objects from them, mostly by the ten thousand. City is the larger stage that the
 * searches and the reading of positions share. Where objects are destroyed, EndFrame belongs to
 * the timed loop, so that what Destroy leaves for later is counted too.
 */
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <benchmark/benchmark.h>

namespace engine {

// Not a component itself, so that FindAll can also be measured with an interface that a component
// merely implements.
struct IWaypoint {
    virtual ~IWaypoint() = default;
};
class BenchPoint : public Component, public IWaypoint {
public:
    float Speed = 1;
    Ref<BenchPoint> Next;
};
class BenchMover : public Component {
public:
    Vec3 Velocity{0, 0, 1};
    // A fixed part of the velocity, whatever time has passed, so each frame does the same work.
    void OnFrame() override { Owner().SetLocalPosition(Owner().LocalPosition() + Velocity * 0.01f); }
};
class BenchHealth : public Component {
public:
    int Value = 100;
    void OnStart() override { Value = 50; }
};
class BenchRare : public Component {};

COMPONENT(BenchPoint) {
    field("Speed", &BenchPoint::Speed);
    field("Next", &BenchPoint::Next);
}
COMPONENT(BenchMover) { field("Velocity", &BenchMover::Velocity); }
COMPONENT(BenchHealth) { field("Value", &BenchHealth::Value); }
COMPONENT(BenchRare) {}

namespace {

void CreateAndDestroy(benchmark::State& state) {
    Stage stage;
    for (auto _ : state) {
        SceneObject& root = stage.Create("Root");
        for (int i = 0; i < 10'000; ++i) {
            SceneObject& object = stage.Create("Object", &root);
            object.Add<BenchPoint>();
            object.Add<BenchMover>();
            object.Add<BenchHealth>();
        }
        // One frame with all the objects in place, so that the iteration also pays for their start
        // and first update.
        stage.Frame();
        Destroy(&root);
        stage.EndFrame();
    }
}
BENCHMARK(CreateAndDestroy)->Unit(benchmark::kMillisecond);

void DestroyEachOfTenThousandRoots(benchmark::State& state) {
    Stage stage;
    for (auto _ : state) {
        std::vector<SceneObject*> objects;
        for (int i = 0; i < 10'000; ++i) objects.push_back(&stage.Create("Object"));
        // An argument of 1 puts the destruction off to EndFrame, 0 carries it out on the spot.
        for (SceneObject* object : objects) state.range(0) ? Destroy(object) : DestroyNow(object);
        stage.EndFrame();
    }
}
BENCHMARK(DestroyEachOfTenThousandRoots)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

void CopyCar(benchmark::State& state) {
    Stage stage;
    SceneObject& car = stage.CreateTemplate("Car");
    BenchPoint& body = car.Add<BenchPoint>();
    for (int i = 0; i < 10; ++i) {
        SceneObject& part = stage.Create("Part", &car);
        // Each part refers to the body at the root, so the template has ten references among its
        // own objects.
        part.Add<BenchPoint>().Next = body;
        part.Add<BenchHealth>();
    }
    for (auto _ : state) {
        Destroy(&stage.Copy(car));
        stage.EndFrame();
    }
}
BENCHMARK(CopyCar)->Unit(benchmark::kMicrosecond);

void FrameOfTenThousandMovers(benchmark::State& state) {
    Stage stage;
    for (int i = 0; i < 10'000; ++i) {
        SceneObject& object = stage.Create("Object");
        object.Add<BenchPoint>();
        object.Add<BenchMover>();
        object.Add<BenchHealth>();
    }
    for (auto _ : state) stage.Frame();
}
BENCHMARK(FrameOfTenThousandMovers)->Unit(benchmark::kMicrosecond);

// The waypoints of a large city: 2,000 segments with 10 paths of 10 points each.
struct City {
    Stage TheStage;
    City() {
        for (int i = 0; i < 2'000; ++i) {
            SceneObject& segment = TheStage.Create("Segment");
            for (int j = 0; j < 10; ++j) {
                SceneObject& path = TheStage.Create("Path", &segment);
                for (int k = 0; k < 10; ++k) TheStage.Create("Waypoint", &path).Add<BenchPoint>();
            }
        }
    }
};
void CreateCity(benchmark::State& state) {
    // The city goes out of scope in each iteration, so its destruction is timed along with its
    // creation.
    for (auto _ : state) City city;
}
BENCHMARK(CreateCity)->Unit(benchmark::kMillisecond);
template <typename T>
void FindAll(benchmark::State& state) {
    City city;
    for (auto _ : state) benchmark::DoNotOptimize(city.TheStage.FindAll<T>());
}
BENCHMARK(FindAll<BenchPoint>)->Unit(benchmark::kMillisecond);
BENCHMARK(FindAll<IWaypoint>)->Unit(benchmark::kMillisecond);
// No object of the city has this component, so this is the cost of a search that finds nothing.
BENCHMARK(FindAll<BenchRare>)->Unit(benchmark::kMillisecond);
void WorldPositions(benchmark::State& state) {
    City city;
    // Found once before the clock starts. The pointers stay good because nothing in the city is
    // destroyed meanwhile.
    const auto points = city.TheStage.FindAll<BenchPoint>();
    for (auto _ : state) {
        Vec3 sum{0, 0, 0};
        // The waypoints are two levels below their segment, and Position is asked of each, not
        // LocalPosition.
        for (const BenchPoint* point : points) sum += point->Owner().Position();
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(WorldPositions)->Unit(benchmark::kMillisecond);

void RaiseEvent(benchmark::State& state) {
    Event<int> event;
    int sum = 0;
    // The listeners add to a variable outside, so that calling them has an effect. With an
    // argument of 0 the event has none, which shows the bare cost of raising it.
    for (int i = 0; i < state.range(0); ++i) event.Add([&](int value) { sum += value; });
    for (auto _ : state) event(1), benchmark::DoNotOptimize(sum);
}
BENCHMARK(RaiseEvent)->Arg(0)->Arg(1)->Arg(10);

// Has no end of its own: it gives way until the next frame, again and again, so there is one
// resumption per frame to measure and nothing else.
Routine Wait() {
    while (true) co_await NextFrame();
}
void FrameOfTenThousandRoutines(benchmark::State& state) {
    Stage stage;
    for (int i = 0; i < 10'000; ++i) stage.Create("Object").Add<BenchRare>().StartRoutine(Wait());
    for (auto _ : state) stage.Frame();
}
BENCHMARK(FrameOfTenThousandRoutines)->Unit(benchmark::kMicrosecond);
void DestroyTenThousandWithRoutines(benchmark::State& state) {
    Stage stage;
    for (auto _ : state) {
        SceneObject& root = stage.Create("Root");
        // None of these routines can have finished when the root is destroyed, so each has to be
        // ended along with its object.
        for (int i = 0; i < 10'000; ++i) stage.Create("Object", &root).Add<BenchRare>().StartRoutine(Wait());
        Destroy(&root);
        stage.EndFrame();
    }
}
BENCHMARK(DestroyTenThousandWithRoutines)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace engine
