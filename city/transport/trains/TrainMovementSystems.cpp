// In each step the head gets its speed, the wagons get theirs, and every car moves along its own path.
#include "city/core/CullPhysics.h"
#include "city/core/Groups.h"
#include "city/traffic/Configs.h"
#include "city/transport/trains/Tracks.h"
#include "city/vehicles/HullAdapters.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/RigidBody.h"

namespace city {

struct RailSimplePhysicsMovementSystem;

// Where the body of a car was last sent, and from where. The scene takes all steps of a frame only after the group's last one.
struct TrainSceneMove : Unhashed {
    Vec3 From{0, 0, 0};
    RigidTransform To;
};

namespace {

// A train never runs backwards.
float NextSpeed(const TrafficSettingsComponent& settings, const SpeedComponent& speed, float throttle, float seconds) {
    const float target = speed.CurrentLimit * throttle;
    float next = speed.Value - settings.BrakePower * (throttle == 0 ? 1 : std::abs(throttle)) * seconds;
    if (throttle > 0) next = std::max(next, std::min(speed.Value + settings.Acceleration * seconds, target));
    return next > 0 ? std::min(next, settings.MaxSpeed) : 0;
}

// A proportional controller on the gap. Its gain is bounded, or a small gap would make the wagon jerk.
float FollowingSpeed(float headSpeed, float gap, float wantedGap, float convergenceRate) {
    constexpr float SmallestGap = 0.01f, HighestGain = 10;  // 1/s
    const float wanted = std::max(wantedGap, SmallestGap), most = headSpeed * convergenceRate;
    const float change = (gap - wanted) * std::min(headSpeed / wanted, HighestGain);
    return std::max(headSpeed + std::max(std::min(change, most), -most), 0.0f);
}

// The systems that move cars have the same view of them, behind terms of their own.
struct TrainMover : System {
    template <typename... Terms>
    using Cars = Query<Terms..., const TrafficPathComponent, const TrafficDestinationComponent, const TrafficSettingsComponent,
                       const SpeedComponent, const BoundsComponent, Maybe<const TrafficFixedRouteComponent>,
                       On<TrainTag, TrafficCustomMovementTag, AliveTag>, Absent<TrafficAccurateAligmentCustomMovementTag>>;
    Singleton<PathGraph> graph_;
    Setting<TrafficRailConfigReference> config_;

    // The pose after one step.
    RigidTransform Calculate(const RigidTransform& at, const TrafficPathComponent& path, const TrafficDestinationComponent& to,
                             const TrafficSettingsComponent& settings, const SpeedComponent& speed,
                             const BoundsComponent& bounds, const TrafficFixedRouteComponent* route) const {
        constexpr float LeastToTurn = 0.01f;
        const float step = Time().Delta;
        const Vec3 lift = Up * settings.OffsetY;
        const auto next = Tracks::Advance(*graph_, path, to.NextGlobalPathIndex, at.Position - lift, speed.Value * step);
        if (!next || speed.Value == 0) return at;
        const bool lerps = settings.Has(TrafficAdditionalSettings::HasRailRotationLerp);
        const float share = speed.Value <= LeastToTurn ? 0 : lerps ? std::min(config_->TrainRotationLerpSpeed * step, 1.0f) : 1;
        return {next->Position + lift, Slerp(at.Rotation, LookRotation(Heading(*next, path, to, bounds, route)), share)};
    }

    // From the car's rear axle to its front axle. A car that turned with the rail under its middle would swing its ends into
    // the next lane.
    Vec3 Heading(const PositionOnRoad& middle, const TrafficPathComponent& path, const TrafficDestinationComponent& to,
                 const BoundsComponent& bounds, const TrafficFixedRouteComponent* route) const {
        const float toAxle = bounds.Size.z * 0.4f;
        const auto front = Tracks::Advance(*graph_, path, to.NextGlobalPathIndex, middle.Position, toAxle);
        if (!front || !route) return middle.Direction;
        const int on = path.CurrentGlobalPathIndex;
        Tracks::Behind rear{on, Tracks::DistanceAlong(*graph_, on, path.LocalPathNodeIndex, middle.Position), *route};
        if (!Tracks::GoBack(Entities(), rear, toAxle)) return middle.Direction;
        const Vec3 along = front->Position - graph_->GetPositionOnRoad(rear.Path, rear.Distance).Position;
        return Dot(along, middle.Direction) > toAxle ? along : middle.Direction;
    }
};

}  // namespace

struct TrainSpeedSystem : System {
    Query<SpeedComponent, VelocityComponent, const LocalTransform, const TrafficSettingsComponent, const VehicleInputReader,
          On<TrainParentTag, AliveTag>>
        heads_{Required};

    void OnUpdate() override {
        heads_.Each([step = Time().Delta](SpeedComponent& speed, VelocityComponent& velocity, const LocalTransform& at,
                                          const TrafficSettingsComponent& settings, const VehicleInputReader& input) {
            speed.Value = NextSpeed(settings, speed, input.Throttle, step);
            velocity.Value = at.Forward() * speed.Value;
        });
    }
};
SYSTEM(TrainSpeedSystem).In<TrafficFixedUpdateGroup>().After<RailSimplePhysicsMovementSystem>();

// A wagon sees what its head sees, and runs a little faster or slower to keep its gap. A frame later, the gaps would open and
// close with every change of speed.
struct TrafficWagonSyncSystem : System {
    Query<const TrafficWagonComponent, const TrainComponent, const LocalTransform, const BoundsComponent, SpeedComponent,
          VelocityComponent, TrafficApproachDataComponent, TrafficObstacleComponent, TrafficStateComponent,
          Absent<CustomTrainTag>>
        wagons_{Required};
    Setting<TrafficRailConfigReference> config_;

    void OnUpdate() override {
        const EntityManager& entities = Entities();
        wagons_.Each([&](const TrafficWagonComponent& wagon, const TrainComponent& train, const LocalTransform& at,
                         const BoundsComponent& bounds, SpeedComponent& speed, VelocityComponent& velocity,
                         TrafficApproachDataComponent& approach, TrafficObstacleComponent& obstacle,
                         TrafficStateComponent& state) {
            const Entity head = wagon.OwnerEntity, front = train.NextEntity;
            if (!entities.Has<TrainDataComponent>(head)) return;
            approach = entities.Get<TrafficApproachDataComponent>(head);
            obstacle = entities.Get<TrafficObstacleComponent>(head);
            state = entities.Get<TrafficStateComponent>(head);
            if (!entities.Has<BoundsComponent>(front)) return;

            const float gap = Distance(at.Position, entities.Get<LocalTransform>(front).Position) -
                              (entities.Get<BoundsComponent>(front).Size.z + bounds.Size.z) / 2;
            speed = entities.Get<SpeedComponent>(head);
            speed.Value = FollowingSpeed(speed.Value, gap, entities.Get<TrainDataComponent>(head).WagonOffset,
                                         config_->ConvergenceSpeedRate);
            velocity.Value = at.Forward() * speed.Value;
        });
    }
};
SYSTEM(TrafficWagonSyncSystem).In<TrafficFixedUpdateGroup>().After<TrainSpeedSystem>();

// Moves the cars that have no body, or a parked one.
struct TrainMovementSystem : TrainMover {
    Cars<LocalTransform, Maybe<const PhysicsWorldIndex>> cars_{Required};

    void OnUpdate() override {
        cars_.Each([&](LocalTransform& at, const PhysicsWorldIndex* body, auto&&... car) {
            if (IsLiveBody(body)) return;
            const RigidTransform next = Calculate({at.Position, at.Rotation}, car...);
            at.Position = next.Position;
            at.Rotation = next.Rotation;
        });
    }
};
SYSTEM(TrainMovementSystem).In<TrafficFixedUpdateGroup>().After<TrafficWagonSyncSystem>();

struct TrainPhysicsMovementSystem : TrainMover {
    Cars<LocalTransform, BodyVelocity, const PhysicsWorldIndex> cars_{Required};

    void OnUpdate() override {
        cars_.Each([&](LocalTransform& at, BodyVelocity& velocity, const PhysicsWorldIndex& body, auto&&... car) {
            if (!IsLiveBody(&body)) return;
            const RigidTransform next = Calculate({at.Position, at.Rotation}, car...);
            velocity = {.Linear = (next.Position - at.Position) / Time().Delta};
            at.Rotation = next.Rotation;
        });
    }
};
SYSTEM(TrainPhysicsMovementSystem).In<TrafficFixedUpdateGroup>().After<TrafficWagonSyncSystem, TrainMovementSystem>();

// Sends the kinematic bodies of the hybrid world one step on, for each step of the scene's physics.
struct TrainSceneMovementSystem : TrainMover {
    Query<On<TrainTag, RigidBodyLink>, Absent<TrainSceneMove>> new_;
    Cars<const RigidBodyLink, TrainSceneMove, NotOn<TrafficSceneMovementDisabled>> cars_;

    void OnUpdate() override {
        for (const Entity car : new_.Snapshot()) Entities().Add(car, TrainSceneMove{.From = Vec3(NAN)});
        cars_.Each([&](const RigidBodyLink& link, TrainSceneMove& move, auto&&... car) {
            if (!link.Body) return;
            RigidBody& body = *link.Body;
            if (std::exchange(move.From, body.Position()) != body.Position()) move.To = {body.Position(), body.Rotation()};
            move.To = Calculate(move.To, car...);
            body.MovePosition(move.To.Position);
            body.MoveRotation(move.To.Rotation);
        });
    }
};
SYSTEM(TrainSceneMovementSystem).In<BeforeObjectPhysicsFixedStepGroup>();

}  // namespace city
