#include "city/traffic/obstacles/TrafficObstacleUtils.h"

#include "city/vehicles/ObstacleLayout.h"

#include <optional>
#include <ranges>

namespace city::TrafficObstacleUtils {

void CheckApproachState(const CarHashData& other, float distance, const TrafficObstacleConfig& config, ApproachData& approach) {
    if (distance >= config.MinDistanceToStartApproachSoft || distance >= approach.Distance) return;
    const bool isNear = distance < config.MinDistanceToStartApproach;
    approach = {
        .Speed = other.Speed, .ApproachType = isNear ? ApproachType::Default : ApproachType::Soft, .Distance = distance};
}

// A car that is ahead on the way.
static bool IsInTheWay(const Road& road, const CarHashData& car, const CarHashData& other, ApproachData& approach) {
    const float distance = Distance(car.Position, other.BackwardPoint());
    CheckApproachState(other, distance, road.Config, approach);
    return distance < road.Config.MaxDistanceToObstacle && !road.RaycastMode;
}

ObstacleResult CheckPathForObstacle(const Road& road, const CarHashData& car, int path, ApproachData& approach) {
    for (const CarHashData& other : road.Cars.AheadOf(car, path) | std::views::reverse) {
        if (other.Entity == car.Entity) continue;
        if (IsInTheWay(road, car, other, approach)) return {other.Entity, ObstacleType::DefaultPath};
        // Behind this one nobody is nearer. Who is still coming in from another lane hides nobody.
        if (!other.HasState(CarHashData::ChangingLane)) break;
    }
    return {};
}

static ObstacleResult CheckNextPaths(const Road& road, const CarHashData& car, int carPath, int path, ApproachData& approach,
                                     bool isFirst) {
    for (const int next : road.Graph.GetConnectedPaths(path)) {
        if (next == carPath) continue;
        const PathData& data = road.Graph.GetPathData(next);
        if (!isFirst && data.PathConnectionType == PathConnectionType::PathPoint) continue;
        for (const CarHashData& other : road.Cars.On(next) | std::views::reverse) {
            if (other.Entity == car.Entity) continue;
            if (IsInTheWay(road, car, other, approach)) return {other.Entity, ObstacleType::DefaultPath};
        }
        if (isFirst && data.PathLength <= road.Config.ShortPathLength)
            if (const auto found = CheckNextPaths(road, car, carPath, next, approach, false); found.HasObstacle()) return found;
    }
    return {};
}

ObstacleResult CheckNextPaths(const Road& road, const CarHashData& car, int path, ApproachData& approach) {
    return CheckNextPaths(road, car, path, path, approach, true);
}

// The route node that the car's corridor leads to.
static Vec3 GetWaypointPoint(const Road& road, const CarHashData& car, int path) {
    const auto nodes = road.Graph.GetRouteNodes(path);
    if (nodes.size() >= 3)
        for (size_t i = car.LocalPathNodeIndex; i < nodes.size(); ++i)
            if (DistanceSquared(nodes[i].Position, car.ForwardPoint()) >= road.Config.NeighboringDistanceSQ)
                return nodes[i].Position;
    return nodes[car.LocalPathNodeIndex].Position;
}

// What somebody on the way from one point to another covers of the ground.
static ObstacleLayout GroundBetween(const Vec3& start, const Vec3& end, float halfWidth) {
    const Vec3 ahead = (end - start) * 0.5f;
    return {start + ahead, NormalizedSafe(Vec3(ahead.z, 0, -ahead.x)) * halfWidth, ahead};
}

// Somebody on the path who reaches into the corridor between the car's front and the point that `getEnd()` gives.
static ObstacleResult CheckCorridor(const Road& road, const CarHashData& car, int path, auto&& getEnd) {
    constexpr float sideSpace = 0.5f;
    for (const CarHashData& other : road.Cars.On(path)) {
        const Vec3 offset = other.Position - car.Position;
        const float reach = road.Config.MaxDistanceToObstacle + other.Length * 0.5f, ahead = Dot(offset, car.Forward);
        if (ahead <= 0 || LengthSquared(offset) >= reach * reach || other.HasState(CarHashData::ParkingCar)) continue;
        if (ahead <= road.Config.InFrontOfViewDot * Length(offset)) continue;
        const ObstacleLayout corridor = GroundBetween(car.ForwardPoint(), getEnd(), car.Width * 0.5f + sideSpace);
        if (corridor.Intersects(GroundBetween(other.BackwardPoint(), other.ForwardPoint(), other.Width * 0.5f)))
            return {other.Entity, ObstacleType::NeighborPath};
    }
    return {};
}

ObstacleResult CheckForNeighbourPath(const Road& road, const CarHashData& car, int path) {
    const PathData& data = road.Graph.GetPathData(path);
    const auto getEnd = [&] { return GetWaypointPoint(road, car, path); };
    // On lanes beside, who has just changed lanes or turned may still reach into this one.
    for (const auto& lanes : {road.Graph.GetNeighbourPaths(data), road.Graph.GetParallelPaths(data)})
        for (const int lane : lanes)
            if (const auto found = CheckCorridor(road, car, lane, getEnd); found.HasObstacle()) return found;
    return {};
}

ObstacleResult CheckWayOut(const Road& road, const CarHashData& car, int path, const Vec3& point) {
    return CheckCorridor(road, car, path, [&] { return point; });
}

ObstacleResult CheckPathForChangeLaneObstacle(const Road& road, const CarHashData& car, int path) {
    for (const CarHashData& other : road.Cars.On(path)) {
        if (!other.HasState(CarHashData::ChangingLane) || other.Entity == car.Entity) continue;
        const Vec3& destination = road.Cars.DetailsOf(other).Destination;
        if (Distance(other.Position, destination) >= road.Config.CloseDistanceToChangeLanePoint) continue;
        const Vec3 offset = destination - car.Position;
        const float distance = Length(offset);
        // Too near to stop for, the other one stops.
        if (Dot(offset, car.Forward) >= 0 && distance < road.Config.StopDistanceBeforeIntersection &&
            distance >= 1.2f * car.Length)
            return {other.Entity, ObstacleType::ChangingLane};
    }
    return {};
}

ObstacleResult CheckTargetLane(const Road& road, const CarHashData& car, int path, ApproachData& approach) {
    const TrafficObstacleConfig& config = road.Config;
    const CarHashDetails& details = road.Cars.DetailsOf(car);
    const bool isClose = Distance(car.Position, details.Destination) < config.CloseDistanceToChangeLanePoint;
    const float stopDistance = isClose ? config.MaxDistanceToObstacleChangeLane : config.MaxDistanceToObstacle;
    for (const CarHashData& other : road.Cars.AheadOf(car, path) | std::views::reverse) {
        const float distance = Distance(car.Position, other.BackwardPoint());
        CheckApproachState(other, distance, config, approach);
        const bool isChanging = other.HasState(CarHashData::ChangingLane);
        // Who waits for this car is no reason to wait.
        if (distance < stopDistance && other.ObstacleEntity != car.Entity)
            return {other.Entity, isChanging ? ObstacleType::FewChangeLaneCars : ObstacleType::DefaultPath};
        if (!isChanging) break;
    }
    if (car.DistanceToEnd < config.MinDistanceToCheckNextPath)
        if (const auto found = CheckNextPaths(road, car, path, approach); found.HasObstacle()) return found;
    return CheckWayOut(road, car, details.PathIndex, details.Destination);
}

}  // namespace city::TrafficObstacleUtils
