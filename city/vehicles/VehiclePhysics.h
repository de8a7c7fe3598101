#pragma once

#include "city/utility/AnimationCurveBlob.h"
#include "city/vehicles/Components.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/RecordRef.h"
#include "engine/physics/PhysicsShape.h"

// A sprung car: a body that its wheels carry and move, as a raycast vehicle. Whoever drives it writes its VehicleInputReader.
// Angles are radians. springs/VehicleSystems.cpp has the steps in their order.
namespace city {

using CurveRef = RecordRef<AnimationCurveBlob>;

// The most that a tyre holds against sliding, for each newton that it carries. With more, a car falls over before it slides.
constexpr float TyreGrip = 1;
// The same of the rims of a wreck, which slides at that speed (m/s). Whoever keeps his foot down shoves it out of his way, but
// only slowly: the faster it is, the harder it drags.
constexpr float GripOfRims(float speed) { return std::min(0.14f + 0.17f * speed, 0.8f); }

// --- the car ---

// A request against the motion brakes first, and then drives the other way.
enum class ThrottleMode : int32_t { AccelerationForward, AccelerationBackward, Braking };

// Where the pedals and the steering wheel are. They follow the driver's request with a delay.
struct VehicleInput {
    float Steering = 0;
    float Throttle = 0;
    float Brake = 0;
    float Handbrake = 0;
    city::ThrottleMode ThrottleMode = ThrottleMode::AccelerationForward;
};

// Off: nothing drives the car any more.
struct VehicleOutput : Switchable {
    float MaxWheelRotationSpeed = 0;  // of the driven wheels, forwards
    Vec3 LocalVelocity{0, 0, 0};
    float BlockTime = 0;  // until this time of the world, the springs may not throw the car
};

struct VehicleEngine {
    CurveRef Torque;  // by revolutions a minute
    float TransmissionRate = 0;
    float ReverseRate = 1;  // the share of the torque that it has backwards
};

// A force that builds up while a slow tyre creeps, until it stands: what keeps a car on a slope.
struct TransientForce {
    bool IsUsed = false;
    float MinSpeed = 0;  // it acts below this
    float MaxFriction = 0;
    float RelaxMultiplier = 0;
};
struct CustomVehicleData {
    float Drag = 0;           // of each wheel on the ground
    float EngineBraking = 1;  // the share of the forward friction that is left without throttle
    TransientForce Forward, Lateral;
    CurveRef SteeringLimitCurve;  // the share of the steering, by speed; none: all of it
};

struct CustomSteeringData {
    float MaxSteeringAngle = 0;
    // For a driver who works out how far to turn the wheel.
    float WheelBase = 0;  // from the wheels that steer to the axle that does not
    float RearAxle = 0;   // how far that lies behind the car's origin; where all wheels steer, it is an imagined one
    // For code that has to know where the car will be. Its driver may go by other measures than the true ones.
    float TrueWheelBase = WheelBase, TrueRearAxle = RearAxle;
};

// Off: its wheels neither carry it nor move.
struct WheelHandlingTag : Switchable {};

// For drawing: how far the wheels are above their places in the mesh. Axles between the outer two follow these.
struct WheelLiftComponent {
    Vec4 Value{0, 0, 0, 0};  // front left, front right, rear left, rear right
};
constexpr std::string_view SprungCarMaterial = "SprungCar";  // it shows that
struct OuterAxlesComponent {
    Vec2 Value{0, 0};  // front and rear, along the car
};

// --- a wheel ---

enum class CastType : int32_t { Ray, Collider };

struct Wheel {
    float Radius = 0;
    float Width = 0;
    float ApplyImpulseOffset = 0;  // above the contact; the lower, the more the hull leans
    float SuspensionLength = 0;    // from the origin down to the wheel's centre, when the spring carries nothing
    float Inertia = 0;
    float ForwardFrictionValue = 0;
    float LateralFrictionValue = 0;
    float BrakeFrictionValue = 0;
    city::CastType CastType = CastType::Ray;
    CollisionFilter CastFilter;
    float PowerSteering = 1;  // the tyre pulls as if it were turned so many times as far
};
struct WheelOrigin {
    Vec3 Value{0, 0, 0};   // the top of the spring, in the car
    float RestLength = 0;  // of the spring of a car that stands: the wheel is then where the mesh has it
};
struct WheelSuspension {
    float Stiffness = 0;  // for each kilogram of the car
    float Damping = 0;
};
struct WheelFriction {
    CurveRef Longitudinal, Lateral;  // by the speed of slip
};
struct WheelControllable {
    float MaxSteeringAngle = 0;
    float DriveRate = 0;
    float BrakeRate = 0;
    float HandbrakeRate = 0;
};
struct WheelBrakes {
    float BrakeTorque = 0;  // both for each kilogram of the car
    float HandbrakeTorque = 0;
};

struct WheelInput {
    RigidTransform World;      // the top of the spring, turned by the steering
    float MassMultiplier = 0;  // the car's mass
    float Torque = 0;
    float Brake = 0;
    float Handbrake = 0;
};
struct WheelContact {
    bool IsInContact = false;
    Vec3 Point{0, 0, 0};
    Vec3 Normal{0, 0, 0};
    float CurrentSuspensionLength = 0;
};
struct WheelOutput {
    Vec3 SuspensionImpulse{0, 0, 0};
    Vec3 FrictionImpulse{0, 0, 0};
    float Rotation = 0;  // as it is drawn
    float RotationSpeed = 0;
    float LastLength = 0;  // 0: it has not touched the ground yet
    float LateralForce = 0;
    float LongTransientForce = 0;
};

struct VehicleWheel : BufferElement {
    city::Wheel Wheel;
    WheelOrigin Origin;
    WheelSuspension Suspension;
    WheelFriction Friction;
    WheelControllable Controllable;
    WheelBrakes Brakes;

    WheelInput Input;
    WheelContact Contact;
    WheelOutput Output;
};

namespace VehiclePhysics {

// In the default world. Those that are there already stay.
void CreateSystems();
// For a car that something else has moved until now: it stands on its wheels, and they roll on at its speed.
void Restart(EntityManager& entities, Entity car, float now);
// Takes away what AddSprings gave.
void RemoveSprings(EntityManager& entities, Entity car);
CustomSteeringData SteeringOf(const CarWheelLayout& layout, float maxAngle, float rearSteering = 0);
// The m/s² that it loses with the brake fully pressed, and no help from the engine.
float BrakePowerOf(std::span<const VehicleWheel> wheels, const BodyMass& mass);

}  // namespace VehiclePhysics

}  // namespace city
