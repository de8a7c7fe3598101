#include "city/core/CullConfig.h"
#include "city/run/CityRun.h"
#include "city/vehicles/Components.h"
#include "engine/audio/AudioPlayer.h"
#include "engine/base/FramePoints.h"
#include "engine/base/Workers.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/render/SceneCamera.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <sstream>

// What sound costs in a frame of a city whose cars are all in view: its systems, and the player with all voices mixed.
// Argument: cars. Sound runs on one thread.
namespace city {
namespace {

using Time = std::chrono::steady_clock;

// The player's frame point lies between these two.
Time::time_point playerBegins;
double playerSeconds = 0;
void BeforePlayer() { playerBegins = Time::now(); }
void AfterPlayer() { playerSeconds = std::chrono::duration<double>(Time::now() - playerBegins).count(); }
AT_FRAME_POINT(End, 49, BeforePlayer);
AT_FRAME_POINT(End, 51, AfterPlayer);

double SecondsOfSoundSystems(const std::string& times) {
    std::istringstream lines(times);
    double microseconds = 0;
    std::string system;
    for (double spent; lines >> spent >> system;)
        if (system.find("Sound") != system.npos || system.starts_with("Ombrel")) microseconds += spent;
    return microseconds / 1e6;
}

void TrafficSound(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    const int cars = static_cast<int>(state.range(0)), side = static_cast<int>(std::sqrt(cars / 22.0)) + 1;
    CityRun city(
        {.Roads = {.Columns = side, .Rows = side, .Lanes = 2, .StreetLength = 200}, .Cars = cars, .LivingDistance = 9999});
    for (const char* engine : {"Engine", "BusEngine", "LorryEngine"})  // so that every voice is taken
        Assets::Load<AudioEvent>(fmt::format("Sounds/{}", engine))->Far = 1000;
    city.Camera().Owner().SetPosition({400, 2, 400});
    AudioPlayer& audio = AudioPlayer::Current();
    audio.OpenSink([](auto) {});
    city.Start();
    city.Run(20);
    city.Culling().visibleDistance = 9999;
    city.Stage().FindFirst<CullConfigAuthoring>()->UpdateConfig();
    city.Run(1);

    double player = 0;
    for (auto _ : state) {
        World::Default().Times();
        city.Frame();
        state.SetIterationTime(SecondsOfSoundSystems(World::Default().Times()) + playerSeconds);
        player += playerSeconds;
    }
    state.counters["sounds"] = audio.LivingCount();
    state.counters["voices"] = audio.VoiceCount();
    state.counters["player ms"] = 1000 * player / static_cast<double>(state.iterations());
    audio.CloseOutput();
}
BENCHMARK(TrafficSound)->Arg(2000)->Arg(20000)->Iterations(300)->UseManualTime()->Unit(benchmark::kMillisecond);

// An hour of a city, with a camera that flies in circles: no engine sound may be lost or left over.
void AnHourOfSound(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    CityRun city({.Roads = {.Columns = 6, .Rows = 6}, .Cars = 200});
    city.Start();
    const Query<On<CarTag, HasDriverTag, InViewOfCameraTag>> inView(city.Entities());
    const auto surplus = [&] { return AudioPlayer::Current().LivingCount() - /*the crowd*/ 1 - inView.Count(); };
    int second = 0, worst = 0, seen = 0;
    for (auto _ : state) {
        city.SetCullPoint(city.Builder()->Sights().Middle + AngleAxis(static_cast<float>(second++), Up) * Vec3(200, 0, 0));
        city.Run(1);
        seen += inView.Count();
        worst = std::max(worst, std::abs(surplus()));
    }
    state.counters["cars in view"] = seen / second;
    state.counters["surplus sounds"] = surplus();
    state.counters["largest difference"] = worst;
}
BENCHMARK(AnHourOfSound)->Iterations(3600)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
