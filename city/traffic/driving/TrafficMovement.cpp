#include "city/traffic/driving/TrafficMovement.h"

#include "city/core/Faces.h"

namespace city::TrafficMovement {
namespace {

constexpr float FullReverse = -0.9899f;
constexpr float StraightAngle = 1e-3f;     // radians; wheels that are turned less roll straight on
constexpr float MinSteeringFactor = 0.2f;  // of the turning speed, however straight the wheels are
constexpr float TightestBend = 4.5f;       // metres, of a car in view: none turns on the spot, such as after a crash

Vec3 TurnAboutUp(const Vec3& v, float angle) {
    const float cos = std::cos(angle), sin = std::sin(angle);
    return {v.x * cos + v.z * sin, v.y, v.z * cos - v.x * sin};
}

// Where the car faces after a step. `rolled`: its way in the step, reversed when it rolls back.
Quat TurnInStep(const Car& car, SimplePhysicsSimulationType type, const TrafficMovementComponent& movement, float direction,
                const Vec3& rolled, float deltaTime) {
    // Without a speed to turn at, the point so far behind its middle follows that. If the car turned at once, its tail would
    // hit whoever is beside it; with a point further back, the nose of a bus would.
    constexpr float Follower = 1.5f;
    const TrafficSettingsComponent& settings = car.Settings;
    if (!settings.Has(TrafficAdditionalSettings::HasRotationLerp)) return LookRotation(car.At.Forward() * Follower + rolled);
    float turn = car.RotationSpeed;
    if (type == SimplePhysicsSimulationType::CarInput) {
        const float steering = settings.MaxSteerAngle > 0 ? std::abs(movement.SteeringAngle) / settings.MaxSteerAngle : 0;
        turn *= std::clamp(steering, MinSteeringFactor, 1.0f);
    }
    const Quat aim = LookRotation(movement.TargetDirection * direction);
    if (car.MovedBy != Mover::Body) return Slerp(car.At.Rotation, aim, turn * deltaTime);
    const float angle = std::acos(std::clamp(Dot(car.At.Forward(), aim * Forward), -1.0f, 1.0f));
    return Slerp(car.At.Rotation, aim, std::min(turn * deltaTime, Length(rolled) / (TightestBend * std::max(angle, 1e-3f))));
}

// In a long frame, a car takes several steps before it gets its next waypoint. It does not turn back to the one that it passes.
bool IsPassing(const Vec3& way, const Vec3& forward, float speed, float deltaTime) {
    constexpr float Near = 2;  // metres; a car that was shoved farther past it does come back
    return speed > 0 && Length(way) < Near && Dot(way, forward) < speed * deltaTime;
}

}  // namespace

Vec3 TurnBetween(const Quat& from, const Quat& to, float seconds) {
    const Quat turn = to * Conjugate(from);
    const Vec3 axis = Vec3(turn.x, turn.y, turn.z) * std::copysign(1.0f, turn.w);
    const float sine = Length(axis);
    return sine > 0 ? axis * (2 * std::atan2(sine, std::abs(turn.w)) / (sine * seconds)) : Zero;
}

float DirectionOf(float throttle) { return throttle > FullReverse ? 1.0f : -1.0f; }

float GetTargetSpeed(const SpeedComponent& speed, float throttle, float targetSpeed) {
    if (throttle < 0 && throttle > FullReverse) return std::min(speed.Value, speed.CurrentLimit);
    const float lowest = throttle >= 0 ? 0 : -speed.CurrentLimit;
    return std::max(std::min(targetSpeed, speed.CurrentLimit), lowest);
}

float CalculateNewCurrentSpeed(const TrafficSettingsComponent& settings, float speed, float deltaTime, float targetSpeed) {
    const auto towards = [=](float target, float rate) {
        return std::clamp(target, speed - rate * deltaTime, speed + rate * deltaTime);
    };
    if (speed * targetSpeed < 0) return towards(0, settings.BrakePower);
    if (std::abs(targetSpeed) < std::abs(speed)) return towards(targetSpeed, settings.BrakePower);
    return towards(targetSpeed, targetSpeed > 0 ? settings.Acceleration : settings.BackwardAcceleration);
}

float SteerTowards(const TrafficSettingsComponent& settings, const Vec3& carForward, const Vec3& targetDirection,
                   float direction) {
    const Vec3 front = carForward * direction;
    const float toRight = targetDirection.x * front.z - targetDirection.z * front.x;
    const float ahead = targetDirection.x * front.x + targetDirection.z * front.z;
    const float angle = direction * std::atan2(toRight, ahead);
    if (std::abs(angle) > settings.MaxSteerDirectionAngle) return std::copysign(settings.MaxSteerAngle, angle);
    return std::clamp(angle, -settings.MaxSteerAngle, settings.MaxSteerAngle);
}

void Plan(const Car& car, SimplePhysicsSimulationType type, float deltaTime, SpeedComponent& speed, VelocityComponent& velocity,
          TrafficMovementComponent& movement) {
    const TrafficSettingsComponent& settings = car.Settings;
    const Vec3 forward = car.At.Forward();
    Vec3 way = car.WayPoint - (car.At.Position - Vec3(0, settings.OffsetY, 0));
    if (IsPassing(way, forward, speed.Value, deltaTime)) way = forward;
    if (car.MovedBy == Mover::Body) {  // a long one bridges the foot of a hill, and would dive for a point below its middle
        constexpr float Steepest = 0.35f;
        const float highest = Steepest * Length(Flat(way));
        way.y = std::clamp(way.y, -highest, highest);
    }
    movement.TargetDirection = NormalizedSafe(way);
    // A car that brakes goes on steering the way it rolls, unless it is to go on forwards: it would turn its back to its aim.
    // One that still rolls forwards, but is to back up, doesn't steer towards the point behind it either.
    const bool backsUp = (car.Throttle == 0 && speed.Value < 0 && Dot(movement.TargetDirection, forward) < 0) ||
                         (car.IsToReverse && car.MovedBy == Mover::Body);
    const float direction = backsUp ? -1 : DirectionOf(car.Throttle);
    movement.CurrentMovementDirection = Dot(forward, velocity.Value) > 0 ? 1 : -1;

    const bool isLeftToWheels = car.MovedBy == Mover::Wheels;
    if (!isLeftToWheels) speed.Value = Length(velocity.Value) * static_cast<float>(movement.CurrentMovementDirection);
    movement.TargetSpeed = GetTargetSpeed(speed, car.Throttle, car.Throttle * settings.MaxSpeed);

    // Most cars do, and need neither to steer nor to turn.
    const bool facesAim = Faces(car.At, movement.TargetDirection * direction);
    movement.DesiredSteeringAngle = facesAim ? 0 : SteerTowards(settings, forward, movement.TargetDirection, direction);
    const float share = std::min(settings.SteeringDamping, 1.0f);  // more would overshoot, and from 2 on without bound
    movement.SteeringAngle += (movement.DesiredSteeringAngle - movement.SteeringAngle) * share;
    if (isLeftToWheels) return;

    speed.Value = CalculateNewCurrentSpeed(settings, speed.Value, deltaTime, movement.TargetSpeed);
    if (facesAim && std::abs(movement.SteeringAngle) < StraightAngle) {
        velocity.Value = movement.TargetDirection * direction * speed.Value;
    } else if (type == SimplePhysicsSimulationType::CarInput) {
        Vec3 heading = TurnAboutUp(forward, direction * movement.SteeringAngle);
        heading.y = movement.TargetDirection.y * direction;  // whoever backs downhill has his nose uphill
        // Of unit length: the next step reads the speed back from the velocity.
        velocity.Value = NormalizedSafe(heading) * speed.Value;
    } else {
        velocity.Value = movement.TargetDirection * std::abs(speed.Value);
    }
    movement.LinearVelocity = velocity.Value;

    const bool turns = (car.Throttle != 0 || speed.Value != 0) && movement.TargetDirection != Zero && !facesAim;
    const Vec3 rolled = velocity.Value * std::copysign(deltaTime, speed.Value);
    movement.CurrentCalculatedRotation =
        turns ? TurnInStep(car, type, movement, direction, rolled, deltaTime) : car.At.Rotation;
    movement.AngularVelocity = settings.Has(TrafficAdditionalSettings::HasRotationLerp) && car.MovedBy == Mover::Body
                                   ? TurnBetween(car.At.Rotation, movement.CurrentCalculatedRotation, deltaTime)
                                   : Zero;
}

}  // namespace city::TrafficMovement
