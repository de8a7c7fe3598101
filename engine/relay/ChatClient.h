#pragma once

#include "engine/relay/RoomClient.h"

#include <memory>

namespace engine {

enum class ChatState : uint8_t {
    Uninitialized,
    ConnectingToFrontEnd = 6,
    ConnectedToFrontEnd = 7,
    Disconnecting = 10,
    Disconnected
};

// Channels and private messages, on the same service as the rooms and under the same user id.
class ChatClient final {
public:
    ChatClient();
    ~ChatClient();

    bool Connect(const RoomServiceSettings& settings);  // as the user of the RoomClient, which has to be connected
    void Disconnect();
    void Service();  // once in each frame
    ChatState State() const;
    bool CanChat() const;

    void Subscribe(const std::vector<std::string>& channels);
    void Unsubscribe(const std::vector<std::string>& channels);
    void Publish(const std::string& channel, const std::string& text);
    void SendPrivate(const std::string& userId, const std::string& text);

    Event<> OnConnected;
    Event<ChatState> OnState;
    Event<const std::vector<std::string>&> OnSubscribed, OnUnsubscribed;
    Event<const std::string& /*channel*/, const std::string& /*sender*/, const std::string& /*text*/> OnMessage;
    Event<const std::string& /*sender*/, const std::string& /*text*/> OnPrivateMessage;  // also of those that it sent
    Event<const std::string& /*why*/> OnRefused;                                         // a message that nobody got

private:
    struct Session;
    void SetState(ChatState state);

    std::unique_ptr<Session> session_;
};

}  // namespace engine
