// Full rooms, and a long attack on one. Each runs once, and stops by itself.
#include "bench/engine/net/ServerLoad.h"
#include "tests/engine/relay/RoomFuzzer.h"

#include <numeric>

namespace engine {
namespace {

// Eight players in a room, over sockets. Each sends the state of its character 20 times a second.
struct FullRooms {
    static constexpr int PlayersOfARoom = 8;
    static constexpr double TurnOfService = 0.02;  // seconds, as ./run rooms has it

    // Service and players run on one thread, and a Peer::Scope says for which of the two the code
    // acts. Declared first, the peers outlive the service and the clients.
    Peer Service{"Rooms"}, Crowd{"Crowd"};
    std::unique_ptr<relay::RoomService> Rooms;
    std::list<BareRoomClient> Clients;
    std::vector<double> Frames;  // seconds of processor time
    int Turns = 0;

    FullRooms() {
        const Peer::Scope as(Service);
        // All the players come from this one machine, 800 in the largest run, so the limit for an
        // address must be above that.
        Rooms = std::make_unique<relay::RoomService>(
            relay::RoomServiceOptions{.Key = ServerKey::Random(), .MostOfOneAddress = 10'000});
    }
    ~FullRooms() {
        {
            // The clients go first, while the service still exists, and each side is taken down in
            // its own scope.
            const Peer::Scope as(Crowd);
            Clients.clear();
        }
        const Peer::Scope as(Service);
        Rooms.reset();
    }

    void Run(double seconds, size_t players) {
        const Watch::time_point start = Watch::now();
        for (Watch::time_point last = start; SecondsSince(start) < seconds;) {
            // A turn that took longer than 0.02 s is followed by the next at once, since the time
            // to wait for is already past.
            std::this_thread::sleep_until(
                last + std::chrono::duration_cast<Watch::duration>(std::chrono::duration<double>(TurnOfService)));
            // The time that really passed, not the 0.02 s that were planned, so the uptimes of
            // both peers keep up after a late turn.
            const double passed = SecondsSince(last);
            last = Watch::now();
            {
                const Peer::Scope as(Service);
                AdvanceUptime(passed);
                // std::clock counts processor time of the process, so it is read right around
                // Frame, which leaves out the work of the clients.
                const std::clock_t before = std::clock();
                Rooms->Frame();
                Frames.push_back(static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC);
            }
            const Peer::Scope as(Crowd);
            AdvanceUptime(passed);
            // At most eight players join in a turn, so that the service does not get them all at
            // once: 800 need 100 turns, about two seconds.
            for (int i = 0; i < 8 && Clients.size() < players; ++i) {
                // The room is the number of clients so far divided by eight: clients 0 to 7 share
                // room "0", client 8 opens "1".
                Clients.emplace_back(std::to_string(Clients.size() / PlayersOfARoom));
                Clients.back().Line.Connect({.Port = Rooms->Port(), .TakesAnyKey = true});
            }
            Play();
        }
    }

private:
    void Play() {
        constexpr int TurnsBetweenStates = 5, StatesInThem = 2;  // 20 a second
        int phase = ++Turns;
        for (BareRoomClient& client : Clients) {
            client.Line.Receive();
            Bytes pose(40, static_cast<uint8_t>(Turns));
            // True in two of five turns: phases 0 to 4 give 0, 2, 4, 1 and 3, of which 0 and 1 are
            // below 2. As the phase also grows with each client, neighbors send in different turns
            // and the load is spread.
            const bool isDue = ++phase * StatesInThem % TurnsBetweenStates < StatesInThem;
            if (client.Number != 0 && isDue)
                client.Line.Send(client.States(client.Number * relay::ViewsOfAPlayer + 1, pose), Delivery::Unreliable);
            client.Line.Flush();
        }
    }
};

void RoomsOfEight(benchmark::State& state) {
    const auto players = static_cast<size_t>(state.range(0)) * FullRooms::PlayersOfARoom;
    FullRooms rooms;
    // Untimed, and long enough for everybody to join: 6 seconds for 200 players, 9 for 800.
    rooms.Run(5 + static_cast<double>(players) / 200, players);
    std::vector<ByteCounts> before;
    // The traffic counters run on, so their state is noted here, in the order of the clients. The
    // list must not grow afterwards, or the two would no longer match.
    for (BareRoomClient& client : rooms.Clients) before.push_back(client.Line.Traffic()), client.StatesHeard = 0;
    rooms.Frames.clear();
    const Watch::time_point start = Watch::now();
    for (auto _ : state) rooms.Run(10, players);
    const double seconds = SecondsSince(start);

    double down = 0, up = 0, fewest = 1e9;
    auto earlier = before.begin();
    for (const BareRoomClient& client : rooms.Clients) {
        if (client.ClosedFor || client.Number == 0) return state.SkipWithError("A player was not in its room at the end");
        down += static_cast<double>(client.Line.Traffic().Received - earlier->Received) / seconds;
        // Moves on to the next client's earlier counts, so it has to come after the line that
        // reads Received.
        up += static_cast<double>(client.Line.Traffic().Sent - earlier++->Sent) / seconds;
        // The other seven in a room, at 20 states a second each, make the 140 that can be heard.
        fewest = std::min(fewest, client.StatesHeard / seconds);
    }
    // Sorted for the 99th percentile: of 500 turns it is the one at index 495.
    std::ranges::sort(rooms.Frames);
    const double busy = std::accumulate(rooms.Frames.begin(), rooms.Frames.end(), 0.0);
    state.counters = {{"core_%", busy / seconds * 100},
                      {"frame99_ms", rooms.Frames[rooms.Frames.size() * 99 / 100] * 1000},
                      {"down_KB/s", down / static_cast<double>(players) / 1000},
                      {"up_KB/s", up / static_cast<double>(players) / 1000},
                      {"fewest_states/s", fewest}};  // of 140
}
BENCHMARK(RoomsOfEight)->Arg(25)->Arg(100)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

void Fuzzing(benchmark::State& state) { Fuzz<RoomFuzzer>(state); }
BENCHMARK(Fuzzing)->Arg(120)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

}  // namespace
}  // namespace engine
