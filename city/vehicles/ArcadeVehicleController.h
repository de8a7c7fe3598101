#pragma once

#include "city/vehicles/HullAdapters.h"

namespace engine {
class BoxCollider;
class MeshRenderer;
}  // namespace engine

namespace city {

struct CustomSteeringData;

namespace SpringMath {

inline float CalculateForce(float currentLength, float restLength, float strength) {
    return (restLength - currentLength) * strength;
}
inline float CalculateForceDamped(float currentLength, float lengthVelocity, float restLength, float strength, float damper) {
    return CalculateForce(currentLength, restLength, strength) - lengthVelocity * damper;
}

}  // namespace SpringMath

// A car as one rigid body on ray-cast springs, pushed by forces that stand for grip, drive, brakes and air. It is driven
// through the IVehicleInput on its object, and adds a BoxCollider and a RigidBody where they are missing.
//
// Grip and brakes are rates: each wheel on the ground takes that share a second from the velocity at its place, as far as its
// tyre holds.
class ArcadeVehicleController : public Component {
public:
    static constexpr float AlmostStoppingSpeed = 2;  // below it, throttle against the motion no longer brakes
    static constexpr float AlmostStoppingBrakingRatio = 1;
    static constexpr float NoAccelerationBrakingRatio = 0.1f;

    struct WheelData {
        Ref<SceneObject> WheelTransform;  // lies where the wheel's centre is when the spring carries nothing
        bool Driving = true;
        bool Braking = true;

        friend bool operator==(const WheelData&, const WheelData&) = default;
    };

    float m_ChassiMass = 60;
    float m_TireMass = 3;
    float wheelRadius = 0.4f;
    uint32_t raycastLayer = 0;  // the layers that the springs stand on
    float m_SpringRestLength = 0.8f;
    float m_SpringStrength = 1200;
    float m_SpringDamper = 75;
    float m_AcceleratePower = 300;
    float m_BrakesPower = 0.1f;
    float m_HandBrakesPower = 1;
    float m_StoppedBrakesPower = 5;
    float m_MaxSpeed = 80;  // km/h
    float m_MaxReverseSpeed = 45;
    float antiRollForce = 100;
    float m_SteerAngle = 30;  // degrees
    float steeringPowerFactor = 1;
    float m_FrontWheelsGripFactor = 1.8f;
    float m_RearWheelsGripFactor = 2;
    float m_AirResistance = 5;
    std::vector<Ref<SceneObject>> steeringWheels;
    std::vector<WheelData> allWheels;  // in pairs, left and right

    void AddWheel(SceneObject& wheel, bool steering, bool driving, bool braking);
    void InitializeCollider(const MeshRenderer& renderer);  // fits the box to the mesh

    float MaxSpeed() const { return m_MaxSpeed / KmhPerMps; }
    float MaxReverseSpeed() const { return m_MaxReverseSpeed / KmhPerMps; }
    float Mass() const { return m_ChassiMass + m_TireMass * static_cast<float>(allWheels.size()); }
    float FullAcceleration() const;  // m/s² at full throttle, in either direction
    Vec3 Velocity() const;
    float ForwardSpeed() const;  // negative backwards
    float Speed() const { return std::abs(ForwardSpeed()); }
    int Direction() const { return ForwardSpeed() >= 0 ? 1 : -1; }
    int GroundedWheels() const;
    CustomSteeringData SteeringData() const;  // what a driver has to know to steer it
    // On rims that no longer turn, a wreck slides to a halt. It has no driver either.
    void SetBurnt(bool isBurnt) { isBurnt_ = isBurnt; }

    void OnCreate() override { SetUp(); }
    void OnEnable() override { hasStepped_ = false; }
    void OnStep() override;
    void OnFrame() override;
    void OnContactEnter(const Contact& contact) override { RubAlong(contact); }
    void OnContactStay(const Contact& contact) override { RubAlong(contact); }

private:
    struct Wheel : WheelData {
        Vec3 SpringOriginLocalPos{0, 0, 0};
        Quat RestRotation = Identity;
        bool IsSteering = false;
        float InversionValue = 1;  // -1 for a wheel that is turned round
        float CurrentSuspensionLength = 0;
        float Load = 0;  // N, on its tyre
        Vec3 GroundNormal{0, 1, 0};
    };
    // What one step works with.
    struct Step {
        Vec3 Position;
        Quat Rotation;
        float Seconds, Throttle, SteerDegrees;
        bool Handbrake;

        Vec3 Up() const { return Rotation * engine::Up; }
        Vec3 SpringTop(const Wheel& wheel) const { return Position + Rotation * wheel.SpringOriginLocalPos; }
        Vec3 Hub(const Wheel& wheel) const { return SpringTop(wheel) - Up() * wheel.CurrentSuspensionLength; }
        Vec3 RollDirection(const Wheel& wheel, float steeringPower = 1) const;
    };

    void SetUp();
    void RubAlong(const Contact& contact) const;
    void ShowWheels(MeshRenderer& renderer) const;
    BoxCollider& Box();
    float MostGrip() const;  // for each newton on a tyre
    float SteerDegrees() const { return input_ ? std::clamp(input_->Steering, -1.0f, 1.0f) * m_SteerAngle : 0; }
    bool IsGrounded(const Wheel& wheel) const { return wheel.CurrentSuspensionLength < m_SpringRestLength; }
    float AntiRoll(size_t wheel) const;
    void Suspend(const Step& step);
    void Grip(const Step& step);
    void Accelerate(const Step& step);
    void Brake(const Step& step);
    void HoldOnSlope(const Step& step);
    void Resist(const Wheel& wheel, const Vec3& direction, const Vec3& point, float rate, float seconds);

    std::vector<Wheel> wheels_;
    Ref<RigidBody> body_;
    Ref<MeshRenderer> renderer_;
    Ref<IVehicleInput> input_;
    float colliderMagnitude_ = 0;
    float spin_ = 0;  // radians
    bool hasStepped_ = false;
    bool isBurnt_ = false;
};

}  // namespace city
