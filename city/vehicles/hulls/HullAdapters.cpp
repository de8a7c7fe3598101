/*
 * Ties a simulated entity to the scene object that shows it, and turns the object's bodies,
 * colliders, scripts and sounds on or off as the entity's cull state changes. The Reset methods
 * gather the parts, and Initialize places the hull and leaves it switched off. After that
 * CheckCullState leads through SetPhysicsState to Switch, which hands one flag to both switchers.
 * The last state applied is kept in physicsState_, so asking for the same state again does nothing
 * until ResetPhysics clears it.
 */
#include "city/vehicles/HullAdapters.h"

#include "city/core/CullPhysics.h"
#include "city/core/DefaultWorldUtils.h"
#include "city/core/Health.h"
#include "city/vehicles/CarDamage.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Log.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(TrafficHybridInputControl) {}
COMPONENT(CarReferences) {}
COMPONENT(PhysicsSwitcher) {
    field("rbs", &PhysicsSwitcher::rbs).Help("The hull's own body first");
    field("colliders", &PhysicsSwitcher::colliders);
}
COMPONENT(ScriptSwitcher) {
    field("scripts", &ScriptSwitcher::scripts).Help("They run only while the hull's physics does");
    field("audioSources", &ScriptSwitcher::audioSources);
}
COMPONENT(PhysicsHybridEntityAdapter) {
    field.Base<HybridEntityAdapter>();
    field("rb", &PhysicsHybridEntityAdapter::rb);
    field("physicsSwitcher", &PhysicsHybridEntityAdapter::physicsSwitcher);
    field("scriptSwitcher", &PhysicsHybridEntityAdapter::scriptSwitcher);
}
COMPONENT(CarEntityAdapter) { field.Base<PhysicsHybridEntityAdapter>(); }

namespace {

// A component that is disabled when the list is made stays out of it, so a later switch-on does
// not enable it by accident.
template <typename T>
std::vector<Ref<T>> EnabledBelow(const SceneObject& hull) {
    std::vector<Ref<T>> found;
    for (T* component : hull.GetAllInChildren<T>())
        if (component->Enabled()) found.push_back(component);
    return found;
}

template <typename T>
void SwitchAll(const std::vector<Ref<T>>& components, bool on) {
    for (const Ref<T>& component : components)
        if (component) component->SetEnabled(on);
}

// Were the adapter itself in the list, switching the scripts off would disable the very component
// that has to switch them on again.
bool DoesTheSwitching(const Component& component) {
    return dynamic_cast<const HybridEntityAdapter*>(&component) || dynamic_cast<const PhysicsSwitcher*>(&component) ||
           dynamic_cast<const ScriptSwitcher*>(&component) || dynamic_cast<const HybridComponentRootBehaviour*>(&component);
}

// Switched on again, it would make a wreck look and be as new.
bool KeepsDamage(const Component& component) {
    return dynamic_cast<const ITakesDamage*>(&component) || dynamic_cast<const IHitReaction*>(&component);
}

// Renderers, bodies and the like are the engine's own.
bool IsScript(const Component& component) { return !component.Type().FullName.starts_with("engine::"); }

}  // namespace

// The entity is stored before the event goes out, so a listener that looks at this component
// already finds it set.
void CarReferences::Initialize(Entity entity) {
    entity_ = entity;
    OnEntityInitialized(entity);
}

void PhysicsSwitcher::Reset() {
    const std::vector<RigidBody*> bodies = Owner().GetAllInChildren<RigidBody>();
    rbs.assign(bodies.begin(), bodies.end());
    colliders = EnabledBelow<Collider>(Owner());
    OnCreate();
}

// Remembers where the bodies after the first sit relative to the hull. With an unrotated, unscaled
// hull at (10, 0, 0), a part at (11, 0, 2) is kept as (1, 0, 2). Run it while the parts are in
// their proper places, since SwitchPhysics puts them back exactly there.
void PhysicsSwitcher::OnCreate() {
    parts_.clear();
    for (size_t i = 1; i < rbs.size(); ++i) {
        if (!rbs[i]) continue;
        const SceneObject& part = rbs[i]->Owner();
        parts_.push_back({rbs[i], Owner().ToLocal(part.Position()), Conjugate(Owner().Rotation()) * part.Rotation()});
    }
}

// In both directions the loose parts first return to their recorded places without any motion.
// Otherwise a part that had swung or drifted away under physics would stay there when the hull is
// frozen, or start from there when it wakes.
void PhysicsSwitcher::SwitchPhysics(bool on) {
    for (const auto& [body, position, rotation] : parts_) {
        if (!body) continue;
        body->Owner().SetPositionAndRotation(Owner().ToWorld(position), Owner().Rotation() * rotation);
        body->SetVelocity(Zero);
        body->SetAngularVelocity(Zero);
    }
    for (const Ref<RigidBody>& body : rbs) {
        if (!body) continue;
        body->SetKinematic(!on);
        body->SetDetectsCollisions(on);
        on ? body->WakeUp() : body->Sleep();
    }
    SwitchAll(colliders, on);
}

void ScriptSwitcher::Reset() {
    scripts = EnabledBelow<Component>(Owner());
    std::erase_if(scripts,
                  [](const Ref<Component>& one) { return !IsScript(*one) || DoesTheSwitching(*one) || KeepsDamage(*one); });
    audioSources = EnabledBelow<AudioSource>(Owner());
}

void ScriptSwitcher::SwitchScripts(bool on) {
    // The list is also a described field, so it may hold entries that did not pass the filter in
    // Reset. That is why the switching components are sorted out here again.
    for (const Ref<Component>& script : scripts)
        if (script && !DoesTheSwitching(*script)) script->SetEnabled(on);
    SwitchAll(audioSources, on);
}

void PhysicsHybridEntityAdapter::Reset() {
    rb = Owner().GetInChildren<RigidBody>();
    physicsSwitcher = Owner().GetInChildren<PhysicsSwitcher>();
    scriptSwitcher = Owner().GetInChildren<ScriptSwitcher>();
}

void PhysicsHybridEntityAdapter::Initialize(Entity entity) {
    // One missing reference is enough to look up all three again, which also replaces those that
    // were already set.
    if (!rb || !physicsSwitcher) Reset();
    if (!rb || !physicsSwitcher)
        Log::Error("{}: its {} needs a RigidBody and a PhysicsSwitcher. Add them.", Name(), Type().Name);
    const EntityManager& entities = DefaultWorldUtils::EntityManager();
    cullPhysics_ = entities.Has<CullPhysicsTag>(entity);
    ResetPhysics();  // a hull that was made just now has never been switched
    // The object moves first, because PutBodyAtObject copies the object's pose into the body.
    if (const auto* place = entities.TryGet<LocalTransform>(entity))
        Owner().SetPositionAndRotation(place->Position, place->Rotation);
    PutBodyAtObject();
    HybridEntityAdapter::Initialize(entity);
}

bool PhysicsHybridEntityAdapter::CheckCullState(city::CullState newCullState) {
    if (!HybridEntityAdapter::CheckCullState(newCullState)) return false;
    SetPhysicsState(newCullState);
    return true;
}

// Without CullPhysicsTag the answer is FullEnabled in whatever cull state. The tag is read once,
// in Initialize, so adding or removing it later has no effect until the next Initialize.
PhysicsState PhysicsHybridEntityAdapter::GetPhysicsState(city::CullState cullState) const {
    const bool isNear = cullState == city::CullState::InViewOfCamera || cullState == city::CullState::PreInitInCamera;
    return isNear || !cullPhysics_ ? PhysicsState::FullEnabled : PhysicsState::Disabled;
}

void PhysicsHybridEntityAdapter::SetPhysicsState(city::CullState cullState) {
    const PhysicsState wanted = GetPhysicsState(cullState);
    // A request dropped here leaves physicsState_ as it was, so the same request can still take
    // effect once the object is active and the hybrid enabled.
    if (!Owner().IsActive() || !isHybridEnabled_ || !rb || wanted == physicsState_) return;
    physicsState_ = wanted;
    const bool drives = wanted == PhysicsState::FullEnabled;
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    if (drives) PutBodyAtObject();
    Switch(drives);
    if (drives) {
        // The speed is given after Switch, when the body is awake and no longer kinematic. A car
        // that comes into view thus goes on at its simulated speed instead of starting from rest.
        const auto* velocity = SetVelocityOnEnable ? entities.TryGet<VelocityComponent>(RelatedEntity()) : nullptr;
        rb->SetAngularVelocity(Zero);
        rb->SetVelocity(velocity ? velocity->Value : Zero);
    }
    if (entities.Has<TrafficSceneMovementDisabled>(RelatedEntity()))
        entities.Switch<TrafficSceneMovementDisabled>(RelatedEntity(), !drives);
    // Sent last, so that listeners find bodies, scripts and the movement tag already in the new
    // state.
    OnPhysicsStateChanged(*this);
}

// GetPhysicsState does not return Default, so the next SetPhysicsState that passes the other
// checks switches again, even to the state held before.
void PhysicsHybridEntityAdapter::ResetPhysics() {
    physicsState_ = PhysicsState::Default;
    Switch(false);
}

void PhysicsHybridEntityAdapter::MoveTo(const Vec3& position, const Quat& rotation) {
    Owner().SetPositionAndRotation(position, rotation);
    PutBodyAtObject();
    // Only the vertical speed outlives the move: (8, -2, 5) becomes (0, -2, 0), so a falling car
    // keeps falling but does not slide on.
    if (rb) rb->SetVelocity(Up * rb->Velocity().y);
}

Vec3 PhysicsHybridEntityAdapter::Velocity() const { return rb ? rb->Velocity() : Zero; }

void PhysicsHybridEntityAdapter::OnDisable() {
    HybridEntityAdapter::OnDisable();
    if (!Destroyed) ResetPhysics();
}

void PhysicsHybridEntityAdapter::Switch(bool on) {
    if (physicsSwitcher) physicsSwitcher->SwitchPhysics(on);
    if (scriptSwitcher) scriptSwitcher->SwitchScripts(on);
}

void PhysicsHybridEntityAdapter::PutBodyAtObject() {
    if (!rb) return;
    // Both values are read before either is written, so that writing the position cannot disturb
    // the rotation still to be copied.
    const Vec3 position = rb->Owner().Position();
    const Quat rotation = rb->Owner().Rotation();
    rb->SetPosition(position);
    rb->SetRotation(rotation);
}

void CarEntityAdapter::UpdateInput(const VehicleInputReader& reader) {
    if (!IsHybridEnabled() || !input_) return;
    input_->Throttle = reader.Throttle;
    input_->Steering = reader.SteeringInput;
    // Just the value 1 pulls the handbrake; other values release it.
    input_->Handbrake = reader.HandbrakeInput == 1;
}

}  // namespace city
