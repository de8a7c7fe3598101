#pragma once

#include "engine/net/NetRef.h"
#include "engine/net/Synced.h"
#include "engine/scene/SceneObject.h"

#include <memory>

namespace engine {

class NetworkComponent;
class NetworkConnection;
class NetworkIdentity;
class NetworkPlace;
template <typename T>
class NetworkList;

namespace net {
struct Replica;
}

namespace detail {

// A declared command or call.
struct RemoteMethod {
    enum class Kind : uint8_t { Undeclared, Command, Call, CallToOthers, CallToOne };
    Kind What = Kind::Undeclared;
    std::string_view Name;
    int32_t Hash = 0;
    void (*Run)(NetworkComponent& target, NetReader& arguments) = nullptr;
};

template <auto Method>
struct Remote;
template <typename Class, typename... Parameters, void (Class::*Method)(Parameters...)>
struct Remote<Method> {
    static inline RemoteMethod Info;  // filled before main by the .cpp that says NETWORKED

    static Bytes Pack(const std::remove_cvref_t<Parameters>&... arguments) {
        NetWriter out;
        out.Write(arguments...);
        return out.Take();
    }
    static void Run(NetworkComponent& target, NetReader& in) {
        std::tuple<std::remove_cvref_t<Parameters>...> arguments{in.Read<std::remove_cvref_t<Parameters>>()...};
        in.ExpectEnd();
        std::apply([&](auto&... values) { (static_cast<Class&>(target).*Method)(std::move(values)...); }, arguments);
    }
};

}  // namespace detail

// A component whose object is shared between a server and its clients. It lies on or below a NetworkIdentity. Its .cpp lists
// its variables, commands and calls beside COMPONENT: see Networked.h and docs/net.md.
class NetworkComponent : public Component {
public:
    NetworkComponent();
    ~NetworkComponent() override;

    // All false while it is not spawned. They still answer in OnDestroy.
    bool isServer() const;
    bool isClient() const;       // on a host: the host's own player sees it
    bool isLocalPlayer() const;  // its object is this client's player
    bool hasAuthority() const;   // this client owns it; never on a dedicated server

    uint32_t NetId() const;                      // of its object; 0 while it is not spawned
    NetworkConnection* OwnerConnection() const;  // on the server, if a client owns it
    NetworkPlace* Place() const;                 // that its object lies in, if any

    // The start hooks run in this order, after OnCreate and before OnStart. On a client the state and the local player are set.
    virtual void OnStartServer() {}  // what it sets is part of the first state
    virtual void OnStartClient() {}
    virtual void OnStartAuthority() {}
    virtual void OnStartLocalPlayer() {}
    // Before OnDestroy at the latest.
    virtual void OnStopAuthority() {}
    virtual void OnStopClient() {}
    virtual void OnStopServer() {}

    // Has a declared method run elsewhere: Send<&Door::CmdKnock>(3). A command needs authority and a call needs the server;
    // else nothing is sent.
    template <auto Method, typename... Arguments>
    void Send(Arguments&&... arguments) {
        using Remote = detail::Remote<Method>;
        if (CanSend(Remote::Info, /*toOne=*/false))
            Post(Remote::Info, nullptr, Remote::Pack(std::forward<Arguments>(arguments)...));
    }
    template <auto Method, typename... Arguments>
    void SendTo(NetworkConnection* client, Arguments&&... arguments) {
        using Remote = detail::Remote<Method>;
        if (CanSend(Remote::Info, /*toOne=*/true) && client)
            Post(Remote::Info, client, Remote::Pack(std::forward<Arguments>(arguments)...));
    }
    // In the body of a command. On a host, bodies run later in the same frame, or when the next begins.
    NetworkConnection& Sender() const;

    // NetworkServer::Make in this object's own place.
    SceneObject& Make(const SceneObject& prefab, const Vec3& position, const Quat& rotation = Identity) const;

    // Of a spawned component, as they travel: all of its state, and what has changed in this frame.
    Bytes FullState() const;
    Bytes ChangedState() const;

protected:
    net::Replica* GetReplica() const;

private:
    friend struct net::Replica;
    friend struct detail::NetAddress;
    bool CanSend(const detail::RemoteMethod& method, bool toOne) const;
    void Post(const detail::RemoteMethod& method, NetworkConnection* client, ByteView arguments) const;

    std::unique_ptr<net::ComponentState> state_;  // none until its object is made for the network
};

}  // namespace engine
