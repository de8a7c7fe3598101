#pragma once

#include "engine/base/Maths.h"
#include "engine/net/Endpoints.h"

// The current peer's side of a game with networked objects. A NetworkManager starts and stops it.
namespace engine {

class NetworkPlace;
class SceneObject;

// Seconds on the server's clock, the same on all peers. It stands still during a frame.
double NetworkTime();

// A call that can't work, as without a server, logs an error and does nothing.
namespace NetworkServer {

bool IsActive();
// For operations of the game that only a server may do. False after a warning: if (!NetworkServer::Expect("...")) return;
bool Expect(std::string_view signature);
MessageServer& Messages();

NetworkPlace& CreatePlace(std::string name, const Vec3& origin);
void EndPlace(NetworkPlace& place);  // with all that lies in it, when the frame ends

// A copy of a template, in a place or in none, that nobody has heard of yet: set it up, then spawn it. Clients make theirs from
// the same file in the content folder. Throws std::invalid_argument for a template without a NetworkIdentity.
SceneObject& Make(const SceneObject& prefab, NetworkPlace* place, const Vec3& position, const Quat& rotation = Identity);
void Spawn(SceneObject& made, NetworkConnection* owner = nullptr);
// Spawns it as the client's own player, who thereby enters its place. An earlier player is destroyed.
void AddPlayer(NetworkConnection& client, SceneObject& made);
// Null takes it from its owner. What a client owns is destroyed when it leaves the server, or the place.
void SetOwner(SceneObject& spawned, NetworkConnection* owner);
// Clients hear of it now, in the order of all else, and it goes when the frame ends. The scene's Destroy tells them only then.
void Destroy(SceneObject* object);

SceneObject* PlayerOf(const NetworkConnection& client);
// While a client's message is handled, only what that client sees.
SceneObject* Find(uint32_t netId);

}  // namespace NetworkServer

namespace NetworkClient {

bool IsActive();  // also while it connects
MessageClient& Messages();

SceneObject* LocalPlayer();
NetworkPlace* Place();  // of the local player
SceneObject* Find(uint32_t netId);

// For a template that has no file of its own. The server's has the same name.
void AddTemplate(SceneObject& prefab);

// For another client of this peer, which only exchanges messages with such a server.
void IgnoreObjects(MessageClient& client);

}  // namespace NetworkClient

}  // namespace engine
