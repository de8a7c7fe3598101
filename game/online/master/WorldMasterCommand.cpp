// ./run worldmaster. A front end starts it as its local server, and it then runs a game server of its own.
#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/hosting/HttpListener.h"
#include "engine/hosting/OwnAddress.h"
#include "engine/hosting/Servers.h"
#include "engine/storage/DataFiles.h"
#include "engine/storage/SavedFiles.h"
#include "game/online/MasterServer.h"
#include "game/online/master/WorldMaster.h"

#include <chrono>
#include <filesystem>

namespace game {

namespace {

using Time = std::chrono::steady_clock;

ServerKey OwnKey() {
    const std::optional<std::string> key = Secrets::KeyFile("worldmaster.key");
    if (!key) throw std::runtime_error("The master server can't keep its key");
    return {*key};
}

// Game servers on other machines get a copy of the file.
std::string KeyOfGameServers() {
    const std::optional<std::string> key = Secrets::TextKeyFile("game-servers.key");
    if (!key) throw std::runtime_error("The master server can't keep the key of its game servers");
    return *key;
}

// Accounts are written by one master server alone: another one would not know who plays where.
void ClaimData() {
    SavedFiles::Claim();
    if (SavedFiles::IsGuest()) throw std::runtime_error("Each server needs a data folder of its own: name one with --data");
}

// The game server of a player who plays on this machine alone, or invites others to it.
class OwnGameServer {
public:
    OwnGameServer(std::string master, std::string key, const std::string& dataFolder)
        : master_(std::move(master)), key_(std::move(key)), dataFolder_(dataFolder) {}

    ~OwnGameServer() { RemoveKeyFile(); }

    // Starts it, and again if it has crashed. It may take seconds, in which the master server answers.
    void Keep() {
        if (process_ && process_->IsRunning()) {
            if (!keyFile_.empty() && process_->HasAnnounced()) RemoveKeyFile();
            return;
        }
        if (Time::now() < nextStart_) return;
        nextStart_ = Time::now() + std::chrono::seconds(10);
        if (process_) Log::Warning("The game server has ended, and is started again");
        RemoveKeyFile();
        try {
            Start();
        } catch (const std::runtime_error& error) {
            Log::Error("{}", error.what());
        }
    }
    // False once it has ended, or has taken too long. Until then it still sends what its players have.
    bool IsEnding() {
        if (!process_ || !process_->IsRunning()) return false;
        if (!endsBy_) process_->AskToEnd();
        if (!endsBy_) endsBy_ = Time::now() + std::chrono::seconds(2);
        return Time::now() < *endsBy_;
    }

private:
    // A command line can be read by everybody on this machine, so the key goes by a file.
    void Start() {
        keyFile_ = std::filesystem::temp_directory_path() / ("living-city-" + Secrets::RandomToken(8));
        DataFiles::ReplaceAt(keyFile_, key_);
        std::vector<std::string> arguments{"server", "--local",  "--listen", "127.0.0.1",    "--port",
                                           "0",      "--master", master_,    "--server-key", keyFile_};
        if (dataFolder_.empty()) arguments.emplace_back("--in-memory");
        else arguments.insert(arguments.end(), {"--data", dataFolder_ + "/server"});
        process_ = std::make_unique<ServerProcess>(std::filesystem::read_symlink("/proc/self/exe"), arguments,
                                                   ServerProcess::Start::GoesOn);
    }
    void RemoveKeyFile() {
        if (!keyFile_.empty()) std::filesystem::remove(std::exchange(keyFile_, {}));
    }

    std::string master_, key_, dataFolder_, keyFile_;
    std::unique_ptr<ServerProcess> process_;
    Time::time_point nextStart_{};
    std::optional<Time::time_point> endsBy_;
};

int RunWorldMaster(std::span<const std::string> arguments) {
    Options options(arguments);
    const ServerOptions server =
        ServerOptions::Read(options, "worldmaster", MasterServerSettings::UsualPort, /*usualHost=*/"0.0.0.0");
    const std::string name = options.Text("--address", server.Host == "0.0.0.0" ? OwnAddress() : server.Host);
    options.ExpectNoMore();

    ServerEnd end(server.Port);
    ClaimData();
    const ServerKey key = OwnKey();
    const std::string gameServerKey = KeyOfGameServers();
    WorldMasterOptions settings{.Host = server.Host,
                                .Port = server.Port,
                                .DataFolder = server.DataFolder,
                                .Key = key,
                                .GameServerKey = gameServerKey,
                                .IsLocal = server.IsLocal,
                                .MostOfOneAddress = server.MostOfOneAddress.value_or(UsualOfOneAddress)};
    // Behind one proxy sit as many who mistype their passwords.
    for (Rate* rate : {&settings.WrongTries, &settings.NewAccounts})
        rate->Tries *= std::max(1, settings.MostOfOneAddress / UsualOfOneAddress);
    WorldMaster master(settings);
    // Games on this machine ask here whether there is a master server already, and for its public key.
    const ServerAddress here{server.Host == "0.0.0.0" ? "127.0.0.1" : server.Host, master.Port(), key.Public()};
    const HttpListener listener({.Port = server.Port}, {{"GET", "/", [&](const HttpQuestion&) {
                                                             return HttpAnswer{200, here.Text()};
                                                         }}});
    Log::Information("Players come with ./run online --master {}", ServerAddress{name, here.Port, here.Key}.Text());
    end.Announce("worldmaster", listener.Address(), here.Key);

    OwnGameServer own(here.Text(), gameServerKey, server.DataFolder);
    for (Time::time_point last = Time::now(); !end.HasCome() || own.IsEnding();) {
        if (server.IsLocal && !end.HasCome()) own.Keep();
        std::this_thread::sleep_until(last + std::chrono::milliseconds(20));
        const Time::time_point now = Time::now();
        AdvanceUptime(std::chrono::duration<double>(now - std::exchange(last, now)).count());
        master.Frame();
    }
    return 0;
}

}  // namespace

COMMAND("worldmaster",
        "[--port 25500] [--listen 0.0.0.0] [--address NAME] [--connections AT_ONCE] [--data FOLDER | --in-memory]",
        "Keeps the accounts of the open world, and knows which game server serves which instance", RunWorldMaster);

}  // namespace game
