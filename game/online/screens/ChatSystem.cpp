/*
 * Passes lines between the ChatBox on the same object and the network. A typed line goes out
 * through the local player's CmdSend and is not appended here; this component appends text only on
 * events, for messages, refusals, and others who join or leave. The box is enabled from the start
 * of the local player until the client stops.
 */
#include "engine/scene/Describe.h"
#include "engine/ui/Elements.h"
#include "game/screens/ChatBox.h"
#include "game/world/CustomNetManager.h"
#include "game/world/NetPlayer.h"

namespace game {

// The chat of a world, in the ChatBox beside it. One's own lines show when they come back from the server, like all others.
struct ChatSystem : Component {
    void OnCreate() override {
        ChatBox& box = *Ref(Owner().Get<ChatBox>());
        box.SetEnabled(false);
        box.OnLine.Add(this, [](const std::string& line) {
            if (NetPlayer* player = NetPlayer::LocalNetPlayer->Get()) player->Send<&NetPlayer::CmdSend>(line);
        });
        NetPlayer::OnLocalPlayerStarted->Add(this, [&box] { box.SetEnabled(true); });
        CustomNetManager::OnClientStopped->Add(this, [&box] {
            box.SetEnabled(false);
            box.Clear();
        });
        NetPlayer::OnRefused->Add(this, [&box](const std::string& why) { box.AppendMessage(why); });
        // The handler outlives this function, so it captures the box by reference to the component
        // itself, and a copy of the pointer, which must be to a string that lasts, like the two
        // literals below.
        const auto tell = [this, &box](auto& event, const char* what) {
            event->Add(this, [&box, what](const NetPlayer& player) {
                box.AppendMessage(fmt::format("{} {} the game", ui::Harmless(*player.username), what));
            });
        };
        tell(NetPlayer::OnOtherJoined, "joined");
        tell(NetPlayer::OnOtherLeft, "left");
        NetPlayer::OnMessage->Add(this, [&box](const NetPlayer& player, const std::string& message) {
            box.AppendMessage(fmt::format("<color=blue>{}: </color>{}", ui::Harmless(*player.username), message));
        });
    }
};
COMPONENT(ChatSystem) {}

}  // namespace game
