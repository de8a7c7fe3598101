#pragma once

#include "city/core/HybridEntity.h"
#include "city/vehicles/Components.h"
#include "engine/scene/SceneObject.h"

namespace engine {
class AudioSource;
class Collider;
class RigidBody;
}  // namespace engine

// A hull is the scene object of a hybrid car. Near the camera its own physics drives and the entity follows; elsewhere it
// rests and follows the entity.
//
// `Reset` fills a component's references from what its object has. Call it after adding one; content keeps the result.
namespace city {

// On: the hull's physics rests, and the entity moves by itself.
struct TrafficSceneMovementDisabled : Switchable {};

// The pose that a resting hull was last given.
struct SceneAdapterComponent {
    Vec3 Position{0, 0, 0};
    Quat Rotation = Identity;
    bool Synced = false;      // false: the next pose is taken as it is
    bool Interpolate = true;  // the hull follows smoothly
};

// For loops that have both as Maybe terms.
inline bool IsLedByHull(const SceneAdapterComponent* hull, const TrafficSceneMovementDisabled* resting) {
    return hull && !resting;
}

// On a hull that wants to be told its entity.
struct IVehicleEntityRef {
    virtual void Initialize(Entity entity) = 0;

protected:
    ~IVehicleEntityRef() = default;
};

// What the driver of a hull does. Throttle and steering go from -1 to 1.
struct IVehicleInput {
    float Throttle = 0;
    float Steering = 0;  // to the right
    bool Handbrake = false;

    virtual void SwitchEnabledState(bool isEnabled) = 0;

protected:
    ~IVehicleInput() = default;
};

class TrafficHybridInputControl : public Component, public IVehicleInput {
public:
    void SwitchEnabledState(bool isEnabled) override { SetEnabled(isEnabled); }
};

// All that a hull without physics needs.
class CarReferences : public Component, public IVehicleEntityRef, public IHybridEntityRef {
public:
    void Initialize(Entity entity) override;
    Entity RelatedEntity() override { return entity_; }
    bool HasEntity() const override { return static_cast<bool>(entity_); }
    void DestroyEntity() override {}
    void OnDisable() override { entity_ = {}; }

private:
    Entity entity_;
};

class PhysicsSwitcher : public Component {
public:
    std::vector<Ref<RigidBody>> rbs;  // the hull's own first; the others return to their places with every switch
    std::vector<Ref<Collider>> colliders;

    void Reset();
    void SwitchPhysics(bool on);
    void Enable() { SwitchPhysics(true); }
    void Disable() { SwitchPhysics(false); }

    void OnCreate() override;

private:
    struct Part {
        Ref<RigidBody> Body;
        Vec3 Position;  // in the hull
        Quat Rotation;
    };
    std::vector<Part> parts_;
};

class ScriptSwitcher : public Component {
public:
    std::vector<Ref<Component>> scripts;  // never the adapter, which gives its car up when it is switched off
    std::vector<Ref<AudioSource>> audioSources;

    void Reset();
    void SwitchScripts(bool on);
    void Enable() { SwitchScripts(true); }
    void Disable() { SwitchScripts(false); }
};

enum class PhysicsState : int32_t { Default, FullEnabled, Disabled };

// Switches the hull's physics by the cull state of its entity.
class PhysicsHybridEntityAdapter : public HybridEntityAdapter, public IVehicleEntityRef, public IHybridComponent {
public:
    Ref<RigidBody> rb;
    Ref<PhysicsSwitcher> physicsSwitcher;
    Ref<ScriptSwitcher> scriptSwitcher;

    bool SetVelocityOnEnable = true;  // the hull takes over the entity's velocity when its physics comes on
    bool Destroyed = false;           // set it before removing the adapter, and physics and scripts stay as they are
    Event<PhysicsHybridEntityAdapter&> OnPhysicsStateChanged;

    void Reset();
    void Initialize(Entity entity) override;
    using HybridEntityAdapter::CheckCullState;
    bool CheckCullState(city::CullState newCullState) override;

    PhysicsState GetPhysicsState(city::CullState cullState) const;
    void SetPhysicsState(city::CullState cullState);
    void ResetPhysics();                                      // off, and nobody is told
    void MoveTo(const Vec3& position, const Quat& rotation);  // the hull with its body, which falls and springs on
    PhysicsState CurrentPhysicsState() const { return physicsState_; }
    bool CullPhysics() const { return cullPhysics_; }  // false: its physics is always on
    Vec3 Velocity() const;

    // Off, it keeps its state and hands no input on: a wreck's is off.
    bool IsHybridEnabled() const override { return isHybridEnabled_; }
    void SetHybridEnabled(bool enabled) override { isHybridEnabled_ = enabled; }

    void OnEnable() override { isHybridEnabled_ = true; }
    void OnDisable() override;

private:
    void Switch(bool on);
    void PutBodyAtObject();

    PhysicsState physicsState_ = PhysicsState::Default;
    bool cullPhysics_ = false;
    bool isHybridEnabled_ = true;
};

// Also hands the entity's driving to the IVehicleInput on its object.
class CarEntityAdapter : public PhysicsHybridEntityAdapter {
public:
    void UpdateInput(const VehicleInputReader& reader);
    void OnCreate() override { input_ = Owner().Get<IVehicleInput>(); }

private:
    Ref<IVehicleInput> input_;
};

// On an entity whose hull has an adapter: one or the other.
struct CarEntityAdapterLink : Unhashed {
    Ref<CarEntityAdapter> Adapter;
};
struct PhysicsHybridEntityAdapterLink : Unhashed {
    Ref<PhysicsHybridEntityAdapter> Adapter;
};
// The body of an entity's scene object.
struct RigidBodyLink : Unhashed {
    Ref<RigidBody> Body;
};

}  // namespace city
