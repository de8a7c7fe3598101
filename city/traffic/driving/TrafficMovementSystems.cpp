/*
 * Turns a car's lane limit and driver input into motion, step by step. The limit and the turning
 * rate for the speed are settled first, then the planner writes speed, velocity and the calculated
 * pose to the car's components. A car without a live body or a leading hull is then moved straight
 * from that plan; for the rest, physics or the hull does the moving. The mover must run after the
 * planner in the same group, or it would apply the plan of the step before. Cars that lose their
 * driver or their life drop out of planning, so their records are zeroed separately.
 */
#include "city/core/BlobCurveUtils.h"
#include "city/core/CullPhysics.h"
#include "city/core/Groups.h"
#include "city/traffic/driving/TrafficMovement.h"
#include "city/vehicles/HullAdapters.h"
#include "engine/entities/System.h"

namespace city {

// The limit that a car drives by: that of its lane, or what it may come near with.
struct TrafficSpeedLimitSystem : System {
    Query<SpeedComponent, const TrafficApproachDataComponent, const TrafficMovementComponent, Absent<TrafficWagonComponent>>
        cars_{Required};
    Setting<TrafficCommonSettingsConfigBlobReference> common_;

    void OnUpdate() override {
        const float defaultLimit = common_->DefaultLaneSpeed;
        cars_.Parallel([defaultLimit](SpeedComponent& speed, const TrafficApproachDataComponent& approach,
                                      const TrafficMovementComponent& movement) {
            // Written as a negation, the test catches 0 and negative limits alike. With a default
            // of 10, a lane limit of 0 is overwritten with 10 for good, while one of -1 stays -1
            // and only yields 10 as the limit of this update. A negative default counts as 0.
            float limit = speed.LaneLimit;
            if (!(limit > 0)) {
                limit = std::max(defaultLimit, 0.0f);
                if (speed.LaneLimit == 0) speed.LaneLimit = limit;
            }
            // An approach speed of -1 means that nothing is being approached. Otherwise it can
            // only lower the limit: a lane limit of 15 with an approach speed of 5 gives 5. A car
            // that stands or backs up keeps the 15.
            const bool isForward = movement.CurrentMovementDirection >= 1;
            if (isForward && approach.ApproachSpeed != -1) limit = std::min(limit, approach.ApproachSpeed);
            speed.CurrentLimit = limit;
        });
    }
};
SYSTEM(TrafficSpeedLimitSystem).In<EarlyJobGroup>();

// How fast a car may turn, by its speed.
struct TrafficSpeedRotationSystem : System {
    Query<TrafficRotationSpeedComponent, const SpeedComponent, const TrafficSettingsComponent, On<TrafficTag, HasDriverTag>,
          On<AliveTag>, Absent<TrafficCustomLocomotion>>
        cars_{Required};
    Setting<RotationCurveReference> curve_;

    void OnUpdate() override {
        cars_.Parallel([&](TrafficRotationSpeedComponent& rotation, const SpeedComponent& speed,
                           const TrafficSettingsComponent& settings) {
            // Backwards counts like forwards: 5 or -5 at a top speed of 20 both give 0.25. A top
            // speed of 0 gives a share of 0 instead of a division by zero.
            const float share = settings.MaxSpeed > 0 ? std::abs(speed.Value / settings.MaxSpeed) : 0;
            // The curve yields only a factor, which RotationSpeed scales. The planner reads the
            // result as the share of the turn that is made in a second.
            rotation.Value = BlobCurveUtils::Evaluate(curve_->Values, share) * curve_->RotationSpeed;
        });
    }
};
SYSTEM(TrafficSpeedRotationSystem).In<PreEarlyJobGroup>();

// The body is asked about first, so a sprung car whose body is not live is still moved by its
// transform. Springs matter only once physics is running.
static TrafficMovement::Mover MoverOf(const PhysicsWorldIndex* body, bool isSprung) {
    using enum TrafficMovement::Mover;
    return !IsLiveBody(body) ? Transform : isSprung ? Wheels : Body;
}

// Plans the next step of every car.
struct TrafficProcessMovementDataSystem : System {
    Query<const LocalTransform, const VehicleInputReader, const TrafficPathComponent, const TrafficSettingsComponent,
          const TrafficRotationSpeedComponent, SpeedComponent, VelocityComponent, TrafficMovementComponent,
          Maybe<const PhysicsWorldIndex>, Maybe<const TrafficCustomPhysicsTag>, Maybe<const SceneAdapterComponent>,
          Maybe<const TrafficSceneMovementDisabled>, On<TrafficTag, HasDriverTag>, On<AliveTag>,
          Absent<TrafficCustomLocomotion>>
        cars_{Required};
    Setting<TrafficCommonSettingsConfigBlobReference> common_;

    void OnUpdate() override {
        const auto type = common_->SimplePhysicsType;
        cars_.Parallel([type, step = Time().Delta](
                           const LocalTransform& at, const VehicleInputReader& input, const TrafficPathComponent& path,
                           const TrafficSettingsComponent& settings, const TrafficRotationSpeedComponent& rotation,
                           SpeedComponent& speed, VelocityComponent& velocity, TrafficMovementComponent& movement,
                           const PhysicsWorldIndex* body, const TrafficCustomPhysicsTag* sprung,
                           const SceneAdapterComponent* hull, const TrafficSceneMovementDisabled* resting) {
            // A leading hull goes before whatever body the entity has. The car then counts as one
            // on wheels, so the plan leaves its speed and velocity to physics.
            const auto mover = IsLedByHull(hull, resting) ? TrafficMovement::Mover::Wheels : MoverOf(body, sprung != nullptr);
            // Taken from the path and not from the throttle's sign, which may be negative just to
            // brake.
            const bool isToReverse = path.PathDirection == PathForwardType::Backward;
            TrafficMovement::Plan({settings, at, input.Throttle, path.DestinationWayPoint, rotation.Value, mover, isToReverse},
                                  type, step, speed, velocity, movement);
        });
    }
};
SYSTEM(TrafficProcessMovementDataSystem).In<TrafficFixedUpdateGroup>().WithWorld();

// Moves cars as planned that have no body, or a parked one, unless their hull drives.
struct TrafficSimpleMovementSystem : System {
    Query<LocalTransform, const TrafficMovementComponent, Maybe<const PhysicsWorldIndex>, Maybe<const SceneAdapterComponent>,
          Maybe<const TrafficSceneMovementDisabled>, On<TrafficTag, HasDriverTag>, On<AliveTag>,
          NotOn<TrafficCustomMovementTag>>
        cars_{Required};

    void OnUpdate() override {
        cars_.Parallel([step = Time().Delta](LocalTransform& at, const TrafficMovementComponent& movement,
                                             const PhysicsWorldIndex* body, const SceneAdapterComponent* hull,
                                             const TrafficSceneMovementDisabled* resting) {
            // These are the tests by which the planner chooses Mover::Transform, turned round.
            // Both places have to change together, or a car would be moved twice or not at all.
            if (IsLiveBody(body) || IsLedByHull(hull, resting)) return;
            // The position advances by the velocity, so 10 m/s over a step of 0.02 s makes 0.2 m.
            // The rotation is taken over whole, because the plan has already worked out the
            // heading for the end of the step.
            at.Position += movement.LinearVelocity * step;
            at.Rotation = movement.CurrentCalculatedRotation;
        });
    }
};
SYSTEM(TrafficSimpleMovementSystem).In<TrafficFixedUpdateGroup>().After<TrafficProcessMovementDataSystem>();

// Without a live body, a car that loses its driver or its life stops dead. Its records have to say so: other cars read them.
struct TrafficStandstillSystem : System {
    // The conditions of one query must all hold, but here either reason is enough, hence two
    // queries from one template. A wreck without a driver is visited twice, which does no harm, as
    // zeros are written both times.
    template <typename Reason>
    using Cars = Query<SpeedComponent, VelocityComponent, TrafficMovementComponent, Maybe<const PhysicsWorldIndex>,
                       Maybe<const SceneAdapterComponent>, Maybe<const TrafficSceneMovementDisabled>, On<TrafficTag>, Reason,
                       NotOn<TrafficCustomMovementTag>, Absent<TrafficCustomLocomotion>>;
    Cars<Absent<HasDriverTag>> abandoned_;
    Cars<NotOn<AliveTag>> wrecks_;

    void OnUpdate() override {
        const auto stand = [](SpeedComponent& speed, VelocityComponent& velocity, TrafficMovementComponent& movement,
                              const PhysicsWorldIndex* body, const SceneAdapterComponent* hull,
                              const TrafficSceneMovementDisabled* resting) {
            // With a live body or a leading hull the car may roll on, so its records are left as
            // they are.
            if (IsLiveBody(body) || IsLedByHull(hull, resting)) return;
            speed.Value = movement.TargetSpeed = 0;
            velocity.Value = movement.LinearVelocity = Zero;
        };
        abandoned_.Each(stand);
        wrecks_.Each(stand);
    }
};
// The limit system reads the movement component and writes the speed component, both of which are
// written here, so the two run in a fixed order.
SYSTEM(TrafficStandstillSystem).In<EarlyJobGroup>().After<TrafficSpeedLimitSystem>();

}  // namespace city
