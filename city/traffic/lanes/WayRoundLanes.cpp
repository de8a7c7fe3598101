/*
 * Gets cars moving again that stand behind one that was left, by giving them another lane or
 * another way over a crossing. SendToLaneBeside first gathers those that qualify and then
 * redirects them one by one. Cars in a crossing and cars on a street are chosen by different rules
 * and take different ways out.
 */
#include "city/traffic/lanes/WayRoundLanes.h"

#include "city/core/Components.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/lanes/WayRoundStops.h"
#include "city/traffic/lanes/WayRoundTurns.h"
#include "city/traffic/route/TrafficDiversions.h"

namespace city {

// It needs some of its street for that.
static bool StandsBehind(const WayRoundRoad& road, const LeftCar& left, const CarHashEntityComponent& car) {
    constexpr float Farthest = 14, Standing = 0.1f, WayByLength = 1.5f;  // metres, m/s
    const auto* path = road.Entities.TryGet<const TrafficPathComponent>(car.Entity);
    if (!path || !road.Graph.Exist(path->CurrentGlobalPathIndex)) return false;
    // Turned into the car's own frame, z is the distance ahead and x the distance to the side. The
    // gap between the two takes both as pointing the same way.
    const Vec3 offset = Conjugate(car.Rotation) * (left.Position - car.Position);
    const float ahead = offset.z - (car.BoundsSize.z + left.Size.z) / 2;
    // Their widths must overlap, and a 5 metre car needs more than 7.5 metres of its path left.
    return ahead > 0 && ahead < Farthest && std::abs(offset.x) < (car.BoundsSize.x + left.Size.x) / 2 &&
           road.Graph.GetDistanceToEnd(path->CurrentGlobalPathIndex, car.Position) > WayByLength * car.BoundsSize.z &&
           std::abs(road.Entities.Get<const SpeedComponent>(car.Entity).Value) < Standing &&
           MaySetOut(road.Entities, car.Entity);
}

void SendToLaneBeside(const WayRoundRoad& road, const LeftCar& left) {
    constexpr float Near = 25, Aside = 2.5f;  // metres
    constexpr float InCrossing = 8;           // seconds until anybody gives his way up there
    const float longest = road.Entities.Single<TrafficChangeLaneConfigReference>().Config->MaxLength;
    std::vector<Entity> waiting;
    road.AllCars.Near(left.Position, Near, [&](const CarHashEntityComponent& car) {
        if (!StandsBehind(road, left, car)) return false;
        const auto* stuck = road.Entities.TryGet<const TrafficStuckInfoComponent>(car.Entity);
        const bool isInCrossing = StandsInCrossing(road, car.Entity);
        // In a crossing the time held decides, and a car without stuck data is passed over. On a
        // street only those longer than the lane change limit are taken.
        if (isInCrossing ? stuck && stuck->HeldSeconds > InCrossing : car.BoundsSize.z > longest) waiting.push_back(car.Entity);
        return false;
    });
    const auto isFree = [&](int lane) {
        // Looks at every car that was left, not just this one, so nobody is sent from one obstacle
        // to the next.
        return std::ranges::none_of(road.Left, [&](const LeftCar& other) {
            return Distance(road.Graph.GetClosestPoint(lane, other.Position), other.Position) < Aside;
        });
    };
    for (const Entity car : waiting) {
        if (StandsInCrossing(road, car)) {
            // The result is not used: a car that finds no free way stays where it is.
            TakeOtherWayInCrossing(road, car);
            continue;
        }
        const auto lanes =
            road.Graph.GetParallelPaths(road.Entities.Get<const TrafficPathComponent>(car).CurrentGlobalPathIndex);
        const TrafficGroupType group = road.Entities.Get<const TrafficTypeComponent>(car).TrafficGroup;
        const auto lane = std::ranges::find_if(
            lanes, [&](int beside) { return road.Graph.GetPathData(beside).IsAvailable(group) && isFree(beside); });
        // With no open lane beside it the car is left as it is.
        if (lane == lanes.end()) continue;
        if (road.Entities.Has<TrafficDefaultTag>(car)) TrafficChangeLaneUtils::SendOnto(road.Entities, car, *lane);
        else TrafficDiversions::Take(road.Entities, car, TrafficDiversions::Blocked::Lane, isFree);
    }
}

}  // namespace city
