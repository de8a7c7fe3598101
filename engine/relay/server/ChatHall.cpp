/*
 * Passes chat lines between users who are connected to a MessageServer. A connection has to say
 * hello first: Greet then puts one shared Talker into the connection's Data and into talkers_.
 * Later messages find their sender through Data, while Pass goes through talkers_ to find the
 * receivers. When a connection closes, End takes its Talker out of the map again.
 */
#include "engine/relay/server/ChatHall.h"

#include "engine/base/Uptime.h"
#include "engine/relay/protocol/Messages.h"

namespace engine::relay {

namespace {

constexpr size_t MostChannels = 20;
constexpr double LongestSilence = 60;  // seconds: who loads a level says nothing

}  // namespace

ChatHall::ChatHall(MessageServer& line, int mostOfOneAddress,
                   std::function<std::optional<std::string>(const std::string&)> userOf)
    : line_(line), userOf_(std::move(userOf)), rateOfAddress_({.Tries = std::max(10, mostOfOneAddress / 4), .Seconds = 10}) {
    const auto talkerOf = [](NetworkConnection& connection) -> Talker& {
        // Given a pointer, any_cast returns null instead of throwing when Data holds no Talker,
        // which is so until Greet has run.
        const auto* talker = std::any_cast<std::shared_ptr<Talker>>(&connection.Data);
        if (!talker) throw BadMessage("it talks before it has entered the chat");
        return **talker;
    };
    // Whoever says hello isn't admitted yet, so this handler must take messages from anybody.
    // Greet does the admitting.
    line.Handle<ChatHelloMessage>(
        nullptr, [this](NetworkConnection& connection, const auto& hello) { Greet(connection, hello); },
        MessageServer::From::Anybody);
    line.Handle<ChatChannelsMessage>(
        nullptr, [talkerOf](NetworkConnection& connection, const auto& message) { Subscribe(talkerOf(connection), message); });
    line.Handle<ChatSayMessage>(
        nullptr, [this, talkerOf](NetworkConnection& connection, const auto& message) { Pass(talkerOf(connection), message); });
    line.OnClosed.Add([this](const NetworkConnection& connection) { End(connection); });
}

void ChatHall::Greet(NetworkConnection& line, const ChatHelloMessage& hello) {
    if (line.IsAdmitted()) throw BadMessage("it says hello twice");
    if (hello.ChatId.size() + hello.Version.size() > LongestName) throw BadMessage("a name is too long");
    const std::optional<std::string> user = userOf_(hello.Token);
    if (!user) return line.Close("this is no token of a user");
    // A user has one Talker at a time, and the newer connection wins.
    if (const auto earlier = talkers_.find(*user); earlier != talkers_.end())
        earlier->second->Line.Close("the same user has come in again");
    // The line break keeps the parts of the realm apart: "a1" with "2" would otherwise be the same
    // as "a" with "12".
    line.Data = talkers_[*user] =
        std::make_shared<Talker>(Talker{.Line = line, .User = *user, .Realm = hello.ChatId + '\n' + hello.Version});
    line_.Admit(line);
    line_.SetLongestSilence(line, LongestSilence);
    line.Send(ChatWelcomeMessage());
}

void ChatHall::End(const NetworkConnection& line) {
    const auto* talker = std::any_cast<std::shared_ptr<Talker>>(&line.Data);
    if (!talker) return;
    const auto found = talkers_.find((*talker)->User);
    // After a user has come in again, the map holds the newer Talker. The end of the older
    // connection must not remove that one, so the pointers are compared and not just the names.
    if (found != talkers_.end() && found->second == *talker) talkers_.erase(found);
}

void ChatHall::Subscribe(Talker& talker, const ChatChannelsMessage& message) {
    for (const std::string& channel : message.Channels) {
        if (channel.empty() || channel.size() > LongestName) throw BadMessage("a channel has no proper name");
        if (message.AreSubscribed) talker.Channels.insert(channel);
        else talker.Channels.erase(channel);
    }
    // Counted after the whole message, since the set ignores channels that it already has: 19
    // channels and a message with one old and one new make 20, which passes.
    if (talker.Channels.size() > MostChannels) throw BadMessage("it subscribes to too many channels");
    talker.Line.Send(message);
}

void ChatHall::Pass(const Talker& talker, const ChatSayMessage& message) {
    if (message.Text.size() > LongestChatText) throw BadMessage("a chat message is too long");
    // The address is only charged for lines that the user's own limit lets through, as the second
    // Take doesn't run after the first has refused.
    const char* tooMuch = !rate_.Take(talker.User, Uptime())                      ? "You write too fast"
                          : !rateOfAddress_.Take(talker.Line.Address(), Uptime()) ? "Too much comes from your address"
                                                                                  : nullptr;
    if (tooMuch)
        return talker.Line.Send(ChatTextMessage{message.Channel, "", fmt::format("{}: nobody got your last line.", tooMuch)});
    const bool isPrivate = message.Channel.empty();
    if (!isPrivate && !talker.Channels.contains(message.Channel)) return;
    const ChatTextMessage text{message.Channel, talker.User, message.Text};
    // A private line also goes back to its sender. If the user it names isn't here or is of
    // another realm, the sender still gets this copy and no error.
    for (const auto& [user, other] : talkers_) {
        const bool isMeant =
            isPrivate ? user == message.User || user == talker.User : other->Channels.contains(message.Channel);
        if (isMeant && other->Realm == talker.Realm) other->Line.Send(text);
    }
}

}  // namespace engine::relay
