// ./run master
#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/base/RunPart.h"
#include "engine/hosting/OwnAddress.h"
#include "engine/net/Friends.h"
#include "engine/net/ServerDoor.h"
#include "engine/play/Play.h"
#include "engine/scene/Application.h"
#include "engine/scene/Stage.h"
#include "game/matchmaking/MatchMaster.h"
#include "game/matchmaking/NewMasterServer.h"
#include "game/matchmaking/side/MasterServerReceiver.h"

namespace game {

namespace {

// What the command leaves for the session that it starts.
struct Launch {
    ServerOptions Server;
    int SidePort = 0;
    std::string Address;  // under which players reach it; empty: this machine's own
    bool LogsEachGame = false;
    ServerEnd* End = nullptr;
};
PerPeer<Launch> launch;

int RunMaster(std::span<const std::string> typed) {
    Options options(typed);
    options.Refuse({"--scene", "--headless"}, "to master");
    const ServerOptions server = ServerOptions::Read(options, "master", MatchMaster::UsualPort, /*usualHost=*/"0.0.0.0");
    // Games know of no side port of a local server, and those of several users of one machine run side by side.
    const int usualSidePort = server.IsLocal || server.Port == 0 ? 0 : MatchMaster::UsualSidePort;
    ServerEnd end(server.Port);
    *launch = {.Server = server,
               .SidePort = options.Number("--side-port", usualSidePort, 0, UINT16_MAX),
               .Address = options.Text("--address", ""),
               .LogsEachGame = options.Flag("--log-games"),
               .End = &end};
    std::vector<std::string> arguments{"--scene", "MasterServer", "--headless", "--real-time"};
    if (server.DataFolder.empty()) arguments.emplace_back("--in-memory");
    else arguments.insert(arguments.end(), {"--data", server.DataFolder});
    arguments.insert(arguments.end(), options.Rest().begin(), options.Rest().end());
    return Play(arguments);
}

class MasterSession : public RunPart {
public:
    void AfterLoad() override {
        if (!launch->End) return;
        master_ = Stage::Current().FindFirst<NewMasterServer>();
        receiver_ = Stage::Current().FindFirst<MasterServerReceiver>();
        if (!master_ || !receiver_)
            throw std::runtime_error("The scene \"MasterServer\" needs a NewMasterServer and a MasterServerReceiver");
        master_->port = launch->Server.Port;
        master_->listenAddress = receiver_->host = launch->Server.Host;
        master_->maxOfOneAddress = launch->Server.MostOfOneAddress.value_or(master_->maxOfOneAddress);
        master_->networkAddress = launch->Address.empty() ? OwnAddress() : launch->Address;
        if (launch->Server.IsLocal) master_->secret = launch->Server.ReadKey(master_->keyFile);
        master_->logsEachGame = launch->LogsEachGame;
        master_->isOfInviter = launch->Server.IsLocal;
        receiver_->port = launch->SidePort;
    }

    void AfterFrame() override {
        if (!launch->End) return;
        if (launch->End->HasCome()) Application::Current().Quit();
        if (!door_) Announce();
        door_->Follow(*launch->End);
    }

private:
    // Whoever hosts a game serves it where the master server was found, so games on this machine hear its address in the
    // network as soon as others can come.
    void Announce() {
        if (!NetworkServer::IsActive() || receiver_->Port() == 0) throw std::runtime_error("The master server has not started");
        const ServerOptions& server = launch->Server;
        door_ = std::make_unique<ServerDoor>(
            NetworkServer::Messages(),
            ServerDoor::Facts{.Command = "master",
                              .UsualPort = MatchMaster::UsualPort,
                              .HttpPort = server.Port,
                              .Host = server.Host,
                              .Address = launch->Address,
                              .PublicKey = master_->PublicKey(),
                              .HostsGames = false},
            [](const ServerDoor& door) { return (door.IsOpen() ? door.Public() : door.Here()).Text(); });
        if (!server.IsLocal) Log::Information("Players come with ./run --match-master {}", door_->Public().Text());
        door_->Announce(*launch->End, server.IsLocal);
    }

    Ref<NewMasterServer> master_;
    Ref<MasterServerReceiver> receiver_;
    std::unique_ptr<ServerDoor> door_;
};

}  // namespace

RUN_PART(MasterSession, 72, "");

SHARED_GAME("MainMenu", "master", MatchMaster::UsualPort);

COMMAND("master",
        "[--port 8888] [--side-port 8088] [--listen 0.0.0.0] [--address NAME] [--connections AT_ONCE]\n"
        "                 [--data FOLDER | --in-memory] [--log-games]",
        "Finds games for players, who host them themselves", RunMaster);

}  // namespace game
