// Each figure stands beside the same work on plain arrays. docs/performance.md keeps the ratios.

#include "engine/entities/EntityManager.h"
#include "engine/entities/Query.h"
#include "engine/entities/QueryScope.h"

#include <benchmark/benchmark.h>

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

template <int I>
struct Extra {
    float Values[1 + I % 5] = {};
};
template <int I>
struct Mark {};

void Move(Position& position, Velocity& velocity) {
    position.X += velocity.X * 0.01f;
    position.Y += velocity.Y * 0.01f;
    position.Z += velocity.Z * 0.01f;
    velocity.Y -= 0.1f;
}

void Sizes(benchmark::internal::Benchmark* bench) { bench->Arg(10'000)->Arg(1'000'000); }

void PerEntity(benchmark::State& state, int64_t count) {
    state.counters["each"] = benchmark::Counter(static_cast<double>(count) * state.iterations(),
                                                benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

// --- two components ---

void TwoComponentsPlain(benchmark::State& state) {
    std::vector<Position> positions(state.range(0));
    std::vector<Velocity> velocities(state.range(0));
    for (auto _ : state) {
        for (size_t i = 0; i < positions.size(); ++i) Move(positions[i], velocities[i]);
        benchmark::ClobberMemory();
    }
    PerEntity(state, state.range(0));
}
BENCHMARK(TwoComponentsPlain)->Apply(Sizes);

void LoopTwoComponents(benchmark::State& state, EntityManager& entities) {
    Query<Position, Velocity> moving{entities};
    for (auto _ : state) moving.Each([](Position& position, Velocity& velocity) { Move(position, velocity); });
    PerEntity(state, state.range(0));
}

void TwoComponents(benchmark::State& state) {
    EntityManager entities;
    std::vector<Entity> made(state.range(0));
    entities.CreateMany(ComponentSet::Of<Position, Velocity, Extra<1>, Extra<2>>(), made);
    LoopTwoComponents(state, entities);
}
BENCHMARK(TwoComponents)->Apply(Sizes);

template <int... I>
std::vector<const ComponentType*> ExtraTypes(std::integer_sequence<int, I...>) {
    return {&TypeOf<Extra<I>>()..., &TypeOf<Mark<I>>()...};
}

void TwoComponentsIn26Combinations(benchmark::State& state) {
    EntityManager entities;
    const auto extras = ExtraTypes(std::make_integer_sequence<int, 13>());
    std::vector<Entity> made(state.range(0) / 26);
    for (int i = 0; i < 26; ++i) {
        auto set = ComponentSet::Of<Position, Velocity>();
        for (int e = 0; e < 26; ++e)
            if (e == i || (e * 7 + i) % 5 == 0) set.Add(*extras[e]);
        entities.CreateMany(set, made);
    }
    LoopTwoComponents(state, entities);
}
BENCHMARK(TwoComponentsIn26Combinations)->Apply(Sizes);

void TwoComponentsOnAllCores(benchmark::State& state) {
    EntityManager entities;
    std::vector<Entity> made(state.range(0));
    entities.CreateMany(ComponentSet::Of<Position, Velocity>(), made);
    Query<Position, Velocity> moving{entities};
    for (auto _ : state) moving.Parallel([](Position& position, Velocity& velocity) { Move(position, velocity); });
    PerEntity(state, state.range(0));
}
BENCHMARK(TwoComponentsOnAllCores)->Apply(Sizes)->UseRealTime();

// --- switches ---

// The percentage of entities that have each tag on. Compare with 0: the same loop without asking for tags.
void TwoTagsOn(benchmark::State& state) {
    EntityManager entities;
    std::vector<Entity> made(state.range(0));
    entities.CreateMany(ComponentSet::Of<Position, Velocity, Near, Moving>(), made);
    std::mt19937 random(1);
    const auto on = [&] { return static_cast<int>(random() % 100) < state.range(1); };
    for (const Entity entity : made) {
        entities.Switch<Near>(entity, on());
        entities.Switch<Moving>(entity, on());
    }
    Query<Position, Velocity, On<Near, Moving>> chosen{entities};
    Query<Position, Velocity> all{entities};
    const auto move = [](Position& position, Velocity& velocity) { Move(position, velocity); };
    for (auto _ : state) {
        if (state.range(1) == 0) all.Each(move);
        else chosen.Each(move);
    }
    PerEntity(state, state.range(0));
}
BENCHMARK(TwoTagsOn)->ArgsProduct({{10'000, 1'000'000}, {0, 10, 50, 70, 90, 100}});

// --- by handle ---

std::vector<int> Shuffled(int64_t count) {
    std::vector<int> order(count);
    for (int i = 0; i < count; ++i) order[i] = i;
    std::shuffle(order.begin(), order.end(), std::mt19937(2));
    return order;
}

// The plain counterpart: handles, and one table that says which row belongs to a handle, if it is still good.
struct PlainTable {
    struct Entry {
        int Row;
        uint32_t Version;
    };
    std::vector<Entry> Entries;
    std::vector<Entity> Order;
    explicit PlainTable(int64_t count) {
        for (int i = 0; i < count; ++i) Entries.push_back({i, 1});
        for (const int i : Shuffled(count)) Order.emplace_back(i, 1u);
    }
    int Row(Entity entity) const {
        const Entry& entry = Entries[entity.Index];
        return entry.Version == entity.Version ? entry.Row : 0;
    }
};

void ReadOtherPlain(benchmark::State& state) {
    const PlainTable table(state.range(0));
    std::vector<Position> positions(state.range(0));
    float sum = 0;
    for (auto _ : state)
        for (const Entity entity : table.Order) sum += positions[table.Row(entity)].X;
    benchmark::DoNotOptimize(sum);
    PerEntity(state, state.range(0));
}
BENCHMARK(ReadOtherPlain)->Apply(Sizes);

struct Population {
    EntityManager Entities;
    std::vector<Entity> Order;
    explicit Population(int64_t count) {
        std::vector<Entity> made(count);
        Entities.CreateMany(ComponentSet::Of<Position, Velocity, Near, Extra<1>>(), made);
        for (const int i : Shuffled(count)) Order.push_back(made[i]);
    }
};

void ReadOther(benchmark::State& state) {
    Population city(state.range(0));
    float sum = 0;
    for (auto _ : state)
        for (const Entity entity : city.Order) sum += city.Entities.Get<Position>(entity).X;
    benchmark::DoNotOptimize(sum);
    PerEntity(state, state.range(0));
}
BENCHMARK(ReadOther)->Apply(Sizes);

void SwitchPlain(benchmark::State& state) {
    const PlainTable table(state.range(0));
    std::vector<uint8_t> on(state.range(0));
    for (auto _ : state)
        for (const Entity entity : table.Order) on[table.Row(entity)] ^= 1;
    benchmark::DoNotOptimize(on.data());
    PerEntity(state, state.range(0));
}
BENCHMARK(SwitchPlain)->Apply(Sizes);

void Switch(benchmark::State& state) {
    Population city(state.range(0));
    bool on = true;
    for (auto _ : state) {
        on = !on;
        for (const Entity entity : city.Order) city.Entities.Switch<Near>(entity, on);
    }
    PerEntity(state, state.range(0));
}
BENCHMARK(Switch)->Apply(Sizes);

// --- coming and going ---

constexpr int Herd = 100'000;

template <int... I>
Entity MakeTemplate(EntityManager& entities, std::integer_sequence<int, I...>) {
    return entities.Create(TemplateTag{}, Near{}, Moving{}, Mark<0>{}, Mark<1>{}, Extra<I>{}...);
}

void CopyAndDestroyTemplate(benchmark::State& state, bool measuresCopy) {
    EntityManager entities;
    const Entity car = MakeTemplate(entities, std::make_integer_sequence<int, 16>());
    std::vector<Entity> made(Herd);
    for (auto _ : state) {
        if (!measuresCopy) state.PauseTiming();
        entities.Copy(car, made);
        if (!measuresCopy) state.ResumeTiming();
        else state.PauseTiming();
        entities.Destroy(made);
        if (measuresCopy) state.ResumeTiming();
    }
    PerEntity(state, Herd);
}
void CopyTemplate(benchmark::State& state) { CopyAndDestroyTemplate(state, true); }
void DestroyCopies(benchmark::State& state) { CopyAndDestroyTemplate(state, false); }
BENCHMARK(CopyTemplate);
BENCHMARK(DestroyCopies);

void CopyOneByOne(benchmark::State& state) {
    EntityManager entities;
    const Entity car = MakeTemplate(entities, std::make_integer_sequence<int, 16>());
    std::vector<Entity> made(Herd);
    for (auto _ : state) {
        for (Entity& entity : made) entity = entities.Copy(car);
        state.PauseTiming();
        for (const Entity entity : made) entities.Destroy(entity);
        state.ResumeTiming();
    }
    PerEntity(state, Herd);
}
BENCHMARK(CopyOneByOne);

void CreateOneByOne(benchmark::State& state) {
    EntityManager entities;
    std::vector<Entity> made(Herd);
    for (auto _ : state) {
        for (Entity& entity : made) entity = entities.Create(Position{}, Velocity{}, Extra<1>{}, Near{});
        state.PauseTiming();
        entities.Destroy(made);
        state.ResumeTiming();
    }
    PerEntity(state, Herd);
}
BENCHMARK(CreateOneByOne);

// One more component and away with it again: two moves.
void AddAndRemove(benchmark::State& state) {
    Population city(Herd);
    for (auto _ : state) {
        for (const Entity entity : city.Order) {
            city.Entities.Add<Mark<0>>(entity);
            city.Entities.Remove<Mark<0>>(entity);
        }
    }
    PerEntity(state, Herd);
}
BENCHMARK(AddAndRemove);

void CopyPlain(benchmark::State& state) {
    struct Car {
        std::byte Bytes[16 * 12];
    };
    const Car car{};
    for (auto _ : state) {
        std::vector<Car> made(Herd, car);
        benchmark::DoNotOptimize(made.data());
    }
    PerEntity(state, Herd);
}
BENCHMARK(CopyPlain);

// --- nothing to do ---

void ReadSingleton(benchmark::State& state) {
    Population city(10'000);
    city.Entities.Create(Extra<7>{});
    for (auto _ : state) benchmark::DoNotOptimize(&city.Entities.Single<Extra<7>>());
}
BENCHMARK(ReadSingleton);

void AskRequiredQueries(benchmark::State& state) {
    EntityManager entities;
    // A city of many combinations; its cars are all switched off.
    const auto extras = ExtraTypes(std::make_integer_sequence<int, 13>());
    std::vector<Entity> made(100);
    for (int i = 0; i < 40; ++i) {
        auto set = ComponentSet::Of<Position, Velocity, Near>();
        for (int e = 0; e < 26; ++e)
            if ((e * 7 + i * 3) % 11 < 4) set.Add(*extras[e]);
        entities.CreateMany(set, made);
        for (const Entity entity : made) entities.Switch<Near>(entity, false);
    }
    std::vector<std::unique_ptr<QueryScope>> scopes;
    std::vector<std::unique_ptr<QueryBase>> queries;
    for (int i = 0; i < 250; ++i) {
        scopes.push_back(std::make_unique<QueryScope>(QueryScope{&entities, "Idle"}));
        QueryScope::Binding binding(*scopes.back());
        if (i % 5 == 0) queries.push_back(std::make_unique<Query<Position, On<Near>>>(Required));
        else queries.push_back(std::make_unique<Query<Position, Moving>>(Required));
    }
    for (auto _ : state) {
        int due = 0;
        for (const auto& scope : scopes) due += scope->Matches();
        benchmark::DoNotOptimize(due);
    }
}
BENCHMARK(AskRequiredQueries);

}  // namespace
