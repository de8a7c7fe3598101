#include "city/traffic/wayround/WayRoundStandoffs.h"

#include "city/traffic/route/FollowRoute.h"
#include "city/traffic/wayround/WayRoundMoves.h"

namespace city {

bool IsStuckBesideLane(const EntityManager& entities, const PathGraph& graph, Entity car) {
    constexpr float Patience = 8;  // seconds
    return entities.Get<const TrafficStuckInfoComponent>(car).HeldSeconds >= Patience &&
           HasStopped(entities.Get<const SpeedComponent>(car).Value) &&
           // Whoever has set out round something reaches into the next lane with his nose first.
           (entities.Has<TrafficWayRoundComponent>(car) ||
            IsBesideLane(graph, entities.Get<const TrafficPathComponent>(car).CurrentGlobalPathIndex,
                         entities.Get<const LocalTransform>(car).Position));
}

// The driver right before a car who looks towards it, and stands.
static Entity FindOpponent(const WayRoundRoad& road, Entity car) {
    constexpr float Near = 4, Towards = -0.5f;  // metres, the cosine
    const LocalTransform& at = road.At(car);
    const std::array ahead{at.Position + at.Forward() * (road.SizeOf(car).z / 2 + Near)};
    const Entity other = FindInWay(road, {.Car = car, .Points = ahead}).Car;
    const bool isDriver = other && road.IsDriver(other);
    if (!isDriver || !road.HasStopped(other)) return {};
    return Dot(road.At(other).Forward(), at.Forward()) < Towards ? other : Entity();
}

void EndStandoff(const WayRoundRoad& road, Entity car) {
    constexpr float Back = 4.5f, NoseBack = 2;        // metres; who is still in his lane only takes his nose back
    constexpr float Patience = 20, LongEnough = 1e5;  // seconds
    const Entity other = FindOpponent(road, car);
    if (!other) return;
    // It has not moved since, so nobody could make room.
    auto& stuck = road.Entities.Edit<TrafficStuckInfoComponent>(car);
    if (stuck.HeldSeconds > Patience) stuck.HeldSeconds = LongEnough;  // to be taken away
    const bool isBeside = IsBesideLane(road.Graph, road.PathOf(car), road.At(car).Position);
    if (!BackOut(road, car, isBeside ? Back : NoseBack)) BackUp(road, other, Back);
}

}  // namespace city
