/*
 * Times World::Frame() over 20,000 copies of one entity, with 250 systems that find nothing to do
 * and, on request, 30 that do arithmetic. Fill() makes the entities, AddSystems() the systems, and
 * 100 frames pass before the timing starts. The label then holds a hash of the entities, by which
 * runs with different thread counts can be compared.
 */
#include "city/core/Groups.h"
#include "engine/base/Workers.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

// A frame of the city as it will be: all groups, 20,000 cars of 25 components, 30 systems at work and 250 without.
namespace city {
namespace {

// Every N gives a type of its own, so Part<0> to Part<23> are 24 separate components.
template <int N>
struct Part {
    float Value[4] = {N, 1, 2, 3};
};
struct Event : Switchable {};

template <int N>
struct WorkSystem : System {
    // The offsets 0, 5 and 11 stay distinct modulo 24, so no query names a part twice: system 20
    // writes Part<20> and reads Part<1> and Part<7>.
    Query<Part<N % 24>, const Part<(N + 5) % 24>, const Part<(N + 11) % 24>> cars_{Required};
    void OnUpdate() override {
        cars_.Parallel([](auto& to, const auto& a, const auto& b) {
            for (int i = 0; i < 4; ++i) to.Value[i] = to.Value[i] * 0.5f + a.Value[i] * 0.25f + b.Value[i] * 0.2f;
        });
    }
};

template <int N>
struct IdleSystem : System {
    Query<Part<N % 24>, On<Event>> cars_{Required};
    void OnUpdate() override {
        cars_.Each([](auto& part) { part.Value[0] = 0; });
    }
};

template <template <int> typename T, int... N>
void AddSystems(World& world, std::integer_sequence<int, N...>) {
    // A static is initialized once per instantiation, so repeated runs of the benchmark don't
    // register the types again.
    [[maybe_unused]] static const bool registered =
        (SystemType::Register(IdOf<T<N>>(), &engine::detail::MakeSystem<T<N>>, __FILE__, N).Id && ...);
    (world.CreateSystem<T<N>, std::conditional_t<N % 2, EarlyJobGroup, TrafficSimulationGroup>>(), ...);
}

void Fill(World& world) {
    const Entity car = [&]<int... N>(std::integer_sequence<int, N...>) {
        return world.Entities().Create(Part<N>{}..., Event{}, TemplateTag{});
    }
    (std::make_integer_sequence<int, 24>());
    // IdleSystem asks for On<Event>, so the switch goes off before the copying.
    world.Entities().Switch<Event>(car, false);
    std::vector<Entity> cars(20000);
    world.Entities().Copy(car, cars);
}

void CityFrame(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    World world;
    Fill(world);
    if (state.range(1)) AddSystems<WorkSystem>(world, std::make_integer_sequence<int, 30>());
    AddSystems<IdleSystem>(world, std::make_integer_sequence<int, 250>());
    for (int frame = 0; frame < 100; ++frame) world.Frame();
    state.SetLabel(fmt::format("hash after 100 frames {:016x}", WorldHash::Of(world.Entities()).Total));
    for (auto _ : state) world.Frame();
}
BENCHMARK(CityFrame)
    ->ArgNames({"threads", "work"})
    ->Args({1, 0})
    ->Args({1, 1})
    ->Args({3, 1})
    ->Args({8, 1})
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();

}  // namespace
}  // namespace city
