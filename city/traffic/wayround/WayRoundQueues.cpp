#include "city/traffic/wayround/WayRoundQueues.h"

#include "city/core/Components.h"
#include "city/npc/Components.h"
#include "city/traffic/wayround/WayRoundCrossings.h"
#include "city/traffic/wayround/WayRoundStops.h"

namespace city {

namespace {

// Somebody who may be the first one behind a car that was left.
struct Candidate {
    Entity Car;
    int Path, Street;  // see WayRoundQueue
    bool IsOnLaneBeside;
    float Distance;
    bool IsBarred;
};

}  // namespace

static bool AreInOneLane(const auto& one, const auto& other) {
    return one.Path == other.Path && one.IsOnLaneBeside == other.IsOnLaneBeside;
}

static void NoteFirst(const WayRoundRoad& road, std::vector<WayRoundQueue>& queues, Entity left, const Candidate& first) {
    auto queue = std::ranges::find_if(queues, [&](const auto& old) { return old.Left == left && AreInOneLane(old, first); });
    if (queue == queues.end())
        queue = queues.insert(queue, {.Left = left, .Path = first.Path, .IsOnLaneBeside = first.IsOnLaneBeside});
    queue->IsSeen = true;
    queue->Street = first.Street;
    queue->IsBarred = first.IsBarred;
    if (std::exchange(queue->First, first.Car) != first.Car) queue->Since = road.Now();
}

static bool GoesOn(const PathGraph& graph, int street) {
    const std::optional<int> next = graph.FindNextPiece(street);
    return next && graph.GetPathData(*next).HasOncomingLane();
}

// Whether it is let into the next crossing only when it can get round a car that was left behind that.
static bool IsBarredBy(const WayRoundRoad& road, Entity left, Entity car, int path) {
    const auto* gate = road.Obstacles.Crossroads->GateOf(path);
    return gate && gate->Car == car &&
           (gate->Obstacle.ObstacleEntity == left || road.Entities.Has<TrafficGetsRoundComponent>(car));
}

// Whether it is let into the next crossing anyhow.
static bool IsLetIn(const WayRoundRoad& road, Entity car, int path) {
    return FindOpenGate(road, car, path) && !road.Entities.Has<TrafficGetsRoundComponent>(car);
}

// Whether a car was left in the first half of a way over a crossing. It is passed from the street before that.
static bool StandsInFirstHalf(const PathGraph& graph, const LeftCar& left, int way) {
    return graph.GetDistanceToEnd(way, left.Position) > graph.GetPathData(way).PathLength / 2;
}

bool IsHeldBy(const WayRoundRoad& road, Entity left, Entity car) {
    const auto* cast = road.Entities.TryGet<const TrafficRaycastObstacleComponent>(car);
    return cast && cast->HasObstacle && cast->ObstacleEntity == left;
}

// Whether a car stands for somebody who is at the one that was left.
static bool IsHeldByPersonAt(const WayRoundRoad& road, const LeftCar& left, Entity car) {
    const auto* people = road.Entities.TryGet<const TrafficNpcObstacleComponent>(car);
    return people && people->HasObstacle && people->Nearest != left.Self &&
           road.Entities.Has<TrafficTakenForLeftTag>(people->Nearest) &&
           StandsAt(left, road.Entities.Get<const LocalToWorld>(people->Nearest).Position);
}

// Whether a car turns off before one that was left in the crossing.
static bool TurnsOffBefore(const WayRoundRoad& road, const LeftCar& left, int start, int next, const Vec3& size) {
    const StreetAhead street(road.Graph, start, next);
    return street.GoesOn() && !IsInLane(FindStretchOf(street, left), size);
}

// The nearest car behind, on each side of the street.
static void FindQueuesBehind(const WayRoundRoad& road, const LeftCar& left, std::vector<WayRoundQueue>& queues) {
    constexpr float Slack = 2;        // metres
    constexpr float MostBehind = 16;  // metres from the first car to the one that was left
    std::vector<Candidate> found;
    road.AllCars.Near(left.Position, FarthestInQueue, [&](const CarHashEntityComponent& other) {
        const auto* path = road.Entities.TryGet<const TrafficPathComponent>(other.Entity);
        if (!path || other.Entity == left.Self || !road.Graph.Exist(path->CurrentGlobalPathIndex) ||
            road.Entities.IsOn<TrafficChangingLaneEventTag>(other.Entity) || !road.Entities.Has<HasDriverTag>(other.Entity))
            return false;
        const int own = path->CurrentGlobalPathIndex;
        const bool isBarred = IsBarredBy(road, left.Self, other.Entity, own);
        const int next = road.Entities.Get<const TrafficDestinationComponent>(other.Entity).NextGlobalPathIndex;
        const bool isBeforeCrossing = isBarred && !GoesOn(road.Graph, own) &&  // there is a gate before a bend, too
                                      road.Graph.Exist(next) && !StandsInFirstHalf(road.Graph, left, next);
        const int start = isBeforeCrossing ? next : road.StreetBehind(other.Entity);
        const StreetAhead street(road.Graph, start);
        if (!street.HasOncomingLane()) return false;
        const StretchTaken taken = FindStretchOf(street, left);
        if (taken.From > street.End() && IsLetIn(road, other.Entity, own)) return false;
        const Vec3 size = other.BoundsSize;
        if (LeavesOtherLaneFree(road, left, street.At(taken.From).Path, other.Entity)) return false;
        if (taken.From > street.End() && !isBarred && TurnsOffBefore(road, left, start, next, size)) return false;
        const float along = street.Find(other.Position).Along, distance = taken.From - along - size.z / 2;
        const bool isHeld = isBarred || IsHeldBy(road, left.Self, other.Entity) || IsHeldByPersonAt(road, left, other.Entity);
        if (distance < (isHeld ? -size.z / 2 : 0) || !(isHeld || IsInLane(taken, size)) ||
            (isBeforeCrossing && HasPlaceToWait(street, size, taken)))
            return false;
        if (!isBarred && distance > MostBehind &&
            road.PlaceOf(street, other.Entity) <
                FindPlaceToWait(road, street, size, road.StretchToPass(street, left.Self, size)) - Slack)
            return false;
        // A car in a bay can't back up to where it could turn out, so those in the lane go first.
        const bool isInBay = road.Graph.GetPathData(own).HasOption(PathOptions::LeavesBay);
        if (isInBay && along > FindLastPlaceToTurnOut(size, road.StretchToPass(street, left.Self, size)) + TurnOutTolerance)
            return false;
        const Candidate candidate{.Car = other.Entity,
                                  .Path = street.At(taken.From).Path,
                                  .Street = start,
                                  .IsOnLaneBeside = road.IsOnLaneBeside(other.Entity),
                                  .Distance = distance,
                                  .IsBarred = isBarred && !GoesOn(road.Graph, own)};
        const auto same = std::ranges::find_if(found, [&](const auto& one) { return AreInOneLane(one, candidate); });
        if (same == found.end()) found.push_back(candidate);
        else if (distance < same->Distance) *same = candidate;
        return false;
    });
    for (const Candidate& first : found) NoteFirst(road, queues, left.Self, first);
}

void UpdateQueues(const WayRoundRoad& road, std::vector<WayRoundQueue>& queues) {
    for (WayRoundQueue& queue : queues) queue.IsSeen = false;
    for (const LeftCar& left : road.Left) {
        const bool isOnFoot = road.Entities.Has<NpcTag>(left.Self);  // see WayRoundPeople.h
        if (!isOnFoot) FindQueuesBehind(road, left, queues);
    }
    std::erase_if(queues, [](const WayRoundQueue& queue) { return !queue.IsSeen; });
}

Entity FindWhatClosesStreet(const WayRoundRoad& road, std::span<const WayRoundQueue> queues, Entity lastInQueue) {
    constexpr int MostCars = 30;
    constexpr float Long = 60;  // seconds
    Entity head = lastInQueue;
    for (int i = 0; i < MostCars && road.Entities.Has<TrafficObstacleComponent>(head); ++i)
        head = road.Entities.Get<const TrafficObstacleComponent>(head).ObstacleEntity;
    const bool isClosed = std::ranges::any_of(
        queues, [&](const WayRoundQueue& queue) { return queue.Left == head && road.Now() - queue.Since > Long; });
    return isClosed ? head : Entity();
}

bool IsBeforeCrossing(const WayRoundRoad& road, const WayRoundQueue& queue) {
    return queue.Street != road.PathOf(queue.First) && road.IsInCrossing(queue.Street);
}

}  // namespace city
