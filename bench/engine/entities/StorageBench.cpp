// What entities cost.

#include "bench/Compare.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Query.h"

#include <random>

using namespace engine;

namespace {

struct Position {
    float X = 0, Y = 0, Z = 0;
};
struct Velocity {
    float X = 1, Y = 0, Z = 2;
};
struct Near : Switchable {};
struct Moving : Switchable {};

// Each number makes a type of its own, of one to five floats: Extra<7> has 1 + 7 % 5 = 3.
template <int I>
struct Extra {
    float Values[1 + I % 5] = {};
};
// Has no data, so that adding or removing it changes only which components an entity has.
template <int I>
struct Mark {};

void Move(Position& position, Velocity& velocity) {
    position.X += velocity.X * 0.01f;
    position.Y += velocity.Y * 0.01f;
    position.Z += velocity.Z * 0.01f;
    velocity.Y -= 0.1f;
}

void Sizes(benchmark::internal::Benchmark* bench) { bench->Arg(10'000)->Arg(1'000'000)->UseManualTime(); }

// --- loops ---

void CompareLoops(benchmark::State& state, EntityManager& entities) {
    // As many elements as there are entities to ask for, and both loops call the same Move, so the
    // difference lies in how the data is found.
    std::vector<Position> positions(state.range(0));
    std::vector<Velocity> velocities(state.range(0));
    Query<Position, Velocity> moving{entities};
    Compare(
        state, state.range(0), [&] { moving.Each([](Position& position, Velocity& velocity) { Move(position, velocity); }); },
        "plain arrays",
        [&] {
            for (size_t i = 0; i < positions.size(); ++i) Move(positions[i], velocities[i]);
        });
}

void TwoComponents(benchmark::State& state) {
    EntityManager entities;
    std::vector<Entity> made(state.range(0));
    entities.CreateMany(ComponentSet::Of<Position, Velocity, Extra<1>, Extra<2>>(), made);
    CompareLoops(state, entities);
}
BENCHMARK(TwoComponents)->Apply(Sizes);

template <int... I>
std::vector<const ComponentType*> ExtraTypes(std::integer_sequence<int, I...>) {
    // The extras come first, at 0 to 12, and the marks follow at 13 to 25, so the integers given
    // here yield twice as many types.
    return {&TypeOf<Extra<I>>()..., &TypeOf<Mark<I>>()...};
}

void TwoComponentsIn26Combinations(benchmark::State& state) {
    EntityManager entities;
    const auto extras = ExtraTypes(std::make_integer_sequence<int, 13>());
    // Rounds down: 10,000 gives 384 for each pass of the loop below. The handles are overwritten
    // in each pass, as nobody needs them later.
    std::vector<Entity> made(state.range(0) / 26);
    for (int i = 0; i < 26; ++i) {
        auto set = ComponentSet::Of<Position, Velocity>();
        for (int e = 0; e < 26; ++e)
            if (e == i || (e * 7 + i) % 5 == 0) set.Add(*extras[e]);
        entities.CreateMany(set, made);
    }
    CompareLoops(state, entities);
}
BENCHMARK(TwoComponentsIn26Combinations)->Apply(Sizes);

// The second number is the percentage of entities that have each of the two tags on.
void TwoTagsOn(benchmark::State& state) {
    EntityManager entities;
    std::vector<Entity> made(state.range(0));
    entities.CreateMany(ComponentSet::Of<Position, Velocity, Near, Moving>(), made);
    // A fixed seed switches the same tags in each run, which keeps the times comparable.
    std::mt19937 random(1);
    // With 10 the remainders 0 to 9 pass, and with 100 all do. The two tags are drawn
    // independently, so at 50 percent about a quarter of the entities have both on, and at 90
    // percent about 81 in 100.
    const auto on = [&] { return static_cast<int>(random() % 100) < state.range(1); };
    for (const Entity entity : made) {
        entities.Switch<Near>(entity, on());
        entities.Switch<Moving>(entity, on());
    }
    Query<Position, Velocity, On<Near, Moving>> chosen{entities};
    Query<Position, Velocity> all{entities};
    const auto move = [](Position& position, Velocity& velocity) { Move(position, velocity); };
    Compare(
        state, state.range(0), [&] { chosen.Each(move); }, "loop over all", [&] { all.Each(move); });
}
BENCHMARK(TwoTagsOn)->ArgsProduct({{10'000, 1'000'000}, {10, 50, 70, 90, 100}})->UseManualTime();

// --- by handle, in random order ---

// Handles, and one table that says which row belongs to a handle, if it is still good. Tags are bits here, too.
struct PlainTable {
    struct Entry {
        uint32_t Row;
        uint32_t Version;
    };
    std::vector<Entry> Entries;
    std::vector<Position> Positions;
    std::vector<uint64_t> On;
    // Looks the handle up by its index and then compares versions. An outdated handle gets row 0,
    // which is a valid index but also the row of the first entity. The loops here use only handles
    // that are still alive, so the versions match.
    uint32_t Row(Entity entity) const {
        const Entry& entry = Entries[entity.Index];
        return entry.Version == entity.Version ? entry.Row : 0;
    }
};

struct Population {
    EntityManager Entities;
    std::vector<Entity> Order;
    PlainTable Plain;
    // Builds the same entities twice, in the EntityManager and in plain arrays. The order of steps
    // matters: rows are given out in the order of creation, and only then are the handles
    // shuffled.
    explicit Population(int64_t count) : Order(count) {
        Entities.CreateMany(ComponentSet::Of<Position, Velocity, Near, Extra<1>>(), Order);
        // Entries are found by Entity.Index, and one more than the count leaves room for indices
        // from 0 up to and including the count.
        Plain.Entries.resize(count + 1);
        for (int i = 0; i < count; ++i) Plain.Entries[Order[i].Index] = {static_cast<uint32_t>(i), Order[i].Version};
        Plain.Positions.resize(count);
        // One bit for each row, in words of 64. The extra word holds the remainder: 10,000 rows
        // fill 156 words and need a part of the 157th.
        Plain.On.resize(count / 64 + 1);
        // Shuffling makes the loops jump about in memory as lookups of other entities do. It must
        // come after the rows are assigned, or creation order and row would no longer agree.
        std::shuffle(Order.begin(), Order.end(), std::mt19937(2));
    }
};

void ReadOther(benchmark::State& state) {
    Population city(state.range(0));
    float sum = 0;
    Compare(
        state, state.range(0),
        [&] {
            for (const Entity entity : city.Order) sum += city.Entities.Get<Position>(entity).X;
        },
        "plain table",
        [&] {
            for (const Entity entity : city.Order) sum += city.Plain.Positions[city.Plain.Row(entity)].X;
        });
    // The sum has to be used somewhere, or the compiler could leave out the plain reads.
    benchmark::DoNotOptimize(sum);
}
BENCHMARK(ReadOther)->Apply(Sizes);

void SwitchOther(benchmark::State& state) {
    Population city(state.range(0));
    bool on = true;
    Compare(
        state, state.range(0),
        [&] {
            on = !on;
            for (const Entity entity : city.Order) city.Entities.Switch<Near>(entity, on);
        },
        "plain table",
        [&] {
            on = !on;
            for (const Entity entity : city.Order) {
                const uint32_t row = city.Plain.Row(entity);
                uint64_t& word = city.Plain.On[row / 64];
                // % binds tighter than <<, so row 130 is bit 2 of word 2, which is the mask 4.
                const uint64_t bit = uint64_t{1} << row % 64;
                word = on ? word | bit : word & ~bit;
            }
        });
}
BENCHMARK(SwitchOther)->Apply(Sizes);

void ReadSingleton(benchmark::State& state) {
    Population city(10'000);
    // The population has Extra<1> but not Extra<7>, so this entity is the single one that Single
    // can find.
    city.Entities.Create(Extra<7>{});
    for (auto _ : state) benchmark::DoNotOptimize(&city.Entities.Single<Extra<7>>());
}
BENCHMARK(ReadSingleton);

// --- coming and going ---

constexpr int Herd = 100'000;

// Prints how long `come` and `go` take for one of many entities.
void ComeAndGo(benchmark::State& state, auto&& come, const char* goes, auto&& go) {
    // Starts at the largest double, so the first measurement replaces it. The minimum is kept
    // because disturbances only ever make a run slower.
    double coming = std::numeric_limits<double>::max(), going = coming;
    for (auto _ : state) {
        // `go` has to undo what `come` did, so that each iteration starts from the same state.
        const double time = Seconds(come);
        coming = std::min(coming, time);
        going = std::min(going, Seconds(go));
        // Only the coming counts as the time of the benchmark, which is why its users ask for
        // manual time. The going is shown in the label alone.
        state.SetIterationTime(time);
    }
    // The times are for the whole herd: 0.005 s over 100,000 is 50 ns each.
    state.SetLabel(fmt::format("{:.3g} ns each, {} {:.3g} ns", 1e9 * coming / Herd, goes, 1e9 * going / Herd));
}

struct Template {
    EntityManager Entities;
    // Must stay below Entities: members are initialized in the order of declaration, and Make
    // already creates the car there.
    Entity Car = Make(std::make_integer_sequence<int, 16>());
    // A default member initializer cannot take parentheses directly, so the type is written out
    // again to get Herd elements.
    std::vector<Entity> Copies = std::vector<Entity>(Herd);

    template <int... I>
    Entity Make(std::integer_sequence<int, I...>) {
        return Entities.Create(TemplateTag{}, Near{}, Moving{}, Mark<0>{}, Mark<1>{}, Extra<I>{}...);
    }
};

// 20 components.
void CopyTemplate(benchmark::State& state) {
    Template of;
    ComeAndGo(
        state, [&] { of.Entities.Copy(of.Car, of.Copies); }, "destroying them", [&] { of.Entities.Destroy(of.Copies); });
}
BENCHMARK(CopyTemplate)->UseManualTime();

void CopyTemplateOneByOne(benchmark::State& state) {
    Template of;
    ComeAndGo(
        state,
        [&] {
            // Each handle is written back into its slot, because the going destroys exactly what
            // is found in Copies.
            for (Entity& copy : of.Copies) copy = of.Entities.Copy(of.Car);
        },
        "destroying them",
        [&] {
            for (const Entity copy : of.Copies) of.Entities.Destroy(copy);
        });
}
BENCHMARK(CopyTemplateOneByOne)->UseManualTime();

void CreateOneByOne(benchmark::State& state) {
    EntityManager entities;
    std::vector<Entity> made(Herd);
    ComeAndGo(
        state,
        [&] {
            for (Entity& entity : made) entity = entities.Create(Position{}, Velocity{}, Extra<1>{}, Near{});
        },
        "destroying them", [&] { entities.Destroy(made); });
}
BENCHMARK(CreateOneByOne)->UseManualTime();

void AddOneMoreComponent(benchmark::State& state) {
    // The population starts without Mark<0>, so each Add in the first pass really adds, and the
    // removal afterwards restores that.
    Population city(Herd);
    ComeAndGo(
        state,
        [&] {
            for (const Entity entity : city.Order) city.Entities.Add<Mark<0>>(entity);
        },
        "removing it",
        [&] {
            for (const Entity entity : city.Order) city.Entities.Remove<Mark<0>>(entity);
        });
}
BENCHMARK(AddOneMoreComponent)->UseManualTime();

}  // namespace
