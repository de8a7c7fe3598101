/*
 * Decides whether a car must wait where its path meets another one. CheckForIntersectionPath drops
 * the crossings that are behind the car or too far off, and makes a Meeting with cars on the other
 * path. CheckByDistance sorts these by who is already at the point: Resolve handles both, GiveWay
 * neither. The first car to wait for ends the search, so it need not be the nearest one.
 */
#include "city/traffic/TrafficObstacleUtils.h"

namespace city::TrafficObstacleUtils {

namespace {

// Two cars and the point where their paths meet.
struct Meeting {
    const Road& View;
    const CarHashData& Car;
    const CarHashData& Other;
    Vec3 Point;
    int OtherPath;
    float Distance;       // of the car to the point
    float OtherDistance;  // of the other one

    ObstacleResult WaitFor(ObstacleType type) const { return {Other.Entity, type}; }
};

// Both are in each other's way.
ObstacleResult Resolve(const Meeting& at) {
    // The nearer car goes, and at equal distances this one does too. With ResolveCyclicObstacle
    // set it waits even if it is nearer.
    if (at.OtherDistance >= at.Distance && !at.View.ResolveCyclicObstacle) return {};
    return at.WaitFor(ObstacleType::Intersect_1_TargetCarCloseToIntersectPoint);
}

// Neither is there yet.
ObstacleResult GiveWay(const Meeting& at) {
    const CarHashData& other = at.Other;
    const Vec3 end = at.View.Graph.GetEndPosition(at.OtherPath);
    // No need to wait for one that is idle, still far, past the point (nearer to its path's end
    // than the point is) or of lower priority.
    if (other.HasState(CarHashData::IsIdle) || at.OtherDistance >= at.View.Config.CalculateDistanceToIntersectPoint ||
        DistanceSquared(other.Position, end) <= DistanceSquared(at.Point, end) || at.Car.Priority > other.Priority)
        return {};
    if (at.Car.Priority < other.Priority) return at.WaitFor(ObstacleType::Intersect_3_OtherHasPriority);
    // Who stands at a light behind somebody else is not waited for.
    const bool stands = other.HasState(CarHashData::InRangeOfSemaphore) && other.HasState(CarHashData::HasObstacle);
    // At equal priority the nearer car goes: with the other at 8 m and this one at 10 m, this one
    // waits.
    if (at.OtherDistance >= at.Distance || stands) return {};
    return at.WaitFor(ObstacleType::Intersect_4_SamePriority);
}

ObstacleResult CheckByDistance(const Meeting& at, bool isSameTarget) {
    const float offset = at.View.Config.SizeOffsetToIntersectPoint;
    // A car 2 m wide and 4 m long, with an offset of 0.5, is at the point below 3.5 m.
    const bool isClose = at.Distance < (at.Car.Width + at.Car.Length) * 0.5f + offset;
    const float extra = isSameTarget && !at.Other.HasState(CarHashData::IsIdle) ? offset : 0;
    const bool isOtherClose = at.OtherDistance < (at.Car.Width + at.Other.Length) * 0.5f + extra;
    // Who is there alone drives on: stopping now would block the other path.
    if (isClose) return isOtherClose ? Resolve(at) : ObstacleResult();
    return isOtherClose ? at.WaitFor(ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint) : GiveWay(at);
}

}  // namespace

ObstacleResult CheckForIntersectionPath(const Road& road, const CarHashData& car, int path) {
    const TrafficObstacleConfig& config = road.Config;
    const auto crossings = road.Graph.GetIntersectedPaths(path);
    if (crossings.empty()) return {};
    const CarHashDetails& details = road.Cars.DetailsOf(car);
    // Near a light this lifts the distance limits below, except for cars with the same target and
    // parking ones.
    const bool looksFar = config.AvoidCrossroadJam && car.HasState(CarHashData::InRangeOfSemaphore);
    for (const IntersectPathInfo& crossing : crossings) {
        const auto others = road.Cars.On(crossing.IntersectedPathIndex);
        if (others.empty()) continue;
        const Vec3& point = crossing.IntersectPosition;
        const int passed = car.LocalPathNodeIndex - 1;
        // With LocalPathNodeIndex 3, crossings at nodes 0 and 1 are behind. At node 2 the index
        // can't tell, so the way left decides: with 10 m to go and the point 12 m from the
        // destination, the car is past it.
        if (crossing.LocalNodeIndex < passed) continue;
        if ((crossing.LocalNodeIndex == NoRouteNode || crossing.LocalNodeIndex == passed) &&
            car.DistanceToEnd < Distance(point, details.Destination))
            continue;
        const float distance = Distance(car.Position, point);
        if (!looksFar && distance >= config.CalculateDistanceToIntersectPoint) continue;

        for (const CarHashData& other : others) {
            if (other.Entity == car.Entity) continue;
            const CarHashDetails& to = road.Cars.DetailsOf(other);
            const bool isSameTarget = !other.HasState(CarHashData::ParkingCar) &&
                                      ((details.CurrentNodeIndex && details.CurrentNodeIndex == to.CurrentNodeIndex) ||
                                       details.DestinationNodeIndex == to.CurrentNodeIndex ||
                                       details.DestinationNodeIndex == to.DestinationNodeIndex);
            if (isSameTarget ? distance >= config.StopDistanceForSameTargetNode
                             : distance >= config.StopDistanceBeforeIntersection &&
                                   (!looksFar || other.HasState(CarHashData::ParkingCar)))
                continue;
            const Meeting at{road, car, other, point, crossing.IntersectedPathIndex, distance, Distance(other.Position, point)};
            if (const auto found = CheckByDistance(at, isSameTarget); found.HasObstacle()) return found;
        }
    }
    return {};
}

}  // namespace city::TrafficObstacleUtils
