#include "city/traffic/obstacles/TrafficObstacleUtils.h"

#include "city/vehicles/ObstacleLayout.h"

#include <optional>
#include <ranges>

namespace city::TrafficObstacleUtils {

void KeepBefore(const ObstacleResult& reason, float room, TrafficObstacleComponent& car) {
    car.Room = std::min(car.Room, room);
    if (room >= 0 || car.ObstacleEntity) return;
    car.ObstacleEntity = reason.ObstacleEntity;
    car.ObstacleType = reason.ObstacleType;
}

void CheckApproachState(const CarHashData& other, float distance, const TrafficObstacleConfig& config, ApproachData& approach) {
    if (distance >= config.MinDistanceToStartApproachSoft || distance >= approach.Distance) return;
    const bool isNear = distance < config.MinDistanceToStartApproach;
    approach.Speed = other.Speed;
    approach.ApproachType = isNear ? ApproachType::Default : ApproachType::Soft;
    approach.Distance = distance;
}

static float DistanceBehind(const Road& road, const CarHashData& other, const CarHashData& car) {
    const bool closesUp = !road.Packed.empty() && std::ranges::binary_search(road.Packed, road.Cars.DetailsOf(other).PathIndex);
    return closesUp ? StandingDistance(0, car.Length) : StandingDistance(road.Config, car);
}

// A car that is ahead on the way.
static bool IsInTheWay(const Road& road, const CarHashData& car, const CarHashData& other, ApproachData& approach) {
    const float distance = Distance(car.Position, other.BackwardPoint());
    CheckApproachState(other, distance, road.Config, approach);
    const float room = distance - DistanceBehind(road, other, car);
    approach.LimitRoom(room);
    return room < 0 && !road.RaycastMode;
}

// Whether the other car was shoved so far out of its lane that this one gets past it there.
static bool LetsPass(const Road& road, const CarHashData& car, const CarHashData& other) {
    constexpr float Berth = 0.3f;
    return std::ranges::any_of(road.WaitAside, [&](const Road::Aside& aside) {
        return aside.Car == other.Entity && aside.FreeHalfWidth > car.Width / 2 + Berth;
    });
}

// The next car on a path hides the cars beyond it, unless it is changing lanes, or a crash has thrown it far off the road.
// `way`: its distance along the path from the place where the driver looks from.
static bool HidesNobody(const CarHashData& other, const Vec3& from, float way) {
    constexpr float Astray = 10;
    return other.HasState(CarHashData::ChangingLane) || other.HasState(CarHashData::IsLed) ||
           Distance(from, other.Position) > way + Astray;
}

ObstacleResult CheckPathForObstacle(const Road& road, const CarHashData& car, int path, ApproachData& approach) {
    for (const CarHashData& other : road.Cars.AheadOf(car, path) | std::views::reverse) {
        if (other.Entity == car.Entity || LetsPass(road, car, other)) continue;
        if (IsInTheWay(road, car, other, approach)) return {other.Entity, ObstacleType::DefaultPath};
        if (!HidesNobody(other, car.Position, car.DistanceToEnd - other.DistanceToEnd)) break;
    }
    return {};
}

bool IsAtFork(const Road& road, const CarHashData& other, int path) {
    constexpr float ForkLength = 8;
    return Dot(other.BackwardPoint() - road.Graph.GetStartPosition(path), other.Forward) < ForkLength;
}

ObstacleResult CheckLastCar(const Road& road, const CarHashData& car, int path, ApproachData& approach) {
    for (const CarHashData& other : road.Cars.On(path) | std::views::reverse) {
        if (other.Entity == car.Entity || LetsPass(road, car, other)) continue;
        if (IsInTheWay(road, car, other, approach)) return {other.Entity, ObstacleType::DefaultPath};
        const float way = road.Graph.GetPathData(path).PathLength - other.DistanceToEnd;
        if (!HidesNobody(other, road.Graph.GetStartPosition(path), way)) break;
    }
    return {};
}

// The rear of a long vehicle on a path may hang back over the start by so much: a bus that waits at a line is on the short
// piece before that already, which may begin right there.
constexpr float Overhang = 15;

// How far before the start of a path a car has to look at it.
static float ReachOf(const Road& road, const CarHashData& car, const ApproachData& approach) {
    return std::max(road.Config.MinDistanceToCheckNextPath,
                    approach.Horizon + StandingDistance(road.Config, car.Length) + Overhang);
}

// Between cars that pass each other.
constexpr float SideSpace = 0.5f;

static bool HasRearInWayOf(const Road& road, const CarHashData& other, const CarHashData& car, int path) {
    const Vec3 rear = other.BackwardPoint();
    return Distance(rear, road.Graph.GetClosestPoint(path, rear)) < (car.Width + other.Width) / 2 + SideSpace;
}

// Whether the other car has left the lane by another way, with its rear still in this car's. On a wide crossing ways part
// slowly.
static bool HasJustTurnedOff(const Road& road, const CarHashData& other, int path, const CarHashData& car) {
    return IsAtFork(road, other, path) ||
           (road.Graph.GetPathData(path).BayLane < 0 && HasRearInWayOf(road, other, car, car.NextPathIndex));
}

// Where a street widens, a car that stands in one of its lanes may still bar the way into the next, at the end of another
// `way`.
static ObstacleResult CheckLanesBehind(const Road& road, const CarHashData& car, int way, ApproachData& approach) {
    if (road.Graph.GetPathData(way).HasOption(PathOptions::EnterOfCrossroad)) return {};
    for (const int lane : road.Graph.GetConnectedPaths(way)) {
        const auto cars = road.Cars.On(lane);
        if (!cars.empty() && HasRearInWayOf(road, cars.back(), car, car.NextPathIndex) &&
            IsInTheWay(road, car, cars.back(), approach))
            return {cars.back().Entity, ObstacleType::NeighborPath};
    }
    return {};
}

// `distance`: from the car to the end of `path`, which lies `depth` paths ahead of its own.
static ObstacleResult CheckPathsAfter(const Road& road, const CarHashData& car, int carPath, int path, float distance,
                                      int depth, ApproachData& approach) {
    constexpr int Deepest = 4;
    for (const int next : road.Graph.GetConnectedPaths(path)) {
        if (next == carPath) continue;
        const auto cars = road.Cars.On(next);
        const bool mayTakeIt = depth > 0 || car.NextPathIndex < 0 || next == car.NextPathIndex ||
                               next == road.Graph.GetPathData(car.NextPathIndex).BayLane;
        if (!mayTakeIt && cars.empty())
            if (const auto found = CheckLanesBehind(road, car, next, approach); found.HasObstacle()) return found;
        if (!mayTakeIt && (cars.empty() || !HasJustTurnedOff(road, cars.back(), next, car))) continue;
        const PathData& data = road.Graph.GetPathData(next);
        if (depth > 0 && data.PathConnectionType == PathConnectionType::PathPoint) continue;
        ObstacleResult found = CheckLastCar(road, car, next, approach);
        const bool isShort = depth == 0 && data.PathLength <= road.Config.ShortPathLength;
        const float toEnd = distance + data.PathLength;
        const bool seesPast = mayTakeIt && cars.empty() && depth < Deepest && toEnd < ReachOf(road, car, approach);
        if (!found.HasObstacle() && (isShort || seesPast))
            found = CheckPathsAfter(road, car, carPath, next, toEnd, depth + 1, approach);
        if (found.HasObstacle()) return found;
    }
    return {};
}

// The car's path ends in the middle of another path: the nearest car on that, beyond the place.
static ObstacleResult CheckJoinedPath(const Road& road, const CarHashData& car, const PathData& path, ApproachData& approach) {
    const int joined = path.ConnectedPathIndex;
    const float fromJoin = road.Graph.GetDistanceToEnd(joined, road.Graph.GetEndPosition(path));
    for (const CarHashData& other : road.Cars.On(joined) | std::views::reverse) {
        if (other.DistanceToEnd > fromJoin) continue;
        if (IsInTheWay(road, car, other, approach)) return {other.Entity, ObstacleType::DefaultPath};
        break;
    }
    return {};
}

ObstacleResult CheckNextPaths(const Road& road, const CarHashData& car, int path, ApproachData& approach) {
    // A car ahead on the own path is nearer than any of these, unless it is about to leave the lane.
    const bool followsAnother = approach.Room < EndlessRoom;
    if (car.DistanceToEnd >= (followsAnother ? road.Config.MinDistanceToCheckNextPath : ReachOf(road, car, approach)))
        return {};
    const PathData& data = road.Graph.GetPathData(path);
    if (data.ConnectedPathIndex >= 0)
        if (const auto found = CheckJoinedPath(road, car, data, approach); found.HasObstacle()) return found;
    return CheckPathsAfter(road, car, path, path, car.DistanceToEnd, 0, approach);
}

// What somebody on the way from one point to another covers of the ground.
static ObstacleLayout GroundBetween(const Vec3& start, const Vec3& end, float halfWidth) {
    const Vec3 ahead = (end - start) * 0.5f;
    return {start + ahead, NormalizedSafe(Vec3(ahead.z, 0, -ahead.x)) * halfWidth, ahead};
}

// Whether somebody stands on a car's way, from its front to the first route node that is far enough. The car passes the outer
// side of a bend with its front, and the inner side, where the straight line leads, with its rear wheels.
static bool IsOnWay(const Road& road, const CarHashData& car, int path, const ObstacleLayout& other, float halfWidth) {
    const Vec3 front = car.ForwardPoint();
    const auto isBetween = [&](const Vec3& start, const Vec3& end) {
        return GroundBetween(start, end, halfWidth).Intersects(other);
    };
    Vec3 last = front;
    for (const RouteNodeData& node : road.Graph.GetRouteNodes(path).subspan(car.LocalPathNodeIndex)) {
        if (Dot(node.Position - front, car.Forward) <= 0) continue;  // beside the car
        if (isBetween(last, node.Position)) return true;
        if (DistanceSquared(node.Position, front) >= road.Config.NeighboringDistanceSQ) return isBetween(front, node.Position);
        last = node.Position;
    }
    return false;
}

// A car on the path that reaches into the corridor of this one. `isInCorridor` judges the ground that the other car covers, and
// `isFarInWay` a car that is still too far away for that.
static ObstacleResult CheckCorridor(const Road& road, const CarHashData& car, int path, auto&& isInCorridor, auto&& isFarInWay,
                                    ApproachData& approach) {
    for (const CarHashData& other : road.Cars.On(path)) {
        const Vec3 offset = other.Position - car.Position;
        const float ahead = Dot(offset, car.Forward);
        const float reach = road.Config.MaxDistanceToObstacle + other.Length * 0.5f;
        if (ahead <= 0 || ahead >= reach + approach.Horizon || other.HasState(CarHashData::ParkingCar)) continue;
        if (LengthSquared(offset) >= reach * reach) {
            if (isFarInWay(other)) approach.LimitRoom(Length(offset) - reach);
            continue;
        }
        if (ahead <= road.Config.InFrontOfViewDot * Length(offset)) continue;
        if (isInCorridor(GroundBetween(other.BackwardPoint(), other.ForwardPoint(), other.Width * 0.5f),
                         car.Width * 0.5f + SideSpace))
            return {other.Entity, ObstacleType::NeighborPath};
    }
    return {};
}

ObstacleResult CheckForNeighbourPath(const Road& road, const CarHashData& car, int path, ApproachData& approach) {
    const PathData& data = road.Graph.GetPathData(path);
    const auto isOnWay = [&](const ObstacleLayout& other, float halfWidth) {
        return IsOnWay(road, car, path, other, halfWidth);
    };
    const auto isFarInWay = [&](const CarHashData& other) { return HasRearInWayOf(road, other, car, path); };
    const auto check = [&](int lane) {
        // A car that goes into a bay is found on the car's own path.
        if (road.Cars.On(lane).empty() || road.Graph.GetPathData(lane).BayLane >= 0) return ObstacleResult();
        return CheckCorridor(road, car, lane, isOnWay, isFarInWay, approach);
    };
    // On lanes beside, a car that has just changed lanes or turned may still reach into this one.
    for (const int lane : road.Graph.GetParallelPaths(data))
        if (const auto found = check(lane); found.HasObstacle()) return found;
    for (const int way : road.Graph.GetNeighbourPaths(data)) {
        if (const auto found = check(way); found.HasObstacle()) return found;
        if (!road.Cars.On(way).empty() || data.HasOption(PathOptions::EnterOfCrossroad)) continue;
        // So may the tail of a car that stands where the street has widened.
        for (const int lane : road.Graph.GetConnectedPaths(way))
            if (const auto found = check(lane); found.HasObstacle()) return found;
    }
    return {};
}

// Cars on one path that are in the way when the car drives straight to a point beside its own.
static ObstacleResult CheckStraightWay(const Road& road, const CarHashData& car, int path, const Vec3& point,
                                       ApproachData& approach) {
    const auto isOnWayOut = [&](const ObstacleLayout& other, float halfWidth) {
        return GroundBetween(car.ForwardPoint(), point, halfWidth).Intersects(other);
    };
    const auto isStraightAhead = [&](const CarHashData& other) {
        const Vec3 rear = other.BackwardPoint() - car.Position;
        return std::abs(rear.x * car.Forward.z - rear.z * car.Forward.x) < (car.Width + other.Width) / 2 + SideSpace;
    };
    return CheckCorridor(road, car, path, isOnWayOut, isStraightAhead, approach);
}

ObstacleResult CheckWayOut(const Road& road, const CarHashData& car, int path, int lane, const Vec3& point,
                           ApproachData& approach) {
    if (const auto found = CheckStraightWay(road, car, path, point, approach); found.HasObstacle()) return found;
    if (!road.Graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad)) return {};
    for (const int way : road.Graph.GetConnectedByPaths(lane))
        if (const auto found = CheckStraightWay(road, car, way, point, approach); found.HasObstacle()) return found;
    return {};
}

ObstacleResult CheckPathForChangeLaneObstacle(const Road& road, const CarHashData& car, int path) {
    for (const CarHashData& other : road.Cars.On(path)) {
        if (!other.HasState(CarHashData::ChangingLane) || other.Entity == car.Entity) continue;
        const Vec3& destination = road.Cars.DetailsOf(other).Destination;
        if (Distance(other.Position, destination) >= road.Config.CloseDistanceToChangeLanePoint) continue;
        const Vec3 offset = destination - car.Position;
        const float distance = Length(offset);
        // If it is too late for this car to stop, the other one does.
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
    const float stopDistance =
        StandingDistance(isClose ? config.MaxDistanceToObstacleChangeLane : config.MaxDistanceToObstacle, car.Length);
    for (const CarHashData& other : road.Cars.AheadOf(car, path) | std::views::reverse) {
        const float distance = Distance(car.Position, other.BackwardPoint());
        CheckApproachState(other, distance, config, approach);
        const bool isChanging = other.HasState(CarHashData::ChangingLane);
        // A car that waits for this one is no reason to wait.
        if ((other.ObstacleEntity ? other.ObstacleEntity : road.Cars.DetailsOf(other).RayObstacleEntity) != car.Entity) {
            approach.LimitRoom(distance - stopDistance);
            if (distance < stopDistance)
                return {other.Entity, isChanging ? ObstacleType::FewChangeLaneCars : ObstacleType::DefaultPath};
        }
        if (!isChanging) break;
    }
    if (const auto found = CheckNextPaths(road, car, path, approach); found.HasObstacle()) return found;
    return CheckWayOut(road, car, details.PathIndex, path, details.Destination, approach);
}

}  // namespace city::TrafficObstacleUtils
