#pragma once

#include "engine/net/Endpoints.h"
#include "engine/relay/protocol/ChatMessages.h"
#include "engine/relay/protocol/Messages.h"

namespace engine {

// A player who speaks the protocol and has no objects: hundreds of them make a load, and one of them may lie. It needs no
// stage, only a peer whose uptime advances.
class BareRoomClient {
public:
    MessageClient Line;
    int32_t Number = 0;  // once it is in its room
    uint32_t Said = 0;   // reliable messages
    int StatesHeard = 0;
    std::optional<std::string> ClosedFor;

    // Empty: it doesn't introduce itself.
    explicit BareRoomClient(std::string room, std::string application = "crates", std::string version = "1") {
        using namespace relay;
        Line.OnClosed.Add([this](const NetworkConnection& line) { ClosedFor = line.CloseReason(); });
        Line.OnOpened.Add([=, this](NetworkConnection& line) {
            if (!room.empty()) line.Send(HelloMessage{application, version});
        });
        Line.Handle<WelcomeMessage>(
            nullptr, [=, this](const auto&) { Say(JoinMessage{.Room = room, .MayCreate = true, .NickName = "Bare"}); });
        Line.Handle<JoinedMessage>(nullptr, [this](const auto& joined) { Number = joined.Number; });
        Line.Handle<StatesMessage>(nullptr, [this](const auto&) { ++StatesHeard; });
        Ignore<CountsMessage, RoomListMessage, JoinFailedMessage, LeftMessage, PlayerEnteredMessage, PlayerLeftMessage,
               PlayerChangedMessage, RoomChangedMessage, MissLeadMessage, SignalMessage, LastStatesMessage, LoadingMessage,
               CreateMessage, DestroyMessage, ChatWelcomeMessage, ChatChannelsMessage, ChatTextMessage>();
    }

    template <NetMessage T>
    void Say(const T& message) {
        ++Said;
        Line.Send(message);
    }
    // Of one view, as it passes.
    relay::SendStatesMessage States(int32_t view, ByteView state) const {
        NetWriter out;
        relay::WriteState(out, view, state);
        return {Said, Line.ServerTime(), {out.Take()}};
    }

private:
    template <typename... Message>
    void Ignore() {
        (Line.Handle<Message>(nullptr, [](const auto&) {}), ...);
    }
};

}  // namespace engine
