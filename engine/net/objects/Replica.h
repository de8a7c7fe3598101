#pragma once

#include "engine/net/NetworkConnection.h"
#include "engine/net/objects/ComponentState.h"

namespace engine::net {

class Mover;

// One peer's record of a networked object. It belongs to the object's NetworkIdentity.
struct Replica {
    enum class Phase : uint8_t {
        Plain,
        Starting,   // the server's start hooks run
        Shown,      // clients know of it
        Withdrawn,  // they have heard of its end, and it is about to be destroyed
    };
    enum class Reader : uint8_t { Other, Owner, NewOwner };  // a new owner lacks only what is for owners

    explicit Replica(NetworkIdentity& identity);
    ~Replica();
    static Replica* Of(const NetworkIdentity* identity);
    static Replica* Of(const SceneObject& object);

    NetworkIdentity& Identity;
    SceneObject& Object() const;
    std::string Source;  // its template, or its path in its scene; empty while the network has not met it
    bool IsFromScene = false;
    bool IsWaiting = false;  // a client has deactivated this object of its scene until the server spawns it
    Ref<const SceneObject> Template;

    Phase Now = Phase::Plain;
    bool IsShown() const { return Now == Phase::Shown; }
    uint32_t Id = 0;
    uint32_t Place = 0;  // 0: none
    bool IsServer = false, IsClient = false, HasAuthority = false, IsLocalPlayer = false;
    Ref<NetworkConnection> Owner;  // on the server
    std::unique_ptr<Mover> Motion;
    DueHooks EarlyCalls;  // made while it was starting

    // Numbers the components. All peers do that before a hook could add or remove one.
    void Bind(std::string source);
    NetworkComponent* ComponentAt(size_t index) const;
    static ComponentState& StateOf(const NetworkComponent& component) { return *component.state_; }

    void RunHook(void (NetworkComponent::*hook)(), std::string_view name) const;
    void SetAuthority(bool has);
    void StartClient();
    void StopClient();  // these two run hooks and leave the roles as they are
    void Stop();
    void MakePlain();

    // State travels as the components that have something to say: each one's index, then its bytes behind their number.
    void WriteAll(NetWriter& out, Reader reader) const;
    void WriteChanges(NetWriter& out, Reader reader) const;
    void ReadAll(ByteView state, DueHooks& due) const { Read(state, &ComponentState::ReadAll, due); }
    void ReadChanges(ByteView state, DueHooks& due) const { Read(state, &ComponentState::ReadChanges, due); }
    void ForgetChanges() const;
    void CompareWithOriginal(DueHooks& due) const;

private:
    void Write(NetWriter& out, Reader reader, bool onlyChanges) const;
    void Read(ByteView state, void (ComponentState::*read)(NetReader&, DueHooks&), DueHooks& due) const;

    std::vector<Ref<NetworkComponent>> components_;
    bool hasStartedClient_ = false, hasStartedAuthority_ = false;
};

}  // namespace engine::net
