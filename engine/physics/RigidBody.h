#pragma once

#include "engine/base/Flags.h"
#include "engine/physics/PhysicsShape.h"
#include "engine/scene/Component.h"

#include <memory>
#include <optional>

namespace engine {

namespace physics {
class Body;
class StagePhysics;
struct BodyState;
}  // namespace physics

enum class ForceMode : uint8_t {
    Force,           // N, during the next step
    Impulse,         // N s, at once
    Acceleration,    // like a force, whatever the mass
    VelocityChange,  // like an impulse, whatever the mass
};

// Axes of the world.
enum class Axes : uint8_t { None, X, Y, XY, Z, XZ, YZ, All };
FLAGS(Axes);

// Gives an object weight. Its shape is that of the colliders on and below it. Each step writes its pose to the object, and it
// jumps to wherever other code puts the object. No body is too fast for a wall.
class RigidBody final : public Component {
public:
    RigidBody();
    ~RigidBody() override;

    float Mass() const { return mass_; }  // kg
    void SetMass(float mass);
    Vec3 CenterOfMass() const;  // from the object, along its axes, unscaled
    Vec3 WorldCenterOfMass() const;
    void SetCenterOfMass(const std::optional<Vec3>& center);  // none: that of the colliders
    float Drag() const { return drag_; }                      // the share of its velocity that it loses in a second
    void SetDrag(float drag);
    float AngularDrag() const { return angularDrag_; }
    void SetAngularDrag(float drag);
    bool UsesGravity() const { return usesGravity_; }
    void SetUsesGravity(bool uses);
    // Only code moves it then. It pushes other bodies, and has no contacts with what stands still or is kinematic.
    bool IsKinematic() const { return isKinematic_; }
    void SetKinematic(bool isKinematic);
    Axes FrozenPosition() const { return frozenPosition_; }
    Axes FrozenRotation() const { return frozenRotation_; }
    void Freeze(Axes position, Axes rotation);
    // Off, neither bodies nor queries find its colliders.
    bool DetectsCollisions() const { return detectsCollisions_; }
    void SetDetectsCollisions(bool detects);
    // Outside the steps, the object then stands between the last two poses: smooth at any frame rate, and up to a step late.
    bool Interpolates() const { return interpolates_; }
    void SetInterpolates(bool interpolates) { interpolates_ = interpolates; }

    // Setting these makes the body jump at once. The object follows after the next step.
    Vec3 Position() const;
    Quat Rotation() const;
    void SetPosition(const Vec3& position);
    void SetRotation(const Quat& rotation);
    // The next step takes a kinematic body there, with whatever it pushes or carries. Other bodies jump.
    void MovePosition(const Vec3& position);
    void MoveRotation(const Quat& rotation);

    // A kinematic body has those of its last move, and ignores new ones and all forces.
    Vec3 Velocity() const;
    void SetVelocity(const Vec3& velocity);
    Vec3 AngularVelocity() const;  // radians a second, about the axes of the world
    void SetAngularVelocity(const Vec3& velocity);
    Vec3 VelocityAt(const Vec3& point) const;

    void AddForce(const Vec3& force, ForceMode mode = ForceMode::Force);
    void AddForceAt(const Vec3& force, const Vec3& point, ForceMode mode = ForceMode::Force);
    void AddTorque(const Vec3& torque, ForceMode mode = ForceMode::Force);
    // Falls evenly to 0 at `radius` from the centre; with a radius of 0 it does not fall. It pushes as if it came from
    // `lowerBy` metres further down, which throws things up.
    void AddExplosionForce(float force, const Vec3& center, float radius, float lowerBy = 0, ForceMode mode = ForceMode::Force);

    // A body that has come to rest sleeps, and costs nothing until something touches or pushes it.
    bool IsSleeping() const;
    void Sleep();
    void WakeUp();

private:
    friend class physics::StagePhysics;
    friend void DescribeFields(FieldList<RigidBody>&);
    void OnPlaceChanged() override;
    void OnActivityChanged() override;
    void Changed();
    void SwitchKinematic();
    void Reweigh();              // a change that also concerns its mass or its colliders
    physics::Body& Now() const;  // with all noted changes carried out
    RigidTransform Pose() const;
    void Jump(const RigidTransform& pose);
    void Move(const RigidTransform& pose);
    void Push(const Vec3& force, const Vec3& torque, ForceMode mode);

    float mass_ = 1;
    std::optional<Vec3> centerOfMass_;
    float drag_ = 0;
    float angularDrag_ = 0.05f;
    bool usesGravity_ = true;
    bool isKinematic_ = false;
    bool detectsCollisions_ = true;
    bool interpolates_ = false;
    Axes frozenPosition_ = Axes::None;
    Axes frozenRotation_ = Axes::None;
    bool noted_ = false;
    std::unique_ptr<physics::BodyState> state_;
};

}  // namespace engine
