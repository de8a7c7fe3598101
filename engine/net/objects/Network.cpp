/*
 * Gives game code static access to the current session's server and client. Calls that take a
 * SceneObject first find its Replica, check its phase or which side holds it, and pass it on to
 * the ObjectServer or ObjectClient, while results go back as SceneObject pointers. An object has
 * to be made with Make before Spawn or AddPlayer takes it, and it can be spawned once. The
 * IsActive functions also work without a session, but most other calls go straight to
 * Session::Current().
 */
#include "engine/net/Network.h"

#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/net/NetworkIdentity.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/objects/Session.h"

namespace engine {

using net::Replica;
using net::Session;

namespace {

SceneObject* ObjectOf(const Replica* replica) { return replica ? &replica->Object() : nullptr; }

// Refusals are logged and give nullptr, which makes Spawn and AddPlayer do nothing. An empty
// Source means that the object carries no name by which a client could find its template.
Replica* ToSpawn(SceneObject& object) {
    Replica* replica = Replica::Of(object);
    const auto refuse = [&](std::string_view why) -> Replica* {
        Log::Error("{} is not spawned: {}", object.Name(), why);
        return nullptr;
    };
    if (!NetworkServer::IsActive()) return refuse("no server is active");
    if (!replica || replica->Source.empty()) return refuse("make it with NetworkServer::Make");
    return replica->Now == Replica::Phase::Plain ? replica : refuse("that was done before");
}

}  // namespace

// A host has an active client too, so it takes the client's view of the server's time. Uptime is
// for a server alone, or for no network at all.
double NetworkTime() { return NetworkClient::IsActive() ? NetworkClient::Messages().ServerTime() : Uptime(); }

bool NetworkServer::IsActive() { return Session::FindCurrent() && Session::Current().Server.IsActive(); }

bool NetworkServer::Expect(std::string_view signature) {
    // This warns but does not stop the caller, who has to test the result.
    if (!IsActive()) Log::Warning("[Server] function '{}' called when server was not active", signature);
    return IsActive();
}

MessageServer& NetworkServer::Messages() { return Session::Current().Server.Messages; }

NetworkPlace& NetworkServer::CreatePlace(std::string name, const Vec3& origin) {
    return Session::Current().Server.CreatePlace(std::move(name), origin);
}

void NetworkServer::EndPlace(NetworkPlace& place) { Session::Current().Server.EndPlace(place); }

SceneObject& NetworkServer::Make(const SceneObject& prefab, NetworkPlace* place, const Vec3& position, const Quat& rotation) {
    return Session::Current().Make(prefab, place, position, rotation).Object();
}

void NetworkServer::Spawn(SceneObject& made, NetworkConnection* owner) {
    if (Replica* replica = ToSpawn(made)) Session::Current().Server.Spawn(*replica, owner);
}

void NetworkServer::AddPlayer(NetworkConnection& client, SceneObject& made) {
    if (Replica* replica = ToSpawn(made)) Session::Current().Server.AddPlayer(client, *replica);
}

void NetworkServer::SetOwner(SceneObject& spawned, NetworkConnection* owner) {
    Replica* replica = Replica::Of(spawned);
    // Replicas that this peer holds only as a client are refused, since ownership is decided on
    // the server.
    if (replica && replica->IsServer) Session::Current().Server.SetOwner(*replica, owner);
    else Log::Error("{} gets no owner: this peer has not spawned it", spawned.Name());
}

void NetworkServer::Destroy(SceneObject* object) {
    Replica* replica = object ? Replica::Of(*object) : nullptr;
    // Spawned objects go through the server, so that clients hear of it. A client's replica is
    // left alone with an error, and everything else, null included, goes to the engine's own
    // Destroy.
    if (replica && replica->IsServer) Session::Current().Server.Destroy(*replica);
    else if (replica && replica->IsClient) Log::Error("{} is the server's to destroy", object->Name());
    else engine::Destroy(object);
}

SceneObject* NetworkServer::PlayerOf(const NetworkConnection& client) {
    return ObjectOf(Session::Current().Server.PlayerOf(client));
}

SceneObject* NetworkServer::Find(uint32_t netId) { return ObjectOf(Session::Current().Server.FindForSender(netId)); }

bool NetworkClient::IsActive() { return Session::FindCurrent() && Session::Current().Client.IsActive(); }

MessageClient& NetworkClient::Messages() { return Session::Current().Client.Messages; }

SceneObject* NetworkClient::LocalPlayer() {
    return IsActive() ? ObjectOf(Replica::Of(Session::Current().Client.LocalPlayer.Get())) : nullptr;
}

NetworkPlace* NetworkClient::Place() { return LocalPlayer() ? NetworkPlace::Of(*LocalPlayer()) : nullptr; }

SceneObject* NetworkClient::Find(uint32_t netId) {
    const Replica* replica = Session::Current().Find(netId);
    // On a host, an object that is spawned but not shown to the local client is not found here.
    return replica && replica->IsClient ? &replica->Object() : nullptr;
}

// The key is the prefab's name, so a second prefab of the same name replaces the first.
// ObjectClient::Make looks here before it loads an asset.
void NetworkClient::AddTemplate(SceneObject& prefab) { Session::Current().Client.Templates[prefab.Name()] = prefab; }

void NetworkClient::IgnoreObjects(MessageClient& client) {
    client.Handle<net::SceneMessage>(nullptr, [](const auto&) {});  // more comes only to those who have loaded it
}

}  // namespace engine
