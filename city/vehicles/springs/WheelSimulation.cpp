/*
 * Works out what one wheel does to its car in a time step: the impulse of its suspension, the
 * impulse of its friction, and its own spin and angle. Step runs the helpers in a fixed order. The
 * drive changes the spin, the spring gives the load, the load limits the sideways force, and the
 * brakes act on the spin last. The wheel's output is also its memory: spin, spring length and held
 * forces are read again in the next step.
 */
#include "city/vehicles/springs/WheelSimulation.h"

namespace city::WheelSimulation {

namespace {

constexpr float MinHandBrakeVelocity = 4;  // below it the handbrake fades, or the car would shudder around a standstill
constexpr float SwitchTransientMinSpeed = 1, SwitchTransientMinForce = 1000;

float Sign(float value) { return static_cast<float>((value > 0) - (value < 0)); }
// The size must not be negative, as std::clamp needs its lower bound below the upper one.
float Within(float value, float size) { return std::clamp(value, -size, size); }

// How much of its friction a tyre has at a speed of slip: Schlick's bias, which rises steeply and reaches 1 at 1 m/s.
float Grip(float slip) {
    const float x = std::min(std::abs(slip), 1.0f);
    return 8 * x / (7 * x + 1);
}

// The brakes cancel the drive first. Gives the torque that is left of them.
float SpinByDrive(VehicleWheel& wheel, float speedLimit, float seconds) {
    const WheelInput& input = wheel.Input;
    const float brakes =
        input.MassMultiplier * (wheel.Brakes.BrakeTorque * input.Brake + wheel.Brakes.HandbrakeTorque * input.Handbrake);
    // A drive of 1000 against brakes of 300 leaves 700 for the spin and returns 0. Against brakes
    // of 1500 no drive is left and 500 is returned.
    const float cancelled = std::clamp(brakes, 0.0f, std::abs(input.Torque));
    if (wheel.Controllable.DriveRate == 0) return brakes;

    float& spin = wheel.Output.RotationSpeed;
    spin += (input.Torque - cancelled * Sign(input.Torque)) / wheel.Wheel.Inertia * seconds;
    if (speedLimit > 0) spin = Within(spin, speedLimit / wheel.Wheel.Radius);
    // This makes the top speed, and the engine's braking without throttle.
    spin = Within(spin, std::abs(input.Torque) / wheel.Wheel.Inertia);
    return brakes - cancelled;
}

void ApplyBrakeTorque(VehicleWheel& wheel, float torque, float seconds) {
    float& spin = wheel.Output.RotationSpeed;
    // The step is never larger than the spin, so brakes cannot turn the wheel backwards: a spin of
    // 5 and a step of 8 end at 0.
    if (torque > 0) spin -= Within(spin, torque / wheel.Wheel.Inertia * seconds);
}

void Turn(WheelOutput& output, float angle) { output.Rotation = std::fmod(output.Rotation + angle, 2 * Pi); }

// False when the spring is slack: the tyre then has no grip.
bool Spring(VehicleWheel& wheel, float strongestImpulse, float seconds) {
    WheelOutput& output = wheel.Output;
    // A LastLength of 0 means that there is none yet. The damper then sees no movement instead of
    // a jump from 0.
    const float length = wheel.Contact.CurrentSuspensionLength, before = output.LastLength == 0 ? length : output.LastLength;
    const float spring = (wheel.Wheel.SuspensionLength - length) * wheel.Suspension.Stiffness * wheel.Input.MassMultiplier;
    // The spring's force needs the time to become an impulse. The damper's part does not, because
    // a change of length is already speed times time.
    output.SuspensionImpulse = wheel.Contact.Normal * (spring * seconds + wheel.Suspension.Damping * (before - length));
    if (std::isfinite(strongestImpulse))
        output.SuspensionImpulse.y = std::clamp(output.SuspensionImpulse.y, 0.0f, strongestImpulse);
    output.LastLength = length;
    return spring > 0;
}

// It grows with the way that the tyre creeps, like a spring.
float BuiltUp(float force, const TransientForce& settings, float speed, float seconds) {
    return force +
           settings.RelaxMultiplier * std::abs(speed) * seconds * (-std::abs(force) - settings.MaxFriction * Sign(speed));
}

float LateralForce(VehicleWheel& wheel, const TransientForce& holding, float speed, float most, float seconds) {
    float& held = wheel.Output.LateralForce;
    // From MinSpeed on the held force is dropped and friction works alone.
    held = holding.IsUsed && std::abs(speed) < holding.MinSpeed ? BuiltUp(held, holding, speed, seconds) : 0;
    const float friction = speed * wheel.Friction.Lateral->Evaluate(std::abs(speed)) * wheel.Wheel.LateralFrictionValue;
    return Within(held - friction, most);
}

float ForwardHoldingForce(WheelOutput& output, const TransientForce& holding, float speed, bool isBraked, float seconds) {
    float& held = output.LongTransientForce;
    // A held force that pushes the way the wheel already moves is left from before a change of
    // direction, and would speed the car up.
    if (speed * held > 0 && std::abs(speed) > SwitchTransientMinSpeed && std::abs(held) > SwitchTransientMinForce) held = 0;
    return held = holding.IsUsed && isBraked && std::abs(speed) < holding.MinSpeed ? BuiltUp(held, holding, speed, seconds) : 0;
}

// Along the wheel, on the car. The road turns the wheel in return.
float ForwardForce(VehicleWheel& wheel, const Car& car, float speed, bool isBraked, float seconds) {
    const Wheel& tyre = wheel.Wheel;
    float friction = car.SpeedLimit > 0 && std::abs(speed) >= car.SpeedLimit ? 0 : tyre.ForwardFrictionValue;
    if (wheel.Input.Torque == 0) friction *= car.Data.EngineBraking;
    if (isBraked) {
        const float handbrake = wheel.Input.Handbrake * std::min(std::abs(speed) / MinHandBrakeVelocity, 1.0f);
        friction += tyre.BrakeFrictionValue * (wheel.Input.Brake + handbrake);
    }
    // Negative when the tyre turns faster than the road passes. At 10 m/s, a spin of 24 and a
    // radius of 0.5 give -2, and the force points forward.
    const float slip = speed - wheel.Output.RotationSpeed * tyre.Radius;
    const float force = -Sign(slip) * Grip(slip) * wheel.Friction.Longitudinal->Evaluate(std::abs(slip)) * friction +
                        ForwardHoldingForce(wheel.Output, car.Data.Forward, speed, isBraked, seconds);

    // The force whose reaction ends the slip within this step. The weaker of the two turns the
    // wheel, so that it does not overshoot and swing to and fro. Needs seconds above 0.
    const float toRoll = -slip * tyre.Inertia / (tyre.Radius * tyre.Radius * seconds);
    const float onWheel = std::abs(toRoll) > std::abs(force) ? force : toRoll;
    wheel.Output.RotationSpeed -= seconds * tyre.Radius * onWheel / tyre.Inertia;
    const bool rollsFreely = wheel.Controllable.DriveRate == 0 && !isBraked;
    return rollsFreely ? onWheel : force;
}

Vec3 AxleOf(const VehicleWheel& wheel, float steering) {
    const Vec3 axle = wheel.Input.World.Rotation * Right;
    if (wheel.Wheel.PowerSteering <= 1) return axle;
    // Steering 0.5, PowerSteering 1.5 and a largest angle of 0.6 add 0.15 radians.
    const float more = steering * (wheel.Wheel.PowerSteering - 1) * wheel.Controllable.MaxSteeringAngle;
    return AngleAxis(more * RadiansToDegrees, Up) * axle;
}

}  // namespace

void Step(VehicleWheel& wheel, const Car& car, float seconds) {
    WheelOutput& output = wheel.Output;
    output.SuspensionImpulse = output.FrictionImpulse = Zero;
    const float brakeTorque = SpinByDrive(wheel, car.SpeedLimit, seconds);
    if (!wheel.Contact.IsInContact) {
        ApplyBrakeTorque(wheel, brakeTorque, seconds);
        return Turn(output, output.RotationSpeed * seconds);
    }
    if (!Spring(wheel, car.StrongestImpulse, seconds)) return;

    const Vec3 across = AxleOf(wheel, car.Steering), along = NormalizedSafe(Cross(across, wheel.Contact.Normal));
    const Vec3 velocity = VelocityAt(car.Velocity, car.Mass, car.At, wheel.Contact.Point);
    const float speed = Dot(along, velocity), drag = -car.Data.Drag * speed * std::abs(speed);
    // Dividing by the time turns the impulse back into a force. A damper that pulls downwards
    // counts as no load, which keeps the limit for Within from being negative.
    const float load = std::max(Dot(output.SuspensionImpulse, wheel.Contact.Normal), 0.0f) / seconds;
    const float most = load * (car.IsBurnt ? GripOfRims(Length(velocity)) : TyreGrip);
    float forward = ForwardForce(wheel, car, speed, brakeTorque > 0, seconds);
    if (car.IsBurnt) forward = Within(forward, most);
    output.FrictionImpulse =
        (across * LateralForce(wheel, car.Data.Lateral, Dot(across, velocity), most, seconds) + along * (forward + drag)) *
        seconds;
    // Comes after ForwardForce, in which the road has just turned the wheel; otherwise a braked
    // wheel would end the step spinning.
    ApplyBrakeTorque(wheel, brakeTorque, seconds);
    // In this model the least braking stops the wheel. To the eye only the handbrake should.
    Turn(output, (wheel.Input.Handbrake > 0 ? output.RotationSpeed : speed / wheel.Wheel.Radius) * seconds);
}

}  // namespace city::WheelSimulation
