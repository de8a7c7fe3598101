// A frame of 20,000 cars as the engine sees it: 60 systems, most of them short loops over a few records, some that look at
// other cars, and a little coming and going. What it takes here is not left for the rules of real traffic.

#include "engine/base/KeyedLists.h"
#include "engine/base/Maths.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>

namespace engine {
namespace {

// Paths are numbered from 0 to Paths - 1 and wrap around. Nodes is how many entries a car's route
// has between frames.
constexpr int Cars = 20'000, Paths = 8'000, Nodes = 6;

struct Place {
    Vec3 Position{0, 0, 0};
    Quat Rotation{1, 0, 0, 0};
};
struct Speed {
    float Value = 10, Limit = 14;
};
struct OnPath {
    int Path = 0, Next = 0;
    float Distance = 0;
};
struct Ahead {
    Entity Car;
    float Distance = 1000;
};
struct RouteNode : BufferElement {
    int Path = 0;
};
struct ReachedEnd : Switchable {};
struct Driven : Switchable {};
struct Parked {};
struct Trailer {
    float Angle = 0;
};
// At least two floats whatever N is, since RuleSystem::Apply uses the first two. Record<7> has
// four: 1, 7, 0, 0.
template <int N>
struct Record {
    float Values[2 + N % 5] = {1, N};
};

// --- who is ahead ---

struct CarOnPath {
    Entity Car;
    float Distance;
    Vec3 Position;
};
// Points to a member of FileSystem, which owns the lists. It must not be used once that system is
// gone.
struct PathsReference : Unhashed {
    const KeyedLists<CarOnPath>* Paths = nullptr;
};

// Sorts all cars by path once a frame, so that others can ask for the cars on a path instead of
// going through all of them. The query does not ask for Driven, so cars that stand still are filed
// too and can be found ahead.
struct FileSystem : System {
    Query<const OnPath, const Place> cars_;
    std::vector<int> paths_;
    std::vector<CarOnPath> found_;
    KeyedLists<CarOnPath> lists_;
    void OnCreate() override { Entities().Add(Self(), PathsReference{.Paths = &lists_}); }
    void OnUpdate() override {
        // The size must be right before the parallel loop: each car writes only to its own index,
        // which needs no lock as long as the vectors do not grow.
        paths_.resize(cars_.Count());
        found_.resize(paths_.size());
        cars_.Parallel([&](Step at, const OnPath& on, const Place& place) {
            paths_[at.Index] = on.Path;
            found_[at.Index] = {at.Self, on.Distance, place.Position};
        });
        // Element i is filed under paths_[i], so both vectors have to be filled completely before
        // this.
        lists_.File(paths_, [&](int i) { return found_[i]; });
    }
};
SYSTEM(FileSystem);

struct LookAheadSystem : System {
    Query<const OnPath, Ahead, On<Driven>> cars_;
    void OnUpdate() override {
        const KeyedLists<CarOnPath>& lists = *Entities().Single<PathsReference>().Paths;
        cars_.Parallel([&](const OnPath& on, Ahead& ahead) {
            // Forgets the car of the last frame. The default distance of 1000 is also the limit of
            // the search, and it stays if nobody is found.
            ahead = {};
            // `start` is where the path begins, measured from the start of the car's own path. A
            // car at 90 sees one at 5 on the next path at 100 + 5 - 90 = 15.
            const auto look = [&](int path, float start) {
                for (const CarOnPath& other : lists[path]) {
                    // More than 0 leaves out the car itself, which is in the same list, and
                    // whatever is behind it.
                    if (const float distance = start + other.Distance - on.Distance; distance > 0 && distance < ahead.Distance)
                        ahead = {other.Car, distance};
                }
            };
            look(on.Path, 0);
            // The next path matters only if nobody is ahead on this one. It starts at 100, where
            // MoveSystem lets a path end.
            if (!ahead.Car) look(on.Next, 100);
        });
    }
};
SYSTEM(LookAheadSystem);

struct KeepDistanceSystem : System {
    Query<const Ahead, Touch<Speed>, On<Driven>> cars_;
    std::vector<float> leaders_;
    void OnUpdate() override {
        leaders_.resize(cars_.Count());
        // Speeds are read by some and written by others: so first all are read.
        cars_.Parallel([&](Step at, const Ahead& ahead, Touch<Speed>) {
            const Speed* leader = Entities().TryGet<const Speed>(ahead.Car);
            // Without a leader 100 stands in, far above the usual limit, so the limit decides in
            // the second loop.
            leaders_[at.Index] = leader ? leader->Value : 100;
        });
        cars_.Parallel([&](Step at, const Ahead& ahead, Touch<Speed> speed) {
            // The further away the leader, the faster the car may be: at speed 10 and distance 30
            // it gets 13, and from distance 40 on the limit of 14 holds.
            speed.Edit().Value = std::min(speed->Limit, leaders_[at.Index] + ahead.Distance * 0.1f);
        });
    }
};
SYSTEM(KeepDistanceSystem);

// --- going on ---

struct MoveSystem : System {
    Query<OnPath, Place, const Speed, Touch<ReachedEnd>, On<Driven>> cars_;
    void OnUpdate() override {
        cars_.Parallel([&](OnPath& on, Place& place, const Speed& speed, Touch<ReachedEnd> end) {
            // The step for a sixtieth of a second, whatever the frame really took.
            const float step = speed.Value / 60;
            on.Distance += step;
            place.Position += place.Rotation * Vec3(0, 0, step);
            // Only marks the car. NextPathSystem looks for the mark, so its loop need not touch
            // the cars that are still under way.
            if (on.Distance > 100) end.Switch(true);
        });
    }
};
SYSTEM(MoveSystem);

struct NextPathSystem : System {
    Query<OnPath, RouteNode, Touch<ReachedEnd>, On<ReachedEnd>> cars_{Required};
    void OnUpdate() override {
        cars_.Parallel([&](OnPath& on, Elements<RouteNode> route, Touch<ReachedEnd> end) {
            // A copy, because RemoveAt moves the other elements up.
            const RouteNode next = route[0];
            route.RemoveAt(0);
            // After the removal the last element is at Nodes - 2. Its successor is added, so the
            // route keeps its length: 3 to 8 becomes 4 to 9, and after path 7,999 comes 0.
            route.Add({.Path = (route[Nodes - 2].Path + 1) % Paths});
            // Distance is not named and so starts at 0 again. Next is always the first path of the
            // route that remains.
            on = {.Path = next.Path, .Next = route[0].Path};
            end.Switch(false);
        });
    }
};
SYSTEM(NextPathSystem);

// 1 in 1,000 leaves, and another comes.
struct SpawnSystem : System {
    Query<const OnPath> cars_;
    void OnUpdate() override {
        // Cars cannot come and go while the loop runs over them, so the changes are recorded and
        // carried out later.
        ParallelCommands later = Commands(CommandPoint::EndSimulation).Parallel();
        cars_.Parallel([&, frame = static_cast<int>(Time().Frame)](Step at, const OnPath&) {
            // Index plus frame picks other cars in each frame: index 1,500 has its turn at frame
            // 500, and again at 1,500.
            if ((at.Self.Index + frame) % 1000 != 0) return;
            // Recorded before the destruction, because the copy needs the original. One comes for
            // each that goes, so the number of cars stays the same.
            later.At(at.SortKey).Copy(at.Self);
            later.At(at.SortKey).Destroy(at.Self);
        });
    }
};
SYSTEM(SpawnSystem);

// --- and all the others ---

struct RuleSystem : System {
    static void Apply(auto& to, const auto& a, const auto& b, float speed) {
        // The weights add up to 0.95, so the values stay bounded however many frames run.
        // Record<0> with 1, beside 1 from Record<5> and 11 from Record<11>, becomes 0.5 + 0.25 +
        // 2.2 = 2.95.
        to.Values[0] = to.Values[0] * 0.5f + a.Values[0] * 0.25f + b.Values[1] * 0.2f;
        to.Values[1] = std::sqrt(to.Values[0] * to.Values[0] + speed * speed);
    }
};
template <int N>
struct NthRuleSystem : RuleSystem {
    // The offsets keep the three records apart, so no rule reads the one it writes: rule 7 writes
    // 7 and reads 12 and 2. Cars need all 16 records, which Fill gives them.
    Query<Record<N % 16>, const Record<(N + 5) % 16>, const Record<(N + 11) % 16>, const Speed, On<Driven>> cars_{Required};
    void OnUpdate() override {
        cars_.Parallel([](auto& to, const auto& a, const auto& b, const Speed& speed) { Apply(to, a, b, speed.Value); });
    }
};

template <int... N>
void AddRules(World& world, std::integer_sequence<int, N...>) {
    [[maybe_unused]] static const bool registered =
        (SystemType::Register(IdOf<NthRuleSystem<N>>(), &detail::MakeSystem<NthRuleSystem<N>>, __FILE__, N).Id && ...);
    (world.CreateSystem<NthRuleSystem<N>, SimulationPhase>(), ...);
}

template <int... N>
void Fill(EntityManager& entities, std::integer_sequence<int, N...>) {
    const Entity car =
        entities.Create(TemplateTag{}, Place{}, Speed{}, OnPath{}, Ahead{}, ReachedEnd{}, Driven{}, Record<N>{}...);
    entities.Add<RouteNode>(car);
    entities.Switch<ReachedEnd>(car, false);
    std::vector<Entity> cars(Cars);
    entities.Copy(car, cars);
    for (int i = 0; i < Cars; ++i) {
        // 7919 has no factor in common with 8,000, so the first 8,000 cars are all on different
        // paths, and 20,000 cars make two or three on each.
        const int path = i * 7919 % Paths;
        entities.Set(cars[i], OnPath{path, (path + 1) % Paths, static_cast<float>(i * 31 % 100)});
        // Starts with the path after the car's own, which equals OnPath::Next, as NextPathSystem
        // expects.
        for (int node = 1; node <= Nodes; ++node) entities.Buffer<RouteNode>(cars[i]).Add({.Path = (path + node) % Paths});
        // Parked and Trailer are there for only some cars, so the cars differ in which components
        // they have and not just in values.
        if (i % 10 == 0) entities.Add<Parked>(cars[i]);
        if (i % 20 == 0) entities.Switch<Driven>(cars[i], false);
        if (i % 15 == 0) entities.Add<Trailer>(cars[i]);
    }
}

void TrafficFrame(benchmark::State& state) {
    // The shared workers outlive this benchmark, so their number is remembered here and put back
    // at the end.
    const int usual = Workers::Shared().Count();
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    World world;
    Fill(world.Entities(), std::make_integer_sequence<int, 16>());
    // Comes before LookAheadSystem, which needs the PathsReference that this one adds when it is
    // created.
    world.CreateSystem<FileSystem, SimulationPhase>();
    world.CreateSystem<LookAheadSystem, SimulationPhase>();
    world.CreateSystem<KeepDistanceSystem, SimulationPhase>();
    world.CreateSystem<MoveSystem, SimulationPhase>();
    world.CreateSystem<NextPathSystem, SimulationPhase>();
    world.CreateSystem<SpawnSystem, SimulationPhase>();
    AddRules(world, std::make_integer_sequence<int, 54>());
    for (int frame = 0; frame < 100; ++frame) world.Frame();
    // Taken after a fixed number of frames, as the number of timed ones varies. So the hashes for
    // 1, 4 and 8 threads can be compared.
    const WorldHash hash = WorldHash::Of(world.Entities());

    std::vector<double> times;
    for (auto _ : state) {
        const auto start = std::chrono::steady_clock::now();
        world.Frame();
        times.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
        state.SetIterationTime(times.back() / 1000);
    }
    std::ranges::sort(times);
    state.SetLabel(fmt::format("fastest {:.2f} ms, half below {:.2f} ms; hash after 100 frames {:016x}", times.front(),
                               times[times.size() / 2], hash.Total));
    Workers::Shared().SetCount(usual);
}
BENCHMARK(TrafficFrame)->ArgName("threads")->Arg(1)->Arg(4)->Arg(8)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace engine
