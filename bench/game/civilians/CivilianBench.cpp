// What the civilians of a generated city cost, and what happens to them in fifteen minutes.
#include "engine/animation/Animator.h"
#include "engine/base/Workers.h"
#include "game/civilians/SpawnPedestriansInGroups.h"
#include "tests/game/civilians/CivilianFigures.h"
#include "tests/game/generator/OpenCity.h"

#include <benchmark/benchmark.h>

namespace game {
namespace {

struct LivelyCity {
    engine::Stage Stage;
    const OpenCity City;
    PedestrianSystem& System;

    LivelyCity(int people, bool hasCars)
        : City(Stage), System(*Stage.Copy(*Assets::LoadTemplate("Civilians/Civilians")).Get<PedestrianSystem>()) {
        if (!hasCars) City.Gen.vehicle_lst.clear();
        System.Owner().Get<SpawnPedestriansInGroups>()->pedestrianCap = people;
        while (!City.Manager.navMeshCreated()) Stage.Frame();
        for (int frame = 0; frame < 1200; ++frame) Stage.Frame();
    }
};

// All work on one core, and all animators at work as if everybody were in view. Compare a frame with nobody at all.
void FrameOfCivilians(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    LivelyCity city(static_cast<int>(state.range(0)), /*hasCars=*/false);
    for (Animator* animator : city.System.Owner().GetAllInChildren<Animator>()) animator->restsUnseen = false;
    for (auto _ : state) city.Stage.Frame();
}
BENCHMARK(FrameOfCivilians)->Arg(0)->Arg(300)->Arg(1000)->Iterations(1200)->UseRealTime()->Unit(benchmark::kMillisecond);

void FifteenMinutes(benchmark::State& state) {
    constexpr float Frame = 1 / 30.0f;
    for (auto _ : state) {
        LivelyCity city(300, /*hasCars=*/true);
        CivilianFigures figures;
        for (float time = 0; time < 15 * 60; time += Frame) {
            city.Stage.Frame(Frame);
            figures.Count(city.System, Frame);
        }
        state.counters = {{"red_light_walks", figures.RedLightWalks},
                          {"lost_followers", figures.LostFollowers},
                          {"longest_standing_s", figures.LongestStanding},
                          {"groups", city.System.groupLst.size()}};
    }
}
BENCHMARK(FifteenMinutes)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace game
