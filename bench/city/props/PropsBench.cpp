#include "bench/Compare.h"
#include "city/graph/Components.h"
#include "city/run/CityRun.h"
#include "engine/baking/Sections.h"
#include "engine/entities/Query.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/render/MeshRenderer.h"

#include <malloc.h>

namespace city {
namespace {

double Median(std::vector<double> values) {
    const auto middle = values.begin() + std::ssize(values) / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

// Seconds for a frame with one step of physics, in a small city with so many more hydrants around it. Each has a part, as a
// post has its lamps. Those within `visible` metres have live bodies.
double FrameWithProps(int count, float visible) {
    constexpr int Row = 141;
    constexpr float Spacing = 4;
    CityRun city({.Roads = {.Columns = 2, .Rows = 2, .StreetLength = 700}, .LivingDistance = 1000, .VisibleDistance = visible});
    for (int i = 0; i < count; ++i) {
        SceneObject& hydrant = city.Stage().Copy(*Assets::LoadTemplate("Props/Hydrant"), &city.SubScene());
        city.Stage().Create("Sign", &hydrant).Add<MeshRenderer>().mesh = "Box";
        hydrant.SetPosition(Vec3(i % Row - Row / 2, 0, i / Row - Row / 2) * Spacing);
    }
    for (PhysicsShapeAuthoring* shape : city.SubScene().GetAllInChildren<PhysicsShapeAuthoring>())
        if (shape->type == ShapeType::Solids) shape->SetEnabled(false);  // no hydrant shall stand in a house
    if (!city.Start()) throw std::runtime_error("the city does not start");
    city.Run(2);
    std::vector<double> frames(2000);
    for (double& frame : frames) frame = Seconds([&] { city.Frame(0.02f); });
    return Median(frames);
}

void StandingProps(benchmark::State& state) {
    constexpr int Count = 20'000;
    const auto visible = static_cast<float>(state.range(0));
    for (auto _ : state) {
        const double with = FrameWithProps(Count, visible), without = FrameWithProps(0, visible);
        state.SetIterationTime(with - without);
        state.SetLabel(
            fmt::format("{} props; a frame takes {:.0f} us with them, {:.0f} us without", Count, with * 1e6, without * 1e6));
    }
}
BENCHMARK(StandingProps)
    ->ArgName("visible")
    ->Arg(120)
    ->Arg(1000)
    ->Unit(benchmark::kMicrosecond)
    ->UseManualTime()
    ->Iterations(1);

// A city with its blocks in chunks and its props in the sections of the roads, crossed from end to end and back at 50 m/s.
// The first round is not counted: tables grow in it to the size that they keep.
void CrossChunkedCity(benchmark::State& state) {
    constexpr float Step = 50 / 60.0f;
    constexpr int Rounds = 10;
    CityRun city("Scenes/ChunkedCity", [](CityValues& plan) { plan = {.Roads = {.Columns = 20, .Rows = 20, .Lanes = 2}}; });
    const float end = city.Builder()->Sights().Radius / std::sqrt(2.0f);
    city.SetCullPoint({-end, 0, 20});
    if (!city.Start()) return state.SkipWithError("the city does not start");

    Query<const SceneSectionData, On<SectionLoaded>, Absent<RoadSectionData>> chunks(city.Entities());
    const int steps = static_cast<int>(2 * end / Step);
    std::vector<double> frames;
    frames.reserve(static_cast<size_t>(2 * steps * Rounds));
    float farthest = 0;
    const auto crossAndReturn = [&] {
        for (int step = 1; step <= 2 * steps; ++step) {
            const Vec3 before = city.CullPoint();  // what sections go by in this frame
            city.SetCullPoint({-end + Step * static_cast<float>(steps - std::abs(steps - step)), 0, 20});
            frames.push_back(Seconds([&] { city.Frame(); }));
            chunks.Each([&](const SceneSectionData& chunk) {
                if (chunk.Section != 0)
                    farthest = std::max(farthest, Distance(before, glm::clamp(before, chunk.Box.Min, chunk.Box.Max)));
            });
        }
    };
    const auto megabytes = [] { return static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd) / 1e6; };
    const double atStart = megabytes();
    crossAndReturn();
    frames.clear();
    const double warm = megabytes();
    for (auto _ : state) crossAndReturn();
    const double atEnd = megabytes();

    // All rounds do the same work. What a frame takes in its fastest round holds on a busy machine, too.
    std::vector<double> fastest(frames.begin(), frames.begin() + 2 * steps);
    for (size_t i = 0; i < frames.size(); ++i) fastest[i % fastest.size()] = std::min(fastest[i % fastest.size()], frames[i]);
    state.SetLabel(fmt::format(
        "frames: median {:.2f} ms, longest {:.2f} ms, {:.2f} ms in its fastest round; farthest chunk {:.1f} m; "
        "{:.1f} MB at the start, {:.1f} after one round, {:.1f} at the end",
        Median(frames) * 1e3, std::ranges::max(frames) * 1e3, std::ranges::max(fastest) * 1e3, farthest, atStart, warm, atEnd));
}
BENCHMARK(CrossChunkedCity)->Unit(benchmark::kMillisecond)->Iterations(10);

}  // namespace
}  // namespace city
