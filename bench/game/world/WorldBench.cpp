// A full server, a long life of one, and a long attack on one. Each runs once, and stops by itself.
#include "bench/engine/net/ServerLoad.h"
#include "engine/net/NetworkIdentity.h"
#include "engine/net/NetworkTransform.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"
#include "tests/game/world/WorldFuzzer.h"

namespace game {

// Forces move it, along a circle on the street.
struct RollingBall : Component {
    // At 3 radians a second a turn takes about 2.1 seconds, and at a speed of 8 the circle's
    // radius is 8 / 3, about 2.7. The steady -1 keeps the ball pressed to the street. The angle
    // depends on the stage's clock alone, so all balls of a stage roll in step.
    void OnStep() override {
        const auto angle = static_cast<float>(GetStage().Time.Now().Elapsed * 3);
        Owner().Get<RigidBody>()->SetVelocity({8 * std::sin(angle), -1, 8 * std::cos(angle)});
    }
};
COMPONENT(RollingBall) {}

namespace {

void AddMovingThings(SceneObject& instance) {
    SceneObject& ball = Stage::Current().CreateTemplate("Ball");
    ball.Add<NetworkIdentity>();
    ball.Add<NetworkTransform>();
    ball.Add<SphereCollider>();
    ball.Add<RigidBody>();
    ball.Add<RollingBall>();
    for (int i = 0; i < 10; ++i) {
        SceneObject& point = Stage::Current().Create("Point", &instance);
        // The points run from x = -40 to 32. Their spacing of 8 is wider than the circle of a
        // ball, which is about 5.3 across.
        point.SetPosition({8 * i - 40, 0.5f, 29});
        instance.Get<Instance>()->worldObjects.push_back({"Ball", ball, point});
    }
}

// 32 instances of 16 players who run in circles, and of 10 balls.
void FullServer(benchmark::State& state) {
    constexpr int Players = Instance::MaxNumOfInstances * Instance::MaxNumOfPlayersPerInstance;
    const LogCapture quiet;
    TestWorld world(TestNetwork::Over::Sockets);
    world.Server.Do([] { AddMovingThings(*Manager().instancePrefab); });
    MeasureServer(state, world.Server, world.Den, world.Bare, [&] {
        const auto number = static_cast<int>(world.Bare.size());
        // Instances fill evenly, since guest 32 names "0" again after guest 31 has named "31".
        // Once 32 * 16 = 512 guests are there, further calls add nobody.
        if (number < Players) world.AddBare(Request{TokenOf(number + 1), std::to_string(number % Instance::MaxNumOfInstances)});
    });
}
BENCHMARK(FullServer)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

// Whole clients come and go on the loopback, and every third falls silent instead of leaving.
void JoinsAndLeaves(benchmark::State& state) {
    TestWorld world;
    world.Server.Do([] { Manager().maxOfOneAddress = 1'000'000; });  // they open more worlds than one address may
    const int objects = world.Server.Do(CountObjects);
    int account = 0, played = 0;
    // Returns the heap bytes that the whole process, clients included, has in use after the guests
    // are gone. Account numbers go on from call to call, while the same 25 instance names come
    // round again.
    const auto visit = [&](int64_t count) {
        for (int i = 0; i < count; ++i) {
            const LogCapture quiet;
            TestPeer& guest = world.Join(++account, std::to_string(i % 25));
            played += guest.Do([] { return static_cast<bool>(*NetPlayer::LocalNetPlayer); });
            i % 3 == 0 ? world.Kill(guest) : world.Remove(guest);
        }
        const LogCapture quiet;
        // A killed guest never says that it leaves, so the server can only notice its silence.
        // Measured before that limit has passed, such guests would count as growth.
        world.Run(LongestSilence + 1);
        return static_cast<double>(mallinfo2().uordblks);
    };
    // The first hundred guests fill whatever is allocated once and then kept, so that it is not
    // taken for growth.
    const double before = visit(100);
    for (auto _ : state) state.counters["grown_KB"] = (visit(state.range(0)) - before) / 1000;
    // Both numbers include the guests of the warm-up, so with 3000 as the argument they should
    // reach 3100.
    if (played != account) return state.SkipWithError("A guest did not get in");
    if (world.Server.Do([&] { return !Instance::instances->empty() || CountObjects() != objects; }))
        state.SkipWithError("An instance or an object is left");
}
BENCHMARK(JoinsAndLeaves)->Arg(3000)->Iterations(1)->Unit(benchmark::kSecond);

// One process enters the scene, plays and leaves it, again and again.
void VisitsOfOneProcess(benchmark::State& state) {
    TestWorld world;
    TestPeer& guest = world.Join(1);
    const auto visit = [&] {
        const LogCapture quiet;
        guest.Do([&] {
            Manager().StopClient();
            Stage::Current().UnloadAllScenesNow();
            Stage::Current().LoadScene("Scenes/OpenWorld");
            *CustomNetAuthenticator::local_token = TokenOf(1);
            *CustomNetAuthenticator::local_instanceName = "Alpha";
            // Port and key are set after the scene is loaded, so that they reach the manager in
            // use from then on, and before StartClient, which connects with them.
            Manager().port = world.Address.Port;
            Manager().serverKey = world.Address.Key;
            Manager().StartClient();
        });
        world.Run(0.3f);
        // This throws because the lambda has to return a number, and it also runs before the
        // benchmark loop.
        if (!guest.Do([] { return static_cast<bool>(*NetPlayer::LocalNetPlayer); })) throw std::runtime_error("it is not in");
        return static_cast<double>(mallinfo2().uordblks);
    };
    for (int i = 0; i < 5; ++i) visit();
    const double before = visit();
    const int objects = guest.Do(CountObjects);
    for (auto _ : state) {
        // Each visit overwrites the counter, so what remains is the growth over all 50 visits
        // together: 1000 would mean 20 KB a visit.
        for (int64_t i = 0; i < state.range(0); ++i) state.counters["grown_KB"] = (visit() - before) / 1000;
    }
    if (guest.Do([&] { return CountObjects() != objects || Stage::Current().FindAll<NetworkManager>().size() != 1; }))
        state.SkipWithError("A visit leaves something behind");
}
BENCHMARK(VisitsOfOneProcess)->Arg(50)->Iterations(1)->Unit(benchmark::kSecond);

void Fuzzing(benchmark::State& state) { Fuzz<WorldFuzzer>(state); }
BENCHMARK(Fuzzing)->Arg(120)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

}  // namespace
}  // namespace game
