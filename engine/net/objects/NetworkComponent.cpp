/*
 * Links a component to its replica, sends its remote methods and turns object references into
 * addresses for the wire. A sender first asks CanSend, which checks the method's kind and this
 * peer's right to use it, and then hands the packed arguments to Post. Commands travel through the
 * client's messages, and calls go through the server. NetAddress writes an object as its id, with
 * an index for a component, and Read and Find turn that back into a pointer on the other side.
 */
#include "engine/net/NetworkComponent.h"

#include "engine/base/Log.h"
#include "engine/net/NetworkIdentity.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/objects/Session.h"

#include <set>

namespace engine {

using detail::NetAddress;
using net::Replica;
using net::Session;

namespace {

#if CITY_CHECKS
// An honest command may cross a change of owner, so this is no error.
void ExplainOnce(const NetworkComponent& component, const detail::RemoteMethod& method) {
    // The set is shared by all components, so a method is explained once in the life of the
    // process, however many objects send it.
    static std::set<const detail::RemoteMethod*> explained;
    if (!explained.insert(&method).second) return;
    if (method.What != detail::RemoteMethod::Kind::Command)
        return Log::Warning("{} ({}) is not sent: only the server makes calls", method.Name, component.Name());
    Log::Warning(
        "{} ({}) is not sent: this client doesn't own the object. Let a component of the player send the command and name the "
        "object in it, or have the server give it away with NetworkServer::SetOwner.",
        method.Name, component.Name());
}
#endif

}  // namespace

NetworkComponent::NetworkComponent() = default;
NetworkComponent::~NetworkComponent() = default;

// Before a component has its state there is no replica. The getters below then give false, 0 or
// nullptr instead of failing.
Replica* NetworkComponent::GetReplica() const { return state_ ? state_->GetReplica() : nullptr; }

bool NetworkComponent::isServer() const { return GetReplica() && GetReplica()->IsServer; }
bool NetworkComponent::isClient() const { return GetReplica() && GetReplica()->IsClient; }
bool NetworkComponent::isLocalPlayer() const { return GetReplica() && GetReplica()->IsLocalPlayer; }
bool NetworkComponent::hasAuthority() const { return GetReplica() && GetReplica()->HasAuthority; }
uint32_t NetworkComponent::NetId() const { return GetReplica() ? GetReplica()->Id : 0; }
NetworkConnection* NetworkComponent::OwnerConnection() const { return GetReplica() ? GetReplica()->Owner.Get() : nullptr; }
NetworkPlace* NetworkComponent::Place() const { return NetworkPlace::Of(Owner()); }

// There is a sender while a client's message is being handled. NetAddress::Read relies on the same
// fact to tell whose data it reads.
NetworkConnection& NetworkComponent::Sender() const { return *Ref(NetworkServer::Messages().Sender()); }

SceneObject& NetworkComponent::Make(const SceneObject& prefab, const Vec3& position, const Quat& rotation) const {
    return NetworkServer::Make(prefab, Place(), position, rotation);
}

Bytes NetworkComponent::FullState() const {
    NetWriter out;
    if (state_) state_->WriteAll(out);
    return out.Take();
}

Bytes NetworkComponent::ChangedState() const {
    NetWriter out;
    if (state_) state_->WriteChanges(out);
    return out.Take();
}

bool NetworkComponent::CanSend(const detail::RemoteMethod& method, bool toOne) const {
    using Kind = detail::RemoteMethod::Kind;
    // A wrong declaration is a mistake in the program, so it throws even when the object is not
    // spawned. Only a method declared as CallToOne may be aimed at a single client.
    if (method.What == Kind::Undeclared || (toOne && method.What != Kind::CallToOne))
        throw std::logic_error(fmt::format("{} sends a method that NETWORKED does not list as such", Type().Name));
    // An id of 0 also covers a missing replica, so this test has to come before GetReplica() is
    // used. Objects that are not spawned, or already withdrawn, send nothing and log nothing.
    if (NetId() == 0 || GetReplica()->Now == Replica::Phase::Withdrawn) return false;
    const bool may = method.What == Kind::Command ? hasAuthority() : isServer();
#if CITY_CHECKS
    if (!may) ExplainOnce(*this, method);
#endif
    return may;
}

void NetworkComponent::Post(const detail::RemoteMethod& method, NetworkConnection* client, ByteView arguments) const {
    // Neither state_ nor the replica is tested here, so CanSend must have returned true first. The
    // client argument counts for calls and is ignored for commands.
    const net::Invocation invocation{NetId(), state_->Index, method.Hash, {arguments}};
    if (method.What == detail::RemoteMethod::Kind::Command) NetworkClient::Messages().Send(net::CommandMessage{invocation});
    else Session::Current().Server.Call(*GetReplica(), method.What, client, Pack(net::CallMessage{invocation}));
}

// References

void NetAddress::WriteTo(NetWriter& out) const {
    out.Write(Id);
    // Nothing follows an id of 0, and Read stops at the same point. Both must agree, or the values
    // after it would be read from the wrong position.
    if (Id != 0 && Component) out.Write(*Component);
}

NetAddress NetAddress::Of(const Object* target) {
    // A component that is not spawned becomes the empty address. Null passes through every cast as
    // null and ends as id 0.
    if (const auto* component = dynamic_cast<const NetworkComponent*>(target))
        return component->NetId() != 0 ? NetAddress{component->NetId(), component->state_->Index} : NetAddress();
    const auto* object = dynamic_cast<const SceneObject*>(target);
    const auto* identity = object ? object->Get<NetworkIdentity>() : dynamic_cast<const NetworkIdentity*>(target);
    if (object && !identity) Log::Warning("{} has no NetworkIdentity, so it is sent as none", object->Name());
    return {identity ? identity->NetId() : 0};
}

NetAddress NetAddress::Read(NetReader& in, bool isOfComponent) {
    NetAddress address{in.Read<uint32_t>()};
    if (address.Id == 0) return {};
    // The index is taken from the stream before the address is judged, so that the reader stands
    // at the next value even if the reference is dropped.
    if (isOfComponent) address.Component = in.Read<uint8_t>();
    const bool isFromClient = NetworkServer::Messages().Sender() != nullptr;
    // A client may name only what NetworkServer::Find gives for the current sender. Anything else
    // arrives as no reference at all. Addresses that come from the server skip this test.
    return isFromClient && !NetworkServer::Find(address.Id) ? NetAddress() : address;
}

Object* NetAddress::Find(bool wantsIdentity) const {
    // The address may name an object that has gone or has not arrived on this peer, so the caller
    // has to expect nullptr.
    const Replica* replica = Id != 0 ? Session::Current().Find(Id) : nullptr;
    if (!replica) return nullptr;
    if (Component) return replica->ComponentAt(*Component);
    return wantsIdentity ? static_cast<Object*>(&replica->Identity) : &replica->Object();
}

}  // namespace engine
