/*
 * Runs the chat over a message line of its own and turns what arrives into hooks. Connect takes
 * the address and the user's token from the current RoomSession, and fails while that has no
 * service to name. After that, Service has to be called again and again: it receives, and then
 * flushes what the other methods have sent. The state follows the line through SetState.
 */
#include "engine/relay/ChatClient.h"

#include "engine/relay/RoomServiceSettings.h"
#include "engine/relay/client/RoomSession.h"
#include "engine/relay/protocol/ChatMessages.h"

namespace engine {

using namespace relay;

// It has a connection of its own, which lives on while a level loads.
struct ChatClient::Session {
    MessageClient Line;
    ChatState State = ChatState::Uninitialized;
    ChatHelloMessage Hello;
};

ChatClient::ChatClient() : session_(std::make_unique<Session>()) {
    MessageClient& line = session_->Line;
    // The line opens some time after Connect has returned, so the hello waits in the session until
    // then.
    line.OnOpened.Add([this](NetworkConnection& service) { service.Send(session_->Hello); });
    line.OnClosed.Add([this](NetworkConnection&) { SetState(ChatState::Disconnected); });
    line.Handle<ChatWelcomeMessage>(nullptr, [this](const auto&) {
        SetState(ChatState::ConnectedToFrontEnd);
        OnConnected();
    });
    line.Handle<ChatChannelsMessage>(
        nullptr, [this](const auto& message) { (message.AreSubscribed ? OnSubscribed : OnUnsubscribed)(message.Channels); });
    line.Handle<ChatTextMessage>(nullptr, [this](const auto& message) {
        // An empty sender marks a refusal, with the reason as its text. This is tested first,
        // since a refusal without a channel would otherwise pass for a private message.
        if (message.Sender.empty()) OnRefused(message.Text);
        else if (message.Channel.empty()) OnPrivateMessage(message.Sender, message.Text);
        else OnMessage(message.Channel, message.Sender, message.Text);
    });
}

ChatClient::~ChatClient() = default;

void ChatClient::SetState(ChatState state) {
    // The new state is stored before the hook runs, so State() already gives it there. Setting the
    // same state twice tells nobody.
    if (std::exchange(session_->State, state) != state) OnState(state);
}

bool ChatClient::Connect(const RoomServiceSettings& settings) {
    const std::optional<ConnectOptions> service = RoomSession::Current().Service();
    if (!service) return false;
    // Filled before the line connects, because OnOpened sends it as it stands.
    session_->Hello = {settings.chatId, settings.version, RoomSession::Current().Token()};
    if (!session_->Line.Connect(*service)) return false;
    SetState(ChatState::ConnectingToFrontEnd);
    return true;
}

void ChatClient::Disconnect() {
    // Set before Stop, so that a close told meanwhile leaves Disconnected as the last state.
    if (session_->Line.Connection()) SetState(ChatState::Disconnecting);
    session_->Line.Stop();
}

void ChatClient::Service() {
    session_->Line.Receive();
    session_->Line.Flush();
}

ChatState ChatClient::State() const { return session_->State; }
bool ChatClient::CanChat() const { return session_->State == ChatState::ConnectedToFrontEnd; }

void ChatClient::Subscribe(const std::vector<std::string>& channels) {
    session_->Line.Send(ChatChannelsMessage{channels, /*AreSubscribed=*/true});
}
void ChatClient::Unsubscribe(const std::vector<std::string>& channels) {
    session_->Line.Send(ChatChannelsMessage{channels, /*AreSubscribed=*/false});
}
void ChatClient::Publish(const std::string& channel, const std::string& text) {
    session_->Line.Send(ChatSayMessage{.Channel = channel, .Text = Shortened(text, LongestChatText)});
}
void ChatClient::SendPrivate(const std::string& userId, const std::string& text) {
    session_->Line.Send(ChatSayMessage{.User = userId, .Text = Shortened(text, LongestChatText)});
}

}  // namespace engine
