#pragma once

#include "engine/physics/Colliders.h"

namespace engine {

namespace physics {
struct Wheel;
}

// A sprung wheel of the body above it. It rolls along its object's z axis, and has its centre at the object when the spring
// is half way in. It is a ray, not a shape: nothing bumps into it, and it does not climb walking capsules. While its
// body is awake, the contact hooks of its own object, and of no other, are told what it stands on.
class WheelCollider final : public Collider {
public:
    WheelCollider();
    ~WheelCollider() override;

    float Radius() const { return radius_; }
    void SetRadius(float radius);
    // The spring's way in metres. Stiffness (N/m) and damping (N s/m) are for each kilogram of the body.
    void SetSuspension(float travel, float stiffness, float damping);
    float Grip() const { return grip_; }  // the most that the tyre pushes, as a share of its load
    void SetGrip(float grip);

    // N m. They stay until they are set again, and may be infinite.
    float MotorTorque() const;
    void SetMotorTorque(float torque);
    float BrakeTorque() const;
    void SetBrakeTorque(float torque);
    float SteerAngle() const;  // degrees, to the right
    void SetSteerAngle(float degrees);

    bool IsGrounded() const;
    float Rpm() const;
    RigidTransform WorldPose() const;  // sprung, steered and spun: where the wheel is to be drawn

private:
    friend class physics::StagePhysics;
    friend void DescribeFields(FieldList<WheelCollider>&);
    PhysicsShape MakeShape(const Vec3&) const override { return {}; }
    void Refit();
    void Control(float& control, float value);
    physics::Wheel& FitInto(const RigidTransform& placeInBody);

    float radius_ = 0.35f;
    float travel_ = 0.3f;
    float stiffness_ = 18;
    float damping_ = 2;
    float grip_ = 1.2f;
    std::unique_ptr<physics::Wheel> wheel_;
};

}  // namespace engine
