#include "city/traffic/lanes/WayRoundQueues.h"

#include "city/core/Components.h"
#include "city/vehicles/ObstacleLayout.h"

namespace city {

static void NoteFirst(const WayRoundRoad& road, std::vector<WayRoundQueue>& queues, Entity left, int path, Entity first) {
    auto queue = std::ranges::find_if(queues, [&](const auto& old) { return old.Left == left && old.Path == path; });
    if (queue == queues.end()) queue = queues.insert(queue, {.Left = left, .Path = path});
    queue->IsSeen = true;
    if (std::exchange(queue->First, first) != first) queue->Since = road.Now();
}

// The nearest car behind, on each side of the street.
static void FindQueuesBehind(const WayRoundRoad& road, const LeftCar& left, std::vector<WayRoundQueue>& queues) {
    constexpr float Reach = 45, Slack = 2;
    constexpr float MostBehind = 16;  // metres from the first car to the one that was left
    struct Candidate {
        int Path;
        Entity Car;
        float Distance;
    };
    std::vector<Candidate> found;
    road.AllCars.Near(left.Position, Reach, [&](const CarHashEntityComponent& other) {
        const auto* path = road.Entities.TryGet<const TrafficPathComponent>(other.Entity);
        if (!path || other.Entity == left.Self || !road.Graph.Exist(path->CurrentGlobalPathIndex) ||
            road.IsOnWay(other.Entity) || !road.Entities.Has<HasDriverTag>(other.Entity))
            return false;
        const StreetAhead street(road.Graph, path->CurrentGlobalPathIndex);
        if (!street.HasOncomingLane()) return false;
        const StretchTaken taken = FindStretchOf(street, left.Position, left.Rotation, left.Size);
        const float along = street.Find(other.Position).Along, distance = taken.From - along - other.BoundsSize.z / 2;
        const bool isFar = distance > MostBehind && along < FindPlaceToWait(street, other.BoundsSize, taken) - Slack;
        if (distance < 0 || isFar || !IsInLane(taken, other.BoundsSize)) return false;
        const Candidate candidate{street.At(taken.From).Path, other.Entity, distance};
        const auto same = std::ranges::find(found, candidate.Path, &Candidate::Path);
        if (same == found.end()) found.push_back(candidate);
        else if (distance < same->Distance) *same = candidate;
        return false;
    });
    for (const Candidate& candidate : found) NoteFirst(road, queues, left.Self, candidate.Path, candidate.Car);
}

void UpdateQueues(const WayRoundRoad& road, std::vector<WayRoundQueue>& queues) {
    for (WayRoundQueue& queue : queues) queue.IsSeen = false;
    for (const LeftCar& left : road.Left) FindQueuesBehind(road, left, queues);
    std::erase_if(queues, [](const WayRoundQueue& queue) { return !queue.IsSeen; });
}

void KeepRoomToTurnOut(const WayRoundRoad& road, const WayRoundQueue& queue) {
    constexpr float Slack = 0.3f, TooLate = -1;  // metres
    const StreetAhead street(road.Graph, road.Entities.Get<const TrafficPathComponent>(queue.First).CurrentGlobalPathIndex);
    const Vec3 size = road.SizeOf(queue.First);
    const StretchTaken taken = road.StretchOf(street, queue.Left);
    const float along = road.PlaceOf(street, queue.First);
    const float first = street.Begin() + size.z / 2 + Slack;  // before that, it would stand in the crossing
    const float last = FindLastPlaceToTurnOut(size, taken), toWait = FindPlaceToWait(street, size, taken);
    if (last - Slack - along < TooLate || last < first) return;
    const float room = (toWait < first ? last : toWait) - Slack - along;
    auto& obstacle = road.Entities.Edit<TrafficObstacleComponent>(queue.First);
    obstacle.Room = std::min(obstacle.Room, room);
    if (room >= 0 || obstacle.ObstacleEntity) return;
    obstacle.ObstacleEntity = queue.Left;
    obstacle.ObstacleType = ObstacleType::DefaultPath;
}

float MetresTooNearToTurnOut(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    return road.PlaceOf(street, queue.First) -
           FindLastPlaceToTurnOut(road.SizeOf(queue.First), road.StretchOf(street, queue.Left));
}

float MetresInWayOfOthers(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    return road.PlaceOf(street, queue.First) -
           FindPlaceToWait(street, road.SizeOf(queue.First), road.StretchOf(street, queue.Left));
}

static bool IsHeldByPeople(const EntityManager& entities, Entity car) {
    const auto* people = entities.TryGet<const TrafficNpcObstacleComponent>(car);
    return people && people->HasObstacle;
}

bool MaySetOut(const EntityManager& entities, Entity car) {
    return entities.IsOn<AliveTag>(car) && entities.Has<TrafficChangeLaneComponent>(car) &&
           !entities.IsOn<TrafficChangingLaneEventTag>(car) && !entities.IsOn<TrafficIdleTag>(car) &&
           !entities.Has<TrafficCustomDestinationComponent>(car) && !entities.Has<TrafficRailMovementTag>(car) &&
           !entities.Has<TrafficWaitForChangeLaneTag>(car) && !IsHeldByPeople(entities, car);
}

void BackUp(const WayRoundRoad& road, Entity car, float metres) {
    constexpr float Gap = 1.2f, Arrived = 0.3f, Longest = 6;  // metres, metres, seconds
    EntityManager& entities = road.Entities;
    const LocalTransform at = entities.Get<const LocalTransform>(car);
    const Vec3 size = road.SizeOf(car);
    const TrafficPathComponent& path = entities.Get<const TrafficPathComponent>(car);
    const StreetAhead street(road.Graph, path.CurrentGlobalPathIndex);
    if (metres > FarthestBack || !MaySetOut(entities, car) || !entities.Has<TrafficAvoidanceComponent>(car) ||
        !street.HasOncomingLane() || std::abs(entities.Get<const SpeedComponent>(car).Value) > 0.1f ||
        street.Find(at.Position).Along - size.z / 2 - metres < street.Begin())
        return;
    constexpr float Sight = 20;  // metres: who comes up has to stand first
    const Vec3 rear = at.Position - at.Forward() * (size.z / 2), back = at.Forward() * -Sight;
    const ObstacleLayout ground(rear + back * 0.5f, at.Right() * (size.x / 2), back * 0.5f);
    Entity behind;
    float missing = 0;  // metres
    bool comesUp = false;
    road.AllCars.Near(rear, Sight + LongestCar / 2, [&](const CarHashEntityComponent& other) {
        if (other.Entity == car || !ground.Intersects({other.Position, other.Rotation, other.BoundsSize * 0.5f})) return false;
        const auto* speed = entities.TryGet<const SpeedComponent>(other.Entity);
        comesUp |= speed && std::abs(speed->Value) > 0.1f;
        const float gap = Dot(rear - other.Position, at.Forward()) - other.BoundsSize.z / 2;
        if (gap > metres + Gap || metres + Gap + Arrived - gap < missing) return false;
        behind = other.Entity;
        missing = metres + Gap + Arrived - gap;
        return false;
    });
    if (comesUp) return;
    if (behind) {
        const auto* theirs = entities.TryGet<const TrafficPathComponent>(behind);
        const bool isInQueue = theirs && theirs->CurrentGlobalPathIndex == path.CurrentGlobalPathIndex;
        if (isInQueue && entities.Has<HasDriverTag>(behind))
            BackUp(road, behind, missing);  // no farther, or it would move up again
        return;
    }
    entities.Edit<TrafficObstacleComponent>(car).IgnoreType = IgnoreType::Avoidance;
    entities.Edit<TrafficAvoidanceComponent>(car).State = AvoidanceState::WaitingForBackwardDestination;
    entities.Add(car, TrafficCustomDestinationComponent{.Destination = rear - at.Forward() * (metres + Arrived),
                                                        .AchieveDistance = Arrived,
                                                        .CustomDuration = Longest,
                                                        .VehicleBoundsPoint = VehicleBoundsPoint::BackwardPoint});
}

}  // namespace city
