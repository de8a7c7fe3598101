#pragma once

#include "engine/net/NetworkComponent.h"

namespace engine::detail {
class Variable;
}

namespace engine::net {

struct Layout;

// Hooks wait until all that came with them has been read.
using DueHooks = std::vector<std::function<void()>>;

// The variables and collections of one component, and which of them have changed.
class ComponentState {
public:
    ComponentState(NetworkComponent& component, NetworkIdentity& identity, uint8_t index);

    Replica* GetReplica() const;
    const uint8_t Index;
    bool IsForOwnerOnly() const;
    const detail::RemoteMethod* FindMethod(int32_t hash) const;

    void NoteVariable(detail::SyncMark& mark, const void* oldValue);
    void NoteChange();
    bool HasChanged() const { return hasChanged_; }
    void ForgetChanges();

    void WriteAll(NetWriter& out) const;
    void WriteChanges(NetWriter& out) const;
    void ReadAll(NetReader& in, DueHooks& due);
    void ReadChanges(NetReader& in, DueHooks& due);
    // A host reads no first state. It gets the hooks that a client would get, which starts from the original.
    void CompareWith(const NetworkComponent& original, DueHooks& due);

private:
    void Defer(const detail::Variable& variable, std::shared_ptr<void> oldValue, DueHooks& due);
    void RunHook(const detail::Variable& variable, const void* oldValue);

    NetworkComponent& component_;
    Ref<NetworkIdentity> identity_;
    const Layout& layout_;
    std::vector<SyncCollection*> collections_;
    uint64_t changed_ = 0;  // a bit for each variable
    bool hasChanged_ = false;
};

}  // namespace engine::net
