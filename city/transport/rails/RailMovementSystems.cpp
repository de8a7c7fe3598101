/*
 * Drives cars along a rail line instead of steering them. CalculateRailMovement turns the
 * waypoints and the speed into a velocity and a rotation, and Steer applies the rotation and hands
 * the velocity back. One system adds that velocity to the position of cars without a live body,
 * the other writes it into the body of those that have one. Their opposite IsLiveBody tests keep a
 * car from being moved by both.
 */
#include "city/core/CullPhysics.h"
#include "city/core/Groups.h"
#include "city/transport/rails/TramRailMovementUtils.h"
#include "engine/entities/System.h"

namespace city {

struct TrafficProcessMovementDataSystem;

TramRailMovementUtils::Motion TramRailMovementUtils::CalculateRailMovement(const Car& car, const TrafficRailConfig& config,
                                                                           float deltaTime) {
    constexpr float LeastToPull = 0.1f, LeastToTurn = 0.01f;  // m/s
    // OffsetY is taken off first, or the height of the car's origin would count as distance from
    // the rail.
    const Vec3 position = car.At.Position - Up * car.Settings.OffsetY, &previous = car.Path.PreviousDestination;
    const Vec3 origin = previous == Zero || std::isnan(previous.x) ? position : previous;
    Vec3 along = car.Path.DestinationWayPoint - origin;
    // A custom destination, or a waypoint within 1 cm, gives no usable line, so the calculated
    // heading stands in. On a backward path the direction is reversed, and a negative speed then
    // moves the car towards its waypoint.
    if (car.HasCustomDestination || LengthSquared(along) < 0.0001f) along = car.Movement.CurrentCalculatedRotation * Forward;
    else along = NormalizedSafe(car.Path.PathDirection == PathForwardType::Backward ? -along : along);

    Motion motion{along * car.Speed, car.At.Rotation};
    // Behind an obstacle the car keeps its speed along the line but is neither pulled sideways nor
    // turned.
    if (car.HasObstacle) return motion;
    // The vector to the nearest point on the line: with a line along z through the origin, a car
    // at (0.3, 0, 5) gets (-0.3, 0, 0).
    const Vec3 toRail = origin + along * Dot(position - origin, along) - position;
    if (std::abs(car.Speed) > LeastToPull && Length(toRail) > config.MaxDistanceToRailLine)
        motion.Velocity += Normalized(toRail) * config.LateralSpeed;
    if (std::abs(car.Speed) <= LeastToTurn) return motion;
    const bool lerps = car.Settings.Has(TrafficAdditionalSettings::HasRailRotationLerp);
    // Capping the factor at 1 keeps a long step from turning past the target: a lerp speed of 5
    // and a step of 0.02 s cover a tenth of the turn. Without the setting the car turns at once.
    motion.Rotation =
        Slerp(car.At.Rotation, LookRotation(along), lerps ? std::min(config.RotationLerpSpeed * deltaTime, 1.0f) : 1);
    return motion;
}

namespace {

// An idle car is among them: it brakes along its rail. Left alone, it would stop dead, and its body would slide on.
template <typename... Terms>
using RailCars =
    Query<Terms..., LocalTransform, const TrafficPathComponent, const TrafficMovementComponent, const TrafficSettingsComponent,
          const TrafficObstacleComponent, const SpeedComponent, Maybe<const TrafficCustomDestinationComponent>,
          On<TrafficRailMovementTag, TrafficCustomMovementTag, AliveTag>, Absent<TrafficAccurateAligmentCustomMovementTag>,
          Absent<TrainTag>>;

// Turns the car, and gives its velocity.
Vec3 Steer(const TrafficRailConfig& config, float step, LocalTransform& at, const TrafficPathComponent& path,
           const TrafficMovementComponent& movement, const TrafficSettingsComponent& settings,
           const TrafficObstacleComponent& obstacle, const SpeedComponent& speed,
           const TrafficCustomDestinationComponent* detour) {
    const TramRailMovementUtils::Motion motion = TramRailMovementUtils::CalculateRailMovement(
        {at, path, movement, settings, speed.Value, obstacle.HasObstacle(), detour != nullptr}, config, step);
    at.Rotation = motion.Rotation;
    return motion.Velocity;
}

}  // namespace

// Moves those that have no body, or a parked one.
struct RailSimpleMovementSystem : System {
    RailCars<Maybe<const PhysicsWorldIndex>> cars_{Required};
    Setting<TrafficRailConfigReference> config_;

    void OnUpdate() override {
        cars_.Parallel([&, step = Time().Delta](const PhysicsWorldIndex* body, LocalTransform& at,
                                                const TrafficPathComponent& path, auto&&... rest) {
            if (!IsLiveBody(body)) at.Position += Steer(*config_, step, at, path, rest...) * step;
        });
    }
};
SYSTEM(RailSimpleMovementSystem).In<TrafficFixedUpdateGroup>().After<TrafficProcessMovementDataSystem>();

struct RailSimplePhysicsMovementSystem : System {
    RailCars<BodyVelocity, const PhysicsWorldIndex, Maybe<const TrafficCustomPhysicsTag>> cars_{Required};
    Setting<TrafficRailConfigReference> config_;

    void OnUpdate() override {
        cars_.Each([&](BodyVelocity& body, const PhysicsWorldIndex& index, const TrafficCustomPhysicsTag* sprung,
                       LocalTransform& at, auto&&... rest) {
            if (!IsLiveBody(&index)) return;
            const float bounce = sprung ? body.Linear.y : 0;  // its springs work on
            // Velocity is not multiplied by the step here, since moving the body is left to the
            // physics. The whole component is replaced, so only the vertical speed of a sprung car
            // is carried over.
            body = {.Linear = Steer(*config_, Time().Delta, at, rest...) + Up * bounce};
        });
    }
};
SYSTEM(RailSimplePhysicsMovementSystem)
    .In<TrafficFixedUpdateGroup>()
    .After<TrafficProcessMovementDataSystem, RailSimpleMovementSystem>();

}  // namespace city
