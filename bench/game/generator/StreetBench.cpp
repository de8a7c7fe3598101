// What the cars of a generated city cost, and what happens to them in twenty minutes.
#include "tests/game/generator/streets/StreetCity.h"

#include <benchmark/benchmark.h>

namespace game {
namespace {

// Runs generated cities with traffic and measures either its cost or its behaviour. DriveCars
// times only the traffic's own OnFrame, after 600 whole frames have spread the cars out, and its
// argument is the number of cars. The other two benchmarks take a seed, step the whole stage
// through simulated time and pass the traffic to WaypointTrafficFigures after each frame. Grid and
// seed are set before Generate is called.
void DriveCars(benchmark::State& state) {
    StreetCity city;
    city.Gen.gridX = 7, city.Gen.gridZ = 6;
    city.Generate(static_cast<int>(state.range(0)));
    for (int frame = 0; frame < 600; ++frame) city.Stage.Frame();
    for (auto _ : state) city.Traffic().OnFrame();
}
BENCHMARK(DriveCars)->Arg(100)->Arg(300)->UseRealTime()->Unit(benchmark::kMillisecond);

void TwentyMinutes(benchmark::State& state) {
    constexpr float Frame = 1 / 30.0f;
    for (auto _ : state) {
        StreetCity city;
        city.Gen.seed = static_cast<int>(state.range(0));
        city.Generate(/*cars=*/200);
        WaypointTrafficFigures figures;
        for (float time = 0; time < 20 * 60; time += Frame) {
            city.Stage.Frame(Frame);
            figures.Count(city.Traffic(), Frame);
        }
        // The mean speed divides the driven distance by cars and seconds: 1,200,000 / 200 / 1200
        // gives 5. The 200 must match the number passed to Generate.
        state.counters = {{"overlaps", figures.Overlaps},
                          {"red_light_runs", figures.RedLightRuns},
                          {"longest_standing_s", figures.LongestStanding},
                          {"mean_speed", figures.Driven / 200 / (20 * 60)}};
    }
}
BENCHMARK(TwentyMinutes)->Arg(1)->Arg(2)->Arg(3)->Iterations(1)->Unit(benchmark::kSecond);

// Players have left cars on twelve streets, more or less in the way.
void ParkedCars(benchmark::State& state) {
    constexpr float Frame = 1 / 30.0f, Minutes = 10;
    for (auto _ : state) {
        StreetCity city;
        city.Gen.seed = static_cast<int>(state.range(0));
        city.Generate(/*cars=*/200);
        city.Stage.Frame(Frame);
        const WaypointTraffic& traffic = city.Traffic();
        RandomGenerator random(static_cast<uint32_t>(state.range(0)));
        std::vector<WaypointCar> parked;
        // A rejected place adds nothing to the list, so the loop draws again until twelve cars
        // stand.
        while (parked.size() < 12) {
            const Lane& lane =
                traffic.Lanes()[static_cast<size_t>(random.NextInt(0, static_cast<int>(traffic.Lanes().size())))];
            // The place keeps a distance of 1 from both ends of the lane. The direction is that of
            // the lane's first segment.
            const Vec3 place = lane.PointAt(random.NextFloat(1, lane.Length - 1)),
                       way = Normalized(lane.Points[1] - lane.Points[0]);
            const auto isNear = [&](const WaypointCar& car) { return Distance(car.Object->Position(), place) < 9; };
            if (lane.IsInJunction || std::ranges::any_of(traffic.Cars(), isNear) || std::ranges::any_of(parked, isNear))
                continue;
            // The shift to the side and the turn of up to 12 degrees either way make some cars
            // block more of the lane than others.
            parked.push_back(ParkedCar(city.Stage, place + Cross(Up, way) * random.NextFloat(-0.8f, 1.5f),
                                       LookRotation(way) * AngleAxis(random.NextFloat(-12, 12), Up)));
        }
        WaypointTrafficFigures figures;
        int hits = 0;
        float longest = 0;
        for (float time = 0; time < Minutes * 60; time += Frame) {
            city.Stage.Frame(Frame);
            figures.Count(traffic, Frame);
            for (const WaypointCar& car : traffic.Cars()) {
                if (!car.IsDriving()) continue;
                longest = std::max(longest, car.HeldUp);
                // Hits are counted in each frame: a car that touches a parked one for 30 frames
                // adds 30.
                hits += static_cast<int>(std::ranges::count_if(
                    parked, [&](const WaypointCar& other) { return WaypointTrafficFigures::Touch(car, other); }));
            }
        }
        state.counters = {{"overlaps", figures.Overlaps},
                          {"hits", hits},
                          {"longest_held_up_s", longest},
                          {"mean_speed", figures.Driven / 200 / (Minutes * 60)}};
    }
}
BENCHMARK(ParkedCars)->DenseRange(1, 6)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace game
