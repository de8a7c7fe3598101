// Cars in full instances. Each runs once, and stops by itself.
#include "bench/engine/net/ServerLoad.h"
#include "engine/scene/Describe.h"
#include "tests/game/vehicles/SeatGame.h"

namespace game {

// At the wheel of every car that has one: round and round.
struct CircleDriver : Component {
    // Only the server's copy sets the input; on other peers, and on an object without a
    // controller, nothing is touched.
    void OnStep() override {
        CarController* car = Owner().Get<CarController>();
        if (!car || !car->isServer()) return;
        car->isControlledByCarAi = true;
        car->horizontalInput = 0.6f;
        car->verticalInput = 0.5f;
    }
};
COMPONENT(CircleDriver) {}

namespace {

// In rows, on the endless ground beside the city.
void FillWithCars(SceneObject& instance, int count, bool drivenByServer) {
    std::vector<VehicleEntry>& vehicles = instance.Get<Instance>()->vehicles;
    // This is a copy, because clear() destroys the element that it came from. The prefab's list
    // must hold at least one entry, since front() of an empty vector is undefined.
    VehicleEntry entry = vehicles.front();
    vehicles.clear();
    if (drivenByServer && !entry.vehiclePrefab->Get<CircleDriver>()) entry.vehiclePrefab->Add<CircleDriver>();
    for (int i = 0; i < count; ++i) {
        SceneObject& point = Stage::Current().Create("Point", &instance);
        // Four cars stand in a row, at x = -90, -30, 30 and 90, and each further row lies 60
        // behind. Car 5 gets x = 1 * 60 - 90 = -30 and z = 400 + 1 * 60 = 460.
        point.SetPosition({static_cast<float>(i % 4) * 60 - 90, 0, 400 + static_cast<float>(i / 4) * 60});
        entry.vehicleSpawnPoint = point;
        vehicles.push_back(entry);
    }
}

// 16 players drive 16 cars: what each of them receives.
void SixteenDrivers(benchmark::State& state) {
    constexpr int Players = 16, Seconds = 60;
    const LogCapture quiet;
    TestWorld world(TestNetwork::Over::Sockets);
    world.Server.Do([] { FillWithCars(*Manager().instancePrefab, Players, /*drivenByServer=*/false); });
    std::vector<TestPeer*> drivers;
    for (int id = 1; id <= Players; ++id) drivers.push_back(&world.Join(id));
    // Runs the work inside each driver's Do, so that the input and the traffic it touches are that
    // peer's own. Index i belongs to player i + 1.
    const auto each = [&](const auto& work) {
        for (int i = 0; i < Players; ++i) drivers[i]->Do([&] { work(i); });
    };
    for (int i = 0; i < Players; ++i) world.Server.Do([&] { PutAtDoor(i + 1, 0, i); });
    world.Run(0.5f);
    each([](int i) { AskFor(0, i); });
    world.Run(1.5f);
    std::vector<uint64_t> before(Players);
    // The count starts after everybody has asked for a seat, so that joining does not add to the
    // result.
    each([&](int i) { before[i] = NetworkClient::Messages().Traffic().Received; });
    RandomGenerator random(3);
    for (auto _ : state) {
        // A turn lasts half a second, so 120 of them make the 60 seconds by which the total is
        // divided.
        for (int turn = 0; turn < Seconds * 2; ++turn) {
            each([&](int) {
                Input::Current().ReleaseAll();
                Input::Current().Press(Key::W);
                // A first draw of 0 means straight on; otherwise the second draw picks the side.
                // All drivers share one generator, so the order in which they draw is part of the
                // sequence.
                if (random.NextInt(0, 3) != 0) Input::Current().Press(random.NextInt(0, 2) ? Key::A : Key::D);
            });
            world.Run(0.5f);
        }
    }
    uint64_t most = 0;
    each([&](int i) {
        if (!Controls(i).canDrive) state.SkipWithError("Somebody was not driving at the end");
        most = std::max(most, NetworkClient::Messages().Traffic().Received - before[i]);
    });
    // The player who received most counts, not the average: 6,000,000 bytes in 60 seconds give
    // 100. This holds for a single iteration only, as a second would add traffic but leave Seconds
    // as it is.
    state.counters["down_KB/s"] = static_cast<double>(most) / Seconds / 1000;
}
BENCHMARK(SixteenDrivers)->Iterations(1)->Unit(benchmark::kSecond);

// 32 instances, in each of which the server simulates ten cars for its players.
void TenCarsInEachInstance(benchmark::State& state) {
    constexpr int Players = 2 * Instance::MaxNumOfInstances;
    const LogCapture quiet;
    TestWorld world(TestNetwork::Over::Sockets);
    world.Server.Do([] { FillWithCars(*Manager().instancePrefab, 10, /*drivenByServer=*/true); });
    MeasureServer(state, world.Server, world.Den, world.Bare, [&] {
        const auto number = static_cast<int>(world.Bare.size());
        // A call adds one guest at most. The names go round, so every instance is asked for once
        // before any is asked for again: with 32 instances, guests 0 and 32 both name "0".
        if (number < Players) world.AddBare(Request{TokenOf(number + 1), std::to_string(number % Instance::MaxNumOfInstances)});
    });
}
BENCHMARK(TenCarsInEachInstance)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

// Afterwards all peers agree on who sits where, everybody can walk, and every seat can be taken.
void FiveMinutesOfChangingSeats(benchmark::State& state) {
    const LogCapture quiet;
    SeatGame game(16);
    for (auto _ : state) game.Play(300);
    const auto places = game.Places(game.world.Server);
    for (auto& [id, peer] : game.peers) {
        if (game.Places(*peer) != places) return state.SkipWithError("Peers disagree on who sits where");
        if (game.FurthestApart(*peer) > 1) return state.SkipWithError("Peers disagree on where somebody stands");
        // Walking is tested only for those whom the server has on foot; a seated player is not
        // expected to walk.
        if (places.at(id) == "on foot" && !game.CanWalk(id)) return state.SkipWithError("Somebody is frozen");
    }
    if (!game.EverySeatCanBeTaken()) state.SkipWithError("A seat can't be taken");
}
BENCHMARK(FiveMinutesOfChangingSeats)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace game
