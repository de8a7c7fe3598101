/*
 * Builds a small networked game that tests run with several peers in one process. `Serve` starts a
 * server and keeps its port and key, which `Join` then hands to a client, so `Serve` comes first.
 * A client knocks with a password, a name and a room; the authenticator stores the knock on the
 * connection, and the manager later makes a pawn from it in that room. Pawns write what happens to
 * them into the diary of the peer they live in, where tests can read it.
 */
#pragma once

#include "engine/base/Log.h"
#include "engine/net/NetworkIdentity.h"
#include "engine/net/NetworkManager.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/NetworkTransform.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/RigidBody.h"
#include "tests/engine/net/BareClient.h"
#include "tests/engine/net/TestNetwork.h"

// A small game: a client names a room and gets a pawn in it.
namespace engine {
inline namespace test_game {

inline PerPeer<std::vector<std::string>> diary;  // what a peer has lived through

struct Pawn : NetworkComponent {
    SyncVar<std::string> name;
    SyncVar<int> health = 100;
    SyncVar<NetRef<Pawn>> target;
    SyncList<int> scores;
    SyncDictionary<std::string, double> timers;

    void Note(std::string_view what) const { diary->push_back(fmt::format("{} {}", *name, what)); }
    void OnHealth(int before, int now) {
        Note(fmt::format("health {}>{}", before, now));
        // A negative value is noted before it is replaced: a change from 100 to -5 leaves "health
        // 100>-5" in the diary.
        if (now < 0) health = 0;
    }
    void CmdSay(const std::string& text) {
        // A command may come from a connection that does not own this pawn, and the note marks it.
        // Addresses are compared, since it must be the very same connection.
        Note(fmt::format("says {}{}", text, &Sender() == OwnerConnection() ? "" : " for another"));
        Send<&Pawn::RpcHear>(text);
    }
    void CmdAim(Pawn* other, float strength, const std::vector<Vec3>& way) {
        Note(fmt::format("aims at {}", other ? *other->name : "nobody"));
        // Without strength or a way the old target stays; with both, a null `other` clears it.
        if (strength > 0 && !way.empty()) target = other;
    }
    void RpcHear(const std::string& text) { Note("said " + text); }
    void RpcWave() { Note("waves"); }
    void TargetWhisper(int secret) { Note(fmt::format("whispers {}", secret)); }

    // Records whether the local player was known when this pawn started, which makes the order of
    // spawning visible.
    void OnStartClient() override { Note(NetworkClient::LocalPlayer() ? "starts" : "starts before the player"); }
    void OnStartAuthority() override { Note("is mine"); }
    void OnStopAuthority() override { Note("was mine"); }
    void OnStopClient() override { Note("stops"); }
};

struct Purse : NetworkComponent {
    SyncVar<int> coins;
};

struct Knock {
    static constexpr std::string_view WireName = "Test.Knock";
    std::string password, name, room;
};
struct Answer {
    static constexpr std::string_view WireName = "Test.Answer";
    bool isWelcome = false;
};
inline constexpr const char* Password = "open sesame, and nothing like it";

struct Doorman : NetworkAuthenticator {
    Knock Mine;

    void OnStartServer() override {
        const auto check = [](NetworkConnection& client, const Knock& knock) {
            if (client.IsAdmitted()) throw BadMessage("it knocks twice");
            // The answer goes out before the verdict. The knock must be stored before
            // `ServerAccept`, because `OnServerAddPlayer` reads it from `Data`.
            client.Send(Answer{knock.password == Password});
            client.Data = knock;
            knock.password == Password ? ServerAccept(client) : ServerReject(client);
        };
        // Knocks arrive before admission, so the handler has to take messages from connections
        // that are not yet admitted.
        NetworkServer::Messages().Handle<Knock>(this, check, MessageServer::From::Anybody);
    }
    void OnClientAuthenticate() override {
        // The handler is in place before the knock is sent, so that the answer finds it.
        NetworkClient::Messages().Handle<Answer>(this, [](const Answer& answer) {
            if (!answer.isWelcome) diary->push_back("refused");
            answer.isWelcome ? ClientAccept() : ClientReject();
        });
        NetworkClient::Messages().Send(Mine);
    }
};

struct TestManager : NetworkManager {
    Ref<SceneObject> Crate;  // a pawn with a body, which the server moves
    std::map<std::string, Ref<NetworkPlace>> Rooms;
    int Guests = 0;

    void OnCreate() override {
        // Server and clients each run this, so they hold the same templates under the same names.
        const auto make = [&](std::string name) -> SceneObject& {
            SceneObject& prefab = GetStage().CreateTemplate(std::move(name));
            prefab.Add<NetworkIdentity>();
            prefab.Add<Pawn>();
            prefab.Add<Purse>();
            prefab.Add<NetworkTransform>();
            NetworkClient::AddTemplate(prefab);
            return prefab;
        };
        playerPrefab = make("Walker");
        playerPrefab->Get<NetworkTransform>()->clientAuthority = true;
        playerPrefab->Get<NetworkTransform>()->maxSpeed = 12;
        Crate = make("Crate");
        Crate->Add<BoxCollider>();
        Crate->Add<RigidBody>().SetUsesGravity(false);
        listenAddress = "127.0.0.1";
    }
    NetworkPlace& Room(const std::string& name) {
        Ref<NetworkPlace>& room = Rooms[name];
        // `Rooms[name]` has already added an empty entry when `size()` is read, so the first room
        // lies at 1500 and the second at 3000, clear of each other.
        if (!room) room = NetworkServer::CreatePlace(name, Forward * 1500.0f * static_cast<float>(Rooms.size()));
        return *room;
    }
    Pawn& MakePawn(const SceneObject& prefab, const std::string& name, const std::string& room) {
        Pawn& pawn = *NetworkServer::Make(prefab, &Room(room), Room(room).Origin()).Get<Pawn>();
        // Callers spawn the pawn after this, so it has its name by then.
        pawn.name = name;
        return pawn;
    }
    Pawn& SpawnCrate(const std::string& room, NetworkConnection* owner = nullptr) {
        Pawn& crate = MakePawn(*Crate, "Crate", room);
        NetworkServer::Spawn(crate.Owner(), owner);
        return crate;
    }

    void OnServerConnect(NetworkConnection&) override { ++Guests; }
    void OnServerAddPlayer(NetworkConnection& client) override {
        // The cast throws `std::bad_any_cast` if `Data` holds no knock, so this relies on the
        // authenticator having stored one.
        const auto& knock = std::any_cast<Knock&>(client.Data);
        NetworkServer::AddPlayer(client, MakePawn(*playerPrefab, knock.name, knock.room).Owner());
    }
    void OnServerDisconnect(NetworkConnection& client) override {
        --Guests;
        // A client that never got a pawn, such as a refused one, has no player.
        if (const SceneObject* player = NetworkServer::PlayerOf(client)) player->Get<Pawn>()->Note("leaves");
    }
    void OnClientDisconnect(const std::string& reason) override { diary->push_back("disconnected: " + reason); }
};

// These ask the current peer.
inline TestManager& Manager() { return *Stage::Current().FindFirst<TestManager>(); }
inline Pawn* FindPawn(std::string_view name) {
    const std::vector<Pawn*> pawns = Stage::Current().FindAll<Pawn>();
    const auto found = std::ranges::find_if(pawns, [&](const Pawn* pawn) { return *pawn->name == name; });
    // When several pawns share a name, as crates do, the first one found is returned.
    return found == pawns.end() ? nullptr : *found;
}
inline Pawn& ThePawn(std::string_view name) { return *Ref(FindPawn(name)); }

struct TestGame : TestNetwork {
    using TestNetwork::TestNetwork;
    ConnectOptions Address;

    TestPeer& AddPeer(const std::string& name, const std::string& room, const std::string& password = Password) {
        TestPeer& peer = Add(name);
        peer.Do([&] {
            SceneObject& object = Stage::Current().Create("Manager");
            object.Add<Doorman>().Mine = {password, name, room};
            TestManager& manager = object.Add<TestManager>();
            manager.port = Address.Port;
            manager.serverKey = Address.Key;
        });
        return peer;
    }
    // With a room it is a host.
    TestPeer& Serve(const std::string& name = "Server", const std::string& room = "") {
        TestPeer& peer = AddPeer(name, room);
        peer.Do([&] {
            // The peers share one address, so the limit for an address is raised to that of the
            // whole server.
            Manager().maxOfOneAddress = Manager().maxConnections;
            room.empty() ? Manager().StartServer() : Manager().StartHost();
            Address = {.Port = NetworkServer::Messages().Port(), .Key = Manager().PublicKey()};
        });
        return peer;
    }
    TestPeer& Join(const std::string& name, const std::string& room = "Alpha", const LinkConditions& line = {}) {
        TestPeer& peer = AddPeer(name, room);
        // Set before the client starts, so that connecting already happens under these conditions.
        peer.SetConditions(line);
        peer.Do([] { Manager().StartClient(); });
        // A slow line gets more time to settle: a delay of 0.1 s gives 3.25 s, or 195 frames.
        Run(0.25f + 30 * line.Delay);
        return peer;
    }
};

// It knocks as soon as it is connected.
inline void Introduce(BareClient& client, Knock knock) {
    // The knock is captured by copy, since the handler runs after this function has returned.
    client.Messages.OnOpened.Add([knock](NetworkConnection& server) { server.Send(knock); });
    client.Messages.Handle<Answer>(nullptr, [](const Answer&) {});
}

}  // namespace test_game
}  // namespace engine
