#include "city/core/Groups.h"
#include "city/core/Turns.h"
#include "city/pedestrians/LocalAvoidance.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

// A node with a reach of its own is reached that far before its point. So nobody walks round a bus to get to its near door.
Vec3 EndOfWay(const Vec3& from, const DestinationComponent& destination) {
    if (destination.CustomAchieveDistance == 0) return destination.Value;
    const Vec3 way = destination.Value - from;
    return destination.Value - NormalizedSafe(way) * std::min(destination.CustomAchieveDistance, Length(way));
}

}  // namespace

// Notices a car in somebody's way, and asks for a path round it.
struct NpcRecalculateNavTargetSystem : System {
    Query<const LocalTransform, Touch<NavAgentComponent>, const NavAgentSteeringComponent, const CircleColliderComponent,
          Touch<UpdateNavTargetTag>, Maybe<const DestinationComponent>, Maybe<const EnabledNavigationTag>,
          Maybe<const LocalAvoidanceAgentTag>, Off<UpdateNavTargetTag>, NotOn<IdleTag>, NotOn<AchievedNavTargetTag>,
          Absent<CustomMovementTag>>
        walkers_{Required};
    Singleton<CarHashMap> cars_;
    Setting<NavAgentConfigReference> config_;

    void OnUpdate() override {
        const CarGrid& cars = *cars_->Cars;
        if (cars.IsEmpty()) return;
        const auto now = static_cast<float>(Time().Elapsed);
        constexpr float SecondsBetweenLooks = 0.2f;
        const Turns turns(Time(), SecondsBetweenLooks);
        walkers_.Parallel([&](Entity person, const LocalTransform& at, Touch<NavAgentComponent> agent,
                              const NavAgentSteeringComponent& steering, const CircleColliderComponent& collider,
                              Touch<UpdateNavTargetTag> request, const DestinationComponent* destination,
                              const EnabledNavigationTag* onPath, const LocalAvoidanceAgentTag* avoidsLocally) {
            if (!turns.Include(person)) return;
            const bool isDue = now - agent->LastUpdateTimestamp > config_->RecalcFrequency;
            if ((avoidsLocally && (onPath || !isDue)) || (onPath && !steering.HasSteeringTarget())) return;

            const Vec3 target = onPath        ? steering.SteeringTargetValue
                                : destination ? EndOfWay(at.Position, *destination)
                                              : agent->PathEndPosition;
            const auto* car = LocalAvoidance::FindBlockingCar(cars, *config_, at.Position, target, collider.Radius);
            if (!car || (onPath && car->Entity == agent->ObstacleEntity && !isDue)) return;

            agent.Edit().ObstacleEntity = car->Entity;
            if (destination) agent.Edit().PathEndPosition = destination->Value;
            request.Switch(true);
        });
    }
};
SYSTEM(NpcRecalculateNavTargetSystem).In<NavSimulationGroup>();

}  // namespace city
