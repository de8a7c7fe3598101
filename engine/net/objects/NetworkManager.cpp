/*
 * Starts and stops the session's server and client with the settings of a component, and supplies
 * the default answers to their hooks. A start goes through TakeOver, which makes this manager the
 * session's own, and the stop functions act only for the manager that holds that role. The
 * authenticator's functions at the end pass its verdict on: acceptance lets a connection proceed,
 * and rejection closes it.
 */
#include "engine/net/NetworkManager.h"

#include "engine/base/Log.h"
#include "engine/hosting/Secrets.h"
#include "engine/net/objects/Session.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

using net::Session;

COMPONENT(NetworkManager) {
    using T = NetworkManager;
    field("port", &T::port).Range(0, 65535);
    field("listenAddress", &T::listenAddress).Help("0.0.0.0 serves other machines too, 127.0.0.1 only this one");
    field("keyFile", &T::keyFile).Help("The server's secret, in the data folder");
    field("maxConnections", &T::maxConnections).Range(1, 4000);
    field("maxOfOneAddress", &T::maxOfOneAddress).Range(1, 4000).Help("Connections. More where players share a proxy");
    field("networkAddress", &T::networkAddress).Help("Of the server that the client connects to");
    field("serverKey", &T::serverKey).Help("The public key that the client expects");
    field("takesAnyKey", &T::takesAnyKey).Help("Without a key, whoever sits on the way can pose as the server");
    field("playerPrefab", &T::playerPrefab);
}

namespace {

// Either side already running is enough to refuse. Otherwise the manager is set before anything
// starts, because the start hooks are told through it.
bool TakeOver(NetworkManager& manager) {
    if (NetworkServer::IsActive() || NetworkClient::IsActive()) {
        Log::Warning("{}: a server or client is already started", manager.Name());
        return false;
    }
    Session::Current().Manager = manager;
    return true;
}

}  // namespace

NetworkManager* NetworkManager::Active() { return Session::FindCurrent() ? Session::Current().Manager.Get() : nullptr; }

bool NetworkManager::StartServer() {
    // The key is looked up only after the takeover has worked. Without a key the server does not
    // start.
    const std::optional<std::string> key = TakeOver(*this) ? Secret() : std::nullopt;
    return key && Session::Current().Server.Start({listenAddress, port, {*key}, maxConnections, maxOfOneAddress});
}

bool NetworkManager::StartClient() {
    return TakeOver(*this) && Session::Current().Client.Start(ConnectOptions{networkAddress, port, serverKey, takesAnyKey});
}

// The client is started directly, because TakeOver would refuse while the server runs. IsActive is
// asked again since a start hook may have stopped the server. Empty options mean a local
// connection.
bool NetworkManager::StartHost() { return StartServer() && NetworkServer::IsActive() && Session::Current().Client.Start({}); }

void NetworkManager::StopServer() {
    // A second manager in the scene must not stop what another has started, for instance when it
    // is destroyed.
    if (Active() == this) Session::Current().Server.Stop();
}

void NetworkManager::StopClient() {
    if (Active() == this) NetworkClient::Messages().Stop();
}

// Stopping the server also stops a host's client, so the second call matters when only a client
// runs.
void NetworkManager::StopHost() {
    StopServer();
    StopClient();
}

void NetworkManager::OnDestroy() { StopHost(); }

void NetworkManager::ServerChangeScene(std::string_view name) {
    if (NetworkServer::Expect("NetworkManager::ServerChangeScene")) Session::Current().Server.ChangeScene(name);
}

// A secret set in code goes before the key file.
std::optional<std::string> NetworkManager::Secret() const { return secret.empty() ? Secrets::KeyFile(keyFile) : secret; }

std::string NetworkManager::PublicKey() const {
    const std::optional<std::string> key = Secret();
    return key ? ServerKey{*key}.Public() : "";
}

void NetworkManager::OnServerAddPlayer(NetworkConnection& client) {
    // The default player belongs to no place and stands where its prefab stands. Without a prefab
    // no player is made.
    if (playerPrefab) NetworkServer::AddPlayer(client, NetworkServer::Make(*playerPrefab, nullptr, playerPrefab->Position()));
}

void NetworkAuthenticator::ServerAccept(NetworkConnection& client) { NetworkServer::Messages().Admit(client); }

void NetworkAuthenticator::ServerReject(NetworkConnection& client) { client.Close("the server has refused it"); }

// The server's scene message may already be waiting, in which case this call also starts to follow
// it.
void NetworkAuthenticator::ClientAccept() { Session::Current().Client.Accept(); }

void NetworkAuthenticator::ClientReject() {
    if (NetworkConnection* connection = NetworkClient::Messages().Connection()) connection->Close("the server has refused it");
}

}  // namespace engine
