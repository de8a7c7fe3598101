#include "city/player/PlayerSession.h"
#include "engine/base/Log.h"
#include "engine/base/Workers.h"
#include "tests/city/player/MenuEdits.h"
#include "tests/city/player/Thief.h"

#include <benchmark/benchmark.h>
#include <fmt/core.h>

namespace city {
namespace {

// Many of the others depend on these.
bool IsWeighty(const MenuEdit& edit) {
    constexpr std::string_view Names[] = {"physicsSimulationType", "hasTraffic",          "hasPedestrian",
                                          "navigationSupport",     "bulletCollisionType", "healthSystemSupport",
                                          "playerControllerType"};
    return std::ranges::count(Names, edit.Setting->Name) > 0;
}

// What a player would miss in a city with these settings: it starts in a car, gets out, walks, and stands in a lane.
std::string Play(WorldSimulationType world, int people, std::span<const MenuEdit> edits) {
    constexpr double InTheLane = 25;  // seconds
    LogCapture log;
    PlayerSession::Forget();
    Thief thief(world, [&](CityPlan& plan) {
        plan.Cars = 60;
        plan.People = people;
        for (const MenuEdit& edit : edits) edit.Apply(dynamic_cast<GeneralSettingData&>(*plan.settings));
        Assets::Load<PlayerSpawnDataConfig>("City/OnFoot/NewPlayer")->currentSpawnPlayerType = SpawnPlayerType::Car;
    });
    EntityManager& entities = thief.Entities();
    std::string missing;
    const auto expect = [&](bool isThere, std::string_view what) {
        if (!isThere) missing += fmt::format(" {};", what);
    };
    const auto way = [&](const std::function<void()>& move) {
        const Vec3 before = thief.Actor()->Position();
        move();
        return Distance(thief.Actor()->Position(), before);
    };
    if (!thief.Actor()) return " nobody is there;";
    const Vec3 lane = thief.Actor()->Position();
    if (thief.Car()) {
        expect(way([&] { thief.Drive(3, 0); }) > 8, "the car does not drive");
        thief.City.Run(4);
        thief.GetOut();
    } else {
        missing += " no car;";
    }
    expect(static_cast<bool>(thief.Character()), "it does not get out");
    if (thief.Character()) {
        float farthest = 0;  // on some sides there are the car and a wall
        for (const Key key : {Key::W, Key::A, Key::S, Key::D}) {
            Input::Current().Press(key);
            farthest = std::max(farthest, way([&] { thief.City.Run(2); }));
            Input::Current().Release(key);
        }
        expect(farthest > 3, "it does not walk");
        thief.PutAt(lane);
        int hit = 0;        // frames
        float traffic = 0;  // metres
        for (double time = 0; time < InTheLane; time += 1 / 60.0) {
            thief.City.Frame();
            Query<const LocalToWorld, const BoundsComponent, const VelocityComponent, On<TrafficTag>>(entities).Each(
                [&](const LocalToWorld& at, const BoundsComponent& bounds, const VelocityComponent& velocity) {
                    const Vec3 aside = Conjugate(at.Rotation) * (thief.Actor()->Position() - at.Position);
                    hit +=
                        std::abs(aside.x) < bounds.Size.x / 2 && std::abs(aside.z) < bounds.Size.z / 2 && std::abs(aside.y) < 2;
                    traffic += Length(velocity.Value) / 60;
                });
        }
        expect(hit == 0, fmt::format("a car is on the player for {} frames", hit));
        const bool hasTraffic = entities.Single<TrafficGeneralSettingsReference>().Config->HasTraffic;
        expect(!hasTraffic || traffic > 500, fmt::format("traffic drives only {:.0f} m", traffic));
    }
    for (const LogLine& line : log.Lines())
        if (line.Level == LogLevel::Error) missing += fmt::format(" error: {};", line.Text);
    return missing;
}

// Every switch of the menu's "Game" tab alone, and the weightiest ones in pairs. Arguments: 0, or 1 for the hybrid world;
// people.
void SwitchesOfTheMenu(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    const auto world = static_cast<WorldSimulationType>(state.range(0));
    const int people = static_cast<int>(state.range(1));
    int wrong = 0, tried = 0;
    const auto play = [&](std::span<const MenuEdit> edits) {
        const std::string missing = Play(world, people, edits);
        std::string what;
        for (const MenuEdit& edit : edits) what += fmt::format("{} {} ", edit.Setting->Name, edit.Value);
        fmt::print("{}:{}\n", what.empty() ? "as it is" : what, missing.empty() ? " fine" : missing);
        ++tried;
        wrong += !missing.empty();
    };
    for (auto _ : state) {
        play({});
        std::vector<MenuEdit> edits = AllMenuEdits();
        for (const MenuEdit& edit : edits) play({&edit, 1});
        std::erase_if(edits, [](const MenuEdit& edit) { return !IsWeighty(edit); });
        for (size_t i = 0; i < edits.size(); ++i)
            for (size_t j = 0; j < i; ++j) play(std::array{edits[j], edits[i]});
    }
    state.counters["tried"] = tried;
    state.counters["wrong"] = wrong;
}
BENCHMARK(SwitchesOfTheMenu)->ArgsProduct({{0, 1}, {60, 0}})->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
