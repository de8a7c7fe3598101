#include "city/traffic/wayround/WayRoundCrossings.h"

#include "city/core/Components.h"
#include "city/traffic/obstacles/TrafficObstacleUtils.h"

namespace city {

// --- gates and lights ---

const TrafficCrossroads::Gate* FindOpenGate(const WayRoundRoad& road, Entity car, int street) {
    const auto* gate = road.Obstacles.Crossroads->GateOf(street);
    return gate && gate->Car == car && gate->IsOpen ? gate : nullptr;
}

bool AskForAdmission(const WayRoundRoad& road, Entity car, Entity left, const TrafficNeedsExitComponent& need) {
    road.Entities.Add(car, need);
    road.Entities.Add(car, TrafficGetsRoundComponent{left});
    const auto* gate = FindOpenGate(road, car, need.Gate);
    return gate && gate->NextPath == need.Way;
}

TrafficLights::Signal ReadLight(const WayRoundRoad& road, int way) {
    const Entity light =
        TrafficLights::FindLight(road.Entities, road.Lanes.TryToGetSourceNode(way), road.Lanes.TryToGetConnectedNode(way));
    return TrafficLights::Read(road.Entities, light, road.Elapsed);
}

bool HasGreenToCross(const WayRoundRoad& road, int way, float secondsToLine) {
    constexpr float ToCross = 6;  // seconds
    const auto [state, seconds] = ReadLight(road, way);
    return state == LightState::Uninitialized || (state == LightState::Green && seconds >= std::max(ToCross, secondsToLine));
}

void KeepBeforeGate(const WayRoundRoad& road, Entity car, const TrafficWayRoundComponent& way,
                    TrafficObstacleComponent& obstacle) {
    const int own = road.PathOf(car);
    const auto* gate = road.Obstacles.Crossroads->GateOf(own);
    if (!way.MayWait || !gate || gate->Car != car) return;
    if (!gate->Obstacle.HasObstacle() || gate->Obstacle.ObstacleEntity == way.Left) return;
    const float toLine = road.Entities.Get<const TrafficDestinationComponent>(car).DistanceToEndOfPath - road.SizeOf(car).z / 2;
    TrafficObstacleUtils::KeepBefore(gate->Obstacle, toLine - road.Config.StopDistanceBeforeCrossroad, obstacle);
}

// --- those who cross ---

static bool IsSomebodyLetOnto(const WayRoundRoad& road, int way) {
    return std::ranges::any_of(road.Graph.GetConnectedByPaths(way), [&](int street) {
        const auto* gate = road.Obstacles.Crossroads->GateOf(street);
        return gate && gate->IsOpen && gate->NextPath == way;
    });
}

bool IsSomebodyLetInto(const WayRoundRoad& road, int lane) {
    return std::ranges::any_of(road.Graph.GetConnectedByPaths(lane), [&](int way) { return IsSomebodyLetOnto(road, way); });
}

bool IsCrossed(const WayRoundRoad& road, int way) {
    return std::ranges::any_of(road.Graph.GetIntersectedPaths(way), [&](const IntersectPathInfo& crossing) {
        const int other = crossing.IntersectedPathIndex;
        const bool isComing =
            std::ranges::any_of(road.Obstacles.Cars->On(other), [](auto& car) { return car.Speed > Creeping; });
        return isComing || IsSomebodyLetOnto(road, other);
    });
}

// The way over a crossing that somebody is on, or has been let onto. None: he is elsewhere, or waits.
static std::optional<int> FindWayInCrossing(const WayRoundRoad& road, Entity car) {
    constexpr float Patience = 8;  // seconds until somebody who stands there doesn't count as coming any more
    const auto* speed = road.Entities.TryGet<const SpeedComponent>(car);
    const auto* path = road.Entities.TryGet<const TrafficPathComponent>(car);
    if (!speed || !path || !road.Graph.Exist(path->CurrentGlobalPathIndex)) return std::nullopt;
    // He may only let others pass before he turns.
    const auto* stuck = road.Entities.TryGet<const TrafficStuckInfoComponent>(car);
    if (speed->Value <= Creeping && !(stuck && stuck->HeldSeconds < Patience)) return std::nullopt;
    const auto* gate = FindOpenGate(road, car, path->CurrentGlobalPathIndex);
    const int way = gate ? gate->NextPath : path->CurrentGlobalPathIndex;
    return road.IsInCrossing(way) ? std::optional(way) : std::nullopt;
}

// Somebody may have left his car before one that is in the crossing already. Nobody is kept out of that then, so it waits for
// those who are about to come over the ground that it needs there. Those from its own lane wait behind it.
bool IsSomebodyOnWayInCrossing(const WayRoundRoad& road, Entity car, std::span<const Vec3> points) {
    constexpr float Near = 60;                       // metres, from where somebody may have been let in
    constexpr float Apart = 2.5f, ByLength = 0.12f;  // metres between the lines of two cars; in turns, long ones swing out
    constexpr float Gap = 0.5f;                      // metres between two who drive side by side
    if (!road.StandsInCrossing(car)) return false;
    const int own = road.PathOf(car);
    const float width = road.SizeOf(car).x;
    bool found = false;
    road.AllCars.Near(road.At(car).Position, Near, [&](const CarHashEntityComponent& other) {
        const std::optional<int> way = FindWayInCrossing(road, other.Entity);
        if (!way || *way == own || road.Graph.HasRelatedPath(own, *way, RelationType::Neighbour)) return false;
        const bool isBeside = road.Graph.HasRelatedPath(own, *way, RelationType::Parallel);
        const float apart = isBeside ? (width + other.BoundsSize.x) / 2 + Gap : Apart + ByLength * other.BoundsSize.z;
        const float toEnd = road.Graph.GetDistanceToEnd(*way, other.Position) + other.BoundsSize.z / 2;
        found = std::ranges::any_of(points, [&](const Vec3& point) {
            return Distance(road.Graph.GetClosestPoint(*way, point), point) < apart &&
                   road.Graph.GetDistanceToEnd(*way, point) < toEnd;
        });
        return found;
    });
    return found;
}

// --- room ---

bool StandsOn(const PathGraph& graph, const LeftCar& left, int path) {
    constexpr float Near = 2.5f;  // metres: half of both cars, and a little more
    const Vec3 end = left.Rotation * Forward * (left.Size.z / 2);
    return std::ranges::any_of(std::array{left.Position - end, left.Position, left.Position + end},
                               [&](const Vec3& at) { return Distance(graph.GetClosestPoint(path, at), at) < Near; });
}

bool IsBlocked(const WayRoundRoad& road, int way) {
    return road.IsInCrossing(way) &&
           std::ranges::any_of(road.Left, [&](const LeftCar& left) { return StandsOn(road.Graph, left, way); });
}

bool HasRoomOn(const WayRoundRoad& road, int way, Entity car) {
    return road.Obstacles.Crossroads->HasRoom({.Cars = *road.Obstacles.Cars, .Graph = road.Graph, .Config = road.Config}, way,
                                              road.SizeOf(car).z);
}

}  // namespace city
