#include "tests/city/crowd/Bustle.h"

#include <benchmark/benchmark.h>

namespace city {

namespace {

// A whole frame and its draw list, with everybody in view. Each changes their clip every five seconds. The arguments are the
// numbers of people and of threads.
void FrameAndList(benchmark::State& state, NpcRigType rigType) {
    const auto count = static_cast<int>(state.range(0));
    Workers::Shared().SetCount(static_cast<int>(state.range(1)));
    CrowdSquare square({.RigType = rigType});
    const float side = std::sqrt(static_cast<float>(count));
    const std::vector<Entity> people = square.AddGrid(count, static_cast<int>(side), 1.5f);
    square.Camera().Owner().SetPosition({0, 1.7f, -0.85f * side - 4});
    square.Camera().farPlane = 2000;
    square.Run(1);
    size_t seen = square.Look().Count(MeshList::Eye), next = 0;
    for (auto _ : state) {
        for (int i = 0; i < count / 300; ++i, ++next)
            square.SetMovement(people[next % people.size()], static_cast<MovementState>(1 + next / 7 % 3));
        square.Frame(1 / 60.0f);
        seen = square.Look().Count(MeshList::Eye);
    }
    state.counters["seen"] = static_cast<double>(seen);
}
BENCHMARK_CAPTURE(FrameAndList, Crowd, NpcRigType::PureGPU)
    ->ArgsProduct({{20000, 100000}, {1, 8}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FrameAndList, Rigs, NpcRigType::HybridLegacy)
    ->ArgsProduct({{1000}, {1, 8}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// The same from the midst of 20,000, of whom thousands are near enough for a spot on the ground.
void FromTheMidst(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    CrowdSquare square({});
    square.AddGrid(20000, 141, 1.5f);
    square.Camera().Owner().SetPosition({0, 1.7f, 10});
    square.Run(1);
    square.Look();
    for (auto _ : state) {
        square.Frame(1 / 60.0f);
        square.Look();
    }
    state.counters["seen"] = static_cast<double>(square.Look().Count(MeshList::Eye));
    state.counters["spots"] = static_cast<double>(square.Look().Count(MeshList::SeeThrough));
}
BENCHMARK(FromTheMidst)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

// From the files to the first picture's list: meshes, clips, rigs, ragdolls, materials and atlases.
void BakeAllSkins(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    for (auto _ : state) CrowdSquare({}).Look();
}
BENCHMARK(BakeAllSkins)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

// Not a measure but a long check, for each rig type: 1,000 people for two minutes, with 1, 3 and 8 threads.
void Bustle(benchmark::State& state) {
    const SkinChoice choice{static_cast<NpcRigType>(state.range(0)), NpcSkinType::RigShowOnlyInView};
    for (auto _ : state) {
        std::optional<uint64_t> first;
        for (const int threads : {1, 3, 8}) {
            const BustleResult result = RunBustle(choice, 1000, 120, threads);
            if (!result.Fault.empty()) return state.SkipWithError(result.Fault.c_str());
            if (!first) first = result.Hash;
            if (result.Hash != *first) return state.SkipWithError("the number of threads changes the run");
        }
    }
}
BENCHMARK(Bustle)->DenseRange(0, 3)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

}  // namespace

}  // namespace city
