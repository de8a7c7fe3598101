#pragma once

#include "engine/hosting/RateLimit.h"
#include "engine/net/Endpoints.h"
#include "engine/relay/protocol/ChatMessages.h"

#include <map>
#include <memory>
#include <set>

namespace engine::relay {

// Channels and private messages of users of the room service.
class ChatHall {
public:
    // `userOf` tells whom a token stands for.
    ChatHall(MessageServer& line, int mostOfOneAddress,
             std::function<std::optional<std::string>(const std::string& token)> userOf);
    ChatHall(const ChatHall&) = delete;

private:
    struct Talker {
        NetworkConnection& Line;
        std::string User, Realm;  // those of other realms don't hear it
        std::set<std::string> Channels;
    };

    void Greet(NetworkConnection& line, const ChatHelloMessage& hello);
    void End(const NetworkConnection& line);
    static void Subscribe(Talker& talker, const ChatChannelsMessage& message);
    void Pass(const Talker& talker, const ChatSayMessage& message);

    MessageServer& line_;
    const std::function<std::optional<std::string>(const std::string&)> userOf_;
    std::map<std::string, std::shared_ptr<Talker>> talkers_;  // by user
    RateLimit rate_{{.Tries = 10, .Seconds = 10}};            // of a user's messages
    RateLimit rateOfAddress_;                                 // of those of all its users
};

}  // namespace engine::relay
