// What systems and threads cost.

#include "bench/Compare.h"
#include "engine/base/Maths.h"
#include "engine/base/Workers.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"

namespace engine {
namespace {

// A loop is split over the threads, each does a microsecond of work, and they join again.
void SplitAndJoin(benchmark::State& state) {
    // Run gets as many parts as there are threads, so one part each, and the parallel loop should
    // last about as long as a single part.
    Workers workers(static_cast<int>(state.range(0)));
    const auto work = [](int) {
        // Without DoNotOptimize the compiler could drop this loop, as nothing uses its result.
        for (int i = 0; i < 3000; ++i) benchmark::DoNotOptimize(i);
    };
    constexpr int loops = 300;  // as many as a frame has
    const Fastest fastest = MeasureInTurn(
        state,
        [&] {
            for (int i = 0; i < loops; ++i) workers.Run(workers.Count(), work);
        },
        [&] {
            // One part on the calling thread is the time that would be left if splitting and
            // joining were free.
            for (int i = 0; i < loops; ++i) work(i);
        });
    // With 0.9 ms for the parallel loops and 0.3 ms for the plain ones, 0.6 ms over 300 loops
    // gives 2.00 µs each.
    state.SetLabel(fmt::format("{:.2f} µs, besides the work", 1e6 * (fastest.Work - fastest.Other) / loops));
}
BENCHMARK(SplitAndJoin)->ArgName("threads")->Arg(2)->Arg(4)->Arg(8)->UseManualTime();

struct Pace {
    float Value = 1;
};
struct Spot {
    Vec3 Position{0, 0, 0};
    Vec3 Heading{0.6f, 0, 0.8f};
};
struct Nobody : Switchable {};

struct IdleSystem : System {
    Query<Pace, const Spot, On<Nobody>> query_{Required};
    void OnUpdate() override {
        query_.Each([](Pace& speed, const Spot&) { speed.Value = 0; });
    }
};
template <int N>
struct NthIdleSystem : IdleSystem {};

template <int... N>
void AddIdleSystems(World& world, std::integer_sequence<int, N...>) {
    // A static local registers the types once, however often the benchmark function is entered,
    // and before the first of them is created below.
    [[maybe_unused]] static const bool registered =
        (SystemType::Register(IdOf<NthIdleSystem<N>>(), &detail::MakeSystem<NthIdleSystem<N>>, __FILE__, N).Id && ...);
    (world.CreateSystem<NthIdleSystem<N>, SimulationPhase>(), ...);
}

// A frame of 250 systems, of which none has anything to do: what they want is there, switched off.
void IdleSystems(benchmark::State& state) {
    World idle, empty;
    // Both worlds get the same cars, so that the systems are all that differs between them.
    for (World* world : {&idle, &empty}) {
        EntityManager& entities = world->Entities();
        const Entity car = entities.Create(Pace{}, Spot{}, Nobody{});
        // Switched off before copying, so that the copies are made from a car whose tag is already
        // off.
        entities.Switch<Nobody>(car, false);
        std::vector<Entity> cars(20'000);
        entities.Copy(car, cars);
    }
    AddIdleSystems(idle, std::make_integer_sequence<int, 250>());
    const Fastest fastest = MeasureInTurn(
        state, [&] { idle.Frame(0); }, [&] { empty.Frame(0); });
    state.SetLabel(fmt::format("{:.2f} µs for all, a frame without them {:.2f} µs", 1e6 * fastest.Work, 1e6 * fastest.Other));
}
BENCHMARK(IdleSystems)->UseManualTime();

void OnAllCores(benchmark::State& state) {
    EntityManager entities;
    std::vector<Entity> cars(state.range(0));
    entities.CreateMany(ComponentSet::Of<Spot, Pace>(), cars);
    Query<Spot, const Pace> query{entities};
    const auto steer = [](Spot& place, const Pace& speed) {
        // The heading turned by a quarter in the ground plane: (0.6, 0, 0.8) gives (0.8, 0, -0.6).
        const Vec3 side{place.Heading.z, 0, -place.Heading.x};
        // Adding a sideways part makes the vector longer, so it is normalized again, or the
        // headings would grow with every run.
        place.Heading = Normalized(place.Heading + side * std::sin(speed.Value * 0.001f));
        place.Position += place.Heading * (speed.Value * 0.01f);
    };
    const Fastest fastest = MeasureInTurn(
        state, [&] { query.Parallel(steer); }, [&] { query.Each(steer); });
    // 8 ms on one thread and 2 ms on all print 4.0.
    state.SetLabel(fmt::format("{:.1f} times as fast as on one", fastest.Other / fastest.Work));
}
BENCHMARK(OnAllCores)->Arg(10'000)->Arg(1'000'000)->UseManualTime();

}  // namespace
}  // namespace engine
