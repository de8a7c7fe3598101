// A way round a car is made, followed and ended.
#include "city/core/Groups.h"
#include "city/ground/Outline.h"
#include "city/pedestrians/LocalAvoidance.h"
#include "city/pedestrians/fear/Flight.h"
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

// Where somebody counts as there whose aim lies under a car: beside it, or else behind or before it. None: walls bar all sides.
// A side that a house's corner reaches into is the last choice, since the way on may lead through that.
std::optional<Vec3> FindPlaceBeside(const PhysicsWorld& physics, const ObstacleLayout& outline, const Vec3& aim, float radius) {
    struct Side {
        Vec3 Place;
        bool IsFree;  // as a whole
    };
    const auto meetsWall = [&](const Vec3& from, const Vec3& to) {
        return LocalAvoidance::MeetsWall(physics, AtHeight(FromAbove(from), aim.y), {AtHeight(FromAbove(to), aim.y)}, radius);
    };
    const auto sideOf = [&](const Vec3& from, const Vec3& to) {
        const Vec3 way = Flat(to - from);
        const float along = std::clamp(Dot(aim - from, way) / LengthSquared(way), 0.0f, 1.0f);
        return Side{AtHeight(FromAbove(from + way * along), aim.y), !meetsWall(from, to)};
    };
    std::vector sides{
        sideOf(outline.LeftBottomPoint, outline.LeftTopPoint), sideOf(outline.RightBottomPoint, outline.RightTopPoint),
        sideOf(outline.LeftBottomPoint, outline.RightBottomPoint), sideOf(outline.LeftTopPoint, outline.RightTopPoint)};
    if (DistanceSquared(sides[1].Place, aim) < DistanceSquared(sides[0].Place, aim)) std::swap(sides[0], sides[1]);
    std::erase_if(sides, [&](const Side& side) { return meetsWall(aim, side.Place); });
    std::ranges::stable_partition(sides, &Side::IsFree);
    return sides.empty() ? std::nullopt : std::optional(sides.front().Place);
}

}  // namespace

struct LocalAvoidanceObstacleSystem : System {
    Query<const LocalTransform, const CircleColliderComponent, DestinationComponent, NavAgentComponent,
          On<LocalAvoidanceAgentTag, UpdateNavTargetTag, NavAgentSteeringComponent, PathPointAvoidanceElement>,
          Off<PathLocalAvoidanceEnabledTag>, Present<EnabledNavigationTag>, Absent<CustomMovementTag>>
        blocked_{Required};
    Singleton<CarHashMap> cars_;
    Setting<NavAgentConfigReference> config_;
    Setting<ObstacleAvoidanceSettingsReference> settings_;

    // Few ask in one frame.
    void OnUpdate() override {
        blocked_.Each([&](Entity person, const LocalTransform& at, const CircleColliderComponent& collider,
                          DestinationComponent& destination, NavAgentComponent& agent) {
            Entities().Switch<UpdateNavTargetTag>(person, false);
            agent.HasPath = 0;
            const CarHashEntityComponent* car = FindCar(*cars_->Cars, agent.ObstacleEntity, at.Position);
            const auto isInWay = [&] {
                return ObstacleSquare(*car, collider.Radius).FindCrossing(at.Position, destination.Value).has_value();
            };
            if (!car || !isInWay()) return;

            std::vector<Vec3> corners;
            if (CanPass(person, at.Position, collider.Radius, *car, destination)) {
                if (!isInWay()) return;  // the aim has moved
                corners = FindWay(person, *car, at.Position, destination.Value, collider.Radius);
            }
            if (corners.empty()) destination = destination.SwapBack();
            else Start(person, agent, corners);
        });
    }

    // A car on the pavement may stand close to a house, and another one beside it on the road. Who flees doesn't run round a
    // car towards the gun. Empty: both ways are barred.
    std::vector<Vec3> FindWay(Entity person, const CarHashEntityComponent& car, const Vec3& from, const Vec3& to,
                              float radius) const {
        const ObstacleLayout outline = LocalAvoidance::Outline(*cars_->Cars, car, radius, *settings_);
        std::vector<Vec3> corners = LocalAvoidance::CornersToPass(outline, from, to, settings_->AchieveDistanceSQ);
        const ImpactTriggerData* fright = Flight::FrightOf(Entities(), person);
        const auto isBarred = [&] {
            return IsBarred(from, corners, car.Entity, radius) || (fright && Flight::LeadsTooNear(*fright, from, corners));
        };
        if (!isBarred()) return corners;
        corners = LocalAvoidance::CornersOfOtherWay(outline, from, corners);
        return isBarred() ? std::vector<Vec3>() : corners;
    }
    bool IsBarred(const Vec3& from, const std::vector<Vec3>& corners, Entity car, float radius) const {
        Vec3 at = from;
        return LocalAvoidance::MeetsWall(PhysicsWorld::Of(GetWorld()), from, corners, radius) ||
               std::ranges::any_of(corners, [&](const Vec3& next) {
                   return LocalAvoidance::FindBlockingCar(*cars_->Cars, *config_, std::exchange(at, next), next, radius, car);
               });
    }

    bool CanPass(Entity person, const Vec3& position, float radius, const CarHashEntityComponent& car,
                 DestinationComponent& destination) const {
        const bool isFree =
            settings_->CheckTargetAvailability
                ? FreeTheAim(Entities(), ObstacleLayout(car.Position, car.Rotation, car.BoundsSize * 0.5f, radius),
                             GetRandomGen(static_cast<float>(Time().Elapsed), person.Index, position),
                             settings_->SearchNewTargetAttemptCount, destination)
                : AimBeside(car, radius, destination);
        return isFree && PitchOf(car) <= settings_->MaxSurfaceAngle;
    }

    // Else they would walk round and round a car that stands on their node. The door of a bus is no node. False: nobody gets
    // near.
    bool AimBeside(const CarHashEntityComponent& car, float radius, DestinationComponent& destination) const {
        if (!Entities().Has<NodeSettingsComponent>(destination.DestinationNode) ||
            !ObstacleSquare(car).Contains(destination.Value))
            return true;
        const ObstacleLayout outline = LocalAvoidance::Outline(*cars_->Cars, car, radius, *settings_);
        const auto place = FindPlaceBeside(PhysicsWorld::Of(GetWorld()), outline, destination.Value, radius);
        if (place) destination.Value = *place;
        return place.has_value();
    }

    void Start(Entity person, NavAgentComponent& agent, const std::vector<Vec3>& corners) {
        auto path = Entities().Buffer<PathPointAvoidanceElement>(person);
        for (const Vec3& corner : corners) path.Add({.Point = corner});
        agent.HasPath = 1;
        agent.PathEndPosition = corners.back();
        agent.LastUpdateTimestamp = static_cast<float>(Time().Elapsed);
        Entities().Set(person, NavAgentSteeringComponent{.SteeringTargetValue = path[0].Point, .SteeringTarget = 1});
        Entities().Switch<PathLocalAvoidanceEnabledTag>(person, true);
        Entities().Switch<EnabledNavigationTag>(person, true);
    }
};
SYSTEM(LocalAvoidanceObstacleSystem).In<NavSimulationGroup>().After<NpcRecalculateNavTargetSystem>();

struct FollowAvoidanceSystem : System {
    Query<const LocalTransform, NavAgentSteeringComponent, NavAgentComponent, PathPointAvoidanceElement,
          Touch<AchievedNavTargetTag>, On<PathLocalAvoidanceEnabledTag, EnabledNavigationTag>, Off<AchievedNavTargetTag>>
        avoiding_{Required};
    Setting<ObstacleAvoidanceSettingsReference> settings_;

    void OnUpdate() override {
        avoiding_.Each([&](const LocalTransform& at, NavAgentSteeringComponent& steering, NavAgentComponent& agent,
                           Elements<PathPointAvoidanceElement> path, Touch<AchievedNavTargetTag> achieved) {
            if (DistanceSquared(steering.SteeringTargetValue, at.Position) >= settings_->AchieveDistanceSQ) return;
            if (!path.empty()) path.RemoveAt(0);
            if (!path.empty()) {
                steering.SteeringTargetValue = path[0].Point;
                return;
            }
            agent.ObstacleEntity = {};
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
