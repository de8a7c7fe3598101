/*
 * Times the drawing of many lines into a picture and the saving of one as a PNG. Both benchmarks
 * get their roads from the same function with a fixed seed, and before the clock starts.
 */
#include "engine/base/Random.h"
#include "engine/render/Picture.h"

#include <benchmark/benchmark.h>

namespace engine {
namespace {

// Winding roads of 1,000 short lines each, all over a city of 3 x 3 km
DrawList Lines(int count) {
    DrawList list;
    RandomGenerator random(5);
    Vec3 at = Zero;
    float heading = 0;
    for (int i = 0; i < count; ++i) {
        // Each road starts at a new place but keeps the heading of the one before.
        if (i % 1000 == 0) at = {random.NextFloat(0, 3000), 0, random.NextFloat(0, 3000)};
        // A turn of at most 0.3 radians, about 17 degrees, keeps the road winding without sharp
        // corners.
        heading += random.NextFloat(-0.3f, 0.3f);
        const Vec3 next = at + Vec3(std::sin(heading), 0, std::cos(heading)) * 4.0f;
        list.Line(at, next, Rgb(random.NextUInt() & 0xFFFFFF));
        at = next;
    }
    return list;
}

void DrawPicture(benchmark::State& state) {
    const DrawList list = Lines(static_cast<int>(state.range(0)));
    for (auto _ : state) benchmark::DoNotOptimize(Picture::Of(list, {.LongestSide = 4000}));
}
BENCHMARK(DrawPicture)->Arg(1000)->Arg(1'000'000)->Unit(benchmark::kMillisecond)->UseRealTime();

void SavePicture(benchmark::State& state) {
    const Picture picture = Picture::Of(Lines(30'000), {.LongestSide = 4000});
    for (auto _ : state) picture.Save("/tmp/picture_bench.png");
}
BENCHMARK(SavePicture)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace engine
