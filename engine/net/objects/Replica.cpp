/*
 * Ties an object's networked components to the messages about it. Bind gives each component an
 * index, which then names it in state and in calls, so all peers must count alike. Write and Read
 * mirror each other: index, length, bytes, component by component. Flags pair the start hooks with
 * the stop hooks, even if authority is given before the client side has started. The identity owns
 * the record and passes its own destruction on to the Session.
 */
#include "engine/net/objects/Replica.h"

#include "engine/net/NetworkIdentity.h"
#include "engine/net/NetworkTransform.h"
#include "engine/net/motion/Mover.h"
#include "engine/net/objects/Session.h"
#include "engine/scene/Describe.h"

namespace engine {

// Its destruction hook is the first of its object, so the stop hooks come before the others.
COMPONENT(NetworkIdentity) { field.Order(-10000); }

NetworkIdentity::NetworkIdentity() : replica_(std::make_unique<net::Replica>(*this)) {}
NetworkIdentity::~NetworkIdentity() = default;

uint32_t NetworkIdentity::NetId() const { return replica_->Id; }

NetworkConnection* NetworkIdentity::OwnerConnection() const { return replica_->Owner.Get(); }

void NetworkIdentity::OnDestroy() {
    // A plain record is not on the network, either because it never was or because MakePlain has
    // taken it off, so the session has nothing to undo.
    if (replica_->Now != net::Replica::Phase::Plain) net::Session::Current().Despawn(*replica_);
}

namespace net {

namespace {

// Depth first, without those that belong to an identity further down.
std::vector<NetworkComponent*> ComponentsOf(const SceneObject& root) {
    std::vector<NetworkComponent*> found = root.GetAllInChildren<NetworkComponent>(/*includeInactive=*/true);
    std::erase_if(found, [&](const NetworkComponent* component) {
        // The nearest identity upwards decides. The root must carry one itself, or a component
        // with none above it would lead to a null pointer here.
        return &component->Owner().GetInParents<NetworkIdentity>(/*includeInactive=*/true)->Owner() != &root;
    });
    return found;
}

}  // namespace

Replica::Replica(NetworkIdentity& identity) : Identity(identity) {}
Replica::~Replica() = default;

Replica* Replica::Of(const NetworkIdentity* identity) { return identity ? identity->replica_.get() : nullptr; }
Replica* Replica::Of(const SceneObject& object) { return Of(object.Get<NetworkIdentity>()); }

SceneObject& Replica::Object() const { return Identity.Owner(); }

void Replica::Bind(std::string source) {
    Source = std::move(source);
    for (NetworkComponent* component : ComponentsOf(Object())) {
        // Tested before adding: with 256 entries the size exceeds 255 and the next one throws, so
        // indexes stay within 0 to 255 and fit their byte.
        if (components_.size() > UINT8_MAX) throw std::logic_error(Source + " has over 256 networked components");
        component->state_ = std::make_unique<ComponentState>(*component, Identity, static_cast<uint8_t>(components_.size()));
        components_.emplace_back(component);
    }
    if (NetworkTransform* transform = Object().Get<NetworkTransform>()) Motion = std::make_unique<Mover>(*transform, *this);
}

NetworkComponent* Replica::ComponentAt(size_t index) const {
    // Null stands both for an index out of range and for a component destroyed since Bind. Its
    // slot stays, so the later ones keep their numbers.
    return index < components_.size() ? components_[index].Get() : nullptr;
}

// Hooks

void Replica::RunHook(void (NetworkComponent::*hook)(), std::string_view name) const {
    for (const Ref<NetworkComponent>& entry : components_) {
        // Asked anew for each entry, as an earlier hook may have destroyed a later component.
        if (NetworkComponent* component = entry.Get()) GuardHook(*component, name, [&] { (component->*hook)(); });
    }
}

void Replica::SetAuthority(bool has) {
    HasAuthority = has;
    // Before the client start only HasAuthority is noted and the started flag stays false.
    // StartClient then calls again with that value, and the hook runs there. Repeating a value
    // runs nothing.
    if (!hasStartedClient_ || std::exchange(hasStartedAuthority_, has) == has) return;
    if (has) RunHook(&NetworkComponent::OnStartAuthority, "OnStartAuthority");
    else RunHook(&NetworkComponent::OnStopAuthority, "OnStopAuthority");
}

void Replica::StartClient() {
    // The flag is set last, so a call that comes too early doesn't use up the start.
    if (!IsShown() || !IsClient || std::exchange(hasStartedClient_, true)) return;
    RunHook(&NetworkComponent::OnStartClient, "OnStartClient");
    SetAuthority(HasAuthority);
    if (IsLocalPlayer) RunHook(&NetworkComponent::OnStartLocalPlayer, "OnStartLocalPlayer");
}

// Undoes StartClient in reverse. Each flag falls before its hooks run, so a second call, even from
// within a hook, repeats nothing.
void Replica::StopClient() {
    if (std::exchange(hasStartedAuthority_, false)) RunHook(&NetworkComponent::OnStopAuthority, "OnStopAuthority");
    if (std::exchange(hasStartedClient_, false)) RunHook(&NetworkComponent::OnStopClient, "OnStopClient");
}

void Replica::Stop() {
    StopClient();
    if (IsServer) RunHook(&NetworkComponent::OnStopServer, "OnStopServer");
}

// Stop has to come before this, as it needs IsServer to choose its hooks. Source, IsFromScene and
// the numbering remain, so SceneObjects can offer the object again without a second Bind.
void Replica::MakePlain() {
    Now = Phase::Plain;
    Id = Place = 0;
    IsServer = IsClient = HasAuthority = IsLocalPlayer = false;
    Owner = nullptr;
    ForgetChanges();
}

// State

void Replica::WriteAll(NetWriter& out, Reader reader) const { Write(out, reader, /*onlyChanges=*/false); }
void Replica::WriteChanges(NetWriter& out, Reader reader) const { Write(out, reader, /*onlyChanges=*/true); }

void Replica::Write(NetWriter& out, Reader reader, bool onlyChanges) const {
    NetWriter part;
    for (const Ref<NetworkComponent>& component : components_) {
        if (!component) continue;
        const ComponentState& state = StateOf(*component);
        // Other skips components for owners only, NewOwner skips all but those, and Owner skips
        // none.
        if (reader == (state.IsForOwnerOnly() ? Reader::Other : Reader::NewOwner)) continue;
        part.Clear();
        if (!onlyChanges) state.WriteAll(part);
        else if (state.HasChanged()) state.WriteChanges(part);
        // A component with nothing to say takes no bytes at all, so an empty result means that
        // there is nothing to send.
        if (part.Size() == 0) continue;
        out.Write(state.Index);
        out.WriteSized(part.View());
    }
}

void Replica::Read(ByteView state, void (ComponentState::*read)(NetReader&, DueHooks&), DueHooks& due) const {
    for (NetReader in(state); in.Remaining() > 0;) {
        const NetworkComponent* component = ComponentAt(in.Read<uint8_t>());
        // The part is taken out before the component is tested, so the bytes of a missing one are
        // passed over and the next index is read from the right place.
        NetReader part(in.ReadSized(), NetReader::Source::Server);
        if (!component) continue;  // this client has destroyed it
        (StateOf(*component).*read)(part, due);
        // Reading less than the part holds means that the two peers disagree about the component's
        // layout.
        part.ExpectEnd();
    }
}

void Replica::ForgetChanges() const {
    for (const Ref<NetworkComponent>& component : components_) {
        if (component) StateOf(*component).ForgetChanges();
    }
}

void Replica::CompareWithOriginal(DueHooks& due) const {
    const std::vector<NetworkComponent*> originals = Template ? ComponentsOf(*Template) : std::vector<NetworkComponent*>();
    for (const Ref<NetworkComponent>& component : components_) {
        if (!component) continue;
        ComponentState& state = StateOf(*component);
        // Without authority this client was not sent the state of such a component, so there is
        // nothing to compare.
        if (state.IsForOwnerOnly() && !HasAuthority) continue;
        // The original is matched by index, which holds only while the types agree. Otherwise, or
        // without a template as for scene objects, the type's default takes its place.
        const bool hasOriginal = state.Index < originals.size() && &originals[state.Index]->Type() == &component->Type();
        const auto* original =
            hasOriginal ? originals[state.Index] : static_cast<const Component*>(component->Type().Default());
        state.CompareWith(static_cast<const NetworkComponent&>(*original), due);
    }
}

}  // namespace net

}  // namespace engine
