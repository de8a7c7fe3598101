/*
 * Measures what many buildings cost a running server, an owner and a newcomer, and what a full
 * land register costs to read and to write. The first benchmark places its tiles through the same
 * command a player uses and compares frame times before and after. The second writes a ready
 * register file before anyone joins, so that the first join has to wait for it.
 */
#include "bench/engine/net/ServerLoad.h"
#include "engine/storage/DataFiles.h"
#include "tests/game/property/BuildSite.h"

namespace game {

namespace {

constexpr int Owners = 4, TilesOfEach = LandRegister::MostThings, Tiles = Owners * TilesOfEach;

// Storeys of 16 tiles each, on each player's ground.
void BuildTowers() {
    for (int owner = 1; owner <= Owners; ++owner) {
        PlacementModule& builder = BuilderOf(owner);
        // Four tiles of 3.84 span offsets from 0 to 11.52, whose middle is 5.76, so each storey is
        // centred on the plot.
        const Vec3 corner = builder.propertyArea->Owner().Position() - Vec3(5.76f, -0.08f, 5.76f);
        // Paid in before the first tile, since placing costs money.
        PlayerNumber(owner).Earn(1'000'000);
        for (int i = 0; i < TilesOfEach; ++i) {
            // Column, storey and row of tile i: number 21 is in column 1, storey 1, row 1. A
            // storey is 0.2 of 3.84, or 0.768, above the one below.
            const Vec3 place(static_cast<float>(i % 4), 0.2f * static_cast<float>(i / 16), static_cast<float>(i / 4 % 4));
            builder.CmdPlace("Wooden floor", corner + place * Vec3(3.84f, 3.84f, 3.84f), Identity);
        }
    }
}

int CountTiles() { return static_cast<int>(Stage::Current().FindAll<PlaceableObject>().size()); }

// What a server and the owner pay for 2,000 tiles that stand, and how long a newcomer waits for them.
void TwoThousandTiles(benchmark::State& state) {
    const LogCapture quiet;
    TestWorld world;
    TestPeer& owner = world.Join(1);
    for (int other = 2; other <= Owners; ++other) world.Join(other);
    // Runs this peer alone, so the mean holds nothing of the others' frames.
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
    world.Server.Do(BuildTowers);
    // Gives the tiles time to reach the other peers before the frames are timed again.
    world.Run(2);
    const double after = frameOf(world.Server);
    const double ownersAfter = frameOf(owner);
    float waited = 0.25f;  // simulated, as are those of the line
    double slowest = 0;
    for (auto _ : state) {
        TestPeer& late = world.Join(Owners + 1);
        // Ends when the newcomer sees every tile, or after 20 simulated seconds, so a wait near 20
        // means that some may be lacking. Only the newcomer's own frame is timed, not the one of
        // the world that follows.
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

// A server that keeps as much as it may: the first player waits until all is read, and everybody while it is written.
void FullRegister(benchmark::State& state) {
    const LogCapture quiet;
    constexpr size_t Houses = 396;
    std::string things = R"(["Wooden floor",1.92,0.08,-5.76,90.0])", file;
    // The first thing stands without a comma and the others bring theirs, so the list holds
    // exactly MostThings entries and stays valid JSON.
    for (size_t i = 1; i < LandRegister::MostThings; ++i) things += R"(,["Wooden floor",1.92,0.08,-5.76,90.0])";
    // One line for each world, "World 0" to "World 395", with one full house in each.
    for (size_t i = 0; i < Houses; ++i) {
        file +=
            fmt::format(R"({{"accounts":"","world":"World {}","houses":[{{"owner":1,"plot":0,"seen":{},"things":[{}]}}]}}{})",
                        i, i, things, '\n');
    }
    TestWorld world;
    // Has to be there before the join, which is timed together with the reading.
    world.Server.Do([&] { DataFiles::Write(LandRegister::FileName, file); });
    const Watch::time_point start = Watch::now();
    world.Join(1);
    const double joining = SecondsSince(start);
    double writing = 0;
    for (auto _ : state) {
        world.Server.Do([&] {
            LandRegister::World& land = LandRegister::Current().Of(*PlayerNumber(1).instance);
            LandRegister::Current().NoteSale(land);
            const Watch::time_point start = Watch::now();
            LandRegister::Current().BeforeSaving(land, 1);
            // Overwritten in each round, so the counter shows the last write and not a mean.
            writing = SecondsSince(start);
        });
    }
    state.counters = {{"megabytes", static_cast<double>(file.size()) / 1e6}, {"joining_s", joining}, {"writing_s", writing}};
}
BENCHMARK(FullRegister)->Iterations(100)->Unit(benchmark::kSecond);

}  // namespace

}  // namespace game
