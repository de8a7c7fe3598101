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
#include <thread>

namespace engine::relay {

namespace {

int ServeRooms(std::span<const std::string> arguments) {
    using Time = std::chrono::steady_clock;
    Options options(arguments);
    const ServerOptions server = ServerOptions::Read(options, "rooms", RoomServiceSettings::UsualPort, /*usualHost=*/"0.0.0.0");
    const int absence = options.Number("--absence", 60, 0, 3600);
    options.ExpectNoMore();

    ServerEnd end(server.Port);
    const std::optional<std::string> key = Secrets::KeyFile("rooms.key");
    if (!key) throw std::runtime_error("The room service can't keep its key");
    RoomService service(
        {.Host = server.Host, .Port = server.Port, .Key = {*key}, .LongestAbsence = static_cast<double>(absence)});
    const std::string publicKey = ServerKey{*key}.Public();
    // Games on this machine ask here whether the service runs already.
    const HttpListener listener({.Port = service.Port()}, {{"GET", "/", [&](const HttpQuestion&) {
                                                                return HttpAnswer{200, publicKey};
                                                            }}});
    const std::string host = server.Host == "0.0.0.0" ? OwnAddress() : server.Host;
    if (!server.IsLocal) Log::Information("Games join with --rooms {}", ServerAddress{host, service.Port(), publicKey}.Text());
    end.Announce("rooms", listener.Address(), publicKey);

    for (Time::time_point last = Time::now(); !end.HasCome();) {
        std::this_thread::sleep_until(last + std::chrono::milliseconds(20));
        const Time::time_point now = Time::now();
        AdvanceUptime(std::chrono::duration<double>(now - std::exchange(last, now)).count());
        service.Frame();
    }
    return 0;
}

}  // namespace

COMMAND("rooms", "[--port 5240] [--listen 0.0.0.0] [--absence 60] [--data FOLDER | --in-memory]",
        "Serves the rooms in which players meet for matches. A place is kept for as many seconds as --absence says",
        ServeRooms);

}  // namespace engine::relay
