#pragma once

#include "engine/net/NetworkManager.h"
#include "engine/net/objects/Protocol.h"
#include "engine/net/objects/Replica.h"

#include <unordered_map>

namespace engine {
class Scene;
class Stage;
}  // namespace engine

namespace engine::net {

class Session;
struct MotionSample;

// The server's half: who sees what, and what they are told.
class ObjectServer {
public:
    explicit ObjectServer(Session& session);
    MessageServer Messages;

    bool IsActive() const { return isActive_; }
    bool Start(const ListenOptions& options);
    void Stop();
    void ChangeScene(std::string_view name);
    void SpawnSceneObjects();

    NetworkPlace& CreatePlace(std::string name, const Vec3& origin);
    void EndPlace(NetworkPlace& place);
    void Spawn(Replica& replica, NetworkConnection* owner);
    void AddPlayer(NetworkConnection& client, Replica& replica);
    void SetOwner(Replica& replica, NetworkConnection* owner);
    void Destroy(Replica& replica);
    void Withdraw(Replica& replica);  // tells the clients, and destroys nothing

    void Call(Replica& replica, detail::RemoteMethod::Kind kind, NetworkConnection* client, Bytes message);
    void NoteChange(Replica& replica) { changed_.push_back(replica.Id); }
    void SendJump(const Replica& replica, const MotionSample& sample, NetworkConnection* onlyTo);
    void EndFrame();

    Replica* PlayerOf(const NetworkConnection& client) const;
    Replica* FindForSender(uint32_t id) const;

private:
    // An admitted client.
    struct Guest {
        NetworkConnection* Connection = nullptr;
        Ref<NetworkIdentity> Player;
        uint32_t Place = 0;
        bool HasLoaded = false;  // the server's scene
        bool IsReady = false;    // and the server has, too
        bool SeesUnplaced = false, SeesPlace = false;
    };
    // The shown objects of a place, or of none, and the guests that see them.
    struct Audience {
        Ref<NetworkPlace> Place;
        std::map<uint32_t, Replica*> Objects;
        std::vector<Guest*> Guests;
        double NextMotion = 0;
    };

    // Guests.cpp
    void Welcome(NetworkConnection& client);
    void Farewell(NetworkConnection& client);
    void MakeReady(int guestId);
    void FinishSceneChange();
    void Watch(Guest& guest);
    void LeavePlace(Guest& guest);
    void Unwatch(Guest& guest, uint32_t place);
    void DestroyOwned(const NetworkConnection& owner, uint32_t place);
    Guest* GuestOf(const NetworkConnection* client);
    static bool Sees(const Guest& guest, const Replica& replica);

    // ObjectServer.cpp
    void Show(const Guest& guest, std::span<Replica* const> replicas);
    void TellOwnership(NetworkConnection* client, Replica& replica);
    void RunCommand(NetworkConnection& sender, const Invocation& command);
    void TakeMotion(NetworkConnection& sender, ByteView samples);
    void SendChanges(const Replica& replica);
    void SendMotion(const Audience& audience);

    Session& session_;
    bool isActive_ = false, isStopping_ = false;
    SceneMessage scene_;
    bool isLoading_ = false;
    uint32_t lastId_ = 0;  // of objects and places
    std::map<int, Guest> guests_;
    std::map<uint32_t, Audience> audiences_;  // by place
    std::vector<uint32_t> changed_;
};

// The client's half. On a host it has no objects of its own: the server's half shows it the server's.
class ObjectClient {
public:
    explicit ObjectClient(Session& session);
    MessageClient Messages;
    Ref<NetworkIdentity> LocalPlayer;
    std::map<std::string, Ref<SceneObject>> Templates;

    bool IsActive() const { return isActive_; }
    bool Start(const std::optional<ConnectOptions>& options);  // none: a host's
    void Accept();
    void HideSceneObjects();
    void EndFrame();

    void ShowOnHost(std::span<Replica* const> replicas, const Replica* player);
    void HideOnHost(Replica& replica);

private:
    void Ended(const std::string& reason);
    void FollowScene();
    void EnterPlace(const EnterPlaceMessage& place);
    void LeavePlace();
    void Spawn(ByteView records);
    Replica* Make(const SpawnRecord& record);
    Replica* FindSceneObject(const std::string& path) const;
    void ChangeOwner(const OwnerMessage& message);
    void RunCall(const Invocation& call);
    void TakeMotion(ByteView samples);
    void Remove(uint32_t id);
    void RemoveAll();

    Session& session_;
    bool isActive_ = false, isHost_ = false, isAccepted_ = false, hasConnected_ = false;
    std::optional<SceneMessage> dueScene_;
    uint32_t lastLoad_ = 0;  // tells whether a load that ends is still the wanted one
    Ref<NetworkPlace> place_;
    double nextMotion_ = 0;
};

// A peer's networked objects, and its two halves. The stage keeps it.
class Session {
public:
    explicit Session(Stage& stage);
    ~Session();
    static Session& Current();  // made on first use
    static Session* FindCurrent();

    Ref<NetworkManager> Manager;
    NetworkAuthenticator* Authenticator() const;
    // Run a hook of the manager or the authenticator, if there is one. What they throw is logged.
    bool Tell(std::string_view hook, const std::function<void(NetworkManager&)>& call) const;
    void Tell(std::string_view hook, void (NetworkManager::*call)()) const;
    void Tell(std::string_view hook, void (NetworkAuthenticator::*call)()) const;

    std::unordered_map<uint32_t, Replica*> Spawned;
    Replica* Find(uint32_t id) const;
    std::vector<uint32_t> SpawnedIds() const;  // sorted
    void Despawn(Replica& replica);            // it is being destroyed, or leaves the network
    void Remove(Replica& replica);             // a copy is destroyed at once, and a scene's object is a plain one again

    SceneObject& SleepingCopy(const SceneObject& original, const Vec3& position, const Quat& rotation);  // runs no hooks
    Replica& Make(const SceneObject& prefab, NetworkPlace* place, const Vec3& position, const Quat& rotation);
    std::vector<Replica*> SceneObjects() const;  // that are not spawned, also inactive ones
    NetworkPlace& MakePlace(uint32_t id, std::string name, const Vec3& origin);
    static uint32_t IdOf(const NetworkPlace* place);

    ObjectServer Server{*this};
    ObjectClient Client{*this};

    void ReleaseManager();  // once both halves have stopped

private:
    Stage& stage_;
    bool hasKeptManager_ = false;  // its scene has gone
    Ref<SceneObject> nursery_;     // a template, below which copies sleep
};

// The method that an invocation names; null when its component is gone on this peer. Throws BadMessage for a wrong one.
const detail::RemoteMethod* MethodOf(const Replica& replica, const Invocation& invocation, bool onServer);

}  // namespace engine::net
