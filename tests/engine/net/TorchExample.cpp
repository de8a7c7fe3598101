/*
 * Shows a networked component at work between a server and one client. The client's player asks to
 * strike two matches; the server checks the request and changes the synchronised state, and the
 * client learns of it through a hook and a remote call.
 */
#include "engine/net/NetworkIdentity.h"
#include "engine/net/NetworkManager.h"
#include "engine/net/Networked.h"
#include "tests/engine/net/TestNetwork.h"

#include <gtest/gtest.h>

namespace engine {

struct Torch : NetworkComponent {
    SyncVar<bool> isLit;
    SyncVar<int> matches = 3;
    // `Sparks` and `Glows` are not synchronised; a client sets its own in `RpcSpark` and `OnLit`.
    int Sparks = 0;
    bool Glows = false;

    void OnStartLocalPlayer() override { Send<&Torch::CmdStrike>(2); }
    void CmdStrike(int count) {  // on the server, which believes nothing
        // The count is a client's claim: 0, or 4 when there are 3 matches, changes nothing.
        if (count < 1 || count > matches) return;
        matches -= count;
        isLit = true;
        Send<&Torch::RpcSpark>(count);
    }
    void RpcSpark(int count) { Sparks += count; }  // on the clients
    void OnLit(bool /*before*/, bool now) { Glows = now; }
};
COMPONENT(Torch) { field("matches", &Torch::matches).Range(0, 50); }
NETWORKED(Torch, "Torch") {
    net.Variable(&Torch::isLit, &Torch::OnLit);
    net.Variable(&Torch::matches);
    net.Command<&Torch::CmdStrike>();
    net.Call<&Torch::RpcSpark>();
}

static NetworkManager& MakeManager() {
    SceneObject& player = Stage::Current().CreateTemplate("Player");
    player.Add<NetworkIdentity>();
    player.Add<Torch>();
    NetworkClient::AddTemplate(player);  // not needed for a template from the content folder
    NetworkManager& manager = Stage::Current().Create("Manager").Add<NetworkManager>();
    manager.playerPrefab = player;
    manager.takesAnyKey = true;
    return manager;
}

TEST(Torch, IsLitByItsOwner) {
    TestNetwork network;
    network.Add("Server").Do([] { MakeManager().StartServer(); });
    TestPeer& ann = network.Add("Ann");
    ann.Do([] { MakeManager().StartClient(); });
    // These 30 frames must cover connecting, spawning, the command and its effects on the way
    // back.
    network.Run(0.5f);
    ann.Do([] {
        const Torch& torch = *NetworkClient::LocalPlayer()->Get<Torch>();
        // Striking 2 of 3 matches leaves 1 and makes 2 sparks.
        EXPECT_TRUE(torch.Glows && torch.Sparks == 2 && torch.matches == 1);
    });
}

}  // namespace engine
