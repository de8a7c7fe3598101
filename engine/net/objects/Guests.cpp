// The server's life, its clients, and the scenes and places that they are in.
#include "engine/net/NetworkIdentity.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/motion/Motion.h"
#include "engine/net/objects/Session.h"
#include "engine/scene/Scenes.h"

namespace engine::net {

// An opened connection is not yet a guest. It becomes one in Welcome, after it has been admitted,
// either at once or through the authenticator's ServerAccept.
ObjectServer::ObjectServer(Session& session) : session_(session) {
    Messages.OnOpened.Add([this](NetworkConnection& client) {
        if (NetworkAuthenticator* authenticator = session_.Authenticator()) authenticator->OnServerAuthenticate(client);
        else Messages.Admit(client);
    });
    Messages.OnAdmitted.Add([this](NetworkConnection& client) { Welcome(client); });
    Messages.OnClosed.Add([this](NetworkConnection& client) { Farewell(client); });
    Messages.Handle<ReadyMessage>(nullptr, [this](NetworkConnection& sender, const ReadyMessage& ready) {
        if (ready.SceneNumber != scene_.Number) return;  // the scene has changed again since
        // HasLoaded stays set even if MakeReady turns back because the server itself is still
        // loading. FinishSceneChange calls MakeReady again later, and the flag then lets the guest
        // through.
        guests_.at(sender.Id()).HasLoaded = true;
        MakeReady(sender.Id());
    });
    Messages.Handle<CommandMessage>(nullptr, [this](auto& sender, const auto& command) { RunCommand(sender, command.What); });
    Messages.Handle<MotionMessage>(nullptr,
                                   [this](auto& sender, const auto& motion) { TakeMotion(sender, motion.Samples.View); });
}

bool ObjectServer::Start(const ListenOptions& options) {
    if (!Messages.Listen(options)) return false;
    // The flag and the audience of unplaced objects, number 0, are in place before the hooks,
    // which may already spawn objects or make places.
    isActive_ = true;
    audiences_[0];
    session_.Tell("OnStartServer", &NetworkAuthenticator::OnStartServer);
    session_.Tell("OnStartServer", &NetworkManager::OnStartServer);
    SpawnSceneObjects();
    return true;
}

void ObjectServer::Stop() {
    // A hook may call Stop again while objects are being removed. isStopping_ turns that call
    // away.
    if (!isActive_ || std::exchange(isStopping_, true)) return;
    Messages.Stop();
    // Destruction hooks may spawn further objects, such as what a player drops.
    for (int round = 0; round < 10 && !session_.Spawned.empty(); ++round) {
        // The ids are looked up one by one, since the hooks of one removal may take other objects
        // with it. The ten rounds bound the loop if hooks keep spawning.
        for (const uint32_t id : session_.SpawnedIds()) {
            if (Replica* replica = session_.Find(id)) session_.Remove(*replica);
        }
    }
    // The map is emptied before the scenes are unloaded, so that code run by an unload finds no
    // audience here.
    for (const auto& [id, audience] : std::exchange(audiences_, {})) {
        if (audience.Place) Stage::Current().UnloadScene(audience.Place->GetScene());
    }
    session_.Client.Messages.Stop();
    guests_.clear();
    changed_.clear();
    // A load still under way must not finish on a stopped server. If scene 3 was loading, its
    // callback holds 3, meets 4 and does nothing.
    scene_ = {.Number = scene_.Number + 1};
    isActive_ = isStopping_ = isLoading_ = false;
    session_.Tell("OnStopServer", &NetworkAuthenticator::OnStopServer);
    session_.Tell("OnStopServer", &NetworkManager::OnStopServer);
    session_.ReleaseManager();
}

// Guests. Any hook may end a guest, a place or the server, so they are looked up anew after each.

ObjectServer::Guest* ObjectServer::GuestOf(const NetworkConnection* client) {
    // A null client, an unknown id and an entry that belongs to another connection all give
    // nullptr, so callers can use this to ask whether a client is still a guest.
    const auto found = client ? guests_.find(client->Id()) : guests_.end();
    return found != guests_.end() && found->second.Connection == client ? &found->second : nullptr;
}

Replica* ObjectServer::PlayerOf(const NetworkConnection& client) const {
    const auto found = guests_.find(client.Id());
    Replica* player = found == guests_.end() ? nullptr : Replica::Of(found->second.Player.Get());
    return player && player->Now != Replica::Phase::Withdrawn ? player : nullptr;
}

void ObjectServer::Welcome(NetworkConnection& client) {
    // The entry must exist before the hook runs, since the hook may look the guest up. The Ref
    // below tells whether the connection has outlived the hook.
    guests_[client.Id()] = {&client};
    client.Send(scene_);
    const Ref<NetworkConnection> welcomed = client;
    const bool worked = session_.Tell("OnServerConnect", [&](NetworkManager& manager) { manager.OnServerConnect(client); });
    if (!worked && welcomed) client.Close("the server has failed to take it in");
}

void ObjectServer::MakeReady(int guestId) {
    const auto found = guests_.find(guestId);
    // Both the client and the server must have loaded, in either order, and whichever is last gets
    // past this line. The exchange stands at the end so that IsReady is set only when the other
    // tests have passed.
    if (found == guests_.end() || isLoading_ || !found->second.HasLoaded || std::exchange(found->second.IsReady, true)) return;
    const Ref<NetworkConnection> client = found->second.Connection;
    const auto addPlayer = [&](NetworkManager& manager) { manager.OnServerAddPlayer(*client); };
    // A player that has outlived a scene change is kept, and the hook is not asked for a second
    // one.
    if (!PlayerOf(*client) && !session_.Tell("OnServerAddPlayer", addPlayer) && client) client->Close("it has got no player");
    if (Guest* guest = GuestOf(client.Get())) Watch(*guest);
}

void ObjectServer::Farewell(NetworkConnection& client) {
    // The hook comes first, while the guest still has its player and its place. Unwatch must come
    // before the erase, because audiences hold pointers to the entries of guests_. Each step asks
    // GuestOf again, as the one before may have removed the guest.
    if (!GuestOf(&client)) return;
    session_.Tell("OnServerDisconnect", [&](NetworkManager& manager) { manager.OnServerDisconnect(client); });
    if (Guest* guest = GuestOf(&client)) LeavePlace(*guest);
    DestroyOwned(client, 0);
    if (Guest* guest = GuestOf(&client)) Unwatch(*guest, 0);
    if (GuestOf(&client)) guests_.erase(client.Id());
}

void ObjectServer::DestroyOwned(const NetworkConnection& owner, uint32_t place) {
    const auto audience = audiences_.find(place);
    if (audience == audiences_.end()) return;
    // The loop runs over a copy, so that the audience's own map may change while objects are
    // destroyed.
    for (const auto& [id, replica] : std::map(audience->second.Objects)) {
        if (replica->Owner != &owner) continue;
        if (replica->IsFromScene) SetOwner(*replica, nullptr);  // nobody could make it again
        else Destroy(*replica);
    }
}

// Sight

bool ObjectServer::Sees(const Guest& guest, const Replica& replica) {
    // A guest in place 7 sees shown objects of place 7 once SeesPlace is set, and none of place 8.
    // Objects without a place depend on SeesUnplaced alone.
    return replica.IsShown() && (replica.Place == 0 ? guest.SeesUnplaced : guest.SeesPlace && guest.Place == replica.Place);
}

// Shows a guest all that it should see and does not yet.
void ObjectServer::Watch(Guest& guest) {
    if (!guest.IsReady) return;
    std::vector<Replica*> shown;
    const auto join = [&](Audience& audience) {
        audience.Guests.push_back(&guest);
        for (const auto& [id, replica] : audience.Objects) shown.push_back(replica);
    };
    // The exchanges make repeated calls harmless: an audience is joined once, and only its objects
    // are added to the list.
    if (!std::exchange(guest.SeesUnplaced, true)) join(audiences_[0]);
    if (guest.Place != 0 && !std::exchange(guest.SeesPlace, true)) {
        Audience& audience = audiences_.at(guest.Place);
        // The message must go out before Show, because the client puts arriving objects into the
        // place that this message makes. A host's client shares the server's scene and needs no
        // copy.
        if (!guest.Connection->IsLocal())
            guest.Connection->Send(EnterPlaceMessage{audience.Place->Name(), audience.Place->Origin()});
        join(audience);
    }
    if (!shown.empty()) Show(guest, shown);
}

void ObjectServer::Unwatch(Guest& guest, uint32_t place) {
    // Place 0 picks the flag for unplaced objects, any other number the flag for the guest's
    // place. If the flag was already down, the guest is in no list and nothing is left to do.
    if (!std::exchange(place == 0 ? guest.SeesUnplaced : guest.SeesPlace, false)) return;
    Audience& audience = audiences_.at(place);
    std::erase(audience.Guests, &guest);
    // A remote client clears its own objects when it is told to leave or loses its connection. On
    // a host the objects are shared, so they are only hidden from the client's side.
    if (!guest.Connection->IsLocal()) return;
    for (const auto& [id, replica] : std::map(audience.Objects)) session_.Client.HideOnHost(*replica);
}

void ObjectServer::LeavePlace(Guest& guest) {
    if (guest.Place == 0) return;
    DestroyOwned(*guest.Connection, guest.Place);
    // This has to be asked before Unwatch, which clears SeesPlace. The exchange below sets the
    // guest's place to 0 and hands the old number on.
    if (guest.SeesPlace && !guest.Connection->IsLocal()) guest.Connection->Send(LeavePlaceMessage());
    Unwatch(guest, std::exchange(guest.Place, 0));
}

// Places

NetworkPlace& ObjectServer::CreatePlace(std::string name, const Vec3& origin) {
    NetworkPlace& place = session_.MakePlace(++lastId_, std::move(name), origin);
    // At 60 frames a second, each frame sends the motion of a third of the places.
    const double phase = static_cast<double>(audiences_.size() % 3) / 3;
    // The phase was taken before this entry is added. With only the unplaced audience the size is
    // 1 and the first place starts a third of an interval later, the next one two thirds, and the
    // one after that at 0.
    if (isActive_) audiences_[lastId_] = {.Place = place, .NextMotion = audiences_[0].NextMotion + phase * MotionInterval};
    return place;
}

void ObjectServer::EndPlace(NetworkPlace& place) {
    // The id is read first, since the place may go with its scene. The audience is erased last,
    // because LeavePlace still reaches it through Unwatch.
    const uint32_t id = Session::IdOf(&place);
    Stage::Current().UnloadScene(place.GetScene());
    if (!audiences_.contains(id)) return;
    for (const auto& [objectId, replica] : std::map(audiences_[id].Objects)) Destroy(*replica);
    for (auto& [guestId, guest] : guests_) {
        if (guest.Place == id) LeavePlace(guest);
    }
    audiences_.erase(id);
}

// Scenes

void ObjectServer::ChangeScene(std::string_view name) {
    const std::shared_ptr<SceneChange> change = Scenes::Load(name);
    // A scene that cannot be loaded leaves the guests and the current scene as they were.
    if (!change) return;
    isLoading_ = true;
    scene_ = {std::string(name), scene_.Number + 1};
    for (auto& [id, audience] : audiences_) audience.Guests.clear();
    for (auto& [id, guest] : guests_) {
        // Only the connection and the player are carried over. The rest falls back to its initial
        // values, so the guest has to report the new scene as loaded before it sees anything.
        guest = {guest.Connection, guest.Player};
        guest.Connection->Send(scene_);
    }
    // If change 6 starts while 5 is still loading, the callback of 5 finds number 6 and leaves the
    // rest to the later one.
    change->OnDone.Add([this, number = scene_.Number] {
        if (number == scene_.Number) FinishSceneChange();
    });
}

void ObjectServer::FinishSceneChange() {
    isLoading_ = false;
    // Places whose component has gone lose their audience. Entry 0 has no place at any time and
    // must stay.
    std::erase_if(audiences_, [](const auto& entry) { return entry.first != 0 && !entry.second.Place; });
    std::vector<int> waiting;
    for (auto& [id, guest] : guests_) {
        if (!audiences_.contains(guest.Place)) guest.Place = 0;
        // The ids are gathered first, since the hooks below may add or remove guests. MakeReady
        // passes over those that have gone or have not loaded yet.
        waiting.push_back(id);
    }
    session_.Tell("OnServerSceneChanged", &NetworkManager::OnServerSceneChanged);
    // A host's client loads no scene of its own, so its hook is called from here.
    if (session_.Client.IsActive()) session_.Tell("OnClientSceneChanged", &NetworkManager::OnClientSceneChanged);
    for (const int id : waiting) MakeReady(id);
}

void ObjectServer::SpawnSceneObjects() {
    for (Replica* replica : session_.SceneObjects()) {
        // The tests are made anew for each object, because the hooks of an earlier spawn may stop
        // the server, put an object to sleep or spawn it themselves.
        if (isActive_ && replica->Object().IsActiveInHierarchy() && replica->Now == Replica::Phase::Plain)
            Spawn(*replica, nullptr);
    }
}

}  // namespace engine::net
