/*
 * Drives a car as one rigid box that stands on ray-cast springs. SetUp turns the authored wheels
 * into the working list wheels_, which both the physics step and the frame go by. In OnStep,
 * Suspend has to come first: it measures each spring and leaves the load, length and ground normal
 * that grip, drive, brakes and the hold on slopes then use. OnFrame applies no forces; it places
 * the wheel objects and hands the same lengths and angles to the renderer.
 */
#include "city/vehicles/ArcadeVehicleController.h"

#include "city/vehicles/VehiclePhysics.h"
#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Contact.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Placement.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/Stage.h"

namespace city {

using ArcadeWheel = ArcadeVehicleController::WheelData;

RECORD(ArcadeWheel) {
    field("WheelTransform", &ArcadeWheel::WheelTransform).Help("Where its centre is when the spring carries nothing");
    field("Driving", &ArcadeWheel::Driving);
    field("Braking", &ArcadeWheel::Braking);
}
COMPONENT(ArcadeVehicleController) {
    using T = ArcadeVehicleController;
    field("m_ChassiMass", &T::m_ChassiMass).Range(1, 1e6).Unit("kg");
    field("m_TireMass", &T::m_TireMass).Range(0, 1e4).Unit("kg");
    field("wheelRadius", &T::wheelRadius).Range(0, 3).Unit("m");
    field("raycastLayer", Named<Layers::Names>(&T::raycastLayer)).Help("What the springs stand on");
    field("m_SpringRestLength", &T::m_SpringRestLength).Range(0, 5).Unit("m");
    field("m_SpringStrength", &T::m_SpringStrength).Range(0, 1e7).Unit("N/m");
    field("m_SpringDamper", &T::m_SpringDamper).Range(0, 1e6).Unit("N s/m");
    field("m_AcceleratePower", &T::m_AcceleratePower).Range(0, 1e6).Unit("N").Help("Of each driving wheel");
    // The brake and grip values are rates, not forces: Resist multiplies them by speed and by the
    // mass of the whole car. Each wheel does so, so the rates of the wheels add up, and a car with
    // more wheels needs a smaller rate on each.
    field("m_BrakesPower", &T::m_BrakesPower).Range(0, 50).Unit("1/s").Help("Braking power");
    field("m_HandBrakesPower", &T::m_HandBrakesPower).Range(0, 50).Unit("1/s").Help("Hand brake power");
    field("m_StoppedBrakesPower", &T::m_StoppedBrakesPower)
        .Range(0, 50)
        .Unit("1/s")
        .Help("Additional brake power when the car almost stopped");
    field("m_MaxSpeed", &T::m_MaxSpeed).Range(0, 500).Help("Max speed in km/h");
    field("m_MaxReverseSpeed", &T::m_MaxReverseSpeed).Range(0, 500).Help("Max reverse speed in km/h");
    // The force at a full difference in travel between two partners; AntiRoll scales it down for
    // less.
    field("antiRollForce", &T::antiRollForce).Range(0, 1e7).Unit("N");
    field("m_SteerAngle", &T::m_SteerAngle).Range(0, 60).Unit("°");
    field("steeringPowerFactor", &T::steeringPowerFactor)
        .Range(1, 2)
        .Help("Auxiliary variable for the increase of the turning power");
    field("m_FrontWheelsGripFactor", &T::m_FrontWheelsGripFactor).Range(0, 10).Unit("1/s").Help("Of the wheels that steer");
    field("m_RearWheelsGripFactor", &T::m_RearWheelsGripFactor).Range(0, 10).Unit("1/s");
    field("m_AirResistance", &T::m_AirResistance).Range(0, 1e4);
    field("steeringWheels", &T::steeringWheels);
    field("allWheels", &T::allWheels).Help("In pairs, left and right");
}

// A wheel that is already listed is not added twice, and its driving and braking flags then stay
// as they were. Before SetUp only the lists grow; afterwards the working wheels and the mass have
// to be made anew.
void ArcadeVehicleController::AddWheel(SceneObject& wheel, bool steering, bool driving, bool braking) {
    if (steering && std::ranges::count(steeringWheels, Ref(wheel)) == 0) steeringWheels.push_back(wheel);
    if (std::ranges::count(allWheels, Ref(wheel), &ArcadeWheel::WheelTransform) == 0)
        allWheels.push_back({wheel, driving, braking});
    if (body_) SetUp();
}

// Fits the box to the mesh as it lies in the car's own space, so a renderer on a child may be
// shifted or turned. Without a mesh the box stays as it is.
void ArcadeVehicleController::InitializeCollider(const MeshRenderer& renderer) {
    const Meshes::Entry* mesh = Meshes::Find(renderer.SharedMesh());
    if (!mesh) return;
    const MeshBounds bounds = Placement::Of(renderer.Owner(), &Owner()).ToWorld(mesh->Bounds);
    Box().SetSize(bounds.Size);
    Box().SetCenter(bounds.Center);
    colliderMagnitude_ = Length(bounds.Size);
}

BoxCollider& ArcadeVehicleController::Box() {
    auto* box = Owner().Get<BoxCollider>();
    return box ? *box : Owner().Add<BoxCollider>();
}

// May run again, as AddWheel does: wheels_ is rebuilt from allWheels, and the springs start at
// their rest length.
void ArcadeVehicleController::SetUp() {
    input_ = Owner().Get<IVehicleInput>();
    renderer_ = Owner().GetInChildren<MeshRenderer>();
    colliderMagnitude_ = Length(Box().Size());
    // A rougher car that has run up a wall would lean there for good, with its wheels in the air.
    constexpr float Slippery = 0.1f;
    Box().SetFriction(Slippery);
    // A body that is already there keeps its centre of mass, drag and interpolation; only its mass
    // is replaced. A new one gets its centre of mass at the height of the car's origin, below the
    // middle of the box.
    body_ = Owner().Get<RigidBody>();
    if (!body_) {
        body_ = Owner().Add<RigidBody>();
        body_->SetCenterOfMass(Vec3(0, 0, Box().Center().z));
        body_->SetAngularDrag(0);
        body_->SetInterpolates(true);
    }
    body_->SetMass(Mass());

    if (m_SpringRestLength == 0) Log::Error("Vehicle '{}' spring rest length is 0", Name());
    if (wheelRadius == 0) Log::Error("Vehicle '{}' wheel radius is 0", Name());
    wheels_.clear();
    for (const ArcadeWheel& data : allWheels) {
        const SceneObject* object = data.WheelTransform.Get();
        if (!object) continue;
        // The authored place is that of a hanging wheel, so the top of the spring lies one rest
        // length above it: a centre at 0.4 m and a rest length of 0.3 m give 0.7 m. A wheel object
        // that is turned round, with its right side facing left, gets -1, or it would seem to roll
        // backwards.
        wheels_.push_back({data,
                           Conjugate(Owner().Rotation()) * (object->Position() - Owner().Position()) + Up * m_SpringRestLength,
                           object->LocalRotation(), std::ranges::count(steeringWheels, data.WheelTransform) > 0,
                           (object->LocalRotation() * Right).x < 0 ? -1.0f : 1.0f, m_SpringRestLength});
    }
}

// Its slippery box slides off what it has climbed. Along a wall that would be free, so it loses there about as much as a car on
// springs does, and little when it is slow: pressed against a wall it still gets on.
void ArcadeVehicleController::RubAlong(const Contact& contact) const {
    constexpr float Friction = 0.03f, Steep = 0.5f;  // s/m
    const Vec3 normal = contact.Points.front().Normal;
    // Ground, roofs and other moving bodies are left out. What remains is steeper than 60 degrees,
    // so the cross product below cannot be zero.
    if (!body_ || contact.OtherBody || std::abs(normal.y) > Steep) return;
    const Vec3 along = Normalized(Cross(Up, normal));
    // The harder the push, the greater the share of speed lost along the wall: 15000 N s on 1500
    // kg give 0.03 * 10 = 0.3 of it. The limit of 1 keeps rubbing from throwing the car back.
    const float share = std::min(Friction * contact.Impulse / Mass(), 1.0f);
    body_->AddForce(along * (-share * Dot(along, body_->Velocity())), ForceMode::VelocityChange);
}

// What the driving wheels give together when they all touch the ground: four of 3600 N on 1600 kg
// make 9 m/s². Accelerate uses it to foresee the gain of one step.
float ArcadeVehicleController::FullAcceleration() const {
    return m_AcceleratePower * static_cast<float>(std::ranges::count(allWheels, true, &ArcadeWheel::Driving)) / Mass();
}

Vec3 ArcadeVehicleController::Velocity() const { return body_ ? body_->Velocity() : Zero; }

// Negative in reverse. Sideways sliding does not count, so a car that drifts broadside may have a
// forward speed near 0.
float ArcadeVehicleController::ForwardSpeed() const { return body_ ? Dot(body_->Rotation() * Forward, body_->Velocity()) : 0; }

int ArcadeVehicleController::GroundedWheels() const {
    return static_cast<int>(std::ranges::count_if(wheels_, [&](const Wheel& wheel) { return IsGrounded(wheel); }));
}

// Steered by its true measures, a bus sweeps the oncoming lane and the lamp posts with its nose. With a Cutting of 0, its
// flank meets those on the inside.
CustomSteeringData ArcadeVehicleController::SteeringData() const {
    constexpr float Understeer = 1.3f;  // its tyres slide, so it turns like a longer car
    constexpr float Cutting = 0.25f;    // a driver who takes the rear axle to be nearer keeps to the inside of a bend
    CarWheelLayout layout;
    for (const Wheel& wheel : wheels_) layout.Wheels.push_back({wheel.SpringOriginLocalPos, wheel.IsSteering});
    const CustomSteeringData measured = VehiclePhysics::SteeringOf(layout, m_SteerAngle * DegreesToRadians);
    // Planned and true measures go out side by side: a wheel base of 6 m is steered as 7.8 m,
    // while TrueWheelBase stays 6 m.
    return {.MaxSteeringAngle = measured.MaxSteeringAngle,
            .WheelBase = measured.WheelBase * Understeer,
            .RearAxle = measured.RearAxle * Cutting,
            .TrueWheelBase = measured.WheelBase,
            .TrueRearAxle = measured.RearAxle};
}

Vec3 ArcadeVehicleController::Step::RollDirection(const Wheel& wheel, float steeringPower) const {
    const Vec3 forward = Rotation * Forward;
    // Steering turns about the world's up, not the Up of this step, which leans with the car. Grip
    // passes steeringPowerFactor and so holds the tyre to a sharper angle than the one shown: 30
    // degrees and a factor of 1.2 give 36.
    return wheel.IsSteering ? AngleAxis(SteerDegrees * steeringPower, engine::Up) * forward : forward;
}

void ArcadeVehicleController::OnFrame() {
    // Distance over radius gives the angle in radians: 10 m/s for 0.02 s on a radius of 0.4 m adds
    // 0.5. Keeping only the rest of a full turn saves the float from losing precision on a long
    // drive.
    if (wheelRadius > 0 && !isBurnt_)
        spin_ = std::fmod(spin_ + ForwardSpeed() * GetStage().Time.Now().Delta / wheelRadius, 2 * Pi);
    const float steering = SteerDegrees();
    const Vec3 position = Owner().Position();
    const Quat rotation = Owner().Rotation();
    for (const Wheel& wheel : wheels_) {
        SceneObject* object = wheel.WheelTransform.Get();
        if (!object) continue;
        // At rest length this is the authored place again; a spring pressed in by 0.1 m shows the
        // wheel 0.1 m higher in the body.
        object->SetPosition(position + rotation * (wheel.SpringOriginLocalPos - Up * wheel.CurrentSuspensionLength));
        // The order matters: the spin about the axle comes first, then the authored rotation, and
        // steering last, about the car's upright axis. Otherwise a steered wheel would wobble.
        object->SetLocalRotation(AngleAxis(wheel.IsSteering ? steering : 0, Up) * wheel.RestRotation *
                                 AngleAxis(spin_ / DegreesToRadians * wheel.InversionValue, Right));
    }
    if (renderer_) ShowWheels(*renderer_);
}

// The wheels of the city's cars are parts of their mesh, where they stand on height 0.
void ArcadeVehicleController::ShowWheels(MeshRenderer& renderer) const {
    static const ValueId WheelLift("_WheelLift"), OuterAxles("_OuterAxles");
    if (wheels_.empty()) return;
    const auto along = [](const Wheel& wheel) { return wheel.SpringOriginLocalPos.z; };
    // The outermost axles are found by their place along the car, not by the order in the list.
    const auto [rear, front] = std::ranges::minmax_element(wheels_, {}, along);
    WheelLiftComponent lift;
    for (const Wheel& wheel : wheels_) {
        const int side = wheel.SpringOriginLocalPos.x > 0;
        // How far the lowest point of the wheel is above height 0 of the car: a spring top at 0.7
        // m, a length of 0.25 m and a radius of 0.35 m lift it by 0.1 m.
        const float height = wheel.SpringOriginLocalPos.y - wheel.CurrentSuspensionLength - wheelRadius;
        // Slots 0 and 1 are the front axle, 2 and 3 the rear, the side with positive x second.
        // Wheels of one axle need exactly the same z to be found here, and those of axles in
        // between are not passed on. With a single axle, both pairs get its values.
        if (along(wheel) == along(*front)) lift.Value[side] = height;
        if (along(wheel) == along(*rear)) lift.Value[2 + side] = height;
    }
    renderer.values[WheelLift] = lift.Value;
    renderer.values[OuterAxles] = Vec2(along(*front), along(*rear));
    renderer.values[StandardValue::WheelTurn] = spin_;
    renderer.values[StandardValue::Steering] = SteerDegrees() * DegreesToRadians;
}

void ArcadeVehicleController::OnStep() {
    if (!body_) return;
    // Pose and input are taken once, so that the whole step goes by the same values. A burnt car
    // gets no throttle, but its handbrake is still read.
    const Step step{body_->Position(),
                    body_->Rotation(),
                    GetStage().Time.FixedStep,
                    input_ && !isBurnt_ ? std::clamp(input_->Throttle, -1.0f, 1.0f) : 0,
                    SteerDegrees(),
                    input_ && input_->Handbrake};
    Suspend(step);
    Grip(step);
    Accelerate(step);
    Brake(step);
    HoldOnSlope(step);
    // Drag grows with the speed and with the diagonal of the box, and it works in the air too.
    body_->AddForce(-body_->Velocity() * m_AirResistance * colliderMagnitude_);
    hasStepped_ = true;
}

// A last wheel without a partner gets none.
float ArcadeVehicleController::AntiRoll(size_t wheel) const {
    // Flipping the lowest bit pairs 0 with 1 and 2 with 3, by the order in wheels_.
    const size_t partner = wheel ^ 1;
    if (partner >= wheels_.size() || m_SpringRestLength == 0) return 0;
    const auto travel = [&](const Wheel& one) { return std::min(one.CurrentSuspensionLength / m_SpringRestLength, 1.0f); };
    // The wheel whose spring is pressed in further is pushed up, its partner pulled down by as
    // much. With travels of 0.5 and 0.9 the first gets 0.4 of antiRollForce and the second -0.4,
    // so the pair turns the car upright without lifting it.
    return (travel(wheels_[partner]) - travel(wheels_[wheel])) * antiRollForce;
}

void ArcadeVehicleController::Suspend(const Step& step) {
    for (Wheel& wheel : wheels_) {
        const Vec3 top = step.SpringTop(wheel);
        // The ray leaves the top of the spring along the car's own down and reaches to the bottom
        // of a hanging wheel. A hit at 0.55 m with a radius of 0.35 m leaves a spring of 0.2 m; no
        // hit means a wheel in the air at full length.
        const std::optional<Hit> ground =
            CastRay(top, -step.Up(), m_SpringRestLength + wheelRadius, {.Layers = raycastLayer, .Triggers = false});
        const float length = ground ? ground->Distance - wheelRadius : m_SpringRestLength;
        // The length from before the car rested says nothing of how fast the spring moves now.
        const float speed = hasStepped_ ? (length - wheel.CurrentSuspensionLength) / step.Seconds : 0;
        wheel.CurrentSuspensionLength = length;
        // Cleared before the ground is known, so that a wheel in the air keeps no load from the
        // last step.
        wheel.Load = 0;
        if (!ground) continue;
        const float force =
            SpringMath::CalculateForceDamped(length, speed, m_SpringRestLength, m_SpringStrength, m_SpringDamper);
        body_->AddForceAt(step.Up() * force, top);
        // A force below 0 still acts on the body, but no tyre is pressed down by it. Resist also
        // needs a load that is not negative, since it uses it for both ends of a clamp.
        wheel.Load = std::max(force, 0.0f);
        wheel.GroundNormal = ground->Normal;
    }
    // Only now, so that both wheels of a pair go by the same lengths.
    for (size_t i = 0; i < wheels_.size(); ++i)
        if (const float force = AntiRoll(i); force != 0) body_->AddForceAt(step.Up() * force, step.SpringTop(wheels_[i]));
}

// The greatest force along the ground for each newton of load. Tyres have a fixed value; a burnt
// car slides on its rims, whose grip depends on speed.
float ArcadeVehicleController::MostGrip() const { return isBurnt_ ? GripOfRims(Length(body_->Velocity())) : TyreGrip; }

void ArcadeVehicleController::Resist(const Wheel& wheel, const Vec3& direction, const Vec3& point, float rate, float seconds) {
    // Asks for a force against the motion of this very point, so a spinning car is slowed in its
    // turn as well. At a rate of 10, 2 m/s and 1500 kg that is 30000 N, but with a grip of 1 and a
    // load of 4000 N the wheel gives 4000 N and slides.
    const float wanted = -rate * Dot(direction, body_->VelocityAt(point)) * body_->Mass(), most = MostGrip() * wheel.Load;
    body_->AddForceAt(direction * (std::clamp(wanted, -most, most) * seconds), point, ForceMode::Impulse);
}

void ArcadeVehicleController::Grip(const Step& step) {
    for (const Wheel& wheel : wheels_) {
        if (!IsGrounded(wheel)) continue;
        const float grip = wheel.IsSteering ? m_FrontWheelsGripFactor : m_RearWheelsGripFactor;
        // Across the rolling direction only: along it the wheel stays free for drive and brakes.
        Resist(wheel, Cross(step.Up(), step.RollDirection(wheel, steeringPowerFactor)), step.SpringTop(wheel), grip,
               step.Seconds);
    }
}

// The last step before the greatest speed only takes the car up to it.
void ArcadeVehicleController::Accelerate(const Step& step) {
    // How much speed is left in the wanted direction. In reverse the forward speed is negative: a
    // limit of 8 and a speed of -5 leave 3. A car that still rolls the other way has more than its
    // limit left and gets full power.
    const float missing = step.Throttle > 0 ? MaxSpeed() - ForwardSpeed() : MaxReverseSpeed() + ForwardSpeed();
    const float gain = FullAcceleration() * step.Seconds;
    if (step.Throttle == 0 || missing <= 0 || gain <= 0) return;
    // With a gain of 0.18 m/s per step and 0.09 missing, the throttle is held to 0.5. The check
    // above keeps gain from being 0 here.
    const float force = std::clamp(step.Throttle, -missing / gain, missing / gain) * m_AcceleratePower;
    for (const Wheel& wheel : wheels_)
        if (wheel.Driving && IsGrounded(wheel)) body_->AddForceAt(step.RollDirection(wheel) * force, step.Hub(wheel));
}

void ArcadeVehicleController::Brake(const Step& step) {
    constexpr float Blocked = 10;
    const float speed = ForwardSpeed();
    const bool isSlow = std::abs(speed) < AlmostStoppingSpeed;
    float rate = isBurnt_ ? Blocked : step.Handbrake ? m_HandBrakesPower : 0;
    // Without throttle the car brakes gently, and harder once it has almost stopped. Throttle
    // against the motion brakes by its strength, -0.5 giving half of m_BrakesPower, but not at low
    // speed, where the car has to be able to change direction. Handbrake or burnt rims come on
    // top.
    if (step.Throttle == 0 && isSlow) rate += AlmostStoppingBrakingRatio * m_BrakesPower + m_StoppedBrakesPower;
    else if (step.Throttle == 0) rate += NoAccelerationBrakingRatio * m_BrakesPower;
    else if (!isSlow && step.Throttle * speed < 0) rate += std::abs(step.Throttle) * m_BrakesPower;
    if (rate == 0) return;
    for (const Wheel& wheel : wheels_)
        if (wheel.Braking && IsGrounded(wheel)) Resist(wheel, step.RollDirection(wheel), step.Hub(wheel), rate, step.Seconds);
}

// Brakes and tyres only slow a car down, so that a parked one would creep downhill. Its springs push it there: it
// leans a little more than the ground.
void ArcadeVehicleController::HoldOnSlope(const Step& step) {
    constexpr float Steepest = 0.7f;
    if (step.Throttle != 0 || std::abs(ForwardSpeed()) >= AlmostStoppingSpeed) return;
    const Vec3 up = step.Up();
    for (const Wheel& wheel : wheels_) {
        // Only up to a tilt of about 45 degrees, for the ground and for the car, and not on level
        // ground. The limit also keeps up.y well away from 0, by which the force is divided.
        if (IsGrounded(wheel) && std::min(wheel.GroundNormal.y, up.y) > Steepest && wheel.GroundNormal.y < 1)
            body_->AddForceAt((engine::Up - up * up.y) * (wheel.Load / up.y), step.Hub(wheel));
    }
}

}  // namespace city
