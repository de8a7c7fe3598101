#pragma once

#include "engine/net/Friends.h"
#include "engine/net/NetworkManager.h"
#include "engine/net/ServerAddress.h"
#include "engine/relay/RoomServiceSettings.h"
#include "engine/relay/server/RoomService.h"
#include "tests/engine/net/TestNetwork.h"

namespace engine {

// The room service and its players, as peers of one process in simulated time. Each keeps its files in a memory of its own, or
// in the folder that it is given.
class TestRooms : public TestNetwork {
public:
    using TestNetwork::TestNetwork;

    // At the usual port, where the settings of a game look for it.
    TestPeer& Serve(relay::RoomServiceOptions options = {.Port = RoomServiceSettings::UsualPort}) {
        options.Key = key_;
        TestPeer& peer = Add("Rooms");
        peer.Do([&] {
            const auto service = std::make_shared<relay::RoomService>(options);
            Stage::Current().OnStepsBegin.Add([service] { service->Frame(); });
        });
        return peer;
    }
    // As friends type it.
    std::string Line() const { return ServerAddress{"127.0.0.1", RoomServiceSettings::UsualPort, key_.Public()}.Line(0); }
    // The peer types it, and its games use this service from now on. False when nobody has answered.
    bool JoinFriend(TestPeer& peer) {
        Friends::Answer answer;
        const SharedGame game{"", "rooms", RoomServiceSettings::UsualPort};
        peer.Do([&] {
            auto& menu = Stage::Current().Create("Menu").Add<NetworkManager>();
            menu.StartRoutine(Friends::Join(game, Line(), answer));
        });
        for (int seconds = 10; !answer.IsDone && seconds > 0; --seconds) Run(1);
        peer.Do([] { Stage::Current().UnloadAllScenesNow(); });
        return answer.IsDone && answer.Trouble.empty();
    }
    TestPeer& AddPlayer(std::string name, const LinkConditions& line = {}, const std::string& dataFolder = {}) {
        TestPeer& peer = Add(std::move(name));
        peer.SetConditions(line);
        peer.Do([&] { Peer::Current().SetDataFolder(dataFolder); });
        return peer;
    }

private:
    const ServerKey key_ = ServerKey::Random();  // the same when it starts again
};

}  // namespace engine
