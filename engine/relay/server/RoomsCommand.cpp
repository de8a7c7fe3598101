// ./run rooms. A game starts it as its local server.
#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/net/ServerDoor.h"
#include "engine/relay/RoomServiceSettings.h"
#include "engine/relay/server/RoomService.h"

#include <chrono>
#include <memory>
#include <thread>

namespace engine::relay {

namespace {

// Players come by UDP. Games on this machine ask by HTTP, at the same port, whether the service runs already.
struct RoomServer {
    // Service must stand before Door: members are built in this order, and Door takes the messages
    // and the port of a finished Service. They are destroyed the other way round, so Door goes
    // first.
    RoomService Service;
    ServerDoor Door;

    RoomServer(const RoomServiceOptions& options, ServerDoor::Facts facts)
        : Service(options), Door(Service.Messages(), WithPort(std::move(facts), Service.Port()), [](const ServerDoor& door) {
              return door.Here().Text();
          }) {}

private:
    // Changes its own copy of the facts, so each try of OpenServer starts from the same ones. The
    // port comes from the running service because the options may hold 0, which is no port to
    // announce.
    static ServerDoor::Facts WithPort(ServerDoor::Facts facts, int port) {
        facts.HttpPort = port;
        return facts;
    }
};

// The TCP port of a free UDP port may be taken. Then another one is tried, unless a certain one was asked for.
std::unique_ptr<RoomServer> OpenServer(const RoomServiceOptions& options, const ServerDoor::Facts& facts) {
    // Port 0 gets up to 20 tries, each with a new service and door; a certain port gets one.
    for (int triesLeft = options.Port == 0 ? 20 : 1;;) {
        try {
            return std::make_unique<RoomServer>(options, facts);
        } catch (const std::runtime_error&) {
            // With one try the count falls from 1 to 0, and the first failure reaches the caller.
            // Exceptions that are no std::runtime_error are never tried again.
            if (--triesLeft == 0) throw;
        }
    }
}

// Runs the service on the calling thread until `end` has come. `open` is declared after `end`, so
// the server is destroyed while `end` still lives.
int ServeRooms(std::span<const std::string> arguments) {
    using Time = std::chrono::steady_clock;
    Options options(arguments);
    const ServerOptions server = ServerOptions::Read(options, "rooms", RoomServiceSettings::UsualPort, /*usualHost=*/"0.0.0.0");
    const int absence = options.Number("--absence", 60, 0, 3600);
    const std::string address = options.Text("--address", "");
    options.ExpectNoMore();

    ServerEnd end(server.Port);
    const ServerKey key{server.ReadKey("rooms.key")};
    const std::unique_ptr<RoomServer> open =
        OpenServer({.Host = server.Host,
                    .Port = server.Port,
                    .Key = key,
                    .MostOfOneAddress = server.MostOfOneAddress.value_or(UsualOfOneAddress),
                    .LongestAbsence = static_cast<double>(absence)},
                   {.Command = "rooms",
                    .UsualPort = RoomServiceSettings::UsualPort,
                    .Host = server.Host,
                    .Address = address,
                    .PublicKey = key.Public()});
    RoomService& service = open->Service;
    if (!server.IsLocal) Log::Information("Games join with --rooms {}", open->Door.Public().Text());
    open->Door.Announce(end, server.IsLocal);

    for (Time::time_point last = Time::now(); !end.HasCome();) {
        // Counted from the last frame's start, so work is part of the 20 ms: after 5 ms of it this
        // sleeps about 15, after 30 ms not at all.
        std::this_thread::sleep_until(last + std::chrono::milliseconds(20));
        const Time::time_point now = Time::now();
        // The exchange yields the old start and stores the new one, so the steps add up to the
        // real time without gaps, however late a frame is.
        AdvanceUptime(std::chrono::duration<double>(now - std::exchange(last, now)).count());
        service.Frame();
        open->Door.Follow(end);
    }
    return 0;
}

}  // namespace

COMMAND("rooms",
        "[--port 5240] [--listen 0.0.0.0] [--address NAME] [--absence 60] [--connections AT_ONCE]\n"
        "                 [--data FOLDER | --in-memory]",
        "Serves the rooms of matches and of the dealing street. A place is kept for as many seconds as --absence says",
        ServeRooms);

}  // namespace engine::relay
