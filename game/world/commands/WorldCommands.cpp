// ./run server and ./run join. Both play the scene "World" in real time, and take the options of any run besides their own.
#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/base/RunPart.h"
#include "engine/play/Play.h"
#include "engine/scene/Application.h"
#include "engine/storage/DataFiles.h"
#include "game/screens/PlayerText.h"
#include "game/world/CustomNetAuthenticator.h"
#include "game/world/CustomNetManager.h"
#include "game/world/Instance.h"
#include "game/world/commands/JoinFile.h"
#include "game/world/session/AccountFile.h"

namespace game {

namespace {

enum class Role : uint8_t { None, Server, Host, Client };
PerPeer<Role> role;

int PlayAs(Role wanted, std::span<const std::string> typed) {
    Options(typed).Refuse({"--scene"}, "to server and join");
    std::vector<std::string> arguments{"--scene", "World", "--real-time"};
    if (wanted == Role::Server) arguments.emplace_back("--headless");
    arguments.insert(arguments.end(), typed.begin(), typed.end());
    *role = wanted;
    return Play(arguments);
}

int Serve(std::span<const std::string> arguments) {
    return PlayAs(Options(arguments).Has("--host") ? Role::Host : Role::Server, arguments);
}

int Join(std::span<const std::string> arguments) {
    if (arguments.empty() || arguments[0].starts_with("-")) throw UsageError("join needs a join file first: ./run join FILE");
    std::vector<std::string> named{"--join-file"};
    named.insert(named.end(), arguments.begin(), arguments.end());
    return PlayAs(Role::Client, named);
}

class WorldSession : public RunPart {
public:
    void ReadOptions(Options& options, RunPlan&) override {
        if (*role == Role::Client) join_ = JoinFile::Read(options.Text("--join-file", ""));
        if (*role == Role::Server || *role == Role::Host) ReadServerOptions(options);
        if (*role != Role::Client && *role != Role::Host) return;
        *CustomNetAuthenticator::local_instanceName = options.Text("--instance", "Town");
        if (!IsName(*CustomNetAuthenticator::local_instanceName))
            throw UsageError("--instance takes 1 to 32 printable characters");
    }

    void BeforeLoad(const RunPlan& plan) override { hasWindow_ = plan.HasWindow; }

    void AfterLoad() override {
        if (*role == Role::None) return;
        manager_ = *CustomNetManager::Instance;
        if (!manager_) throw std::runtime_error("The scene \"World\" has no CustomNetManager");
        *role == Role::Client ? StartClient() : StartServer();
    }

    // In a window the player reads why it is over, and quits then.
    void AfterFrame() override {
        if (!manager_ || !manager_->EndOfClient() || std::exchange(hasEnded_, true)) return;
        Log::Error("The connection has ended: {}", *manager_->EndOfClient());
        if (!hasWindow_) Application::Current().Quit();
    }

    void Finish() override {
        if (manager_) manager_->StopHost();
    }

private:
    void ReadServerOptions(Options& options) {
        constexpr int Most = Instance::MaxNumOfInstances * Instance::MaxNumOfPlayersPerInstance;
        options.Flag("--host");
        accounts_ = options.Number("--accounts", 0, 1, Most);
        port_ = options.MaybeNumber("--port", 0, UINT16_MAX);
        listenAddress_ = options.Text("--listen", "0.0.0.0");
        join_.Address = options.Text("--address", listenAddress_ == "0.0.0.0" ? OwnAddress() : listenAddress_);
    }

    void StartServer() {
        if (Peer::Current().DataFolder().empty())
            throw UsageError("A server needs a folder for its key and accounts: --data FOLDER");
        auto file = std::make_unique<AccountFile>(accounts_);
        const std::vector<AccountFile::Entry> entries = file->Entries();
        if (entries.empty()) throw UsageError("There are no accounts yet. --accounts 4 makes four");
        Ref(manager_->Owner().Get<CustomNetAuthenticator>())->Accounts = std::move(file);
        manager_->port = port_.value_or(manager_->port);
        manager_->listenAddress = listenAddress_;
        if (*role == Role::Host) *CustomNetAuthenticator::local_token = entries.front().Token;
        if (!(*role == Role::Host ? manager_->StartHost() : manager_->StartServer()))
            throw std::runtime_error("The server has not started");

        join_.Port = NetworkServer::Messages().Port();
        join_.ServerKey = manager_->PublicKey();
        for (const AccountFile::Entry& entry : std::span(entries).first(accounts_)) WriteJoinFile(entry);
        Log::Information("Serving {} accounts at {}:{}", entries.size(), join_.Address, join_.Port);
    }

    // It is named by the id, since a user name may hold anything.
    void WriteJoinFile(const AccountFile::Entry& entry) {
        const std::string name = fmt::format("world/player{}.join", entry.Account.Id);
        join_.Token = entry.Token;
        if (!DataFiles::Write(name, join_.Text())) throw std::runtime_error("The join files are incomplete");
        Log::Information("{} joins with {}/{}", entry.Account.Username, Peer::Current().DataFolder(), name);
    }

    void StartClient() {
        *CustomNetAuthenticator::local_token = join_.Token;
        manager_->networkAddress = join_.Address;
        manager_->port = join_.Port;
        manager_->serverKey = join_.ServerKey;
        if (!manager_->StartClient()) throw std::runtime_error("The client has not started");
    }

    JoinFile join_;
    int accounts_ = 0;
    std::optional<int> port_;
    std::string listenAddress_;
    Ref<CustomNetManager> manager_;
    bool hasWindow_ = false, hasEnded_ = false;
};

}  // namespace

RUN_PART(WorldSession, 70, "");

COMMAND(
    "server", "[--accounts N] [--port 5230] [--listen 0.0.0.0] [--address NAME] [--host [--instance Town]]",
    "Serves the open world. --accounts makes so many, unless they exist, and writes a join file for each; --host also plays, as the first",
    Serve);
COMMAND("join", "FILE [--instance Town]", "Plays in the open world, on the server and as the account that the file names",
        Join);

}  // namespace game
