/*
 * Holds the settings of a rigid body as a component and passes its requests on to the simulated
 * body in its state. Setters for settings store the value and note the body with StagePhysics,
 * whose next Settle carries the change out. Poses, pushes, sleep and the computed center of mass
 * go through Now(), which settles first, so a call right after a setter already sees its effect.
 * Velocities are read and written on the simulated body directly, without settling. Changes that
 * touch mass or colliders take the longer way through Reweigh.
 */
#include "engine/physics/RigidBody.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/objects/StagePhysics.h"
#include "engine/scene/Describe.h"

namespace engine {

using physics::StagePhysics;

namespace {

// The floor lies above zero because Weigh passes a mass of 0 for kinematic bodies. SetMass(0)
// therefore gives 0.0001 kg.
constexpr float LeastMass = 1e-4f, MostMass = 1e9f;

// Push knows forces and impulses alone, so callers multiply by the mass or inertia for these
// modes: a velocity change of 2 m/s at 10 kg becomes an impulse of 20.
bool IgnoresMass(ForceMode mode) { return mode == ForceMode::Acceleration || mode == ForceMode::VelocityChange; }

}  // namespace

COMPONENT(RigidBody) {
    using T = RigidBody;
    field("Mass", &T::mass_).Range(LeastMass, MostMass).Unit("kg").OnChange<&T::Reweigh>();
    field("CenterOfMass", &T::centerOfMass_).Unit("m").Help("Without one, that of the colliders").OnChange<&T::Reweigh>();
    field("Drag", &T::drag_).Range(0, 1e6).Unit("1/s").OnChange<&T::Changed>();
    field("AngularDrag", &T::angularDrag_).Range(0, 1e6).Unit("1/s").OnChange<&T::Changed>();
    field("UsesGravity", &T::usesGravity_).OnChange<&T::Changed>();
    field("IsKinematic", &T::isKinematic_).Help("Only code moves it").OnChange<&T::SwitchKinematic>();
    // Needs Reweigh, not just Changed, since that notes the colliders too, and it is their placing
    // that takes them out of the space.
    field("DetectsCollisions", &T::detectsCollisions_).OnChange<&T::Reweigh>();
    // Needs no OnChange, as the flag is read afresh when poses are taken and shown.
    field("Interpolates", &T::interpolates_).Help("Is drawn between two steps");
    field("FrozenPosition", &T::frozenPosition_).OnChange<&T::Changed>();
    field("FrozenRotation", &T::frozenRotation_).OnChange<&T::Changed>();
}

// TakePoses casts this owner pointer back to find the component of a body that moved.
RigidBody::RigidBody() : state_(std::make_unique<physics::BodyState>()) { state_->Moving.Owner = this; }
RigidBody::~RigidBody() = default;

void RigidBody::OnPlaceChanged() { StagePhysics::Current().NoteMove(*this); }

void RigidBody::OnActivityChanged() {
    if (IsActiveAndEnabled()) Changed();
    else StagePhysics::Current().Remove(*this);
}

void RigidBody::Changed() { StagePhysics::Current().Note(*this); }

// Place turns the flag into a call of Unweigh, so the weighing itself happens once the colliders
// noted here are settled.
void RigidBody::Reweigh() {
    state_->IsUnweighed = true;
    for (Collider* collider : state_->Colliders) StagePhysics::Current().Note(*collider);
    Changed();
}

physics::Body& RigidBody::Now() const {
    StagePhysics::Current().Settle();
    return state_->Moving;
}

void RigidBody::SetMass(float mass) {
    // Clamping would let NaN through, because comparisons with it are false.
    if (std::isnan(mass)) return;
    mass_ = std::clamp(mass, LeastMass, MostMass);
    Reweigh();
}

// In the body's own space. The fallback is evaluated even if a center is set, so this settles
// either way.
Vec3 RigidBody::CenterOfMass() const { return centerOfMass_.value_or(Now().Settings().Mass.Frame.Position); }
Vec3 RigidBody::WorldCenterOfMass() const { return Pose().ToWorld(CenterOfMass()); }

void RigidBody::SetCenterOfMass(const std::optional<Vec3>& center) {
    centerOfMass_ = center;
    Reweigh();
}
void RigidBody::SetDrag(float drag) {
    drag_ = drag;
    Changed();
}
void RigidBody::SetAngularDrag(float drag) {
    angularDrag_ = drag;
    Changed();
}
void RigidBody::SetUsesGravity(bool uses) {
    usesGravity_ = uses;
    Changed();
}
void RigidBody::SetKinematic(bool isKinematic) {
    if (std::exchange(isKinematic_, isKinematic) != isKinematic) SwitchKinematic();
}
void RigidBody::SwitchKinematic() {
    // Acts at once, while the new mass waits for Weigh, which wakes the body again.
    if (isKinematic_) state_->Moving.Sleep();  // which ends its motion
    Reweigh();
}
void RigidBody::Freeze(Axes position, Axes rotation) {
    frozenPosition_ = position;
    frozenRotation_ = rotation;
    Changed();
}
void RigidBody::SetDetectsCollisions(bool detects) {
    if (std::exchange(detectsCollisions_, detects) != detects) Reweigh();
}

RigidTransform RigidBody::Pose() const { return Now().GetSpace() ? state_->Moving.Pose() : physics::PoseOf(Owner()); }
Vec3 RigidBody::Position() const { return Pose().Position; }
Quat RigidBody::Rotation() const { return Pose().Rotation; }

// Does not settle by itself. The setters below have done so by asking for the other half of the
// pose; otherwise a newly made body would still seem to be without a space.
void RigidBody::Jump(const RigidTransform& pose) {
    if (!state_->Moving.GetSpace()) return Owner().SetPositionAndRotation(pose.Position, pose.Rotation);
    state_->Moving.SetPose(pose);
    StagePhysics::Current().NoteJump(*this);
}
void RigidBody::SetPosition(const Vec3& position) { Jump({position, Rotation()}); }
void RigidBody::SetRotation(const Quat& rotation) { Jump({Position(), rotation}); }

void RigidBody::Move(const RigidTransform& pose) {
    if (state_->Moving.GetSpace()) state_->Moving.MoveTo(pose);
    else Jump(pose);
}
// Starts from a target already set, so that MovePosition followed by MoveRotation keeps both.
void RigidBody::MovePosition(const Vec3& position) { Move({position, Now().Target().value_or(Pose()).Rotation}); }
void RigidBody::MoveRotation(const Quat& rotation) { Move({Now().Target().value_or(Pose()).Position, rotation}); }

Vec3 RigidBody::Velocity() const { return state_->Moving.Velocity(); }
Vec3 RigidBody::AngularVelocity() const { return state_->Moving.AngularVelocity(); }
Vec3 RigidBody::VelocityAt(const Vec3& point) const {
    // Turning at (0, 2, 0) adds (0, 0, -6) at a point 3 m along x from the center of mass.
    return Velocity() + Cross(AngularVelocity(), point - WorldCenterOfMass());
}

void RigidBody::SetVelocity(const Vec3& velocity) {
    if (!isKinematic_) state_->Moving.SetVelocity(velocity);
}
void RigidBody::SetAngularVelocity(const Vec3& velocity) {
    if (!isKinematic_) state_->Moving.SetAngularVelocity(velocity);
}

// Expects the torque about the center of mass, and mass already multiplied in. Without a space the
// push is dropped.
void RigidBody::Push(const Vec3& force, const Vec3& torque, ForceMode mode) {
    physics::Body& body = Now();
    if (!body.GetSpace()) return;
    if (mode == ForceMode::Impulse || mode == ForceMode::VelocityChange) body.AddImpulse(force, torque);
    else body.AddForce(force, torque);
}

void RigidBody::AddForce(const Vec3& force, ForceMode mode) { Push(IgnoresMass(mode) ? force * mass_ : force, Zero, mode); }

void RigidBody::AddForceAt(const Vec3& force, const Vec3& point, ForceMode mode) {
    const Vec3 weighed = IgnoresMass(mode) ? force * mass_ : force;
    Push(weighed, Cross(point - WorldCenterOfMass(), weighed), mode);
}

void RigidBody::AddTorque(const Vec3& torque, ForceMode mode) {
    Push(Zero, IgnoresMass(mode) ? Now().InertiaTimes(torque) : torque, mode);
}

void RigidBody::AddExplosionForce(float force, const Vec3& center, float radius, float lowerBy, ForceMode mode) {
    const Vec3 middle = WorldCenterOfMass();
    const auto nearestTo = [&](const Vec3& point) {
        // Starting from the center of mass gives a body without solid colliders a point as well.
        Vec3 nearest = middle;
        for (const Collider* collider : state_->Colliders) {
            if (collider->IsTrigger()) continue;
            const Vec3 own = collider->NearestPoint(point);
            if (DistanceSquared(own, point) < DistanceSquared(nearest, point)) nearest = own;
        }
        return nearest;
    };
    // Falls off evenly with distance: at 4 m of a 10 m radius the share is 0.6, so a force of 500
    // acts as 300. A radius of 0 or less means no falloff.
    const float share = radius > 0 ? 1 - Distance(nearestTo(center), center) / radius : 1;
    if (share <= 0) return;
    // Lowering the source changes the direction and the point of attack, which lifts the body, but
    // not the share, which was measured from the real center.
    const Vec3 source = center - Up * lowerBy, point = nearestTo(source);
    Vec3 direction = Normalized(point - source);
    if (direction == Zero) direction = Normalized(middle - source);  // it goes off inside the body
    AddForceAt((direction == Zero ? Up : direction) * (force * share), point, mode);
}

bool RigidBody::IsSleeping() const { return !Now().IsAwake(); }
// Settling comes first, since a weighing still pending would wake the body again.
void RigidBody::Sleep() { Now().Sleep(); }
void RigidBody::WakeUp() { Now().Wake(); }

}  // namespace engine
