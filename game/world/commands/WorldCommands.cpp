// ./run server and ./run join. Both play the scene "OpenWorld" in real time, and take the options of any run besides their own.
#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/base/RunPart.h"
#include "engine/hosting/OwnAddress.h"
#include "engine/hosting/Servers.h"
#include "engine/play/Play.h"
#include "engine/scene/Application.h"
#include "engine/scene/Assets.h"
#include "engine/storage/DataFiles.h"
#include "game/screens/PlayerText.h"
#include "game/world/CustomNetAuthenticator.h"
#include "game/world/CustomNetManager.h"
#include "game/world/Instance.h"
#include "game/world/NetPlayer.h"
#include "game/world/commands/JoinFile.h"
#include "game/world/session/AccountFile.h"

namespace game {

namespace {

// None stays when neither command was typed. WorldSession then starts nothing.
enum class Role : uint8_t { None, Server, Host, Client };

// What a command leaves for the session that it starts.
struct Launch {
    // Set by PlayAs before the run begins, and read by WorldSession in ReadOptions and AfterLoad.
    Role As = Role::None;
    ServerOptions Server;
    // Points to a local variable of Serve, which lives long enough because Play runs inside that
    // call. It is null for a host and a client.
    ServerEnd* End = nullptr;  // of a server that no window ends
};
PerPeer<Launch> launch;

// Makes an ordinary run out of either command by putting the scene and real time before the typed
// options. That is why --scene is refused: the command has chosen it already. The role and
// WillServe have to be set before Play, since the run reads them while it starts.
int PlayAs(Role wanted, std::span<const std::string> typed) {
    Options(typed).Refuse({"--scene"}, "to server and join");
    std::vector<std::string> arguments{"--scene", "OpenWorld", "--real-time"};
    if (wanted == Role::Server) arguments.emplace_back("--headless");
    arguments.insert(arguments.end(), typed.begin(), typed.end());
    launch->As = wanted;
    *CustomNetManager::WillServe = wanted != Role::Client;
    return Play(arguments);
}

// ServerOptions takes its share of the options, and what it leaves goes on to the run. The data
// folder is in that share, so it is handed back as --data; an empty one becomes --in-memory. With
// --host the player's window ends the run, otherwise a ServerEnd does.
int Serve(std::span<const std::string> arguments) {
    Options options(arguments);
    if (options.Has("--in-memory")) options.Refuse({"--accounts"}, "beside --in-memory: join files are files");
    launch->Server = ServerOptions::Read(options, "server", /*usualPort=*/5230, /*usualHost=*/"0.0.0.0");
    std::vector<std::string> rest{"--in-memory"};
    if (!launch->Server.DataFolder.empty()) rest = {"--data", launch->Server.DataFolder};
    rest.insert(rest.end(), options.Rest().begin(), options.Rest().end());
    if (options.Has("--host")) return PlayAs(Role::Host, rest);
    ServerEnd end;
    launch->End = &end;
    return PlayAs(Role::Server, rest);
}

// Gives the file an option name, so that ReadOptions can ask for it: "town.join --instance Town"
// becomes "--join-file town.join --instance Town". An option in the first place means that the
// file was forgotten.
int Join(std::span<const std::string> arguments) {
    if (arguments.empty() || arguments[0].starts_with("-")) throw UsageError("join needs a join file first: ./run join FILE");
    std::vector<std::string> named{"--join-file"};
    named.insert(named.end(), arguments.begin(), arguments.end());
    return PlayAs(Role::Client, named);
}

// Carries the chosen role through one run: the options are checked first, the loaded scene then
// supplies the manager to start, each frame looks for an end, and Finish stops the network. With
// Role::None manager_ stays empty, which AfterFrame and Finish allow for.
class WorldSession : public RunPart {
public:
    void ReadOptions(Options& options, RunPlan&) override {
        const Role role = launch->As;
        // Throws when the file is missing or incomplete, so a bad one ends the run before
        // AfterLoad connects to anything.
        if (role == Role::Client) join_ = JoinFile::Read(options.Text("--join-file", ""));
        if (role == Role::Server || role == Role::Host) ReadServerOptions(options);
        // A server without a player of its own enters no instance, so --instance is left unread
        // for it.
        if (role != Role::Client && role != Role::Host) return;
        *CustomNetAuthenticator::local_instanceName = options.Text("--instance", "Town");
        if (!IsWorldName(*CustomNetAuthenticator::local_instanceName))
            throw UsageError("--instance takes 1 to 32 printable characters, without < and >");
    }

    // Kept for AfterFrame, which is not given the plan.
    void BeforeLoad(const RunPlan& plan) override { hasWindow_ = plan.HasWindow; }

    void AfterLoad() override {
        if (launch->As == Role::None) return;
        manager_ = *CustomNetManager::Instance;
        if (!manager_) throw std::runtime_error("The scene \"OpenWorld\" has no CustomNetManager");
        launch->As == Role::Client ? StartClient() : StartServer();
    }

    // In a window the player reads why it is over, and quits then.
    void AfterFrame() override {
        // A dedicated server has no window to close, so its ServerEnd is asked in each frame.
        if (launch->End && launch->End->HasCome()) Application::Current().Quit();
        // True opens the server on all IPv4 interfaces, false takes it back to the host that it
        // was started with, and no value leaves it as it is.
        if (const std::optional<bool> invites = launch->End ? launch->End->TakeInvitation() : std::nullopt)
            NetworkServer::Messages().ListenAt(*invites ? "0.0.0.0" : launch->Server.Host);
        // The exchange has to stay last: it is reached only once the client has ended, so the flag
        // marks that moment and the error is logged a single time.
        if (!manager_ || !manager_->EndOfClient() || std::exchange(hasEnded_, true)) return;
        Log::Error("The connection has ended: {}", *manager_->EndOfClient());
        if (!hasWindow_) Application::Current().Quit();
    }

    // Also runs for a client and a dedicated server, and finds no manager when AfterLoad has set
    // none.
    void Finish() override {
        if (manager_) manager_->StopHost();
    }

private:
    void ReadServerOptions(Options& options) {
        // As many accounts as can play at once when all instances are full.
        constexpr int Most = Instance::MaxNumOfInstances * Instance::MaxNumOfPlayersPerInstance;
        // Serve has already chosen the role by this flag, so its value isn't needed here.
        options.Flag("--host");
        // 0 means that --accounts was not typed: existing accounts are served, and no join files
        // are written.
        accounts_ = options.Number("--accounts", 0, 1, Most);
        player_ = options.Text("--player", "");
        const std::string& host = launch->Server.Host;
        join_.Address = options.Text("--address", host == "0.0.0.0" ? OwnAddress() : host);
    }

    // The order matters. Accounts and settings are in place before the manager starts, while the
    // port and the key are asked for after it, and only then can the join files be written.
    void StartServer() {
        const bool isHost = launch->As == Role::Host;
        const std::vector<AccountFile::Entry> entries = OpenAccounts();
        if (!player_.empty()) manager_->playerPrefab = FindPlayer();
        manager_->publicAddress = join_.Address;
        manager_->port = launch->Server.Port;
        manager_->listenAddress = launch->Server.Host;
        // Without the option the manager keeps the limit that it has.
        manager_->maxOfOneAddress = launch->Server.MostOfOneAddress.value_or(manager_->maxOfOneAddress);
        CustomNetManager::ListHouses();  // throws when the file of houses can't be read: players would build anew
        // The host plays as the first account, so its token has to be there before StartHost
        // connects the player.
        if (isHost && !entries.empty()) *CustomNetAuthenticator::local_token = entries.front().Token;
        if (!(isHost ? manager_->StartHost() : manager_->StartServer())) throw std::runtime_error("The server has not started");

        join_.Port = NetworkServer::Messages().Port();
        join_.ServerKey = manager_->PublicKey();
        // first() needs at least accounts_ entries. AccountFile was told to have that many, and
        // beside a master server, where the list is empty, OpenAccounts has refused --accounts, so
        // the number is 0.
        for (const AccountFile::Entry& entry : std::span(entries).first(accounts_))
            WriteJoinFile(entry, /*playsHere=*/isHost && &entry == entries.data());
        Log::Information("Serving {} accounts at {}:{}", entries.size(), join_.Address, join_.Port);
        AnnounceServer("server", fmt::format("{}:{}", join_.Address, join_.Port), join_.ServerKey);
    }

    // "SimplePlayer" becomes "World/SimplePlayer". A template without a NetPlayer is refused as
    // well, since it could be no player of this world.
    SceneObject& FindPlayer() const {
        const std::string path = "World/" + player_;
        SceneObject* found = Assets::Exists(path) ? Assets::LoadTemplate(path) : nullptr;
        if (!found || !found->Get<NetPlayer>())
            throw UsageError("--player takes the name of a player's template in content/World, such as SimplePlayer");
        return *found;
    }

    // A master server's take the place of this server's own.
    std::vector<AccountFile::Entry> OpenAccounts() {
        // A reference into the authenticator, so the assignment at the end hands the new file over
        // to it. If it is filled already, a master server keeps the accounts.
        std::unique_ptr<AccountSource>& source = Ref(manager_->Owner().Get<CustomNetAuthenticator>())->Accounts;
        if (source && (accounts_ > 0 || launch->As == Role::Host))
            throw UsageError("--accounts and --host need accounts of this server's own, so they don't apply beside --master");
        if (source) return {};
        auto file = std::make_unique<AccountFile>(accounts_);
        // Copied out before the move below, which leaves `file` empty.
        std::vector<AccountFile::Entry> entries = file->Entries();
        // A front end that starts its own server brings its players, too.
        if (entries.empty() && !launch->Server.IsLocal) {
            throw UsageError(launch->Server.DataFolder.empty() ? "--in-memory keeps no accounts, so it needs --master"
                                                               : "There are no accounts yet. --accounts 4 makes four");
        }
        source = std::move(file);
        return entries;
    }

    // It is named by the id, since a user name may hold anything.
    void WriteJoinFile(const AccountFile::Entry& entry, bool playsHere) {
        const std::string name = fmt::format("world/player{}.join", entry.Account.Id);
        // Address, port and key are the same for all the files; the token alone changes from one
        // to the next.
        join_.Token = entry.Token;
        if (!DataFiles::Write(name, join_.Text())) throw std::runtime_error("The join files are incomplete");
        if (playsHere) Log::Information("{} plays here", entry.Account.Username);
        else Log::Information("{} joins with {}/{}", entry.Account.Username, Peer::Current().DataFolder(), name);
    }

    // Hands out the four parts of the join file before the start: the token to the authenticator,
    // the rest to the manager, which needs them to connect.
    void StartClient() {
        *CustomNetAuthenticator::local_token = join_.Token;
        manager_->networkAddress = join_.Address;
        manager_->port = join_.Port;
        manager_->serverKey = join_.ServerKey;
        if (!manager_->StartClient()) throw std::runtime_error("The client has not started");
    }

    // On a client, what was read from the file; on a server, the draft from which the files are
    // written.
    JoinFile join_;
    int accounts_ = 0;
    std::string player_;
    // Empty until AfterLoad has found the scene's manager.
    Ref<CustomNetManager> manager_;
    bool hasWindow_ = false, hasEnded_ = false;
};

}  // namespace

RUN_PART(WorldSession, 70, "");

COMMAND(
    "server",
    "[--accounts N] [--port 5230] [--listen 0.0.0.0] [--address NAME] [--data FOLDER] [--host [--instance Town]]\n"
    "                 [--player NAME] [--connections AT_ONCE] [--master ADDRESS [--server-key FILE]]",
    "Serves the open world. --accounts makes so many, unless they exist, and writes a join file for each; --host also plays, as the first. --player names what players are, a template in content/World. With --master, that server keeps the accounts",
    Serve);
COMMAND("join", "FILE [--instance Town]", "Plays in the open world, on the server and as the account that the file names",
        Join);

}  // namespace game
