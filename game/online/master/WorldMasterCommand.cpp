// ./run worldmaster. A front end starts it as its local server, and it then runs a game server of its own.
#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/net/Friends.h"
#include "engine/net/ServerDoor.h"
#include "engine/storage/SavedFiles.h"
#include "game/online/MasterServer.h"
#include "game/online/master/WorldMaster.h"

#include <sys/mman.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <system_error>

namespace game {

namespace {

using Time = std::chrono::steady_clock;

constexpr const char* GameServersFile = "game-servers.key";  // those on other machines get a copy of it

std::string KeyOfGameServers() {
    const std::optional<std::string> key = Secrets::TextKeyFile(GameServersFile);
    if (!key) throw std::runtime_error("The master server can't keep the key of its game servers");
    return *key;
}

// The game server of a player who plays on this machine alone, or invites others to it.
class OwnGameServer {
public:
    OwnGameServer(WorldMaster& master, const ServerAddress& address, std::string_view key, const std::string& dataFolder)
        : master_(master), address_(address), dataFolder_(dataFolder) {
        if (::write(keyFile_, key.data(), key.size()) != std::ssize(key))
            throw std::system_error(errno, std::generic_category(), "The game server can't be told its key");
    }
    ~OwnGameServer() { ::close(keyFile_); }
    OwnGameServer(const OwnGameServer&) = delete;

    // Starts it, and again if it has crashed. It may take seconds, in which the master server answers. Friends from other
    // machines reach it when they reach the master server.
    void Keep(bool isOpen) {
        if (process_ && process_->IsRunning()) {
            if (!process_->HasAnnounced()) return;
            if (std::exchange(isOpen_, isOpen) != isOpen) process_->Invite(isOpen);
            return;
        }
        isOpen_ = false;
        if (Time::now() < nextStart_) return;
        nextStart_ = Time::now() + std::chrono::seconds(10);
        if (process_) {
            Log::Warning("The game server has ended, and is started again");
            master_.AnswerWaiting();
        }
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
    void Start() {
        const std::string key = fmt::format("/proc/{}/fd/{}", ::getpid(), keyFile_);
        std::vector<std::string> arguments{"server",   "--local",  "--listen",      "127.0.0.1",    "--port",
                                           FindPort(), "--master", address_.Text(), "--server-key", key};
        if (dataFolder_.empty()) arguments.emplace_back("--in-memory");
        else arguments.insert(arguments.end(), {"--data", dataFolder_ + "/server"});
        process_ = std::make_unique<ServerProcess>(program_, arguments, ServerProcess::Start::GoesOn);
    }
    // One that firewalls can be told, unless it is taken.
    std::string FindPort() const {
        const LogCapture quiet;
        const int wish = address_.Port + 1;
        const bool isFree =
            wish <= UINT16_MAX && MessageServer().Listen({.Address = "0.0.0.0", .Port = wish, .Key = ServerKey::Random()});
        return std::to_string(isFree ? wish : 0);
    }

    // Read at the start: once a new version has been built in its place, the link says that it is deleted.
    const std::string program_ = std::filesystem::read_symlink("/proc/self/exe");
    WorldMaster& master_;
    const ServerAddress address_;
    const std::string dataFolder_;
    // A command line can be read by everybody on this machine, so the key goes by a file. This one lies in memory, for this
    // user's programs alone.
    const int keyFile_ = ::memfd_create("game-servers.key", MFD_CLOEXEC);
    bool isOpen_ = false;
    std::unique_ptr<ServerProcess> process_;
    Time::time_point nextStart_{};
    std::optional<Time::time_point> endsBy_;
};

int RunWorldMaster(std::span<const std::string> arguments) {
    Options options(arguments);
    const ServerOptions server =
        ServerOptions::Read(options, "worldmaster", MasterServerSettings::UsualPort, /*usualHost=*/"0.0.0.0");
    const std::string address = options.Text("--address", "");
    options.ExpectNoMore();

    ServerEnd end(server.Port);
    SavedFiles::ClaimForServer();  // another master server would not know who plays where
    const ServerKey key{server.ReadKey("worldmaster.key")};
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
    ServerDoor door(master.Messages(),
                    {.Command = "worldmaster",
                     .UsualPort = MasterServerSettings::UsualPort,
                     .HttpPort = server.Port,
                     .Host = server.Host,
                     .Address = address,
                     .PublicKey = key.Public()},
                    [](const ServerDoor& self) { return self.Here().Text(); });
    if (!server.IsLocal) {
        const std::string text = door.Public().Text();
        Log::Information("Players come with ./run online --master {}", text);
        Log::Information("Worlds need a game server: ./run server --master {} --server-key {}/{}", text, server.DataFolder,
                         GameServersFile);
    }
    door.Announce(end, server.IsLocal);

    OwnGameServer own(master, door.Here(), gameServerKey, server.DataFolder);
    for (Time::time_point last = Time::now(); !end.HasCome() || own.IsEnding();) {
        door.Follow(end);
        if (server.IsLocal && !end.HasCome()) own.Keep(door.IsOpen());
        std::this_thread::sleep_until(last + std::chrono::milliseconds(20));
        const Time::time_point now = Time::now();
        AdvanceUptime(std::chrono::duration<double>(now - std::exchange(last, now)).count());
        master.Frame();
    }
    return 0;
}

SHARED_GAME("OpenWorld", "worldmaster", MasterServerSettings::UsualPort);

}  // namespace

COMMAND("worldmaster",
        "[--port 25500] [--listen 0.0.0.0] [--address NAME] [--connections AT_ONCE] [--data FOLDER | --in-memory]",
        "Keeps the accounts of the open world, and knows which game server serves which instance", RunWorldMaster);

}  // namespace game
