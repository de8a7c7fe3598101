/*
 * Joins a peer's server and client halves to the frame and keeps the table of spawned objects.
 * Messages come in at the start of a frame and go out at its end, and a host's halves also
 * exchange theirs after the late hooks. Make and SceneObjects turn objects into numbered replicas,
 * ready to be spawned. Despawn takes one out of the table and runs its stop hooks, and Remove then
 * decides between destruction and reuse.
 */
#include "engine/net/objects/Session.h"

#include "engine/base/FramePoints.h"
#include "engine/base/Log.h"
#include "engine/net/NetworkIdentity.h"
#include "engine/net/NetworkPlace.h"
#include "engine/physics/ScenePhysics.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Hooks.h"
#include "engine/scene/Injection.h"
#include "engine/scene/PathInScene.h"

namespace engine::net {

namespace {

PerPeer<Session*> current;

// A host's halves answer each other within the frame: its player is there before any start hook, and its calls run before
// deferred destruction takes their objects.
void ExchangeOnHost() {
    constexpr int Rounds = 4;  // an admission takes three
    Session* session = Session::FindCurrent();
    // The server reads first, so what it answers is read by the client in the same round, and the
    // client's reply by the server in the next. The server is tested each round because a message
    // may stop it.
    for (int round = 0; session && session->Server.IsActive() && round < Rounds; ++round) {
        session->Server.Messages.ReceiveLocal();
        session->Client.Messages.ReceiveLocal();
    }
}
AT_FRAME_POINT(AfterLateHooks, -100, ExchangeOnHost);

void ReceiveMessages() {
    Session* session = Session::FindCurrent();
    if (!session) return;
    session->Server.Messages.Receive();
    session->Client.Messages.Receive();
    ExchangeOnHost();
}
AT_FRAME_POINT(Begin, 25, ReceiveMessages);

void SendMessages() {
    Session* session = Session::FindCurrent();
    if (!session) return;
    session->Server.EndFrame();
    session->Client.EndFrame();
}
AT_FRAME_POINT(End, 0, SendMessages);

}  // namespace

// Registers itself as current right here, which Current relies on when it has just created the
// session.
Session::Session(Stage& stage) : stage_(stage) {
    *current = this;
    // The server is asked first, so a host spawns its scene objects and only a pure client hides
    // them.
    stage.OnSceneLoaded.Add([this](Scene&) {
        if (Server.IsActive()) Server.SpawnSceneObjects();
        else if (Client.IsActive()) Client.HideSceneObjects();
    });
    stage.OnSceneUnloading.Add([this](const Scene& scene) {
        // Only the unloading of the manager's own scene matters, and only while a half is active:
        // the manager would otherwise go down with the scene in the middle of a session.
        if (!Manager || Manager->Owner().GetScene() != &scene || !(Server.IsActive() || Client.IsActive())) return;
        stage_.Keep(Manager->Owner());
        hasKeptManager_ = true;
    });
}

Session::~Session() { *current = nullptr; }

Session* Session::FindCurrent() { return *current; }

Session& Session::Current() {
    if (!*current) Stage::Current().GetServices().Bind<Session>(std::make_unique<Session>(Stage::Current()));
    return **current;
}

void Session::ReleaseManager() {
    // The flag is cleared only once both halves are inactive, so a call made too early leaves it
    // set for a later one.
    if (Server.IsActive() || Client.IsActive() || !std::exchange(hasKeptManager_, false) || !Manager) return;
    stage_.MoveToScene(Manager->Owner(), stage_.ActiveScene());
}

NetworkAuthenticator* Session::Authenticator() const {
    return Manager ? Manager->Owner().Get<NetworkAuthenticator>() : nullptr;
}

// True only if there is a manager and the call returned normally: an exception skips the
// assignment after the comma.
bool Session::Tell(std::string_view hook, const std::function<void(NetworkManager&)>& call) const {
    NetworkManager* manager = Manager.Get();
    bool worked = false;
    if (manager) GuardHook(*manager, hook, [&] { call(*manager), worked = true; });
    return worked;
}

void Session::Tell(std::string_view hook, void (NetworkManager::*call)()) const {
    Tell(hook, [call](NetworkManager& manager) { (manager.*call)(); });
}

void Session::Tell(std::string_view hook, void (NetworkAuthenticator::*call)()) const {
    if (NetworkAuthenticator* authenticator = Authenticator())
        GuardHook(*authenticator, hook, [&] { (authenticator->*call)(); });
}

Replica* Session::Find(uint32_t id) const {
    const auto found = Spawned.find(id);
    return found == Spawned.end() ? nullptr : found->second;
}

// A sorted copy, so the caller can spawn or despawn while walking through it. Ids count upwards on
// the server, so this is also the order of spawning.
std::vector<uint32_t> Session::SpawnedIds() const {
    std::vector<uint32_t> ids;
    for (const auto& [id, replica] : Spawned) ids.push_back(id);
    std::ranges::sort(ids);
    return ids;
}

void Session::Despawn(Replica& replica) {
    // Makes a second call harmless: the id is no longer in the table, or it now leads to another
    // replica.
    if (Find(replica.Id) != &replica) return;
    if (replica.IsServer) Server.Withdraw(replica);
    // Withdraw has done this on a server, but a pure client gets its phase here. The hooks run
    // last, when Find no longer returns the replica.
    replica.Now = Replica::Phase::Withdrawn;
    Spawned.erase(replica.Id);
    replica.Stop();
}

// A scene object must outlive the session, so it is despawned and made plain. Any other is
// destroyed, and its identity's OnDestroy does the despawning.
void Session::Remove(Replica& replica) {
    if (!replica.IsFromScene) return DestroyNow(&replica.Object());
    Despawn(replica);
    replica.MakePlain();
}

SceneObject& Session::SleepingCopy(const SceneObject& original, const Vec3& position, const Quat& rotation) {
    if (!nursery_) nursery_ = stage_.CreateTemplate("Nursery");
    SceneObject& copy = stage_.Copy(original, nursery_.Get());
    copy.SetPositionAndRotation(position, rotation);
    return copy;
}

// The order matters: the copy is numbered while it still lies under the nursery, and only then
// moved to the scene where it will live.
Replica& Session::Make(const SceneObject& prefab, NetworkPlace* place, const Vec3& position, const Quat& rotation) {
    if (!Replica::Of(prefab)) throw std::invalid_argument(prefab.Name() + " has no NetworkIdentity on its root");
    // Only the root of a template is looked up by path. For a child, or a template without a path,
    // the bare name becomes the source.
    const std::string_view path = prefab.Parent() ? "" : Assets::TemplatePath(prefab);
    SceneObject& copy = SleepingCopy(prefab, position, rotation);
    Replica& replica = *Replica::Of(copy);
    replica.Template = prefab;
    replica.Bind(path.empty() ? prefab.Name() : std::string(path));
    stage_.MoveToScene(copy, place ? place->GetScene() : stage_.ActiveScene());
    return replica;
}

std::vector<Replica*> Session::SceneObjects() const {
    std::vector<Replica*> found;
    for (const NetworkIdentity* identity : stage_.FindAll<NetworkIdentity>(/*includeInactive=*/true)) {
        Replica& replica = *Replica::Of(identity);
        // An empty source marks an object that was never bound. One inside a place doesn't count
        // as part of a scene and is left alone.
        if (replica.Source.empty() && !NetworkPlace::Of(replica.Object())) {
            replica.IsFromScene = true;
            replica.Bind(PathInScene(replica.Object()));
        }
        // Spawned objects are passed over, so calling this after each scene load yields only the
        // new ones and those made plain again.
        if (replica.IsFromScene && replica.Now == Replica::Phase::Plain) found.push_back(&replica);
    }
    return found;
}

NetworkPlace& Session::MakePlace(uint32_t id, std::string name, const Vec3& origin) {
    // The name is copied here and moved away on the next line, so the root must be created first.
    SceneObject& root = stage_.Create(name);
    Scene& scene = stage_.CreateScene(std::move(name));
    ScenePhysics::GiveOwnWorld(scene, origin);
    stage_.MoveToScene(root, scene);
    root.SetPosition(origin);
    NetworkPlace& place = root.Add<NetworkPlace>();
    place.id_ = id;
    scene.GetServices().Bind<NetworkPlace>(Ref(place));
    return place;
}

// Zero stands for no place, so a real place must not be given that id.
uint32_t Session::IdOf(const NetworkPlace* place) { return place ? place->id_ : 0; }

// A missing component gives null, since objects can change while a message travels. An unknown
// function or a wrong direction can't come about that way and throws BadMessage.
const detail::RemoteMethod* MethodOf(const Replica& replica, const Invocation& invocation, bool onServer) {
    const NetworkComponent* component = replica.ComponentAt(invocation.Component);
    if (!component) return nullptr;
    const detail::RemoteMethod* method = Replica::StateOf(*component).FindMethod(invocation.Function);
    if (!method)
        throw BadMessage(fmt::format("{} has no method {:08X}", component->Type().Name, uint32_t(invocation.Function)));
    // Commands belong on the server and all other kinds on a client. A Call that arrives at the
    // server compares false with true, so it is logged and rejected.
    if ((method->What == detail::RemoteMethod::Kind::Command) == onServer) return method;
    if (onServer) Log::Error("RPC {} called on server.", method->Name);
    else Log::Error("Command {} called on client.", method->Name);
    throw BadMessage("a method was sent the wrong way");
}

}  // namespace engine::net
