/*
 * Finds out who stands first behind each car that was left, and holds that one where it can still
 * turn out. UpdateQueues gathers candidates for each left car and NoteFirst writes them into the
 * caller's queues, which live on from call to call. The other functions read Left, First and
 * Street of a queue, so they need it updated before. Places of cars are distances along a
 * StreetAhead, measured to the middle of the car. KeepRoomToTurnOut works through the first one's
 * obstacle, while BackUp sends a standing car backwards, after MaySetOut and a look at the ground
 * behind.
 */
#include "city/traffic/lanes/WayRoundQueues.h"

#include "city/core/Components.h"
#include "city/traffic/obstacles/TrafficCrossroads.h"
#include "city/traffic/obstacles/TrafficObstacleUtils.h"
#include "city/vehicles/ObstacleLayout.h"

namespace city {

namespace {

// Somebody who may be the first one behind a car that was left.
struct Candidate {
    Entity Car;
    int Path, Street;  // see WayRoundQueue
    float Distance;
};

}  // namespace

// A queue is known by the left car and the path it was left on. While both match, the entry is
// used again, so the turn kept in it survives. Since starts anew only when somebody else has
// become first.
static void NoteFirst(const WayRoundRoad& road, std::vector<WayRoundQueue>& queues, Entity left, const Candidate& first) {
    auto queue = std::ranges::find_if(queues, [&](const auto& old) { return old.Left == left && old.Path == first.Path; });
    if (queue == queues.end()) queue = queues.insert(queue, {.Left = left, .Path = first.Path});
    queue->IsSeen = true;
    queue->Street = first.Street;
    if (std::exchange(queue->First, first.Car) != first.Car) queue->Since = road.Now();
}

// Tells a bend from a crossing: after a bend, at least one of the next paths has an oncoming lane.
static bool GoesOn(const PathGraph& graph, int street) {
    return std::ranges::any_of(graph.GetConnectedPaths(street),
                               [&](int next) { return graph.GetPathData(next).OncomingLane >= 0; });
}

// Whether it is let into the next crossing only when it can get round a car that was left behind that.
static bool IsBarredBy(const WayRoundRoad& road, Entity left, Entity car, int path) {
    // A gate on the path is not enough. It has to be this car's, and either the left car is its
    // obstacle or the car has TrafficGetsRoundComponent.
    const auto* gate = road.Obstacles.Crossroads->GateOf(path);
    return gate && gate->Car == car &&
           (gate->Obstacle.ObstacleEntity == left || road.Entities.Has<TrafficGetsRoundComponent>(car));
}

bool AreTogether(const StretchTaken& one, const StretchTaken& other) {
    // The gap counts in both directions, and stretches that overlap give negative numbers. With 10
    // to 20 m and 55 to 65 m, the gap is 35, so they are together; from 60 m on it would be 40,
    // and they are not.
    constexpr float Near = 40;  // metres
    return one.From - other.To < Near && other.From - one.To < Near;
}

// Before that, a car of this size would stand in the crossing.
static float FirstPlaceIn(const StreetAhead& street, const Vec3& size) {
    constexpr float Slack = 0.3f;
    return street.Begin() + size.z / 2 + Slack;
}

// Everybody waits before the first car of a narrow place. Between two of them, he would stand where the others have to drive.
static float FindPlaceToWait(const WayRoundRoad& road, const StreetAhead& street, const Vec3& size, const StretchTaken& taken) {
    // Starts with the place before this left car alone, then moves it back for others nearby in
    // the oncoming lane. From has to be smaller, so the left car itself drops out.
    float place = FindPlaceToWait(street, size, taken);
    for (const LeftCar& other : road.Left) {
        const StretchTaken theirs = FindStretchOf(street, other.Position, other.Rotation, other.Size);
        const bool isBefore = theirs.From < taken.From && AreTogether(theirs, taken);
        if (isBefore && IsInOncomingLane(street, size, theirs)) place = std::min(place, FindPlaceToWait(street, size, theirs));
    }
    // With the first place at 12.5 m, a place at 10 becomes 12.5, but one at 8 stays 8. The result
    // can thus lie before the street begins, and callers have to check for that.
    constexpr float Narrow = 4;  // metres that the others can do without
    const float first = FirstPlaceIn(street, size);
    return place < first && place > first - Narrow ? first : place;
}

// The nearest car behind, on each side of the street.
static void FindQueuesBehind(const WayRoundRoad& road, const LeftCar& left, std::vector<WayRoundQueue>& queues) {
    constexpr float Reach = 60, Slack = 2;  // metres: over a wide crossing
    constexpr float MostBehind = 16;        // metres from the first car to the one that was left
    std::vector<Candidate> found;
    road.AllCars.Near(left.Position, Reach, [&](const CarHashEntityComponent& other) {
        const auto* path = road.Entities.TryGet<const TrafficPathComponent>(other.Entity);
        if (!path || other.Entity == left.Self || !road.Graph.Exist(path->CurrentGlobalPathIndex) ||
            road.IsOnWay(other.Entity) || !road.Entities.Has<HasDriverTag>(other.Entity))
            return false;
        const int own = path->CurrentGlobalPathIndex;
        const bool isBarred = IsBarredBy(road, left.Self, other.Entity, own);
        const bool isBeforeCrossing = isBarred && !GoesOn(road.Graph, own);  // there is a gate before a bend, too
        // For a car barred before a crossing, the street is taken from the path it goes to next.
        // Street then differs from its own path, which is what IsBeforeCrossing looks at.
        const int start =
            isBeforeCrossing ? road.Entities.Get<const TrafficDestinationComponent>(other.Entity).NextGlobalPathIndex : own;
        const StreetAhead street(road.Graph, start);
        if (!street.HasOncomingLane()) return false;
        const StretchTaken taken = FindStretchOf(street, left.Position, left.Rotation, left.Size);
        const float along = street.Find(other.Position).Along, distance = taken.From - along - other.BoundsSize.z / 2;
        // Whoever waits at his place may be more than MostBehind away, when another narrow place
        // lies before this one. He has to count as first all the same, or the queue would be
        // erased and lose its turn.
        const bool isFar =
            !isBarred && distance > MostBehind && along < FindPlaceToWait(road, street, other.BoundsSize, taken) - Slack;
        if (distance < 0 || isFar || !IsInLane(taken, other.BoundsSize)) return false;
        // Path is where the stretch begins, not where the car is, so cars that come from different
        // paths into one lane compete for one queue.
        const Candidate candidate{other.Entity, street.At(taken.From).Path, start, distance};
        const auto same = std::ranges::find(found, candidate.Path, &Candidate::Path);
        if (same == found.end()) found.push_back(candidate);
        else if (distance < same->Distance) *same = candidate;
        return false;
    });
    // Noted only when all cars have been looked at. A farther one noted on the way would change
    // First and start Since anew at each update.
    for (const Candidate& first : found) NoteFirst(road, queues, left.Self, first);
}

// Queues not seen again are erased and new ones inserted, so references into the vector don't
// outlast this call.
void UpdateQueues(const WayRoundRoad& road, std::vector<WayRoundQueue>& queues) {
    for (WayRoundQueue& queue : queues) queue.IsSeen = false;
    for (const LeftCar& left : road.Left) FindQueuesBehind(road, left, queues);
    std::erase_if(queues, [](const WayRoundQueue& queue) { return !queue.IsSeen; });
}

bool IsBeforeCrossing(const WayRoundRoad& road, const WayRoundQueue& queue) {
    return queue.Street != road.Entities.Get<const TrafficPathComponent>(queue.First).CurrentGlobalPathIndex;
}

static void LimitRoom(const WayRoundRoad& road, const WayRoundQueue& queue, float room) {
    // Room is only lowered, so that something nearer keeps its say. The left car becomes the
    // obstacle only if the first one is already past its place and nothing else holds it.
    auto& obstacle = road.Entities.Edit<TrafficObstacleComponent>(queue.First);
    obstacle.Room = std::min(obstacle.Room, room);
    if (room >= 0 || obstacle.ObstacleEntity) return;
    obstacle.ObstacleEntity = queue.Left;
    obstacle.ObstacleType = ObstacleType::DefaultPath;
}

void KeepRoomToTurnOut(const WayRoundRoad& road, const WayRoundQueue& queue) {
    if (IsBeforeCrossing(road, queue)) {
        const int own = road.Entities.Get<const TrafficPathComponent>(queue.First).CurrentGlobalPathIndex;
        const CarHashData* car = road.Obstacles.Cars->Find(own, queue.First);
        if (car) LimitRoom(road, queue, TrafficCrossroads::DistanceToLine(*car) - road.Config.StopDistanceBeforeCrossroad);
        return;
    }
    constexpr float Slack = 0.3f, TooLate = -1;  // metres
    const StreetAhead street(road.Graph, queue.Street);
    const Vec3 size = road.SizeOf(queue.First);
    const StretchTaken taken = road.StretchOf(street, queue.Left);
    const float along = road.PlaceOf(street, queue.First);
    const float first = FirstPlaceIn(street, size);
    const float last = FindLastPlaceToTurnOut(size, taken), toWait = FindPlaceToWait(road, street, size, taken);
    // With the last place at 30 m, a car at 30.5 has -0.8 m and is still held; at 31 it has -1.3
    // and is let go. It isn't held either if the last place is in the crossing.
    if (last - Slack - along < TooLate || last < first) return;
    LimitRoom(road, queue, (toWait < first ? last : toWait) - Slack - along);
}

float MetresTooNearToTurnOut(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    // Above 0, it is so far past the place; below 0, it has that much room left.
    return road.PlaceOf(street, queue.First) -
           FindLastPlaceToTurnOut(road.SizeOf(queue.First), road.StretchOf(street, queue.Left));
}

float MetresInWayOfOthers(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    return road.PlaceOf(street, queue.First) -
           FindPlaceToWait(road, street, road.SizeOf(queue.First), road.StretchOf(street, queue.Left));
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
    constexpr float Farthest = 4.5f;                          // metres at a time
    metres = std::min(metres, Farthest);
    EntityManager& entities = road.Entities;
    const LocalTransform at = entities.Get<const LocalTransform>(car);
    const Vec3 size = road.SizeOf(car);
    const TrafficPathComponent& path = entities.Get<const TrafficPathComponent>(car);
    const StreetAhead street(road.Graph, path.CurrentGlobalPathIndex);
    // Everything that forbids backing up is asked before anything is changed. The rear has to stay
    // behind the beginning of the street even after the whole distance.
    if (!MaySetOut(entities, car) || !entities.Has<TrafficAvoidanceComponent>(car) || !street.HasOncomingLane() ||
        std::abs(entities.Get<const SpeedComponent>(car).Value) > 0.1f ||
        street.Find(at.Position).Along - size.z / 2 - metres < street.Begin())
        return;
    constexpr float Sight = 20;  // metres: who comes up has to stand first
    const Vec3 rear = at.Position - at.Forward() * (size.z / 2), back = at.Forward() * -Sight;
    const ObstacleLayout ground(rear + back * 0.5f, at.Right() * (size.x / 2), back * 0.5f);
    const CarHashEntityComponent* behind = nullptr;
    float gap = EndlessRoom;
    bool comesUp = false;
    // Half of the longest car is added, as the middle of a long one may be farther off than Sight
    // while its front is within it.
    road.AllCars.Near(rear, Sight + LongestCar / 2, [&](const CarHashEntityComponent& other) {
        if (other.Entity == car || !ground.Intersects({other.Position, other.Rotation, other.BoundsSize * 0.5f})) return false;
        const auto* speed = entities.TryGet<const SpeedComponent>(other.Entity);
        comesUp |= speed && std::abs(speed->Value) > 0.1f;
        const float metresTo = Dot(rear - other.Position, at.Forward()) - other.BoundsSize.z / 2;
        if (metresTo < gap) gap = metresTo, behind = &other;
        return false;
    });
    if (comesUp) return;
    if (behind) {
        // In a larger gap, the one behind would move up again.
        const float length = behind->BoundsSize.z;
        // With a usual gap of 3 m, it goes back 3 - 1.2 - 0.3 = 1.5 m at most.
        const float usualGap = TrafficObstacleUtils::StandingDistance(road.Config, length) - length / 2;
        metres = std::min(metres, std::max(usualGap - Gap - Arrived, Arrived));
    }
    if (behind && gap <= metres + Gap) {
        const auto* theirs = entities.TryGet<const TrafficPathComponent>(behind->Entity);
        const bool isInQueue = theirs && theirs->CurrentGlobalPathIndex == path.CurrentGlobalPathIndex;
        // The one behind goes first, and this car stays where it is until it is asked again. For
        // 1.5 m with a gap of 2, the other has to make 1.5 + 1.2 + 0.3 - 2 = 1 m.
        if (isInQueue && entities.Has<HasDriverTag>(behind->Entity)) BackUp(road, behind->Entity, metres + Gap + Arrived - gap);
        return;
    }
    entities.Edit<TrafficObstacleComponent>(car).IgnoreType = IgnoreType::Avoidance;
    entities.Edit<TrafficAvoidanceComponent>(car).State = AvoidanceState::WaitingForBackwardDestination;
    // The destination is meant for the rear, not the middle. It lies Arrived farther back than
    // asked, since the car counts as there that much before it. While the component is there,
    // MaySetOut refuses the car.
    entities.Add(car, TrafficCustomDestinationComponent{.Destination = rear - at.Forward() * (metres + Arrived),
                                                        .AchieveDistance = Arrived,
                                                        .CustomDuration = Longest,
                                                        .VehicleBoundsPoint = VehicleBoundsPoint::BackwardPoint});
}

}  // namespace city
