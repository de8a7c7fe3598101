#include "city/core/CullPhysics.h"
#include "city/core/Groups.h"
#include "city/graph/PathGraph.h"
#include "city/traffic/collisions/TrafficCollisionUtils.h"
#include "city/vehicles/VehiclePhysics.h"
#include "engine/entities/System.h"

namespace city {

struct TrafficProcessMovementDataSystem;
struct TrafficSimpleMovementSystem;

namespace {

Vec3 Shortened(const Vec3& v, float by) { return Length(v) > by ? v - Normalized(v) * by : Zero; }

// A simple body has no friction. This stands in for its locked tyres, or for its rims.
void Skid(BodyVelocity& velocity, bool isWreck, float seconds) {
    constexpr float Gravity = 9.81f, ToAxle = 1.5f, SpinSlowing = 0.5f;  // m/s², m, and rad/s² for each m/s²
    const float speed = Length(Flat(velocity.Linear)) + ToAxle * std::abs(velocity.Angular.y),
                slowing = isWreck ? Gravity * GripOfRims(speed) : TrafficCollisionUtils::SkidSlowing(speed);
    velocity.Linear = Shortened(Flat(velocity.Linear), slowing * seconds) + Up * velocity.Linear.y;
    velocity.Angular.y = Shortened(Up * velocity.Angular.y, SpinSlowing * slowing * seconds).y;
}

// A blow may have carried a car past its waypoint. To get back there, it would turn round in its lane.
void SkipPassedWaypoints(const PathGraph& graph, const Vec3& place, TrafficPathComponent& path) {
    const int own = path.CurrentGlobalPathIndex;
    if (!graph.Exist(own)) return;
    const int next = graph.GetTargetWaypointIndexByPoint(own, graph.GetClosestPoint(own, place));
    if (next <= path.LocalPathNodeIndex) return;
    const std::span<const RouteNodeData> nodes = graph.GetRouteNodes(own);
    path.LocalPathNodeIndex = next;
    path.PreviousDestination = nodes[static_cast<size_t>(next - 1)].Position;
    path.DestinationWayPoint = nodes[static_cast<size_t>(next)].Position;
}

// Its next waypoint may be far up a hill: a lorry whose nose was lifted at the foot would hover all the way there.
bool IsInAir(const TrafficPathComponent& path, const Vec3& place) {
    constexpr float Least = 0.05f;
    const Vec3 from = path.PreviousDestination, way = path.DestinationWayPoint - from;
    const float length = Dot(Flat(way), way), share = length > 0 ? Dot(Flat(way), place - from) / length : 0;
    return place.y > from.y + way.y * std::clamp(share, 0.0f, 1.0f) + Least;
}

// A simple body that stands on a slope would creep downhill, out of its parking place or into the car behind. So much friction
// holds it there, but not against whoever shoves it.
float FrictionOf(float before, const Vec3& up, bool stands) {
    constexpr float Level = 0.002f;  // on less it comes to rest anyway
    if (!stands) return 0;
    const float slope = Length(Flat(up));
    return slope > before + Level ? slope : before;  // it may still be settling
}

}  // namespace

// Hands a car's plan to its simple body. The step of physics then moves it, as far as nothing is in the way.
struct TrafficPhysicsMovementSystem : System {
    LiveBodies<BodyVelocity, LocalTransform, const BodyMass, const TrafficMovementComponent, const TrafficSettingsComponent,
               Maybe<const TrafficPathComponent>, On<TrafficTag, HasDriverTag, AliveTag>, Absent<TrafficCustomPhysicsTag>,
               NotOn<TrafficSkiddingTag>, NotOn<TrafficCustomMovementTag>>
        cars_{Required};

    void OnUpdate() override {
        cars_.Parallel([](BodyVelocity& velocity, LocalTransform& at, const BodyMass& mass,
                          const TrafficMovementComponent& movement, const TrafficSettingsComponent& settings,
                          const TrafficPathComponent* path) {
            const float rise = velocity.Linear.y;
            velocity.Linear = movement.LinearVelocity;
            if (path && IsInAir(*path, at.Position - Up * settings.OffsetY))
                velocity.Linear.y = std::min(velocity.Linear.y, rise);
            SetAngularVelocityInWorld(velocity, mass, at.Rotation, movement.AngularVelocity);
            if (!settings.Has(TrafficAdditionalSettings::HasRotationLerp)) at.Rotation = movement.CurrentCalculatedRotation;
        });
    }
};
SYSTEM(TrafficPhysicsMovementSystem)
    .In<TrafficFixedUpdateGroup>()
    .After<TrafficProcessMovementDataSystem, TrafficSimpleMovementSystem>();

// A body that nobody drives, or that was pushed hard, goes where it is pushed and skids to a halt. The car's records follow its
// body: other cars read them.
struct TrafficLooseBodySystem : System {
    template <typename... Reason>
    using Cars = LiveBodies<BodyVelocity, SpeedComponent, VelocityComponent, TrafficMovementComponent, const LocalTransform,
                            Maybe<const TrafficCustomPhysicsTag>, Maybe<const CarExplodeRequestedTag>, On<TrafficTag>,
                            Reason..., NotOn<TrafficCustomMovementTag>, Absent<TrafficCustomLocomotion>>;
    Cars<Absent<HasDriverTag>, On<AliveTag>> abandoned_;
    Cars<NotOn<AliveTag>> wrecks_;
    Cars<On<HasDriverTag, AliveTag, TrafficSkiddingTag>> skidding_;
    MaybeSingleton<PathGraph> graph_;

    void OnUpdate() override {
        const auto follow = [step = Time().Delta](BodyVelocity& body, SpeedComponent& speed, VelocityComponent& velocity,
                                                  TrafficMovementComponent& movement, const LocalTransform& at,
                                                  const TrafficCustomPhysicsTag* sprung, const CarExplodeRequestedTag* burnt) {
            constexpr float Resting = 0.01f;  // writing less than this would only keep the body awake
            if (!sprung && Length(Flat(body.Linear)) + std::abs(body.Angular.y) > Resting) Skid(body, burnt != nullptr, step);
            velocity.Value = movement.LinearVelocity = Length(body.Linear) > Resting ? body.Linear : Zero;
            speed.Value = Dot(velocity.Value, at.Forward());
            movement.TargetSpeed = 0;
        };
        abandoned_.Each(follow);
        wrecks_.Each(follow);
        skidding_.Each(follow);
        for (const Entity car : skidding_.Snapshot()) {
            EntityManager& entities = Entities();
            const float speed = Length(entities.Get<VelocityComponent>(car).Value);
            if (speed > (TrafficCollisionUtils::DrivesOn(entities, car) ? TrafficCollisionUtils::FastestShove : 0)) continue;
            entities.Switch<TrafficSkiddingTag>(car, false);
            const bool isBesidePath =
                entities.Has<TrafficCustomDestinationComponent>(car) || entities.IsOn<TrafficChangingLaneEventTag>(car);
            if (graph_ && !isBesidePath) {
                SkipPassedWaypoints(*graph_, entities.Get<LocalTransform>(car).Position,
                                    entities.Edit<TrafficPathComponent>(car));
            }
        }
    }
};
SYSTEM(TrafficLooseBodySystem).In<TrafficFixedUpdateGroup>().After<TrafficProcessMovementDataSystem>();

// Holds those that stand on a slope, driven or not.
struct TrafficStandingBodySystem : System {
    LiveBodies<const BodyCollider, const LocalTransform, const TrafficMovementComponent, Maybe<const HasDriverTag>,
               On<TrafficTag>, Absent<TrafficCustomPhysicsTag>, Absent<TrafficCustomLocomotion>>
        cars_;
    std::vector<std::pair<Entity, float>> changed_;

    void OnUpdate() override {
        constexpr float Slow = 0.5f;  // m/s, to which a car without a driver may roll downhill on its locked tyres
        cars_.Each([&](Entity car, const BodyCollider& collider, const LocalTransform& at,
                       const TrafficMovementComponent& movement, const HasDriverTag* driver) {
            const bool stands = Length(movement.LinearVelocity) <= (driver ? 0 : Slow);
            const float friction = FrictionOf(collider.Friction, at.Rotation * Up, stands);
            if (friction != collider.Friction) changed_.emplace_back(car, friction);
        });
        for (const auto& [car, friction] : std::exchange(changed_, {})) Entities().Edit<BodyCollider>(car).Friction = friction;
    }
};
SYSTEM(TrafficStandingBodySystem).In<TrafficFixedUpdateGroup>().After<TrafficPhysicsMovementSystem, TrafficLooseBodySystem>();

}  // namespace city
