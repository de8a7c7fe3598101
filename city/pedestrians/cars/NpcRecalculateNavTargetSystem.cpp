/*
 * Looks for a car across each walker's next stretch and, when one stands there, stores the car and
 * the aim in NavAgentComponent and switches UpdateNavTargetTag on. For people with a
 * LocalAvoidanceAgentTag, LocalAvoidanceObstacleSystem answers later in the same group and
 * switches the tag off again. The fields it leaves in NavAgentComponent decide here when that
 * person may ask anew.
 */
#include "city/core/Groups.h"
#include "city/core/Turns.h"
#include "city/pedestrians/LocalAvoidance.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

// Notices a car in somebody's way, and asks for a path round it.
struct NpcRecalculateNavTargetSystem : System {
    // UpdateNavTargetTag has to be off, so a request that still waits is not made twice.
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
            // The stamp is set when a plan finds a way round or none at all, but not when the
            // straight way proves free. With a RecalcFrequency of 1 and a stamp of 10, the next
            // request is due just after 11.
            const bool isDue = now - agent->LastUpdateTimestamp > config_->RecalcFrequency;
            // After a way round a car, the next leg may begin elsewhere than at a node, and is planned, too.
            const bool beginsAside = avoidsLocally && !onPath && agent->ObstacleEntity && destination &&
                                     agent->PathEndPosition != destination->Value;
            if ((avoidsLocally && !isDue && !beginsAside) || (onPath && !steering.HasSteeringTarget())) return;

            using LocalAvoidance::LastLeg;
            // On a path the stretch ends at the current corner, otherwise at the destination, and
            // without one at the last known path end.
            const LastLeg leg = onPath ? LastLeg{steering.SteeringTargetValue, collider.Radius}
                                : destination
                                    ? LocalAvoidance::LastLegTo(Entities(), *destination, at.Position, collider.Radius)
                                    : LastLeg{agent->PathEndPosition, collider.Radius};
            const auto* car = LocalAvoidance::FindBlockingCar(cars, *config_, at.Position, leg.End, leg.Radius);
            if (!car && !beginsAside) return;
            // car cannot be null here when onPath is set, because beginsAside requires that onPath
            // is not.
            if (onPath && car->Entity == agent->ObstacleEntity && !isDue) return;

            // Without a car the old ObstacleEntity stays, and the next leg is planned round that
            // one.
            if (car) agent.Edit().ObstacleEntity = car->Entity;
            // Makes beginsAside false until the destination changes or DisableAvoidanceSystem
            // resets the path end.
            if (destination) agent.Edit().PathEndPosition = destination->Value;
            request.Switch(true);
        });
    }
};
SYSTEM(NpcRecalculateNavTargetSystem).In<NavSimulationGroup>();

}  // namespace city
