#include "bench/engine/net/ServerLoad.h"
#include "tests/game/property/BuildSite.h"

namespace game {

namespace {

constexpr int Tiles = 2000;

// Storeys of 16 tiles each, on the ground of the first player.
void BuildTower() {
    PlacementModule& builder = BuilderOf(1);
    const Vec3 corner = builder.propertyArea->Owner().Position() - Vec3(5.76f, -0.08f, 5.76f);
    PlayerNumber(1).Earn(1'000'000);
    for (int i = 0; i < Tiles; ++i) {
        const Vec3 place(static_cast<float>(i % 4), 0.05f * static_cast<float>(i / 16), static_cast<float>(i / 4 % 4));
        builder.CmdPlace("Wooden floor", corner + place * Vec3(3.84f, 3.84f, 3.84f), Identity);
    }
}

int CountTiles() { return static_cast<int>(Stage::Current().FindAll<PlaceableObject>().size()); }

// What a server and the owner pay for 2,000 tiles that stand, and how long a newcomer waits for them.
void TwoThousandTiles(benchmark::State& state) {
    const LogCapture quiet;
    TestWorld world;
    TestPeer& owner = world.Join(1);
    const auto frameOf = [](TestPeer& peer) {  // microseconds
        constexpr int Frames = 300;
        double sum = 0;
        for (int i = 0; i < Frames; ++i) {
            const Watch::time_point start = Watch::now();
            peer.Frame();
            sum += SecondsSince(start);
        }
        return sum / Frames * 1e6;
    };
    const double before = frameOf(world.Server);
    world.Server.Do(BuildTower);
    world.Run(2);
    const double after = frameOf(world.Server);
    const double ownersAfter = frameOf(owner);
    float waited = 0.25f;  // simulated, as are those of the line
    double slowest = 0;
    for (auto _ : state) {
        TestPeer& late = world.Join(2);
        for (; late.Do(CountTiles) < Tiles && waited < 20; waited += 1 / 60.0f) {
            const Watch::time_point start = Watch::now();
            late.Frame();
            slowest = std::max(slowest, SecondsSince(start));
            world.Frame();
        }
    }
    state.counters = {{"tiles", owner.Do(CountTiles)},  {"frame_us_before", before},  {"frame_us_after", after},
                      {"owners_frame_us", ownersAfter}, {"newcomer_waits_s", waited}, {"slowest_frame_s", slowest}};
}
BENCHMARK(TwoThousandTiles)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace

}  // namespace game
