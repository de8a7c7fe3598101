#pragma once

#include "engine/net/Wire.h"

// What players and the chat say to each other, on a connection of their own.
namespace engine::relay {

struct ChatHelloMessage {
    static constexpr std::string_view WireName = "relay.ChatHello";
    std::string ChatId, Version;
    std::string Token;  // of a user of the room service
};

struct ChatWelcomeMessage {
    static constexpr std::string_view WireName = "relay.ChatWelcome";
};

// Both ways: the wish, and the answer.
struct ChatChannelsMessage {
    static constexpr std::string_view WireName = "relay.ChatChannels";
    std::vector<std::string> Channels;
    bool AreSubscribed = false;
};

struct ChatSayMessage {
    static constexpr std::string_view WireName = "relay.ChatSay";
    std::string Channel;  // empty: to a user
    std::string User;
    std::string Text;
};

struct ChatTextMessage {
    static constexpr std::string_view WireName = "relay.ChatText";
    std::string Channel;  // empty: it is private
    std::string Sender;   // empty: the chat itself, which says why a message was not passed on
    std::string Text;
};

}  // namespace engine::relay
