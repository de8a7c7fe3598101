// What the server tells its clients about objects, and what it takes from them.
#include "engine/base/Guarded.h"
#include "engine/base/Uptime.h"
#include "engine/net/NetworkIdentity.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/motion/Mover.h"
#include "engine/net/objects/Session.h"

namespace engine::net {

using Phase = Replica::Phase;
using Reader = Replica::Reader;

namespace {

// An owner's record also holds the state of the components meant for owners only, so two clients
// can get different bytes for one object. Whether it is the player doesn't change the state, only
// a mark.
Bytes SpawnRecordOf(const Replica& replica, bool isOwner, bool isPlayer) {
    NetWriter state, out;
    replica.WriteAll(state, isOwner ? Reader::Owner : Reader::Other);
    const SceneObject& object = replica.Object();
    // Where a Mover exists, its newest pose goes out with its epoch, so both come from the same
    // source. Without one, the object's own transform and epoch 0 are sent.
    const Pose pose = replica.Motion ? replica.Motion->Newest() : Pose{object.Position(), object.Rotation()};
    out.Write(SpawnRecord{.Object = replica.Id,
                          .Is = {replica.IsFromScene, replica.Place != 0, isOwner, isPlayer},
                          .Source = replica.Source,
                          .Position = pose.Position,
                          .Rotation = pose.Rotation,
                          .Size = {object.LocalScale()},
                          .MotionEpoch = replica.Motion ? replica.Motion->Epoch() : uint8_t{0},
                          .State = {state.View()}});
    return out.Take();
}

}  // namespace

// The start hooks run before a client hears of the object, so whatever they change is already in
// the spawn record. The place and the phase are tested again after the hooks, as those can end
// either.
void ObjectServer::Spawn(Replica& replica, NetworkConnection* owner) {
    SceneObject& object = replica.Object();
    object.SetActive(true);
    const uint32_t place = Session::IdOf(NetworkPlace::Of(object));
    // Its place has just ended, or its owner has just left.
    if (!audiences_.contains(place) || (owner && !GuestOf(owner))) return engine::Destroy(&object);
    // SetActive above changes only the object's own flag, so an inactive parent still stops the
    // spawn here, before an id is used up.
    if (!object.IsActiveInHierarchy()) return Log::Error("{} is not spawned: it lies below an inactive object", object.Name());
    // An object outside all places (place 0) can belong to a guest of any place. With the object
    // in place 5 and the owner in place 3, it is spawned with no owner.
    if (owner && place != 0 && GuestOf(owner)->Place != place) {
        Log::Error("{} is spawned without its owner, who is not in its place", object.Name());
        owner = nullptr;
    }

    replica.Id = ++lastId_;
    replica.Place = place;
    replica.Owner = owner;
    replica.IsServer = true;
    replica.Now = Phase::Starting;
    // It must be in the table before the hooks run: Despawn ignores a replica that Find doesn't
    // return, so a hook that destroys its object would otherwise be missed.
    session_.Spawned[replica.Id] = &replica;
    if (replica.Motion) replica.Motion->Start(0);
    replica.RunHook(&NetworkComponent::OnStartServer, "OnStartServer");
    // A hook has despawned or withdrawn it, and nobody was told of it, so there is nothing to take
    // back.
    if (replica.Now != Phase::Starting) return;
    if (!audiences_.contains(place)) return Destroy(replica);

    replica.Now = Phase::Shown;
    // The test above must come first: operator[] would quietly make a new audience for a place
    // that has ended.
    Audience& audience = audiences_[place];
    audience.Objects[replica.Id] = &replica;
    // A host comes last: its hooks may call, spawn and destroy at once.
    Replica* const shown = &replica;
    const Guest* host = nullptr;
    for (const Guest* guest : audience.Guests) {
        if (guest->Connection->IsLocal()) host = guest;
        else Show(*guest, {&shown, 1});
    }
    // These calls wait until the remote guests have the spawn record, as they name an object those
    // guests must know first. The phase is Shown by now, so Call sends them and doesn't store them
    // again. They also go ahead of any call that the host's hooks make.
    for (const auto& call : std::exchange(replica.EarlyCalls, {})) call();
    if (host) Show(*host, {&shown, 1});
}

// A remote guest gets all the records in one message, while a host is handed the replicas
// themselves, since both of its halves work on the same objects.
void ObjectServer::Show(const Guest& guest, std::span<Replica* const> replicas) {
    const Replica* player = Replica::Of(guest.Player.Get());
    if (guest.Connection->IsLocal()) return session_.Client.ShowOnHost(replicas, player);
    NetWriter records;
    for (const Replica* replica : replicas) {
        // Each record is finished in a buffer of its own before a byte reaches the message, so an
        // exception while building one leaves no half record among the others.
        RunGuarded(replica->Source,
                   [&] { records.WriteBytes(SpawnRecordOf(*replica, replica->Owner == guest.Connection, replica == player)); });
    }
    guest.Connection->Send(SpawnMessage{{records.View()}});
}

void ObjectServer::AddPlayer(NetworkConnection& client, Replica& replica) {
    // The hooks that Spawn runs can end the connection. This reference notices it, and the guest
    // is looked up again at the end for the same reason.
    const Ref<NetworkConnection> connection = client;
    const uint32_t place = Session::IdOf(NetworkPlace::Of(replica.Object()));
    // If the guest or the place is gone, nothing is changed here, and Spawn destroys the new
    // object by its own test.
    if (Guest* guest = GuestOf(&client); guest && audiences_.contains(place)) {
        if (Replica* earlier = PlayerOf(client)) Destroy(*earlier);
        if (guest->Place != place) LeavePlace(*guest);
        // Place and player must be set before Spawn. With the old place still here, Spawn would
        // find the owner elsewhere and drop it, and without the player, Show would not mark the
        // record as the client's own player.
        guest->Place = place;
        guest->Player = replica.Identity;
    }
    Spawn(replica, &client);
    if (Guest* guest = GuestOf(connection.Get())) Watch(*guest);
}

// An owner that is null or no longer a guest leaves the object without one. Objects in place 0 can
// go to any guest, others only to a guest of the same place.
void ObjectServer::SetOwner(Replica& replica, NetworkConnection* owner) {
    if (replica.Owner == owner) return;
    if (replica.Owner && PlayerOf(*replica.Owner) == &replica)
        return Log::Error("{}: a player keeps its owner", replica.Source);
    const Guest* guest = GuestOf(owner);
    if (guest && replica.Place != 0 && guest->Place != replica.Place)
        return Log::Error("{} can't be given to a client in another place", replica.Source);
    // The two are initialized from left to right, so former takes the old owner and next then
    // reads the new one.
    const Ref<NetworkConnection> former = std::exchange(replica.Owner, guest ? owner : nullptr), next = replica.Owner;
    // A host comes last again.
    const bool isFormerHost = former && former->IsLocal();
    // If the host loses the object to client B, B is told first. Otherwise the former owner is
    // told first, which also leaves a host that gains it for last.
    TellOwnership((isFormerHost ? next : former).Get(), replica);
    TellOwnership((isFormerHost ? former : next).Get(), replica);
}

// Serves the loser and the winner alike, because the new owner is already stored and the answer
// follows from it. A client that doesn't see the object is told nothing now: the spawn record
// carries the ownership once it does.
void ObjectServer::TellOwnership(NetworkConnection* client, Replica& replica) {
    const Guest* guest = GuestOf(client);
    if (!guest || !Sees(*guest, replica)) return;
    const bool owns = replica.Owner == client;
    if (client->IsLocal()) return replica.SetAuthority(owns);
    NetWriter state;
    // The new owner already has the state that everyone gets, so only the owner's components are
    // sent. A former owner gets an empty state.
    if (owns) replica.WriteAll(state, Reader::NewOwner);
    client->Send(OwnerMessage{replica.Id, owns, {state.View()}});
}

// Clients hear of the end at once, while the stop hooks follow when the identity's OnDestroy
// reaches Despawn. That calls Withdraw a second time, which then does nothing.
void ObjectServer::Destroy(Replica& replica) {
    Withdraw(replica);
    engine::Destroy(&replica.Object());
}

void ObjectServer::Withdraw(Replica& replica) {
    const auto audience = audiences_.find(replica.Place);
    // The phase becomes Withdrawn in any case, but only a replica that was Shown needs a message.
    // One still Starting is unknown to clients, and a second call finds Withdrawn and returns.
    if (std::exchange(replica.Now, Phase::Withdrawn) != Phase::Shown || audience == audiences_.end()) return;
    audience->second.Objects.erase(replica.Id);
    const Bytes message = Pack(DestroyMessage{replica.Id});
    for (const Guest* guest : audience->second.Guests) {
        if (!guest->Connection->IsLocal()) guest->Connection->SendPacked(message);
    }
}

// Calls and commands

void ObjectServer::Call(Replica& replica, detail::RemoteMethod::Kind kind, NetworkConnection* client, Bytes message) {
    using Kind = detail::RemoteMethod::Kind;
    // Spawn replays these in the order they were made, once the object is shown.
    if (replica.Now == Phase::Starting) {
        replica.EarlyCalls.push_back([=, this, &replica] { Call(replica, kind, client, message); });
    } else if (kind == Kind::CallToOne) {
        // Without a client named, the call goes to the owner. It is dropped if there is none or if
        // that guest doesn't see the object.
        const Guest* guest = GuestOf(client ? client : replica.Owner.Get());
        if (guest && Sees(*guest, replica)) guest->Connection->SendPacked(message);
    } else {
        for (const Guest* guest : audiences_.at(replica.Place).Guests) {
            // Kind::Call reaches the owner too; any other kind that gets here leaves the owner
            // out.
            if (kind == Kind::Call || replica.Owner != guest->Connection) guest->Connection->SendPacked(message);
        }
    }
}

// Finds an object only if the sender of the current message sees it, so an id alone gives a client
// no access to objects elsewhere. Without a sender, sight isn't tested.
Replica* ObjectServer::FindForSender(uint32_t id) const {
    Replica* replica = isActive_ ? session_.Find(id) : nullptr;
    if (!replica || replica->Now == Phase::Withdrawn) return nullptr;
    if (!Messages.Sender()) return replica;
    const auto guest = guests_.find(Messages.Sender()->Id());
    return guest != guests_.end() && Sees(guest->second, *replica) ? replica : nullptr;
}

// An honest client's command may cross the news that its object is gone or another's, so such a one is only dropped.
void ObjectServer::RunCommand(NetworkConnection& sender, const Invocation& command) {
    const Replica* replica = FindForSender(command.Object);
    if (!replica || replica->Owner != &sender) return;
    NetReader arguments(command.Arguments.View);
    // MethodOf returns null if the component is gone, which drops the command, but throws if the
    // function is unknown or is no command.
    if (const auto* method = MethodOf(*replica, command, /*onServer=*/true))
        method->Run(*replica->ComponentAt(command.Component), arguments);
}

// Motion

void ObjectServer::TakeMotion(NetworkConnection& sender, ByteView samples) {
    for (NetReader in(samples); in.Remaining() > 0;) {
        const MotionSample sample = ReadSample(in, Uptime());
        // The sample has been read in full by now, so one for a lost or foreign object is skipped
        // and the next still starts at the right byte.
        const Replica* replica = FindForSender(sample.Object);
        if (replica && replica->Owner == &sender && replica->Motion) replica->Motion->TakeFromOwner(sample);
    }
}

// Goes out at once and doesn't wait for the place's next motion time. A null onlyTo means every
// guest in the place.
void ObjectServer::SendJump(const Replica& replica, const MotionSample& sample, NetworkConnection* onlyTo) {
    if (!replica.IsShown()) return;
    MotionBatch batch;
    batch.Add(sample);
    for (const Guest* guest : audiences_.at(replica.Place).Guests) {
        if (!onlyTo || onlyTo == guest->Connection) batch.SendTo(*guest->Connection);
    }
}

// The batch is filled once per place and sent to each guest there, so asking the movers for news
// doesn't grow with the number of guests.
void ObjectServer::SendMotion(const Audience& audience) {
    MotionBatch batch;
    for (const auto& [id, replica] : audience.Objects) {
        if (replica->Motion) replica->Motion->AddNews(batch);
    }
    for (const Guest* guest : audience.Guests) batch.SendTo(*guest->Connection);
}

// The end of a frame

void ObjectServer::SendChanges(const Replica& replica) {
    const auto messageFor = [&](Reader reader) {
        NetWriter changes;
        replica.WriteChanges(changes, reader);
        return changes.Size() > 0 ? Pack(StateMessage{replica.Id, {changes.View()}}) : Bytes();
    };
    // Owner and others need separate messages. If only an owner's component has changed, forOthers
    // stays empty and the other guests are sent nothing.
    const Bytes forOthers = messageFor(Reader::Other), forOwner = replica.Owner ? messageFor(Reader::Owner) : Bytes();
    for (const Guest* guest : audiences_.at(replica.Place).Guests) {
        const Bytes& message = replica.Owner == guest->Connection ? forOwner : forOthers;
        if (!message.empty() && !guest->Connection->IsLocal()) guest->Connection->SendPacked(message);
    }
}

void ObjectServer::EndFrame() {
    // An object may be noted several times in a frame. Sorting brings equal ids together for
    // unique, so 7, 3, 7 becomes 3, 7 and each object is sent once.
    std::ranges::sort(changed_);
    changed_.erase(std::unique(changed_.begin(), changed_.end()), changed_.end());
    for (const uint32_t id : changed_) {
        const Replica* replica = session_.Find(id);
        // An id can outlast its object within the frame, and a withdrawn object has no audience to
        // tell.
        if (!replica || !replica->IsShown()) continue;
        RunGuarded(replica->Source, [&] { SendChanges(*replica); });
        // Must follow the sending, since both messages are built from these marks.
        replica->ForgetChanges();
    }
    changed_.clear();
    for (auto& [place, audience] : audiences_) {
        // Each place keeps its own next time, so places need not send their motion in the same
        // frame.
        if (IsMotionDue(audience.NextMotion, Uptime())) SendMotion(audience);
    }
    Messages.Flush();
}

}  // namespace engine::net
