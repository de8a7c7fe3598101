/*
 * Keeps a client's objects in step with the server: it follows scenes and places, makes and
 * removes objects, and applies state, calls and motion. The first scene is followed once the
 * client is accepted and the scene message is there, and the ReadyMessage then tells the server
 * that objects may come. Session::Spawned maps the server's ids to replicas, and handlers look
 * objects up there and ignore unknown ids. Hooks are gathered while data is read and run
 * afterwards. A host shares the server's objects, so ShowOnHost and HideOnHost only switch their
 * client side.
 */
#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/net/NetworkIdentity.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/motion/Mover.h"
#include "engine/net/objects/Session.h"
#include "engine/scene/Hooks.h"
#include "engine/scene/Scenes.h"

namespace engine::net {

namespace {

void Run(const DueHooks& due) {
    for (const auto& hook : due) hook();
}

}  // namespace

ObjectClient::ObjectClient(Session& session) : session_(session) {
    Messages.OnOpened.Add([this](NetworkConnection&) {
        if (NetworkAuthenticator* authenticator = session_.Authenticator()) authenticator->OnClientAuthenticate();
        else Accept();
    });
    Messages.OnClosed.Add([this](NetworkConnection& connection) { Ended(*connection.CloseReason()); });
    Messages.Handle<SceneMessage>(nullptr, [this](const SceneMessage& scene) {
        // A later scene replaces one that is still waiting for acceptance, since only the newest
        // matters.
        dueScene_ = scene;
        FollowScene();
    });
    Messages.Handle<EnterPlaceMessage>(nullptr, [this](const auto& place) { EnterPlace(place); });
    Messages.Handle<LeavePlaceMessage>(nullptr, [this](const auto&) { LeavePlace(); });
    Messages.Handle<SpawnMessage>(nullptr, [this](const auto& spawn) { Spawn(spawn.Records.View); });
    Messages.Handle<OwnerMessage>(nullptr, [this](const auto& message) { ChangeOwner(message); });
    Messages.Handle<CallMessage>(nullptr, [this](const auto& call) { RunCall(call.What); });
    Messages.Handle<StateMessage>(nullptr, [this](const StateMessage& state) {
        DueHooks due;
        // The object may have been removed already, and its change is then dropped. Hooks run
        // after the whole message has been read, so that they see all new values together.
        if (const Replica* replica = session_.Find(state.Object)) replica->ReadChanges(state.Changes.View, due);
        Run(due);
    });
    Messages.Handle<DestroyMessage>(nullptr, [this](const auto& message) { Remove(message.Object); });
    Messages.Handle<MotionMessage>(nullptr, [this](const auto& motion) { TakeMotion(motion.Samples.View); });
}

// Life

bool ObjectClient::Start(const std::optional<ConnectOptions>& options) {
    // No options means a host, which is joined to the server of the same session without a network
    // connection.
    if (!options) Messages.ConnectLocal(session_.Server.Messages);
    else if (!Messages.Connect(*options)) return false;
    isActive_ = true;
    isHost_ = !options;
    // A host's scene objects are the server's own, and hiding them would take them from the server
    // as well.
    if (!isHost_) HideSceneObjects();
    session_.Tell("OnStartClient", &NetworkAuthenticator::OnStartClient);
    session_.Tell("OnStartClient", &NetworkManager::OnStartClient);
    return true;
}

void ObjectClient::Accept() {
    // The connection may have closed by the time the authenticator accepts, and such a client must
    // not go on.
    isAccepted_ = Messages.IsConnected();
    FollowScene();
}

void ObjectClient::Ended(const std::string& reason) {
    // A host's objects live on with its server. A plain client removes what it was sent and wakes
    // the scene objects that it had put to sleep.
    if (!isHost_) {
        RemoveAll();
        for (const Replica* replica : session_.SceneObjects()) {
            if (replica->IsWaiting) replica->Object().SetActive(true);
        }
    }
    isActive_ = isAccepted_ = hasConnected_ = false;
    dueScene_.reset();
    // Any scene load still under way now holds an old number, so its callback sends and tells
    // nothing.
    ++lastLoad_;
    LocalPlayer = nullptr;
    session_.Tell("OnStopClient", &NetworkAuthenticator::OnStopClient);
    session_.Tell("OnClientDisconnect", [&](NetworkManager& manager) { manager.OnClientDisconnect(reason); });
    session_.Tell("OnStopClient", &NetworkManager::OnStopClient);
    session_.ReleaseManager();
}

// Scenes and places

// The authenticator's word and the server's may come in either order.
void ObjectClient::FollowScene() {
    if (!isAccepted_ || !dueScene_) return;
    // The message is taken out before the hook runs, so that a nested call cannot follow the same
    // scene twice.
    const SceneMessage scene = *std::exchange(dueScene_, std::nullopt);
    const uint32_t load = ++lastLoad_;
    const bool isFirst = !std::exchange(hasConnected_, true);
    if (isFirst) session_.Tell("OnClientConnect", &NetworkManager::OnClientConnect);
    // OnClientConnect may have ended the client or led to a newer scene. Either one has raised
    // lastLoad_.
    if (load != lastLoad_) return;
    // Nothing has to be loaded on a host, for a scene without a name, or if the first scene is
    // already open. A later message loads its scene even if one of that name is open, because the
    // server has started it afresh.
    if (isHost_ || scene.Name.empty() || (isFirst && Scenes::FindOpen(scene.Name)))
        return Messages.Send(ReadyMessage{scene.Number});

    RemoveAll();
    const std::shared_ptr<SceneChange> change = Scenes::Load(scene.Name);
    if (!change) throw BadMessage("the server plays a scene that this game lacks");
    change->OnDone.Add([this, load, number = scene.Number] {
        // If load 2 begins before load 1 is done, the callback of 1 finds 2 and stays silent.
        if (load != lastLoad_) return;
        Messages.Send(ReadyMessage{number});
        session_.Tell("OnClientSceneChanged", &NetworkManager::OnClientSceneChanged);
    });
}

// They sleep until the server spawns them, so that their start hooks find their state.
void ObjectClient::HideSceneObjects() {
    for (Replica* replica : session_.SceneObjects()) {
        // The manager's own object stays awake. Objects that were already inactive are not marked,
        // so Ended will not wake them by mistake.
        if (!replica->Object().IsActive() || (session_.Manager && &session_.Manager->Owner() == &replica->Object())) continue;
        replica->IsWaiting = true;
        replica->Object().SetActive(false);
    }
}

void ObjectClient::EnterPlace(const EnterPlaceMessage& place) {
    // A client is in one place at a time. Its id here is simply 1, which matches the 1 that Spawn
    // stores in Place for an object with IsInPlace set.
    LeavePlace();
    place_ = session_.MakePlace(1, place.Name, place.Origin);
}

void ObjectClient::LeavePlace() {
    // place_ is cleared first, so a hook that leads back here finds nothing more to leave.
    const Ref<NetworkPlace> left = std::exchange(place_, nullptr);
    if (!left) return;
    for (const uint32_t id : session_.SpawnedIds()) {
        // Unplaced objects stay. Each id is looked up again because an earlier removal may have
        // taken others with it.
        if (session_.Find(id) && session_.Find(id)->Place != 0) Remove(id);
    }
    Stage::Current().UnloadScene(left->GetScene());
}

// Objects

// All exist and have their state before the first hook runs. Even a creation hook may stop the client.
void ObjectClient::Spawn(ByteView records) {
    std::vector<SpawnRecord> arrived;
    // All records are read before the first object is made, since making one can run hooks.
    for (NetReader in(records, NetReader::Source::Server); in.Remaining() > 0;) in.ReadInto(arrived.emplace_back());
    for (const SpawnRecord& record : arrived) {
        // An object that already has this id is removed first, so the new record starts afresh.
        Remove(record.Object);
        Replica* replica = Messages.IsConnected() ? Make(record) : nullptr;
        // An object that is missing or asleep after its creation is not registered. The later
        // loops then find nothing under its id and pass over it.
        if (!replica || !replica->Object().IsActiveInHierarchy()) continue;
        replica->Id = record.Object;
        replica->Place = record.Is.IsInPlace;
        replica->Now = Replica::Phase::Shown;
        replica->IsClient = true;
        replica->HasAuthority = record.Is.IsYours;
        replica->IsLocalPlayer = record.Is.IsYourPlayer;
        if (replica->IsLocalPlayer) LocalPlayer = replica->Identity;
        session_.Spawned[record.Object] = replica;
        if (replica->Motion) replica->Motion->Start(record.MotionEpoch);
    }
    // A creation hook may have closed the connection after some objects were registered, so those
    // are removed again.
    if (!Messages.IsConnected()) return RemoveAll();

    DueHooks due;
    for (const SpawnRecord& record : arrived) {
        // State is read in a loop of its own, so that a reference to a later object of the same
        // batch can already be found.
        if (const Replica* replica = session_.Find(record.Object)) replica->ReadAll(record.State.View, due);
    }
    Run(due);
    for (const SpawnRecord& record : arrived) {
        if (Replica* replica = session_.Find(record.Object)) replica->StartClient();
    }
}

Replica* ObjectClient::Make(const SpawnRecord& record) {
    Replica* replica = nullptr;
    if (record.Is.IsFromScene) {
        // Scene objects exist on both sides and are matched by path, then moved to where the
        // server has them. Others are made from a template, with those added by AddTemplate going
        // before assets.
        replica = FindSceneObject(record.Source);
        if (replica) replica->Object().SetPositionAndRotation(record.Position, record.Rotation);
    } else {
        const auto added = Templates.find(record.Source);
        const SceneObject* prefab = added != Templates.end() ? added->second.Get() : Assets::LoadTemplate(record.Source);
        NetworkPlace* place = record.Is.IsInPlace ? place_.Get() : nullptr;
        if (prefab && Replica::Of(*prefab)) replica = &session_.Make(*prefab, place, record.Position, record.Rotation);
    }
    // Only this record is given up, and Spawn goes on with the rest. The name comes from the
    // message, so the log takes at most 200 characters of it.
    if (!replica) {
        Log::Error("The server has spawned {}, which this client lacks. Both need the same content.",
                   record.Source.substr(0, 200));
        return nullptr;
    }
    replica->IsWaiting = false;
    replica->Object().SetLocalScale(record.Size.Scale);
    // Waking comes last, so that start hooks find the position, rotation and scale already set.
    replica->Object().SetActive(true);
    return replica;
}

Replica* ObjectClient::FindSceneObject(const std::string& path) const {
    const std::vector<Replica*> candidates = session_.SceneObjects();
    const auto found = std::ranges::find(candidates, path, &Replica::Source);
    return found == candidates.end() ? nullptr : *found;
}

void ObjectClient::ChangeOwner(const OwnerMessage& message) {
    Replica* replica = session_.Find(message.Object);
    if (!replica) return;
    // The authority is set before the state's hooks run, so that they see the new owner's side.
    // The message brings the full state, read as it is at a spawn.
    replica->HasAuthority = message.IsYours;
    DueHooks due;
    replica->ReadAll(message.State.View, due);
    Run(due);
    if (replica->IsShown()) replica->SetAuthority(message.IsYours);
}

// The body is guarded like any hook: a fault in an effect must not end the player's game.
void ObjectClient::RunCall(const Invocation& call) {
    const Replica* replica = session_.Find(call.Object);
    // An object that has gone, or a method that MethodOf does not give, ends the call quietly.
    const detail::RemoteMethod* method = replica && replica->IsClient ? MethodOf(*replica, call, /*onServer=*/false) : nullptr;
    if (!method) return;
    NetworkComponent& component = *replica->ComponentAt(call.Component);
    NetReader arguments(call.Arguments.View, NetReader::Source::Server);
    GuardHook(component, method->Name, [&] { method->Run(component, arguments); });
}

void ObjectClient::TakeMotion(ByteView samples) {
    for (NetReader in(samples); in.Remaining() > 0;) {
        // The sample is read even if its object is unknown, because the next one starts where it
        // ends.
        const MotionSample sample = ReadSample(in, Messages.ServerTime());
        if (const Replica* replica = session_.Find(sample.Object); replica && replica->Motion)
            replica->Motion->TakeFromServer(sample);
    }
}

void ObjectClient::Remove(uint32_t id) {
    Replica* replica = session_.Find(id);
    if (!replica) return;
    session_.Remove(*replica);
    // A scene object is put to sleep rather than lost, since a later spawn looks for it by its
    // path. IsWaiting lets Ended wake it when the client stops.
    if (!replica->IsFromScene) return;
    replica->IsWaiting = true;
    replica->Object().SetActive(false);
}

void ObjectClient::RemoveAll() {
    // Objects go before the place, whose scene is unloaded at the end.
    for (const uint32_t id : session_.SpawnedIds()) Remove(id);
    LeavePlace();
}

void ObjectClient::EndFrame() {
    // A host has no motion to send to itself. Other clients report only objects that they have
    // authority over, and only when the next sending is due, while Flush runs in every frame.
    if (!isHost_ && Messages.IsConnected() && IsMotionDue(nextMotion_, Uptime())) {
        MotionBatch batch;
        for (const auto& [id, replica] : session_.Spawned) {
            if (replica->HasAuthority && replica->Motion) replica->Motion->AddNews(batch);
        }
        batch.SendTo(*Messages.Connection());
    }
    Messages.Flush();
}

// A host

void ObjectClient::ShowOnHost(std::span<Replica* const> replicas, const Replica* player) {
    DueHooks due;
    for (Replica* replica : replicas) {
        // The exchange passes over objects that the client already has, so that their hooks do not
        // run twice.
        if (!replica->IsShown() || std::exchange(replica->IsClient, true)) continue;
        replica->HasAuthority = replica->Owner && replica->Owner->IsLocal();
        replica->IsLocalPlayer = replica == player;
        if (replica->IsLocalPlayer) LocalPlayer = replica->Identity;
        replica->CompareWithOriginal(due);
    }
    // The hooks wait until every object has its client flags, as one of them may ask about another
    // object in the list.
    Run(due);
    for (Replica* replica : replicas) replica->StartClient();
}

void ObjectClient::HideOnHost(Replica& replica) {
    // The flags fall after StopClient, so that its hooks still find the object on the client's
    // side.
    replica.StopClient();
    replica.IsClient = replica.HasAuthority = replica.IsLocalPlayer = false;
}

}  // namespace engine::net
