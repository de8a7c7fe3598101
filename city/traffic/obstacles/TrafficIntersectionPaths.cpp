#include "city/traffic/obstacles/TrafficObstacleUtils.h"
#include "city/utility/VectorExtensions.h"
#include "city/vehicles/ObstacleLayout.h"

namespace city::TrafficObstacleUtils {

namespace {

// Two cars and the point where their paths meet.
struct Meeting {
    const Road& View;
    const CarHashData& Car;
    const CarHashData& Other;
    Vec3 Point;
    Vec3 Direction;  // of the car's path there
    int OtherPath;
    float Distance;       // of the car to the point
    float OtherDistance;  // of the other one

    ObstacleResult WaitFor(ObstacleType type) const { return {Other.Entity, type}; }
};

// Both are in each other's way.
ObstacleResult Resolve(const Meeting& at) {
    if (at.OtherDistance >= at.Distance && !at.View.ResolveCyclicObstacle) return {};
    return at.WaitFor(ObstacleType::Intersect_1_TargetCarCloseToIntersectPoint);
}

// Neither is there yet.
ObstacleResult GiveWay(const Meeting& at) {
    const CarHashData& other = at.Other;
    const Vec3 end = at.View.Graph.GetEndPosition(at.OtherPath);
    if (other.HasState(CarHashData::IsIdle) || at.OtherDistance >= at.View.Config.CalculateDistanceToIntersectPoint ||
        DistanceSquared(other.Position, end) <= DistanceSquared(at.Point, end) || at.Car.Priority > other.Priority)
        return {};
    if (at.Car.Priority < other.Priority) return at.WaitFor(ObstacleType::Intersect_3_OtherHasPriority);
    // Who stands at a light behind somebody else is not waited for.
    const bool stands = other.HasState(CarHashData::InRangeOfSemaphore) && other.HasState(CarHashData::HasObstacle);
    if (at.OtherDistance >= at.Distance || stands) return {};
    return at.WaitFor(ObstacleType::Intersect_4_SamePriority);
}

ObstacleResult CheckByDistance(const Meeting& at) {
    // Both judge alike: else two cars could each think that they are there first.
    const float offset = at.View.Config.SizeOffsetToIntersectPoint;
    const bool isClose = at.Distance < (at.Car.Width + at.Car.Length) * 0.5f + offset;
    const bool isOtherClose =
        at.OtherDistance < (at.Other.Width + at.Other.Length) * 0.5f + (at.Other.HasState(CarHashData::IsIdle) ? 0 : offset);
    if (isClose) return isOtherClose ? Resolve(at) : ObstacleResult();
    return isOtherClose ? at.WaitFor(ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint) : GiveWay(at);
}

// The ground that a car needs at a place: as much again as it covers, on every side.
ObstacleLayout GroundAt(const Vec3& place, const Vec3& direction, const CarHashData& car, float offset = 0) {
    const Vec3 side{direction.z, 0, -direction.x};
    return {place, side * (car.Width + offset), direction * (car.Length + offset)};
}

ObstacleResult CheckByBounds(const Meeting& at, bool isSameTarget) {
    const CarHashData &car = at.Car, &other = at.Other;
    const TrafficObstacleConfig& config = at.View.Config;
    const bool isIdle = other.HasState(CarHashData::IsIdle);
    const float offset = isIdle ? 0 : config.SizeOffsetToIntersectPoint;
    const ObstacleLayout ground = GroundAt(car.Position, car.Forward, car, offset);
    const ObstacleLayout otherGround = GroundAt(other.Position, other.Forward, other, offset);
    const bool isBlocked = otherGround.Intersects(GroundAt(at.Point, at.Direction, car));
    if (ground.Intersects(GroundAt(at.Point, other.Forward, other))) {
        // This ground reaches far beyond the cars. While the other one is not there itself, the nearer one goes.
        const bool isOtherThere = at.OtherDistance < (other.Width + other.Length) * 0.5f;
        const bool isNearer = std::pair(at.Distance, car.Entity) < std::pair(at.OtherDistance, other.Entity);
        return isBlocked && (isOtherThere || !isNearer) ? Resolve(at) : ObstacleResult();
    }
    if (isBlocked) return at.WaitFor(ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint);
    if (!isSameTarget) return GiveWay(at);
    if (isIdle) return {};

    // Both come to the same lane. What if each went on until it is beside the other?
    const Vec3 end = at.View.Graph.GetEndPosition(at.OtherPath);
    const float toPoint = Distance(other.Position, end) - Distance(at.Point, end);
    if (toPoint <= 0 || toPoint >= config.StopDistanceBeforeIntersection || other.HasState(CarHashData::HasObstacle))
        return GiveWay(at);
    const auto beside = [&](const CarHashData& one, const CarHashData& who) {
        const Vec3 place = VectorExtensions::NearestPointOnLine(one.Position, at.Point - one.Position, who.Position);
        return GroundAt(place, one.Forward, one);
    };
    const bool isInTheWay = ground.Intersects(beside(other, car)), isOtherInTheWay = otherGround.Intersects(beside(car, other));
    if (isInTheWay && isOtherInTheWay && car.Priority > other.Priority) return Resolve(at);
    if (isInTheWay && isOtherInTheWay && car.Priority == other.Priority && at.OtherDistance > at.Distance) return {};
    if (isOtherInTheWay) return at.WaitFor(ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint);
    return isInTheWay ? ObstacleResult() : GiveWay(at);
}

bool HasPassed(const Road& road, const CarHashData& car, int path, const IntersectPathInfo& crossing) {
    const int passed = car.LocalPathNodeIndex - 1;
    if (crossing.LocalNodeIndex < passed) return true;
    return (crossing.LocalNodeIndex == NoRouteNode || crossing.LocalNodeIndex == passed) &&
           car.DistanceToEnd < road.Graph.GetDistanceToEnd(path, crossing.IntersectPosition);
}

Vec3 DirectionAt(const Road& road, const CarHashData& car, int path, const IntersectPathInfo& crossing) {
    const auto nodes = road.Graph.GetRouteNodes(path);
    const size_t node = crossing.LocalNodeIndex;
    return node + 1 < nodes.size() ? NormalizedSafe(nodes[node + 1].Position - nodes[node].Position) : car.Forward;
}

bool HaveSameTarget(const Road& road, const CarHashData& car, const CarHashData& other) {
    const CarHashDetails &own = road.Cars.DetailsOf(car), &others = road.Cars.DetailsOf(other);
    return !other.HasState(CarHashData::ParkingCar) &&
           ((own.CurrentNodeIndex && own.CurrentNodeIndex == others.CurrentNodeIndex) ||
            own.DestinationNodeIndex == others.CurrentNodeIndex || own.DestinationNodeIndex == others.DestinationNodeIndex);
}

}  // namespace

ObstacleResult CheckForIntersectionPath(const Road& road, const CarHashData& car, int path) {
    const TrafficObstacleConfig& config = road.Config;
    const auto crossings = road.Graph.GetIntersectedPaths(path);
    if (crossings.empty()) return {};
    const bool looksFar = config.AvoidCrossroadJam && car.HasState(CarHashData::InRangeOfSemaphore);
    for (const IntersectPathInfo& crossing : crossings) {
        const auto others = road.Cars.On(crossing.IntersectedPathIndex);
        if (others.empty() || HasPassed(road, car, path, crossing)) continue;
        const Vec3& point = crossing.IntersectPosition;
        const float distance = Distance(car.Position, point);
        if (!looksFar && distance >= config.CalculateDistanceToIntersectPoint) continue;

        const Vec3 direction = DirectionAt(road, car, path, crossing);
        for (const CarHashData& other : others) {
            if (other.Entity == car.Entity) continue;
            const bool isSameTarget = HaveSameTarget(road, car, other);
            if (isSameTarget ? distance >= config.StopDistanceForSameTargetNode
                             : distance >= config.StopDistanceBeforeIntersection &&
                                   (!looksFar || other.HasState(CarHashData::ParkingCar)))
                continue;
            const Meeting at{.View = road,
                             .Car = car,
                             .Other = other,
                             .Point = point,
                             .Direction = direction,
                             .OtherPath = crossing.IntersectedPathIndex,
                             .Distance = distance,
                             .OtherDistance = Distance(other.Position, point)};
            const bool byBounds = config.IntersectCalculation == IntersectCalculationMethod::Bounds;
            const auto found = byBounds ? CheckByBounds(at, isSameTarget) : CheckByDistance(at);
            if (found.HasObstacle()) return found;
        }
    }
    return {};
}

void ApproachIntersections(const Road& road, const CarHashData& car, int path, ApproachData& approach) {
    const TrafficObstacleConfig& config = road.Config;
    const PathData& data = road.Graph.GetPathData(path);
    if (data.HasOption(PathOptions::EnterOfCrossroad)) return;
    for (const IntersectPathInfo& crossing : road.Graph.GetIntersectedPaths(data)) {
        const Vec3& point = crossing.IntersectPosition;
        const float distance = Distance(car.Position, point);
        const float room = distance - (car.Width + car.Length) * 0.5f - config.SizeOffsetToIntersectPoint;
        // Nearer than that, CheckForIntersectionPath has decided which car goes first.
        if (distance < config.StopDistanceBeforeIntersection || room > approach.Horizon) continue;
        if (Dot(point - car.Position, car.Forward) < 0) continue;
        const auto isNear = [&](const CarHashData& other) {
            const Vec3 way = point - other.Position;
            const float reach = config.CalculateDistanceToIntersectPoint + road.Cars.DetailsOf(other).Horizon;
            return Dot(way, other.Forward) > -other.Length && LengthSquared(way) < reach * reach;
        };
        if (std::ranges::any_of(road.Cars.On(crossing.IntersectedPathIndex), isNear)) approach.LimitRoom(room);
    }
}

}  // namespace city::TrafficObstacleUtils
