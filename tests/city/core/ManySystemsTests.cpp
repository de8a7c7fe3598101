/*
 * Runs one crowded world with different numbers of worker threads and demands the same hash of its
 * entities each time. Two kinds of systems fill it: idle ones that must never be updated, and
 * mixing ones that depend on each other's components. HashOfACity builds the world anew for each
 * thread count, so the results can be compared directly.
 */
#include "city/core/Groups.h"
#include "engine/base/Workers.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"

#include <gtest/gtest.h>

namespace city {
namespace {

template <int N>
struct Part {
    float Value = N;
};
struct Event : Switchable {};

// Its required query asks for a switched-on Event. The cars all have theirs off, so the system
// must be skipped, and any update counts as a failure.
struct IdleSystem : System {
    Query<Part<0>, On<Event>> cars_{Required};
    void OnUpdate() override { ADD_FAILURE() << Name() << " has nothing to do"; }
};
template <int N>
struct NthIdleSystem : IdleSystem {};

// System N writes Part N and reads Part N + 1, which system N + 1 writes. Neighbours therefore
// conflict, and the scheduler has to keep their order on any number of threads.
template <int N>
struct MixSystem : System {
    Query<Part<N>, const Part<N + 1>> cars_{Required};
    void OnUpdate() override {
        cars_.Parallel([](Step at, Part<N>& to, const Part<N + 1>& from) {
            // The index gives the cars different values, so a mix-up between entities changes the
            // hash.
            to.Value = to.Value * 0.5f + from.Value * 0.3f + static_cast<float>(at.Index % 100);
        });
    }
};

template <template <int> typename T, typename Group, int... N>
void AddSystems(World& world, std::integer_sequence<int, N...>) {
    // A static is initialized once per combination of types, so the later calls of HashOfACity do
    // not register the same systems again.
    [[maybe_unused]] static const bool registered =
        (SystemType::Register(IdOf<T<N>>(), &engine::detail::MakeSystem<T<N>>, __FILE__, N).Id && ...);
    (world.CreateSystem<T<N>, Group>(), ...);
}

// All groups, 20,000 cars of 25 components, and 250 systems of which each waits for something to do.
uint64_t HashOfACity(int threads) {
    Workers::Shared().SetCount(threads);
    World world;
    EntityManager& entities = world.Entities();
    const Entity car = [&]<int... N>(std::integer_sequence<int, N...>) {
        return entities.Create(TemplateTag{}, Event{}, Part<N>{}...);
    }
    (std::make_integer_sequence<int, 24>());
    // Switched off before the copies are made, so that each car starts with its event off.
    entities.Switch<Event>(car, false);
    std::vector<Entity> cars(20'000);
    entities.Copy(car, cars);
    AddSystems<NthIdleSystem, EarlyJobGroup>(world, std::make_integer_sequence<int, 250>());
    AddSystems<MixSystem, TrafficSimulationGroup>(world, std::make_integer_sequence<int, 20>());
    for (int frame = 0; frame < 10; ++frame) world.Frame();
    return WorldHash::Of(entities).Total;
}

TEST(ManySystems, RunTheSameCityOnAnyNumberOfThreads) {
    // The worker pool is shared by the whole process, so its former size is kept and restored for
    // other tests.
    const int usual = Workers::Shared().Count();
    const uint64_t one = HashOfACity(1);
    EXPECT_EQ(HashOfACity(3), one);
    EXPECT_EQ(HashOfACity(8), one);
    Workers::Shared().SetCount(usual);
}

}  // namespace
}  // namespace city
