/*
 * Carries the synchronised variables and collections of one component from the server to its
 * copies. A variable that is set reports through its mark to NoteVariable, which sets its bit, and
 * a collection records its changes as bytes; WriteChanges sends both until ForgetChanges clears
 * them. WriteAll and ReadAll carry the whole state instead. The readers store variables at once
 * but put the hooks into a list for the caller to run afterwards. Both ends must derive the same
 * layout, as bits and order are all that names a variable.
 */
#include "engine/net/objects/ComponentState.h"

#include "engine/base/Log.h"
#include "engine/net/NetworkIdentity.h"
#include "engine/net/Networked.h"
#include "engine/net/objects/Session.h"

namespace engine {

namespace net {

// What a type of component and its bases have declared, bases first.
struct Layout {
    std::vector<const detail::NetworkClass*> Classes;
    std::vector<const detail::Variable*> Variables;  // by bit
    std::unordered_map<int32_t, const detail::RemoteMethod*> Methods;
    bool IsForOwnerOnly = false;
};

namespace {

std::vector<const detail::NetworkClass*>& DeclaredClasses() {
    // Being local, the list is built by the first call, so classes can register while other
    // globals are still being set up.
    static std::vector<const detail::NetworkClass*> classes;
    return classes;
}

Layout MakeLayout(const NetworkComponent& component) {
    Layout layout;
    std::ranges::copy_if(DeclaredClasses(), std::back_inserter(layout.Classes),
                         [&](const detail::NetworkClass* declared) { return declared->IsBaseOf(component); });
    // A class that adds state is larger than its bases, and the order of the others does not matter.
    std::ranges::sort(layout.Classes, {}, &detail::NetworkClass::Size);
    for (const detail::NetworkClass* declared : layout.Classes) {
        layout.IsForOwnerOnly |= declared->IsForOwnerOnly;
        for (const auto& variable : declared->Variables) layout.Variables.push_back(variable.get());
        for (const detail::RemoteMethod* method : declared->Methods) {
            // Methods are looked up by hash alone, so two with the same one could not be told
            // apart, even if they come from different classes of the chain.
            if (!layout.Methods.emplace(method->Hash, method).second)
                throw std::logic_error(fmt::format("{}.{} has another method's hash", declared->WireName, method->Name));
        }
    }
    // The change mask is a uint64_t; 64 variables use bits 0 to 63.
    if (layout.Variables.size() > 64) throw std::logic_error(fmt::format("{} has over 64 variables", component.Type().Name));
    return layout;
}

const Layout& LayoutOf(const NetworkComponent& component) {
    static std::unordered_map<const TypeInfo*, Layout> layouts;
    const auto found = layouts.find(&component.Type());
    // The layout is made before the map gets its entry, so a throw leaves no empty one behind.
    // References into the map stay valid as it grows.
    return found != layouts.end() ? found->second : layouts[&component.Type()] = MakeLayout(component);
}

}  // namespace

ComponentState::ComponentState(NetworkComponent& component, NetworkIdentity& identity, uint8_t index)
    : Index(index), component_(component), identity_(identity), layout_(LayoutOf(component)) {
    uint8_t bit = 0;
    // Gives each variable the way back to this state and its bit, which is its place in
    // layout_.Variables.
    for (const detail::Variable* variable : layout_.Variables) variable->Mark(component) = {this, bit++};
    for (const detail::NetworkClass* declared : layout_.Classes) {
        for (const auto& collectionOf : declared->Collections)
            collections_.emplace_back(&collectionOf(component))->state_ = this;
    }
}

Replica* ComponentState::GetReplica() const { return Replica::Of(identity_.Get()); }

bool ComponentState::IsForOwnerOnly() const { return layout_.IsForOwnerOnly; }

const detail::RemoteMethod* ComponentState::FindMethod(int32_t hash) const {
    const auto found = layout_.Methods.find(hash);
    return found == layout_.Methods.end() ? nullptr : found->second;
}

void ComponentState::NoteVariable(detail::SyncMark& mark, const void* oldValue) {
    const Replica* replica = GetReplica();
    if (!replica || !replica->IsServer) return;
    // What is set before anybody has seen the object is part of its first state.
    if (replica->IsShown()) {
        changed_ |= uint64_t{1} << mark.Bit;
        NoteChange();
    }
    // A host reads no message from itself, so its hook runs right here, unless the state is meant
    // for an owner and that is somebody else.
    if (replica->IsClient && (replica->HasAuthority || !IsForOwnerOnly())) RunHook(*layout_.Variables[mark.Bit], oldValue);
}

void ComponentState::NoteChange() {
    // The server is told once, however many changes follow, until ForgetChanges resets the flag.
    if (!std::exchange(hasChanged_, true)) Session::Current().Server.NoteChange(*GetReplica());
}

void ComponentState::ForgetChanges() {
    changed_ = 0;
    hasChanged_ = false;
    for (SyncCollection* collection : collections_) collection->changes_.Clear();
}

void ComponentState::WriteAll(NetWriter& out) const {
    for (const SyncCollection* collection : collections_) {
        // The full contents already include changes still waiting to be sent, so their size in
        // bytes goes along for the reader to skip them later.
        out.WriteVarint(collection->changes_.Size());
        collection->WriteAll(out);
    }
    for (const detail::Variable* variable : layout_.Variables) variable->Write(component_, out);
}

void ComponentState::ReadAll(NetReader& in, DueHooks& due) {
    for (SyncCollection* collection : collections_) {
        collection->known_ = in.ReadVarint();
        collection->ReadAll(in);
        due.push_back([component = Ref(component_), collection] {
            if (component) collection->ReportReset();
        });
    }
    // The hooks wait, so that the first to run already finds all of this component's variables up
    // to date.
    for (const detail::Variable* variable : layout_.Variables) Defer(*variable, variable->Read(component_, in), due);
}

// Each class that has variables repeats the whole mask before its own.
void ComponentState::WriteChanges(NetWriter& out) const {
    for (const SyncCollection* collection : collections_) out.WriteSized(collection->changes_.View());
    int bit = 0;
    for (const detail::NetworkClass* declared : layout_.Classes) {
        // With two variables in a base and one in a derived class, a change to the third gives
        // mask 4. It is written twice, followed by a single value, and bit counts on across the
        // classes.
        if (!declared->Variables.empty()) out.Write(changed_);
        for (const auto& variable : declared->Variables) {
            if (changed_ >> bit++ & 1) variable->Write(component_, out);
        }
    }
}

void ComponentState::ReadChanges(NetReader& in, DueHooks& due) {
    for (SyncCollection* collection : collections_) {
        NetReader changes(in.ReadSized(), NetReader::Source::Server);
        // If 12 bytes were waiting when the full state was written and 20 arrive now, the first 12
        // are skipped and 8 are applied. The exchange leaves 0, so later batches are read whole.
        changes.ReadBytes(std::exchange(collection->known_, 0));
        // Its listeners hear of each change when it is made, so the changes wait with the hooks.
        due.push_back([component = Ref(component_), collection, changes]() mutable {
            while (component && changes.Remaining() > 0) collection->ReadChange(changes);
        });
    }
    int bit = 0;
    for (const detail::NetworkClass* declared : layout_.Classes) {
        // A class without variables wrote no mask, so none may be read for it, or all that follows
        // would be shifted.
        const uint64_t changed = declared->Variables.empty() ? 0 : in.Read<uint64_t>();
        for (const auto& variable : declared->Variables) {
            if (changed >> bit++ & 1) Defer(*variable, variable->Read(component_, in), due);
        }
    }
}

void ComponentState::CompareWith(const NetworkComponent& original, DueHooks& due) {
    for (const detail::Variable* variable : layout_.Variables) Defer(*variable, variable->Compare(component_, original), due);
}

void ComponentState::Defer(const detail::Variable& variable, std::shared_ptr<void> oldValue, DueHooks& due) {
    // No old value means that there is nothing to report.
    if (!oldValue) return;
    // The hook may run after the component is gone, so the Ref is checked first; the shared
    // pointer keeps the old value alive until then.
    due.push_back([this, component = Ref(component_), &variable, oldValue] {
        if (component) RunHook(variable, oldValue.get());
    });
}

void ComponentState::RunHook(const detail::Variable& variable, const void* oldValue) {
    detail::SyncMark& mark = variable.Mark(component_);
    // A hook that sets its own variable does not start itself again, though NoteVariable has
    // already marked that change for sending.
    if (std::exchange(mark.IsInHook, true)) return;
    GuardHook(component_, "a variable's hook", [&] { variable.RunHook(component_, oldValue); });
    mark.IsInHook = false;
}

}  // namespace net

// A class has to be registered before the first component of its type gets a state, because
// LayoutOf keeps the layout it made then.
void detail::Register(const NetworkClass& declared) { net::DeclaredClasses().push_back(&declared); }

void detail::SyncMark::Changed(const void* oldValue) {
    // Without a state, setting the variable is a plain assignment that nobody hears of.
    if (State) State->NoteVariable(*this, oldValue);
}

bool SyncCollection::IsSent() const {
    const net::Replica* replica = state_ ? state_->GetReplica() : nullptr;
    return replica && replica->IsServer && replica->IsShown();
}

bool SyncCollection::IsCopy() const {
    const net::Replica* replica = state_ ? state_->GetReplica() : nullptr;
    // A host is both client and server and holds the original, so it does not count as a copy.
    return replica && replica->IsClient && !replica->IsServer;
}

void SyncCollection::Record(const NetWriter& change) {
    changes_.WriteBytes(change.View());
    // Uses state_ unchecked, so a change may be recorded only in a collection that belongs to a
    // state; IsSent tells that.
    state_->NoteChange();
}

}  // namespace engine
