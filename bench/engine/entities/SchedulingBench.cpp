#include "engine/base/Maths.h"
#include "engine/base/Workers.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

#include <chrono>

namespace engine {
namespace {

// Splitting a loop over the threads and joining again; each part is a microsecond of work.
void SplitAndJoin(benchmark::State& state) {
    Workers workers(static_cast<int>(state.range(0)));
    const auto work = [](int) {
        for (int i = 0; i < 1500; ++i) benchmark::DoNotOptimize(i);
    };
    using Clock = std::chrono::steady_clock;
    const auto start = Clock::now();
    for (int i = 0; i < 10000; ++i) work(0);
    const double alone = std::chrono::duration<double, std::micro>(Clock::now() - start).count() / 10000;

    const auto shared = Clock::now();
    for (auto _ : state) workers.Run(workers.Count(), work);
    const double together = std::chrono::duration<double, std::micro>(Clock::now() - shared).count();
    state.counters["work_us"] = alone;
    state.counters["cost_us"] = together / static_cast<double>(state.iterations()) - alone;
}
BENCHMARK(SplitAndJoin)->ArgName("threads")->Arg(2)->Arg(4)->Arg(8)->UseRealTime();

struct Speed {
    float Value = 1;
};
struct Place {
    Vec3 Position{0, 0, 0};
    Vec3 Heading{0.6f, 0, 0.8f};
};
struct Nobody : Switchable {};

template <int N>
struct IdleSystem : System {
    Query<Speed, const Place, On<Nobody>> query_{Required};
    void OnUpdate() override {
        query_.Each([](Speed& speed, const Place&) { speed.Value = 0; });
    }
};

template <int... N>
void AddIdleSystems(World& world, std::integer_sequence<int, N...>) {
    [[maybe_unused]] static const bool registered =
        (SystemType::Register(IdOf<IdleSystem<N>>(), &detail::MakeSystem<IdleSystem<N>>, __FILE__, N).Id && ...);
    (world.CreateSystem<IdleSystem<N>, SimulationPhase>(), ...);
}

// 250 systems, of which none has anything to do. The entities that they could want exist, switched off.
void IdleSystems(benchmark::State& state) {
    World world;
    for (int i = 0; i < 1000; ++i) world.Entities().Switch<Nobody>(world.Entities().Create(Speed{}, Place{}, Nobody{}), false);
    if (state.range(0)) AddIdleSystems(world, std::make_integer_sequence<int, 250>());
    for (auto _ : state) world.Frame(0);
}
BENCHMARK(IdleSystems)->ArgName("systems")->Arg(0)->Arg(250)->Unit(benchmark::kMicrosecond);

struct SteerSystem : System {
    Query<Place, const Speed> cars_{Required};
    void OnUpdate() override {
        cars_.Parallel([delta = Time().Delta](Place& place, const Speed& speed) {
            const float turn = speed.Value * delta * 0.1f;
            const Vec3 side{place.Heading.z, 0, -place.Heading.x};
            place.Heading = Normalized(place.Heading + side * std::sin(turn));
            place.Position += place.Heading * (speed.Value * delta);
        });
    }
};
SYSTEM(SteerSystem);

void MillionCars(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    World world;
    std::vector<Entity> cars(1000000);
    world.Entities().CreateMany(ComponentSet::Of<Place, Speed>(), cars);
    world.CreateSystem<SteerSystem, SimulationPhase>();
    for (auto _ : state) world.Frame();
}
BENCHMARK(MillionCars)->ArgName("threads")->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace engine
