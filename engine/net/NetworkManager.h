#pragma once

#include "engine/net/Network.h"
#include "engine/scene/SceneObject.h"

namespace engine {

// Starts and stops this peer's server and client, and hears what happens to them. Games derive from it. While one of them
// runs, its object outlives the scenes; once stopped, it goes with the scene that is open. Hooks and handlers may stop it.
class NetworkManager : public Component {
public:
    // Read at each start.
    int port = 5230;  // 0: a server takes a free one, see NetworkServer::Messages().Port()
    std::string listenAddress = "0.0.0.0";
    std::string keyFile = "server.key";  // in the peer's data folder; made when it is first needed
    std::string secret;                  // instead of what is in the file
    int maxConnections = 600;
    int maxOfOneAddress = UsualOfOneAddress;   // of them
    std::string networkAddress = "127.0.0.1";  // of the server that the client connects to
    std::string serverKey;                     // that the client expects: the server's PublicKey()
    bool takesAnyKey = false;                  // while `serverKey` is empty
    Ref<SceneObject> playerPrefab;

    static NetworkManager* Active();  // the one that was started last

    // False after a log line: something is started already, the port is taken, no key is named.
    bool StartServer();
    bool StartClient();
    bool StartHost();
    // The networked objects are gone and the port is free when these return.
    void StopServer();  // on a host the client too
    void StopClient();
    void StopHost();

    // Loads a scene of the scene list instead of the open ones. All clients follow, also those that come later.
    void ServerChangeScene(std::string_view name);
    std::string PublicKey() const;              // empty, after an error line, when the key file can't be kept
    std::optional<std::string> Secret() const;  // ... and here none

    virtual void OnStartServer() {}
    virtual void OnServerConnect(NetworkConnection&) {}  // it was admitted
    // The client has loaded the server's scene and has no player. Unless overridden, it gets a `playerPrefab`, if there is one.
    virtual void OnServerAddPlayer(NetworkConnection& client);
    virtual void OnServerDisconnect(NetworkConnection&) {}  // of one that was admitted; its objects are still there
    virtual void OnServerSceneChanged() {}
    virtual void OnStopServer() {}

    virtual void OnStartClient() {}
    virtual void OnClientConnect() {}  // it was admitted
    virtual void OnClientSceneChanged() {}
    virtual void OnClientDisconnect(const std::string& /*reason*/) {}  // however it ended, also when it never connected
    virtual void OnStopClient() {}                                     // follows that

    void OnDestroy() override;  // stops; an override calls it
};

// Decides who gets in. It lies beside the manager; without one everybody does. Its handlers for a client's first messages are
// set `From::Anybody`. Who is not accepted within 10 s is closed.
class NetworkAuthenticator : public Component {
public:
    virtual void OnStartServer() {}
    virtual void OnServerAuthenticate(NetworkConnection&) {}  // the connection is encrypted
    virtual void OnStopServer() {}
    virtual void OnStartClient() {}
    virtual void OnClientAuthenticate() {}
    virtual void OnStopClient() {}

protected:
    static void ServerAccept(NetworkConnection& client);
    static void ServerReject(NetworkConnection& client);  // what was sent to it still arrives
    static void ClientAccept();
    static void ClientReject();
};

}  // namespace engine
