// ./run rooms. A game starts it as its local server.
#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/hosting/HttpListener.h"
#include "engine/hosting/OwnAddress.h"
#include "engine/hosting/Secrets.h"
#include "engine/hosting/Servers.h"
#include "engine/net/ServerAddress.h"
#include "engine/relay/RoomServiceSettings.h"
#include "engine/relay/server/RoomService.h"

#include <chrono>
#include <memory>
#include <thread>

namespace engine::relay {

namespace {

// Players come by UDP. Games on this machine ask by TCP, at the same port, whether the service runs already.
struct RoomServer {
    RoomService Service;
    HttpListener Listener;

    RoomServer(const RoomServiceOptions& options, const std::string& publicKey)
        : Service(options), Listener({.Port = Service.Port()}, {{"GET", "/", [publicKey](const HttpQuestion&) {
                                                                     return HttpAnswer{200, publicKey};
                                                                 }}}) {}
};

// The TCP port of a free UDP port may be taken. Then another one is tried, unless a certain one was asked for.
std::unique_ptr<RoomServer> OpenServer(const RoomServiceOptions& options, const std::string& publicKey) {
    for (int triesLeft = options.Port == 0 ? 20 : 1;;) {
        try {
            return std::make_unique<RoomServer>(options, publicKey);
        } catch (const std::runtime_error&) {
            if (--triesLeft == 0) throw;
        }
    }
}

int ServeRooms(std::span<const std::string> arguments) {
    using Time = std::chrono::steady_clock;
    Options options(arguments);
    const ServerOptions server = ServerOptions::Read(options, "rooms", RoomServiceSettings::UsualPort, /*usualHost=*/"0.0.0.0");
    const int absence = options.Number("--absence", 60, 0, 3600);
    options.ExpectNoMore();

    ServerEnd end(server.Port);
    const std::optional<std::string> key = Secrets::KeyFile("rooms.key");
    if (!key) throw std::runtime_error("The room service can't keep its key");
    const std::string publicKey = ServerKey{*key}.Public();
    const std::unique_ptr<RoomServer> open =
        OpenServer({.Host = server.Host,
                    .Port = server.Port,
                    .Key = {*key},
                    .MostOfOneAddress = server.MostOfOneAddress.value_or(UsualOfOneAddress),
                    .LongestAbsence = static_cast<double>(absence)},
                   publicKey);
    RoomService& service = open->Service;
    const std::string host = server.Host == "0.0.0.0" ? OwnAddress() : server.Host;
    if (!server.IsLocal) Log::Information("Games join with --rooms {}", ServerAddress{host, service.Port(), publicKey}.Text());
    end.Announce("rooms", open->Listener.Address(), publicKey);

    for (Time::time_point last = Time::now(); !end.HasCome();) {
        std::this_thread::sleep_until(last + std::chrono::milliseconds(20));
        const Time::time_point now = Time::now();
        AdvanceUptime(std::chrono::duration<double>(now - std::exchange(last, now)).count());
        service.Frame();
    }
    return 0;
}

}  // namespace

COMMAND("rooms", "[--port 5240] [--listen 0.0.0.0] [--absence 60] [--connections AT_ONCE] [--data FOLDER | --in-memory]",
        "Serves the rooms in which players meet for matches. A place is kept for as many seconds as --absence says",
        ServeRooms);

}  // namespace engine::relay
