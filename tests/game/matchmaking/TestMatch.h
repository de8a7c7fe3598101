#pragma once

#include "engine/base/Log.h"
#include "engine/hosting/Http.h"
#include "engine/net/Network.h"
#include "engine/net/objects/Protocol.h"
#include "engine/script/Script.h"
#include "game/accounts/AccountManager.h"
#include "game/matchmaking/NetworkingConnectionManager.h"
#include "game/matchmaking/NewMasterServer.h"
#include "game/matchmaking/side/MasterServerMessenger.h"
#include "game/matchmaking/side/MasterServerReceiver.h"
#include "tests/engine/net/TestNetwork.h"

#include <gtest/gtest.h>

namespace game {

// Speaks the messages and does nothing by itself: a player, or somebody who poses as one.
struct MatchTalker {
    MessageClient Messages;
    std::optional<GameServerAvailabilityResponseMessage> Offer;
    std::optional<PlayerJoinedSuccessfullyResponseMessage> Joined;
    std::vector<bool> Ready;
    std::optional<PlayersReadyCheckResponseMessage> Check;
    int Pushes = 0, Goodbyes = 0;
    bool IsHost = false;
    std::optional<std::string> ClosedFor;

    explicit MatchTalker(const ConnectOptions& server) {
        Messages.Handle<GameServerAvailabilityResponseMessage>(nullptr, [this](const auto& offer) { Offer = offer; });
        Messages.Handle<PlayerJoinedSuccessfullyResponseMessage>(nullptr, [this](const auto& joined) { Joined = joined; });
        Messages.Handle<PlayerReadyResponseMessage>(nullptr, [this](const auto& ready) { Ready.push_back(ready.IsReady); });
        Messages.Handle<PlayersReadyCheckResponseMessage>(nullptr, [this](const auto& check) { Check = check; });
        Messages.Handle<PlayerJoinedIsHostResponseMessage>(nullptr, [this](const auto& host) { IsHost = host.IsHost; });
        Messages.Handle<GameServerCommandPushToLobby>(nullptr, [this](const auto&) { ++Pushes; });
        Messages.Handle<PlayerLeavingResponseMessage>(nullptr, [this](const auto&) { ++Goodbyes; });
        Messages.Handle<net::SceneMessage>(nullptr, [](const auto&) {});
        Messages.OnClosed.Add([this](NetworkConnection& server) { ClosedFor = server.CloseReason(); });
        Messages.Connect(server);
    }
};

// A master server and players, in simulated time. The side channel is real HTTP on this machine.
class TestMatch : public TestNetwork {
public:
    explicit TestMatch(Over over = Over::Loopback) : TestNetwork(over), Home(Add("Master")), Den(Add("Talkers")) {
        StartMaster();
    }
    ~TestMatch() {
        Den.Do([&] { Talkers.clear(); });
    }

    TestPeer &Home, &Den;
    MatchMaster Address;
    bool ReportsByHttp = false;  // the players' games do, instead of over encrypted connections
    std::map<std::string, TestPeer*> Players;
    std::list<MatchTalker> Talkers;

    void StartMaster() {
        Home.Do([&] {
            Stage& stage = Stage::Current();
            stage.LoadScene("Scenes/MasterServer");
            MasterServerReceiver& receiver = *stage.FindFirst<MasterServerReceiver>();
            Master = stage.FindFirst<NewMasterServer>();
            Master->port = Address.Server.Port;
            Master->listenAddress = receiver.host = "127.0.0.1";
            receiver.port = isStarted_ ? Address.SidePort : 0;
            stage.Frame();
            isStarted_ = true;
            Address = {{"127.0.0.1", NetworkServer::Messages().Port(), Master->PublicKey()}, receiver.Port()};
        });
    }
    void KillMaster() {
        Home.SetConditions({.Loss = 1});
        Home.Do([&] { DestroyNow(&Master->Owner()); });
        Home.SetConditions({});
    }
    std::vector<GameServerInfo>& Games() {
        return Home.Do([&]() -> auto& { return Master->AvailableGameServers; });
    }

    // Somebody who has signed in and sees the menu.
    TestPeer& Sit(const std::string& name) {
        TestPeer& player = *(Players[name] = &Add(name));
        player.Do([&] {
            NetworkingConnectionManager::Wanted->Master = MatchMaster{Address.Server, ReportsByHttp ? Address.SidePort : 0};
            Stage::Current().Create("Accounts").Add<AccountManager>().setupAccountData.username = name;
            Stage::Current().LoadScene("Scenes/MainMenu");
        });
        return player;
    }
    void Play(TestPeer& player, const std::string& lines) {
        player.Do([&] { EXPECT_TRUE(Script("test", lines).Run([&] { Frame(); })); });
    }
    void Play(const std::string& name, const std::string& lines) { Play(*Players.at(name), lines); }
    // As if its process had been killed.
    void Kill(const std::string& name) {
        TestPeer& player = *Players.at(name);
        player.Do([] { DestroyNow(Stage::Current().FindFirst<MasterServerMessenger>()); });
        Players.erase(name);
        TestNetwork::Kill(player);
    }

    MatchTalker& Connect() {
        const ConnectOptions master{.Port = Address.Server.Port, .Key = Address.Server.Key};
        return Den.Do([&]() -> MatchTalker& { return Talkers.emplace_back(master); });
    }
    template <typename... Message>
    void Tell(MatchTalker& talker, const Message&... messages) {
        Run(0.1f);
        Den.Do([&] { (talker.Messages.Send(messages), ...); });
        Run(0.1f);
    }
    void Leave(MatchTalker& talker) {
        Den.Do([&] { Talkers.remove_if([&](const MatchTalker& each) { return &each == &talker; }); });
    }
    HttpResponse Post(const PlayerActionData& data) {
        const HttpResponse response = Fetch({.Method = "POST", .Url = SideChannel(), .Body = data.Write()});
        Run(0.05f);
        return response;
    }
    std::string SideChannel() const { return fmt::format("http://127.0.0.1:{}", Address.SidePort); }

    // Every answer of the side channel takes one frame, however slow the machine is.
    void Frame() {
        TestNetwork::Frame();
        for (const auto& [name, player] : Players) player->Do([] { WaitForHttpCalls(); });
        Den.Do([&] {
            for (MatchTalker& talker : Talkers) talker.Messages.Receive(), talker.Messages.Flush();
        });
    }
    void Run(float seconds) {
        for (long frame = std::lround(seconds * 60); frame > 0; --frame) Frame();
    }

private:
    Ref<NewMasterServer> Master;
    bool isStarted_ = false;
};

}  // namespace game
