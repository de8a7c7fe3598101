/*
 * Holds the settings of a wheel and passes them to the physics::Wheel that it owns. Radius,
 * suspension and grip stay in fields here until FitInto writes them, scaled and clamped, into the
 * wheel; a change goes through Refit to the body that carries it. Torques and steering go straight
 * into the wheel and wake that body. Ground contact, spin and lift are read back from the wheel.
 */
#include "engine/physics/WheelCollider.h"

#include "engine/physics/RigidBody.h"
#include "engine/physics/objects/StagePhysics.h"
#include "engine/scene/Describe.h"

namespace engine {

namespace {

// Harder springs overshoot within one step, and throw the body into the air.
constexpr float MostStiffness = 200, MostDamping = 10;

}  // namespace

COMPONENT(WheelCollider) {
    using T = WheelCollider;
    field.Base<Collider>();
    field("Radius", &T::radius_).Range(0.01, 100).Unit("m").OnChange<&T::Refit>();
    field("Travel", &T::travel_).Range(0, 10).Unit("m").OnChange<&T::Refit>();
    field("Stiffness", &T::stiffness_).Range(0, MostStiffness).Unit("N/m for each kg").OnChange<&T::Refit>();
    field("Damping", &T::damping_).Range(0, MostDamping).Unit("N s/m for each kg").OnChange<&T::Refit>();
    field("Grip", &T::grip_).Range(0, 10).OnChange<&T::Refit>();
}

WheelCollider::WheelCollider() : wheel_(std::make_unique<physics::Wheel>()) {}
WheelCollider::~WheelCollider() = default;

// The wheel stays owned by this collider. Radius and travel follow only the y scale, whatever its
// sign: a radius of 0.4 at -2 gives 0.8.
physics::Wheel& WheelCollider::FitInto(const RigidTransform& placeInBody) {
    const Vec3 scale = Owner().Scale();
    wheel_->Place = {placeInBody.ToWorld(Center() * scale), placeInBody.Rotation};
    // With the limit as its first argument, std::max turns NaN into that limit too.
    wheel_->Radius = std::max(0.01f, radius_ * std::abs(scale.y));
    wheel_->Travel = std::max(0.0f, travel_ * std::abs(scale.y));
    wheel_->Stiffness = std::min(std::max(0.0f, stiffness_), MostStiffness);
    wheel_->Damping = std::min(std::max(0.0f, damping_), MostDamping);
    wheel_->Grip = std::max(0.0f, grip_);
    wheel_->Identity = &State().Placed;
    return *wheel_;
}

void WheelCollider::Refit() {
    if (RigidBody* body = State().Carrier) physics::StagePhysics::Current().Unweigh(*body);
}

void WheelCollider::SetRadius(float radius) {
    radius_ = radius;
    Refit();
}
void WheelCollider::SetSuspension(float travel, float stiffness, float damping) {
    travel_ = travel;
    stiffness_ = stiffness;
    damping_ = damping;
    Refit();
}
void WheelCollider::SetGrip(float grip) {
    grip_ = grip;
    Refit();
}

// Compares with the old value, so that setting the same torque again and again does not keep the
// body awake.
void WheelCollider::Control(float& control, float value) {
    if (std::isnan(value) || std::exchange(control, value) == value) return;
    if (RigidBody* body = State().Carrier) body->WakeUp();
}

float WheelCollider::MotorTorque() const { return wheel_->MotorTorque; }
void WheelCollider::SetMotorTorque(float torque) { Control(wheel_->MotorTorque, torque); }
float WheelCollider::BrakeTorque() const { return wheel_->BrakeTorque; }
void WheelCollider::SetBrakeTorque(float torque) { Control(wheel_->BrakeTorque, std::abs(torque)); }
float WheelCollider::SteerAngle() const { return wheel_->SteerAngle; }
// Ends up between -180 and 180: 270 becomes -90. An infinite angle becomes NaN, which Control
// drops.
void WheelCollider::SetSteerAngle(float degrees) { Control(wheel_->SteerAngle, std::remainder(degrees, 360.0f)); }

bool WheelCollider::IsGrounded() const { return wheel_->Ground != nullptr; }
float WheelCollider::Rpm() const { return wheel_->SpinSpeed * 60 / (2 * Pi); }

RigidTransform WheelCollider::WorldPose() const {
    // The spin acts first, about the axle; steering then turns the axle itself.
    return {Owner().ToWorld(Center()) + Owner().Up() * wheel_->Lift,
            Owner().Rotation() * AngleAxis(wheel_->SteerAngle, Up) * AngleAxis(wheel_->Spin * RadiansToDegrees, Right)};
}

}  // namespace engine
