#pragma once

#include "engine/base/Uptime.h"
#include "engine/net/Endpoints.h"
#include "engine/net/transport/Budget.h"
#include "engine/net/transport/Tls.h"

namespace engine::net {

// What all connections of one address may take together, so that one machine leaves room for others.
struct AddressShare {
    Budget Arrivals;
    Budget Bytes, Messages;  // that it sends
    Budget Answers;          // bytes that it is told
};

// The working parts of a connection. In the stream and in a datagram alike, each message follows its length as a varint.
struct Line {
    struct Allowance {
        explicit Allowance(const TrafficLimits& limits)
            : Limits(limits), Bytes(limits.BytesPerSecond), Messages(limits.MessagesPerSecond) {}
        TrafficLimits Limits;
        Budget Bytes, Messages;
    };

    std::optional<Tls> Encryption;
    Ref<NetworkConnection> Twin;          // instead: the other end, on a host
    std::optional<Allowance> Allowed;     // none for what a server sends
    std::shared_ptr<AddressShare> Share;  // none on a client, and for those whom a server trusts with limits of their own
    bool HasOpened = false;
    bool HasPinged = false;
    // Seconds, without those that this side has slept through in a long frame: nobody else is to blame for them.
    double Age = 0, Silence = 0;
    std::optional<double> LongestSilence;  // none: the endpoint's

    Bytes Inbox;  // of the stream: what has not been handled yet
    NetWriter Outbox;
    std::vector<NetWriter> Datagrams;
};

// A client's pings set its clock, and tell both sides that the other is still there.
struct PingMessage {
    static constexpr std::string_view WireName = "engine.Ping";
    double ClientTime = 0;
};
struct PongMessage {
    static constexpr std::string_view WireName = "engine.Pong";
    double ClientTime = 0, ServerTime = 0;
};

// A friend's menu asks a server in which game its player is.
struct AskForPlayerMessage {
    static constexpr std::string_view WireName = "engine.AskForPlayer";
};
struct PlayerIsInMessage {
    static constexpr std::string_view WireName = "engine.PlayerIsIn";
    std::string Scene;  // of a SharedGame; empty: in none
};

// The last message of a stream. The transport's own farewell could overtake what was sent before it.
struct GoodbyeMessage {
    static constexpr std::string_view WireName = "engine.Goodbye";
    std::string Reason;
};

}  // namespace engine::net
