#pragma once

#include "engine/net/NetworkConnection.h"
#include "engine/scene/Event.h"

#include <functional>
#include <map>

// Servers and clients of messages, without objects. A peer may have any number, and calls `Receive` and `Flush` on each in
// every frame. The pair that carries the networked objects is in Network.h, and is run by the frame itself.
namespace engine {

namespace net {
class ServerClock;
class Transport;
struct Packet;
struct AddressShare;
struct ServerSide;
}  // namespace net

inline constexpr double LongestSilence = 10;  // seconds, unless the options say something else
inline constexpr double LongestStall = 20;    // seconds more, while the other side's game stands still but its process runs
inline constexpr double LongestOutage = 15;  // seconds without a sign of that process, though the game may be silent for longer

// What a client may send. Who sends more is closed.
struct TrafficLimits {
    int BytesPerSecond = 50'000, MessagesPerSecond = 500;
    int LongestMessage = 50'000;  // bytes; at most what it may send in a second
};

// What both kinds have in common. A message without a handler, or whose handler throws, closes its connection.
class Endpoint {
public:
    virtual ~Endpoint();
    Endpoint(const Endpoint&) = delete;

    Event<NetworkConnection&> OnOpened;  // it is encrypted from here on
    Event<NetworkConnection&> OnClosed;  // after OnOpened; on a client also when it never opened

    void Receive();       // handles what has arrived, one message after the other
    void ReceiveLocal();  // only what a host's two halves have sent each other
    void Flush();
    // Closes all connections, and frees the port before it returns. A handler may call it. Handlers stay.
    void Stop();

    template <NetMessage T>
    void RemoveHandler() {
        handlers_.erase(MessageId<T>);
    }
    NetworkConnection* Sender() const { return sender_; }  // of the message that is being handled
    // Of one connection, and not as the options say: the other side may have a long frame before it.
    void SetLongestSilence(NetworkConnection& connection, double seconds);
    ByteCounts Traffic() const;  // on its socket since it started, with the headers of UDP and IP

protected:
    struct Handler {
        std::string_view Name;
        std::optional<Ref<const Object>> Owner;
        bool NeedsAdmission = false;
        std::function<void(NetworkConnection&, NetReader&)> Run;
    };

    explicit Endpoint(NetReader::Source source);
    template <NetMessage T, typename Work>
    void SetHandler(const Object* owner, bool needsAdmission, Work work) {
        const auto run = [work = std::move(work)](NetworkConnection& sender, NetReader& in) {
            const T message = in.Read<T>();
            in.ExpectEnd();
            work(sender, message);
        };
        SetHandler(MessageId<T>, {T::WireName, owner ? std::optional(Ref(owner)) : std::nullopt, needsAdmission, run});
    }
    NetworkConnection& Add(int id, std::string address);
    void Open(NetworkConnection& connection);
    static void Refuse(NetworkConnection& connection, std::string reason);  // closes it with a warning

    std::unique_ptr<net::Transport> transport_;
    std::map<int, std::shared_ptr<NetworkConnection>> connections_;
    double longestSilence_ = LongestSilence;

private:
    virtual void Linked(int link, std::string address) = 0;
    virtual void Secured(NetworkConnection& connection) = 0;
    virtual void Tend(NetworkConnection& connection) = 0;  // once in each `Receive`
    virtual void Ended(NetworkConnection& connection) = 0;
    virtual void Advance(double /*seconds*/) {}  // since the last `Receive`

    void SetHandler(uint16_t id, Handler handler);
    void Take(const net::Packet& packet);
    void TakeStream(NetworkConnection& connection, ByteView data);
    void HandleInbox(NetworkConnection& connection);
    size_t HandleAll(NetworkConnection& connection, ByteView framed);
    void HandleOne(NetworkConnection& connection, ByteView message);
    void Transmit(NetworkConnection& connection);
    void Hangup(NetworkConnection& connection);
    void Sweep();

    const NetReader::Source source_;
    std::map<uint16_t, std::shared_ptr<const Handler>> handlers_;
    NetworkConnection* sender_ = nullptr;
    double lastReceive_ = 0;
    int stops_ = 0;
};

// What a server proves itself by.
struct ServerKey {
    std::string Secret;  // 32 random bytes, as Secrets::KeyFile keeps them

    static ServerKey Random();
    std::string Public() const;  // hexadecimal text, for its clients
};

inline constexpr int UsualOfOneAddress = 128;  // connections: a player who chats has two

struct ListenOptions {
    std::string Address = "127.0.0.1";
    int Port = 0;  // 0: a free one
    ServerKey Key;
    int MostConnections = 1000;
    // Of them. What they send and are told together is bounded in proportion. Raise it where all players come through one
    // proxy.
    int MostOfOneAddress = UsualOfOneAddress;
    double LongestSilence = engine::LongestSilence;
    TrafficLimits Limits;  // of those that `SetLimits` doesn't name
};

class MessageServer final : public Endpoint {
public:
    enum class From : uint8_t { Admitted, Anybody };

    MessageServer();
    ~MessageServer() override;

    bool Listen(const ListenOptions& options);  // false after an error line
    bool IsListening() const { return transport_ != nullptr; }
    int Port() const;
    // At another address of this machine, such as 0.0.0.0 for all. Connections stay, unless it is one that only this machine
    // reaches: then those of others are closed. False after an error line.
    bool ListenAt(const std::string& address);

    // A message has one handler, the last that was set. It vanishes with its owner, if it has one.
    template <NetMessage T>
    void Handle(const Object* owner, std::function<void(NetworkConnection&, const T&)> handler, From from = From::Admitted) {
        SetHandler<T>(owner, from == From::Admitted, std::move(handler));
    }

    // Until then only messages `From::Anybody` are taken from it, and not for long.
    void Admit(NetworkConnection& connection);
    Event<NetworkConnection&> OnAdmitted;
    void SetLimits(NetworkConnection& connection, const TrafficLimits& limits);  // as for another server, which is trusted
    std::vector<NetworkConnection*> Admitted() const;                            // those that are open, by id

private:
    friend class MessageClient;
    void Linked(int link, std::string address) override;
    void Secured(NetworkConnection& connection) override { Open(connection); }
    void Tend(NetworkConnection& connection) override;
    void Ended(NetworkConnection& connection) override;
    void Advance(double seconds) override;
    std::shared_ptr<net::AddressShare>& ShareOf(const std::string& address);

    std::unique_ptr<net::ServerSide> side_;
};

struct ConnectOptions {
    std::string Address = "127.0.0.1";  // a name is looked up while the frame waits
    int Port = 0;
    // The key, or the code that stands for it (ServerAddress.h), or that any will do: then others can't listen in, but whoever
    // sits on the way can pose as the server.
    std::string Key;
    bool TakesAnyKey = false;
    double LongestSilence = engine::LongestSilence;
    // Seconds. Pings set the clock, and tell the server that the client is still there: it must hear several in its own
    // longest silence.
    double PingInterval = 0.5;
};

class MessageClient final : public Endpoint {
public:
    static constexpr std::string_view HasAnotherKey = "the server has another key than expected";  // a reason to close

    MessageClient();
    ~MessageClient() override;

    // False after an error line. Otherwise OnOpened follows, or OnClosed with the reason.
    bool Connect(const ConnectOptions& options);
    void ConnectLocal(MessageServer& server);  // of the same peer: a host
    NetworkConnection* Connection() const;     // also while it is being made
    bool IsConnected() const;

    template <NetMessage T>
    void Handle(const Object* owner, std::function<void(const T&)> handler) {
        SetHandler<T>(owner, false, [handler = std::move(handler)](NetworkConnection&, const T& message) { handler(message); });
    }
    // Nothing is sent while it is not connected.
    template <NetMessage T>
    void Send(const T& message, Delivery delivery = Delivery::Reliable) {
        if (IsConnected()) Connection()->Send(message, delivery);
    }

    double ServerTime() const;  // the server's Uptime()
    double RoundTrip() const;   // seconds

private:
    void Linked(int link, std::string address) override;
    void Secured(NetworkConnection& connection) override;
    void Tend(NetworkConnection& connection) override;
    void Ended(NetworkConnection& connection) override;

    std::optional<std::string> expectedKey_;
    std::unique_ptr<net::ServerClock> clock_;
};

}  // namespace engine
