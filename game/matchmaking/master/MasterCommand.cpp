// ./run master
#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/base/RunPart.h"
#include "engine/hosting/HttpListener.h"
#include "engine/hosting/OwnAddress.h"
#include "engine/hosting/Servers.h"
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
    std::string Address;  // under which players reach it
    bool LogsEachGame = false;
    ServerEnd* End = nullptr;
};
PerPeer<Launch> launch;

int RunMaster(std::span<const std::string> typed) {
    Options options(typed);
    options.Refuse({"--scene", "--headless"}, "to master");
    const ServerOptions server = ServerOptions::Read(options, "master", MatchMaster::UsualPort, /*usualHost=*/"0.0.0.0");
    // Those of several users of one machine run side by side.
    const bool isAnyPort = server.Port == 0 || (server.IsLocal && server.Port != MatchMaster::UsualPort);
    const int usualSidePort = isAnyPort ? 0 : MatchMaster::UsualSidePort;
    ServerEnd end(server.Port);
    *launch = {.Server = server,
               .SidePort = options.Number("--side-port", usualSidePort, 0, UINT16_MAX),
               .Address = options.Text("--address", server.Host == "0.0.0.0" ? OwnAddress() : server.Host),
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
        master_->networkAddress = launch->Address;
        master_->logsEachGame = launch->LogsEachGame;
        receiver_->port = launch->SidePort;
    }

    void AfterFrame() override {
        if (!launch->End) return;
        if (launch->End->HasCome()) Application::Current().Quit();
        if (!listener_) Announce();
    }

private:
    // Games on this machine ask here whether there is a master server already, and how they reach it. If it serves others too,
    // they hear the machine's address in its network: whoever hosts a game serves it where the master server was found.
    void Announce() {
        if (!NetworkServer::IsActive() || receiver_->Port() == 0) throw std::runtime_error("The master server has not started");
        const std::string& host = launch->Server.Host;
        MatchMaster here{{host == "0.0.0.0" ? OwnAddress() : host, NetworkServer::Messages().Port(), master_->PublicKey()},
                         receiver_->Port()};
        const auto answer = [text = here.Text()](const HttpQuestion&) { return HttpAnswer{200, text}; };
        listener_ = std::make_unique<HttpListener>(HttpListenerSettings{.Port = launch->Server.Port},
                                                   std::vector<HttpRoute>{{"GET", "/", answer}});
        here.Server.Host = launch->Address;
        Log::Information("Players come with ./run --match-master {}", here.Text());
        launch->End->Announce("master", listener_->Address(), here.Server.Key);
    }

    Ref<NewMasterServer> master_;
    Ref<MasterServerReceiver> receiver_;
    std::unique_ptr<HttpListener> listener_;
};

}  // namespace

RUN_PART(MasterSession, 72, "");

COMMAND("master",
        "[--port 8888] [--side-port 8088] [--listen 0.0.0.0] [--address NAME] [--connections AT_ONCE]\n"
        "                 [--data FOLDER | --in-memory] [--log-games]",
        "Finds games for players, who host them themselves", RunMaster);

}  // namespace game
