/*
 * Puts accounts, sign-ins, profiles and ads behind one HTTP listener, both as a class and as the
 * "services" command. ServicesServer holds one Parts, in which the APIs share the settings and a
 * single database. A request passes from the listener through Try to the API whose route it
 * matched, so a runtime error there becomes a 503 answer. The public address reaches the account
 * API through a promise, which the constructor fulfils once the listener exists.
 */
#include "engine/services/ServicesServer.h"

#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/hosting/Servers.h"
#include "engine/services/server/Accounts.h"
#include "engine/services/server/Advertisements.h"
#include "engine/services/server/Profiles.h"

namespace engine {

// Members are built from the top down and use ones above them, so their order must stay. The
// routes capture `this`, so a Parts must stay where it was made.
struct ServicesServer::Parts {
    const ServicesServerSettings Settings;
    // The megabytes widen to 64 bits before the shift: 4096 of them are 4,294,967,296 bytes, more
    // than an int holds.
    Store Database{Settings.DataFolder.empty() ? "" : Settings.DataFolder + "/services.db",
                   int64_t{Settings.MostMegabytes} << 20,
                   Settings.ReplacesDamagedData ? Store::Damaged::IsSetAside : Store::Damaged::Throws};
    std::promise<std::string> Origin{};
    Accounts AccountApi{Settings, Database, Origin.get_future()};
    Users SignIns{Settings, Database};
    Profiles Records{Database, SignIns};
    RateLimit Complaints{{.Tries = 1, .Seconds = 60}};
    HttpListener Listener{Listening(), Routes()};  // the last, so that it ends first

    HttpListenerSettings Listening() const {
        HttpListenerSettings listening{
            .Host = Settings.Host, .Port = Settings.Port, .MostOfOneSender = Settings.MostConnections};
        // One sender's limit may be above the listener's total, which then rises to match it.
        listening.MostConnections = std::max(listening.MostConnections, Settings.MostConnections);
        return listening;
    }

    std::vector<HttpRoute> Routes() {
        std::vector<HttpRoute> all;
        for (const auto& some : {AccountApi.Routes(), SignIns.Routes(), Records.Routes(), AdvertisementRoutes()})
            all.insert(all.end(), some.begin(), some.end());
        for (HttpRoute& route : all) {
            // The old answer moves into the wrapper before the wrapper takes its place.
            route.Answer = [this, answer = std::move(route.Answer)](const HttpQuestion& asked) { return Try(answer, asked); };
        }
        return all;
    }

    // A full disk fails what has to be written at that moment. It is logged once a minute.
    HttpAnswer Try(const std::function<HttpAnswer(const HttpQuestion&)>& answer, const HttpQuestion& asked) {
        // Only runtime errors end here, std::system_error among them. Other exceptions pass on to
        // the caller.
        try {
            return answer(asked);
        } catch (const std::runtime_error& error) {
            if (Complaints.Take({}, Settings.Now())) Log::Error("{}. Requests fail until that ends", error.what());
            return {503, "The server can't keep anything at the moment."};
        }
    }
};

ServicesServer::ServicesServer(ServicesServerSettings settings) : parts_(new Parts{std::move(settings)}) {
    // Without a public URL the listener's own address serves as the origin.
    parts_->Origin.set_value(parts_->Settings.PublicUrl.empty() ? Address() : parts_->Settings.PublicUrl);
}

ServicesServer::~ServicesServer() = default;

std::string ServicesServer::Address() const { return parts_->Listener.Address(); }

void ServicesServer::ConfirmAccount(const std::string& username) { parts_->AccountApi.Confirm(username); }

static int RunServices(std::span<const std::string> arguments) {
    constexpr int UsualPort = 5226, Many = 1'000'000;
    Options options(arguments);
    const ServerOptions server = ServerOptions::Read(options, "services", UsualPort);
    ServicesServerSettings settings{.Host = server.Host,
                                    .Port = server.Port,
                                    .DataFolder = server.DataFolder,
                                    .PublicUrl = options.Text("--public-url", ""),
                                    .ConfirmsByItself = server.IsLocal,
                                    .ReplacesDamagedData = server.IsLocal};
    const auto read = [&](std::string_view name, int& value) { value = options.Number(name, value, 1, Many); };
    read("--wrong-tries", settings.WrongTries.Tries);
    read("--sign-ins", settings.SignIns.Tries);
    read("--new-accounts", settings.NewAccounts.Tries);
    read("--megabytes", settings.MostMegabytes);
    settings.MostConnections = server.MostOfOneAddress.value_or(settings.MostConnections);
    options.ExpectNoMore();

    // Made before the services, so it outlives them: locals end in reverse order.
    ServerEnd end(server.Port);
    const ServicesServer services(settings);
    end.Announce("services", services.Address());
    end.Wait();
    return 0;
}
COMMAND("services",
        "[--port N] [--listen ADDRESS] [--data FOLDER | --in-memory] [--local] [--public-url URL]\n"
        "                 [--wrong-tries A_MINUTE] [--sign-ins A_MINUTE] [--new-accounts AN_HOUR] [--connections AT_ONCE]\n"
        "                 [--megabytes N]",
        "Serves accounts, sign-in, profiles and ads of the house. --local confirms new accounts without their mail",
        RunServices);

}  // namespace engine
