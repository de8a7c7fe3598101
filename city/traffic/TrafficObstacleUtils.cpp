/*
 * Looks for cars that a given car must stop for: on its own path, on the paths that follow, on
 * neighbouring ones, and around lane changes. Each check returns the first car that it finds in
 * the way, or an empty result. Those that take an ApproachData also note the nearest car ahead
 * with its speed, even if there is no need to stop yet. That record is carried from call to call,
 * so it has to be the same one for all checks of a car.
 */
#include "city/traffic/TrafficObstacleUtils.h"

#include "city/vehicles/ObstacleLayout.h"

#include <optional>
#include <ranges>

namespace city::TrafficObstacleUtils {

void CheckApproachState(const CarHashData& other, float distance, const TrafficObstacleConfig& config, ApproachData& approach) {
    // Only a nearer car replaces the one noted so far. With limits of 10 and 5 m, a car at 7 m is
    // noted as Soft, one at 8 m is then ignored, and one at 4 m takes over as Default.
    if (distance >= config.MinDistanceToStartApproachSoft || distance >= approach.Distance) return;
    const bool isNear = distance < config.MinDistanceToStartApproach;
    approach = {
        .Speed = other.Speed, .ApproachType = isNear ? ApproachType::Default : ApproachType::Soft, .Distance = distance};
}

// A car that is ahead on the way.
static bool IsInTheWay(const Road& road, const CarHashData& car, const CarHashData& other, ApproachData& approach) {
    const float distance = Distance(car.Position, other.BackwardPoint());
    // Comes before the test for a reason: in RaycastMode no car is reported as an obstacle here,
    // but its approach still counts.
    CheckApproachState(other, distance, road.Config, approach);
    return distance < road.Config.MaxDistanceToObstacle && !road.RaycastMode;
}

ObstacleResult CheckPathForObstacle(const Road& road, const CarHashData& car, int path, ApproachData& approach) {
    for (const CarHashData& other : road.Cars.AheadOf(car, path) | std::views::reverse) {
        // Skipped before the break below, or the car itself would hide those ahead of it.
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
        // A way that leads back to the car's own path would find cars that are not ahead.
        if (next == carPath) continue;
        const PathData& data = road.Graph.GetPathData(next);
        // On the second level, paths that branch off at a path point are left out.
        if (!isFirst && data.PathConnectionType == PathConnectionType::PathPoint) continue;
        for (const CarHashData& other : road.Cars.On(next) | std::views::reverse) {
            if (other.Entity == car.Entity) continue;
            if (IsInTheWay(road, car, other, approach)) return {other.Entity, ObstacleType::DefaultPath};
        }
        // A short path doesn't reach far enough, so the ones after it are searched too. With
        // ShortPathLength 10, a path of 8 m is looked beyond and one of 12 m is not. Passing false
        // ends it there: it never goes deeper than two levels.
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
    // On a route of three or more nodes this takes the first one, from the car's current node on,
    // that is far enough from its front. Else it is the current node, so LocalPathNodeIndex must
    // lie within the route.
    const auto nodes = road.Graph.GetRouteNodes(path);
    if (nodes.size() >= 3)
        for (size_t i = car.LocalPathNodeIndex; i < nodes.size(); ++i)
            if (DistanceSquared(nodes[i].Position, car.ForwardPoint()) >= road.Config.NeighboringDistanceSQ)
                return nodes[i].Position;
    return nodes[car.LocalPathNodeIndex].Position;
}

// To the right of a direction.
static Vec3 SideOf(const Vec3& ahead, float width) { return NormalizedSafe(Vec3(ahead.z, 0, -ahead.x)) * width; }

ObstacleResult CheckForNeighbourPath(const Road& road, const CarHashData& car, int path) {
    const TrafficObstacleConfig& config = road.Config;
    const PathData& data = road.Graph.GetPathData(path);
    const Vec3 start = road.Graph.GetStartPosition(data);
    std::optional<ObstacleLayout> corridor;
    for (const int neighbour : road.Graph.GetNeighbourPaths(data)) {
        for (const CarHashData& other : road.Cars.On(neighbour)) {
            const Vec3 offset = other.Position - car.Position;
            const float distance = Length(offset);
            if (other.HasState(CarHashData::ParkingCar) || distance >= config.MaxDistanceToObstacle) continue;
            // Only who is further from the start of this path than the car can be in front of it.
            if (DistanceSquared(other.Position, start) <= DistanceSquared(car.Position, start)) continue;
            // Compares the cosine of the angle without a division: at InFrontOfViewDot 0.5, a car
            // 10 m away needs a dot product above 5, which is less than 60° off the front.
            if (Dot(offset, car.Forward) <= config.InFrontOfViewDot * distance) continue;

            if (!corridor) {
                // Built once, for the first car that gets this far. With the waypoint 8 m from the
                // front, the centre lies 4 m ahead and the box reaches 4 m both ways. The 0.55
                // makes it a tenth wider than the car.
                const Vec3 front = car.ForwardPoint(), ahead = (GetWaypointPoint(road, car, path) - front) * 0.5f;
                corridor.emplace(front + ahead, SideOf(ahead, car.Width * 0.55f), ahead);
            }
            const Vec3 ahead = other.Forward * (other.Length * 0.5f);
            if (corridor->Intersects({other.Position, SideOf(ahead, other.Width * 0.5f), ahead}))
                return {other.Entity, ObstacleType::NeighborPath};
        }
    }
    return {};
}

ObstacleResult CheckPathForChangeLaneObstacle(const Road& road, const CarHashData& car, int path) {
    for (const CarHashData& other : road.Cars.On(path)) {
        if (!other.HasState(CarHashData::ChangingLane) || other.Entity == car.Entity) continue;
        const Vec3& destination = road.Cars.DetailsOf(other).Destination;
        // Who has just begun to change lanes is still too far from its point to matter.
        if (Distance(other.Position, destination) >= road.Config.CloseDistanceToChangeLanePoint) continue;
        // The point where the other car comes in is what counts, not where it is now. A car 5 m
        // long stops for a point ahead only from 6 m on.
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
    const float toPoint = Distance(Flat(car.Position), Flat(details.Destination));
    // Nearer than this, the car is practically in the lane: for one of 4 m that is 2.6 m. Then
    // only others that change lanes can still hold it up.
    if (toPoint > 0.65f * car.Length) {
        const float stopDistance = toPoint < config.CloseDistanceToChangeLanePoint ? config.MaxDistanceToObstacleChangeLane
                                                                                   : config.MaxDistanceToObstacle;
        for (const CarHashData& other : road.Cars.AheadOf(car, path) | std::views::reverse) {
            if (other.HasState(CarHashData::ChangingLane)) continue;
            const float distance = Distance(car.Position, other.BackwardPoint());
            CheckApproachState(other, distance, config, approach);
            // Who waits for this car is no reason to wait.
            if (distance < stopDistance && other.ObstacleEntity != car.Entity) return {other.Entity, ObstacleType::DefaultPath};
            break;
        }
    }
    for (const CarHashData& other : road.Cars.On(path)) {
        if (!other.HasState(CarHashData::ChangingLane) || other.Entity == car.Entity) continue;
        const CarHashDetails& to = road.Cars.DetailsOf(other);
        if (Distance(to.Destination, details.Destination) >= config.MaxDistanceToObstacleChangeLane) continue;
        // Of two cars from the same path, the one nearer to its end goes first. From different
        // paths the higher index does, unless it is held up itself: a car from path 3 waits for
        // one from path 5, but not the other way round, so they can't block each other.
        const bool isFirst = to.PathIndex == details.PathIndex ? other.DistanceToEnd < car.DistanceToEnd
                                                               : details.PathIndex < to.PathIndex && !other.ObstacleEntity;
        if (isFirst) return {other.Entity, ObstacleType::FewChangeLaneCars};
    }
    return {};
}

}  // namespace city::TrafficObstacleUtils
