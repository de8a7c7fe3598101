// A way round a car is made, followed and ended.
#include "city/core/Groups.h"
#include "city/ground/Outline.h"
#include "city/pedestrians/LocalAvoidance.h"
#include "city/pedestrians/walking/NextNode.h"
#include "city/vehicles/CarFootprint.h"
#include "engine/entities/System.h"

namespace city {

struct NpcRecalculateNavTargetSystem;

namespace {

const CarHashEntityComponent* FindCar(const CarGrid& cars, Entity car, const Vec3& near) {
    constexpr float Reach = 20;
    const CarHashEntityComponent* found = nullptr;
    cars.Near(near, Reach, [&](const CarHashEntityComponent& one) { return one.Entity == car && (found = &one); });
    return found;
}

// Degrees. Beside a ramp there may be no ground to walk on.
float PitchOf(const CarHashEntityComponent& car) {
    return std::asin(std::min(std::abs((car.Rotation * Forward).y), 1.0f)) * RadiansToDegrees;
}

// Moves an aim that lies under the car to another point of its node. False when none is found.
bool FreeTheAim(const EntityManager& entities, const ObstacleLayout& car, RandomGenerator random, int attempts,
                DestinationComponent& destination) {
    const auto isCovered = [box = car.Limits](const Vec3& p) {
        return p.x >= box.x && p.x <= box.y && p.z >= box.z && p.z <= box.w;
    };
    if (!entities.Has<NodeSettingsComponent>(destination.DestinationNode)) return false;
    if (!isCovered(destination.Value)) return true;
    for (int left = attempts; left > 0; --left) {
        const Vec3 point = DestinationNodeUtils::GetDestination(random, entities, destination.DestinationNode);
        if (!isCovered(point)) return destination.Value = point, true;
        random = RandomGenerator(random.State() + static_cast<uint32_t>(left) * SeedStep);
    }
    return false;
}

// Whoever comes to a door or a seat goes on from that very place.
bool MustBeReached(const EntityManager& entities, Entity node) {
    const auto* settings = entities.TryGet<NodeSettingsComponent>(node);
    return settings && (settings->NodeType == PedestrianNodeType::House || settings->NodeType == PedestrianNodeType::Sit);
}

// Nobody walks all the way round a lorry to a door beside it.
bool IsLongWayRound(const NavAgentConfig& config, const Vec3& from, const std::vector<Vec3>& way, const Vec3& aim) {
    const float straight = Distance(from, aim);
    return config.RevertTargetSupport && straight <= config.RevertEndTargetRemainingDistance &&
           LocalAvoidance::LengthOfWay(from, way, aim) - straight >= config.RevertSteeringTargetDistance;
}

// Beside, behind and before a car, the nearest first.
std::array<Vec3, 4> PlacesBeside(const ObstacleLayout& outline, const Vec3& aim) {
    const auto onto = [&](const Vec3& from, const Vec3& to) {
        const Vec3 side = Flat(to - from);
        return AtHeight(FromAbove(from + side * std::clamp(Dot(aim - from, side) / LengthSquared(side), 0.0f, 1.0f)), aim.y);
    };
    std::array places{
        onto(outline.LeftBottomPoint, outline.LeftTopPoint), onto(outline.RightBottomPoint, outline.RightTopPoint),
        onto(outline.LeftBottomPoint, outline.RightBottomPoint), onto(outline.LeftTopPoint, outline.RightTopPoint)};
    std::ranges::sort(places, {}, [&](const Vec3& place) { return DistanceSquared(place, aim); });
    return places;
}

}  // namespace

// Plans the whole way past a car and on to the aim, which may lie behind a house's corner.
struct LocalAvoidanceObstacleSystem : System {
    Query<const LocalTransform, const CircleColliderComponent, DestinationComponent, NavAgentComponent,
          On<LocalAvoidanceAgentTag, UpdateNavTargetTag, NavAgentSteeringComponent, PathPointAvoidanceElement>,
          Off<PathLocalAvoidanceEnabledTag>, Present<EnabledNavigationTag>, Absent<CustomMovementTag>>
        blocked_{Required};
    Singleton<CarHashMap> cars_;
    Setting<NavAgentConfigReference> config_;
    Setting<ObstacleAvoidanceSettingsReference> settings_;

    using Way = std::vector<Vec3>;  // its corners

    // Few ask in one frame.
    void OnUpdate() override {
        blocked_.Each([&](Entity person, const LocalTransform& at, const CircleColliderComponent& collider,
                          DestinationComponent& destination, NavAgentComponent& agent) {
            Entities().Switch<UpdateNavTargetTag>(person, false);
            agent.HasPath = 0;
            const CarHashEntityComponent* car = FindCar(*cars_->Cars, agent.ObstacleEntity, at.Position);
            const Vec3 aim = destination.Value;
            std::optional<Way> way = car ? PlanWay(person, *car, at.Position, collider.Radius, destination) : Way();
            if (!way) {
                TurnBack(Entities(), destination);
                way = PlanWay(person, *car, at.Position, collider.Radius, destination);
            }
            agent.PathEndPosition = destination.Value;
            if (way && way->empty()) {
                if (destination.Value == aim) agent.ObstacleEntity = {};  // and from there on, from node to node
                return;
            }
            agent.LastUpdateTimestamp = static_cast<float>(Time().Elapsed);
            if (way) Start(person, agent, *way);
        });
    }

    // No corners: the straight way is free. None: there is no way, and the aim may have moved.
    std::optional<Way> PlanWay(Entity person, const CarHashEntityComponent& car, const Vec3& from, float radius,
                               DestinationComponent& destination) const {
        const LocalAvoidance::LastLeg straight = LocalAvoidance::LastLegTo(Entities(), destination, from, radius);
        if (LocalAvoidance::StandsBetween(car, from, straight.End, straight.Radius)) {
            if (PitchOf(car) > settings_->MaxSurfaceAngle) return std::nullopt;
            if (settings_->CheckTargetAvailability &&
                !FreeTheAim(Entities(), ObstacleLayout(car.Position, car.Rotation, car.BoundsSize * 0.5f, radius),
                            GetRandomGen(static_cast<float>(Time().Elapsed), person.Index, from),
                            settings_->SearchNewTargetAttemptCount, destination))
                return std::nullopt;
        }
        // Else they would walk round and round a car that stands on their node, or close to it.
        if (LocalAvoidance::LeadsIntoVehicle(Entities(), destination) ||
            !ObstacleSquare(car, radius).Contains(destination.Value))
            return FindWay(car, from, destination, radius);
        if (MustBeReached(Entities(), destination.DestinationNode)) return std::nullopt;
        const PhysicsWorld& physics = PhysicsWorld::Of(GetWorld());
        DestinationComponent beside = destination;
        for (const Vec3& place :
             PlacesBeside(LocalAvoidance::Outline(*cars_->Cars, car, radius, *settings_), destination.Value)) {
            beside.Value = place;
            std::optional<Way> way = FindWay(car, from, beside, radius);
            if (!way) continue;
            const Vec3 last = way->empty() ? from : way->back();
            if (MeetsCar(last, {place}, radius) || LocalAvoidance::MeetsWall(physics, last, {place}, radius)) continue;
            destination = beside;
            return way;
        }
        return std::nullopt;
    }

    // A car on the pavement may stand close to a house, and another one beside it on the road.
    std::optional<Way> FindWay(const CarHashEntityComponent& car, const Vec3& from, const DestinationComponent& to,
                               float radius) const {
        const PhysicsWorld& physics = PhysicsWorld::Of(GetWorld());
        const ObstacleLayout outline = LocalAvoidance::Outline(*cars_->Cars, car, radius, *settings_);
        for (Way& way : LocalAvoidance::WaysPast(outline, from, to.Value)) {
            const Vec3 last = way.empty() ? from : way.back();
            const LocalAvoidance::LastLeg leg = LocalAvoidance::LastLegTo(Entities(), to, last, radius);
            if (!MeetsCar(from, way, radius) && !MeetsCar(car, last, leg) &&
                !LocalAvoidance::MeetsWall(physics, from, way, radius) && !LocalAvoidance::MeetsWall(physics, last, {leg.End}))
                return IsLongWayRound(*config_, from, way, leg.End) ? std::nullopt : std::optional(std::move(way));
        }
        return std::nullopt;
    }
    bool MeetsCar(const Vec3& from, const Way& way, float radius) const {
        return LocalAvoidance::MeetsCar(*cars_->Cars, *config_, from, way, radius);
    }
    // Others that stand farther on may have gone by then.
    bool MeetsCar(const CarHashEntityComponent& car, const Vec3& from, const LocalAvoidance::LastLeg& leg) const {
        constexpr float NextSteps = 5;  // metres
        return LocalAvoidance::StandsBetween(car, from, leg.End, leg.Radius) ||
               MeetsCar(from, {from + VectorExtensions::Capped(leg.End - from, NextSteps)}, leg.Radius);
    }

    void Start(Entity person, NavAgentComponent& agent, const Way& way) {
        auto path = Entities().Buffer<PathPointAvoidanceElement>(person);
        for (const Vec3& corner : way) path.Add({.Point = corner});
        agent.HasPath = 1;
        Entities().Set(person, NavAgentSteeringComponent{.SteeringTargetValue = way.front(), .SteeringTarget = 1});
        Entities().Switch<PathLocalAvoidanceEnabledTag>(person, true);
        Entities().Switch<EnabledNavigationTag>(person, true);
    }
};
SYSTEM(LocalAvoidanceObstacleSystem).In<NavSimulationGroup>().After<NpcRecalculateNavTargetSystem>();

struct FollowAvoidanceSystem : System {
    Query<const LocalTransform, NavAgentSteeringComponent, PathPointAvoidanceElement, Touch<AchievedNavTargetTag>,
          On<PathLocalAvoidanceEnabledTag, EnabledNavigationTag>, Off<AchievedNavTargetTag>>
        avoiding_{Required};
    Setting<ObstacleAvoidanceSettingsReference> settings_;

    void OnUpdate() override {
        avoiding_.Each([&](const LocalTransform& at, NavAgentSteeringComponent& steering,
                           Elements<PathPointAvoidanceElement> path, Touch<AchievedNavTargetTag> achieved) {
            if (DistanceSquared(steering.SteeringTargetValue, at.Position) >= settings_->AchieveDistanceSQ) return;
            if (!path.empty()) path.RemoveAt(0);
            if (!path.empty()) {
                steering.SteeringTargetValue = path[0].Point;
                return;
            }
            achieved.Switch(true);
        });
    }
};
SYSTEM(FollowAvoidanceSystem).In<NavSimulationGroup>().After<LocalAvoidanceObstacleSystem>();

// Lets people walk straight again: at the end of their path, for a new request, or when somebody else has ended it.
struct DisableAvoidanceSystem : System {
    Query<NavAgentComponent, NavAgentSteeringComponent, PathPointAvoidanceElement, Touch<PathLocalAvoidanceEnabledTag>,
          Touch<EnabledNavigationTag>, Touch<AchievedNavTargetTag>, Maybe<const UpdateNavTargetTag>,
          On<PathLocalAvoidanceEnabledTag>>
        avoiding_{Required};

    void OnUpdate() override {
        avoiding_.Each([](NavAgentComponent& agent, NavAgentSteeringComponent& steering,
                          Elements<PathPointAvoidanceElement> path, Touch<PathLocalAvoidanceEnabledTag> hasPath,
                          Touch<EnabledNavigationTag> navigates, Touch<AchievedNavTargetTag> achieved,
                          const UpdateNavTargetTag* asksAgain) {
            if (navigates.IsOn() && !achieved.IsOn() && !asksAgain) return;
            if (!achieved.IsOn()) agent.PathEndPosition = Zero;  // it is not where it was to lead, and plans anew
            path.Clear();
            agent.HasPath = steering.SteeringTarget = 0;
            hasPath.Switch(false);
            navigates.Switch(false);
            achieved.Switch(false);
        });
    }
};
SYSTEM(DisableAvoidanceSystem).In<LateEventGroup>();

}  // namespace city
