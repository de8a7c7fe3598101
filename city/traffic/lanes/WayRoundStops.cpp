/*
 * Works out where cars have to stop near cars that were left, holds them there, and backs up those
 * who stand too far forward. FindStretchesNeeded tells which ground the queues of the other side
 * need, and FindPlaceToStop moves a place back out of it. KeepRoomToTurnOut uses that for the
 * first one of a queue, KeepWaysClear for the whole line of cars, from front to back. Their
 * results go into the obstacles of the cars and into KeepsWayClear, so a queue needs its Left,
 * First, Path and IsBarred before. BackUp may pass the request on to the car behind.
 */
#include "city/traffic/lanes/WayRoundStops.h"

#include "city/core/Components.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/obstacles/TrafficCrossroads.h"
#include "city/traffic/obstacles/TrafficObstacleUtils.h"
#include "city/traffic/route/TrafficPathEntry.h"
#include "city/vehicles/CarFootprint.h"

#include <ranges>

namespace city {

using TrafficObstacleUtils::StandingDistance;

// --- places ---

// Before that, a car of this size would stand in the crossing.
static float FirstPlaceIn(const StreetAhead& street, const Vec3& size) {
    // A place is that of the middle of the car, so a car of 4.4 m has its first one 2.5 m after
    // the beginning.
    constexpr float Slack = 0.3f;
    return street.Begin() + size.z / 2 + Slack;
}

// Those near a car, the farthest one first.
static std::vector<StretchNeeded> FindStretchesNeeded(const WayRoundRoad& road, const StreetAhead& street, const Vec3& size,
                                                      const StretchTaken& taken) {
    constexpr float Sight = 100;
    const Vec3 place = street.At(taken.From).Position;
    std::vector<StretchNeeded> needed;
    for (const LeftCar& other : road.Left) {
        if (DistanceSquared(other.Position, place) > Sight * Sight) continue;
        const StretchTaken theirs = FindStretchOf(street, other);
        // Only a car left in the oncoming lane makes others come over into this one. The stretch
        // is then measured for the size of the first one in that other queue, not for the car that
        // has to stop here.
        if (!IsInOncomingLane(street, size, theirs)) continue;
        needed.push_back(FindStretchNeeded(other.SizeOfFirst, theirs));
        needed.back().HasQueue = other.HasQueue;
    }
    // FindPlaceToStop relies on this order.
    std::ranges::sort(needed, std::greater(), &StretchNeeded::From);
    return needed;
}

// Whoever would stop in one of them stops before that.
static float FindPlaceToStop(const StreetAhead& street, const Vec3& size, std::span<const StretchNeeded> needed, float place) {
    // Goes from the farthest stretch to the nearest, because moving back out of one may end in the
    // next. A car of 4 m at 30 m moves out of a stretch from 28 to 45 to 28 - 3.5 - 2 = 22.5, and
    // out of one from 15 to 24 to 9.5.
    constexpr float Berth = 3.5f, Narrow = 4;  // metres; the others can do without the latter
    const float half = size.z / 2, first = FirstPlaceIn(street, size);
    float clear = place;
    for (const StretchNeeded& stretch : needed)
        if (clear + half + Berth > stretch.From && clear - half < stretch.To) clear = stretch.From - Berth - half;
    if (clear >= first) return clear;
    // A little too far back, it takes the first place behind the crossing, but never one beyond
    // the place asked for. Farther back than Narrow, there is nowhere to keep clear, and the place
    // stays as it was.
    return clear > first - Narrow ? std::min(first, place) : place;
}

float FindPlaceToWait(const WayRoundRoad& road, const StreetAhead& street, const Vec3& size, const StretchTaken& taken) {
    // Without stretches needed by others, this is simply the last place from which the car can
    // turn out.
    return FindPlaceToStop(street, size, FindStretchesNeeded(road, street, size, taken), FindLastPlaceToTurnOut(size, taken));
}

bool HasPlaceToWait(const StreetAhead& street, const Vec3& size, const StretchTaken& taken) {
    return FindLastPlaceToTurnOut(size, taken) >= FirstPlaceIn(street, size);
}

float MetresTooNearToTurnOut(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    const Vec3 size = road.SizeOf(queue.First);
    // Above 0, the car is past the last place by so much; below 0, it still has room. The stretch
    // depends on the size of the car that wants to pass.
    return road.PlaceOf(street, queue.First) - FindLastPlaceToTurnOut(size, road.StretchToPass(street, queue.Left, size));
}

float MetresPastPlaceToWait(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    const Vec3 size = road.SizeOf(queue.First);
    return road.PlaceOf(street, queue.First) -
           FindPlaceToWait(road, street, size, road.StretchToPass(street, queue.Left, size));
}

// --- stopping ---

static void KeepBeforeLeft(const WayRoundRoad& road, const WayRoundQueue& queue, Entity car, float room) {
    // The car that was left is given as the obstacle even for those who stand farther back in the
    // line and have others in between.
    TrafficObstacleUtils::KeepBefore({queue.Left, ObstacleType::DefaultPath}, room,
                                     road.Entities.Edit<TrafficObstacleComponent>(car));
}

// A barred car is held at the line first. If its street begins only behind the crossing, that is
// all; otherwise the place before the left car is kept as well.
void KeepRoomToTurnOut(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    if (queue.IsBarred) {
        const int own = road.PathOf(queue.First);
        const CarHashData* car = road.Obstacles.Cars->Find(own, queue.First);
        if (!car) return;
        const float toLine = TrafficCrossroads::DistanceToLine(*car) - road.Config.StopDistanceBeforeCrossroad;
        KeepBeforeLeft(road, queue, queue.First, toLine);
        if (IsBeforeCrossing(road, queue)) return;
    }
    constexpr float Slack = 0.3f, TooLate = -6;  // metres
    const Vec3 size = road.SizeOf(queue.First);
    const StretchTaken taken = road.StretchToPass(street, queue.Left, size);
    const float along = road.PlaceOf(street, queue.First);
    const float last = FindLastPlaceToTurnOut(size, taken);
    // Nobody stops in the crossing for that, but whoever has backed up into it stays there.
    const bool isThere = road.HasStopped(queue.First) && along < last + TurnOutTolerance;
    // With the last place at 40 m, a car at 45 has -5.3 m and is still held, while one at 46 has
    // -6.3 and is let go.
    if (last - Slack - along < TooLate || (last < FirstPlaceIn(street, size) && !isThere)) return;
    KeepBeforeLeft(road, queue, queue.First, FindPlaceToWait(road, street, size, taken) - Slack - along);
}

// Closer to the one ahead than usual.
static void CloseUp(const WayRoundRoad& road, Entity car, Entity ahead, float room) {
    constexpr float Slowly = 2;  // m/s
    // Whoever is held by something other than the car ahead is left alone, as setting Room here
    // would let him drive up to that. Room is set and not just lowered, because the usual distance
    // allows less than is wanted.
    auto& obstacle = road.Entities.Edit<TrafficObstacleComponent>(car);
    if (obstacle.ObstacleEntity && obstacle.ObstacleEntity != ahead) return;
    obstacle.ObstacleEntity = {};
    obstacle.ApproachType = ApproachType::Default;
    obstacle.ApproachSpeed = Slowly;
    obstacle.Room = room;
}

// Of a way over a crossing, the piece of street that leads to it; else the path itself.
static int FindLastPiece(const PathGraph& graph, int path) {
    // If no piece leads there, the path itself is used even in a crossing.
    const bool isInCrossing = graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad);
    return isInCrossing ? graph.FindPieceBefore(path).value_or(path) : path;
}

// Those who stand behind a car that was left, or come up to it, the first one first.
static std::vector<const CarHashData*> FindCarsBehind(const WayRoundRoad& road, const StreetAhead& street, float place) {
    std::vector<const CarHashData*> found;
    for (const StreetAhead::Piece& piece : street.Pieces() | std::views::reverse) {
        // Turns the distance to the end of the piece into one along the street: on a piece that
        // starts at 50 m and is 80 m long, a car 30 m from its end is at 100.
        const float end = piece.Start + road.Graph.GetPathData(piece.Path).PathLength;
        for (const CarHashData& car : road.Obstacles.Cars->On(piece.Path)) {
            // Cars that are leaving the lane, or were left themselves, don't stand in line, so
            // nobody's place is reckoned from them.
            const bool isElsewhere = car.HasState(CarHashData::ChangingLane) || road.IsOnWay(car.Entity);
            if (end - car.DistanceToEnd < place && !isElsewhere && !road.FindLeft(car.Entity)) found.push_back(&car);
        }
    }
    return found;
}

// Whether a car was left in the lane between that place and a car that has got past it.
static bool HasPassedLeft(const WayRoundRoad& road, const StreetAhead& street, const Vec3& size, float place, float along) {
    // Such a car lies between where the other stands and where it would have to go, so it can't
    // back up to there.
    return std::ranges::any_of(road.Left, [&](const LeftCar& left) {
        const StretchTaken taken = FindStretchOf(street, left);
        return IsInLane(taken, size) && taken.From < along && taken.To > place;
    });
}

void KeepWaysClear(const WayRoundRoad& road, WayRoundQueue& queue) {
    constexpr float Slack = 0.3f, LeastGap = 2;  // metres
    queue.KeepsWayClear = false;
    const int last = FindLastPiece(road.Graph, queue.Path);
    // The street is built backwards from the left car, so that everybody in the line is measured
    // along the same one, whichever piece he is on.
    const StreetAhead street(road.Graph, FindStreetBefore(road.Graph, last, 0, EndlessRoom));
    const StretchTaken taken = road.StretchToPass(street, queue.Left, road.SizeOf(queue.First));
    const auto needed = FindStretchesNeeded(road, street, road.SizeOf(queue.First), taken);
    if (needed.empty()) return;
    Entity ahead;
    float rear = EndlessRoom;  // of that one
    for (const CarHashData* car : FindCarsBehind(road, street, taken.From)) {
        const Vec3 size = road.SizeOf(car->Entity);
        if (!ahead && !IsInLane(taken, size)) continue;  // it gets by in its lane, before a wider one that has to wait
        const float along = road.PlaceOf(street, car->Entity), last = FindLastPlaceToTurnOut(size, taken);
        // Where the middle of this car would come to stand by itself: behind the one ahead, or for
        // the first one at its last place to turn out. Nearest is the same with the gap cut down
        // to LeastGap.
        const float usual = std::min(last, rear - StandingDistance(road.Config, size.z));
        const float nearest = std::min(last, rear - size.z / 2 - LeastGap);
        // Both are moved on before any continue, so that the next car is measured from this one,
        // even if nothing has to be done here. From here on, rear is that of this car, where it
        // stands now.
        const Entity next = std::exchange(ahead, car->Entity);
        rear = along - size.z / 2;
        const float place = FindPlaceToStop(street, size, needed, usual);
        if (place >= usual) continue;
        // Moving up can be enough to clear a stretch. Behind a rear at 30 m, a car of 4 m with a
        // standing distance of 5.5 m would stop at 24.5, with its tail at 22.5 in a stretch from
        // 10 to 23. At 26, its tail is at 24 and the way is free.
        if (next && nearest > along && FindPlaceToStop(street, size, needed, nearest) >= nearest) {
            CloseUp(road, car->Entity, next, nearest - along);
            continue;
        }
        KeepBeforeLeft(road, queue, car->Entity, place - Slack - along);
        queue.KeepsWayClear |= car->Entity == queue.First;
        // Backing up is only worth it where a queue waits for that stretch. Without one, the car
        // is held, but not sent back.
        const bool isInWay = std::ranges::any_of(needed, [&](const StretchNeeded& stretch) {
            return stretch.HasQueue && along + size.z / 2 + LeastGap > stretch.From && rear < stretch.To;
        });
        if (isInWay && along > place + TurnOutTolerance && !HasPassedLeft(road, street, size, place, along))
            BackUp(road, car->Entity, along - place);
    }
}

// --- backing up ---

static bool IsHeldByPeople(const EntityManager& entities, Entity car) {
    const auto* people = entities.TryGet<const TrafficNpcObstacleComponent>(car);
    // A person with TrafficTakenForLeftTag doesn't hold the car, or it could never set out to get
    // round him.
    return people && people->HasObstacle && !entities.Has<TrafficTakenForLeftTag>(people->Nearest);
}

bool MaySetOut(const EntityManager& entities, Entity car) {
    // Also false for a car that is already backing up or on its way round, since BackUp adds the
    // custom destination and SendRound switches on the event tag. Ask this before either of them.
    return entities.IsOn<AliveTag>(car) && entities.Has<TrafficChangeLaneComponent>(car) &&
           !entities.IsOn<TrafficChangingLaneEventTag>(car) && !entities.IsOn<TrafficIdleTag>(car) &&
           !entities.Has<TrafficCustomDestinationComponent>(car) && !entities.Has<TrafficRailMovementTag>(car) &&
           !entities.Has<TrafficWaitForChangeLaneTag>(car) && !IsHeldByPeople(entities, car);
}

void SendRound(const WayRoundRoad& road, Entity car, const TrafficWayRoundComponent& way, int side) {
    EntityManager& entities = road.Entities;
    entities.Add(car, way);
    auto& change = entities.Edit<TrafficChangeLaneComponent>(car);
    // Both components get the same point, so that steering and lane change agree on where to go.
    // Next has to be a valid index into Points.
    change.Destination = entities.Edit<TrafficPathComponent>(car).DestinationWayPoint = way.Points[way.Next];
    change.ReachedTarget = false;
    change.TargetPathGlobalIndex = -1;
    entities.Edit<TrafficTargetDirectionComponent>(car).Direction = side;
    entities.Switch<TrafficWantsGapTag>(car, false);
    // Comes last, when the way, the destination and the direction are all in place for whoever
    // reacts to the tag.
    entities.Switch<TrafficChangingLaneEventTag>(car, true);
}

// The piece of road that a car stands on, and those behind it, for so many metres if there are. Nobody backs up into a
// crossing, unless his rear is still in it, or has just left it.
struct RoadBehind {
    // Its own piece comes first, then those farther back. If there is a way over a crossing, all
    // paths that lead to its own piece follow instead.
    std::vector<int> Paths;
    // Below 0 while the rear is still in the crossing.
    float Metres;            // from its rear
    std::optional<int> Way;  // over that crossing
};

// The one that a car has come over, as far as its place tells.
static std::optional<int> FindWayBehind(const PathGraph& graph, int street, const Vec3& rear) {
    std::optional<int> nearest;
    const auto distance = [&](int way) { return Distance(graph.GetClosestPoint(way, rear), rear); };
    for (const int way : graph.GetConnectedByPaths(street)) {
        // Several ways may end in this street; the one that passes nearest to the rear is taken.
        // Without any from a crossing, there is no result.
        if (graph.GetPathData(way).HasOption(PathOptions::EnterOfCrossroad) && (!nearest || distance(way) < distance(*nearest)))
            nearest = way;
    }
    return nearest;
}

static RoadBehind FindRoadBehind(const WayRoundRoad& road, Entity car) {
    constexpr size_t MostPieces = 20;  // it may be a ring
    constexpr float JustOut = 1;       // metres
    const LocalTransform& at = road.At(car);
    const int own = road.PathOf(car);
    const float along = road.Graph.GetDistanceAlong(own, at.Position);
    const float half = road.SizeOf(car).z / 2;
    RoadBehind behind{.Paths = {own}, .Metres = along - half};
    // A car of 5 m that is 3 m along its piece has 0.5 m behind it, less than JustOut, so the
    // crossing counts as road to back up on. This is for cars with TrafficDefaultTag only.
    if (behind.Metres < JustOut && road.Entities.Has<TrafficDefaultTag>(car))
        behind.Way = FindWayBehind(road.Graph, own, at.Position - at.Forward() * half);
    if (behind.Way) {
        behind.Metres += road.Graph.GetPathData(*behind.Way).PathLength;
        // All of them, not just the way found, so that BackUp takes whoever stands on another way
        // into this street for one of the queue.
        std::ranges::copy(road.Graph.GetConnectedByPaths(own), std::back_inserter(behind.Paths));
        return behind;
    }
    while (behind.Metres < RoomBehindCars && behind.Paths.size() < MostPieces) {
        // Ends at the first piece that has none before it, so Metres may stay below
        // RoomBehindCars. BackUp then refuses what doesn't fit.
        const std::optional<int> before = road.Graph.FindPieceBefore(behind.Paths.back());
        if (!before) break;
        behind.Paths.push_back(*before);
        behind.Metres += road.Graph.GetPathData(*before).PathLength;
    }
    return behind;
}

static int FindPieceAt(const PathGraph& graph, std::span<const int> pieces, const Vec3& place) {
    // Needs at least one piece. Of two that are equally near, the first in the list wins, which is
    // the one closer to the car's own.
    return *std::ranges::min_element(pieces, {},
                                     [&](int piece) { return DistanceSquared(graph.GetClosestPoint(piece, place), place); });
}

static Vec3 DirectionOfLane(const WayRoundRoad& road, Entity car) {
    const int own = road.PathOf(car);
    return Flat(road.Graph.GetPositionOnRoad(own, road.Graph.GetDistanceAlong(own, road.At(car).Position)).Direction);
}

// The cars on the ground that a car needs to back up.
struct CarsOnWayBack {
    const CarHashEntityComponent* Next = nullptr;
    float Gap = EndlessRoom;        // up to that one
    bool IsSomebodyMoving = false;  // he may be coming up, or turning out
};
static CarsOnWayBack FindCarsOnWayBack(const WayRoundRoad& road, Entity car) {
    constexpr float Sight = 20;  // metres
    const LocalTransform at = road.At(car);
    const Vec3 size = road.SizeOf(car), rear = at.Position - at.Forward() * (size.z / 2);
    CarsOnWayBack found;
    // Whoever stands aslant turns back into his lane, so it is not enough to look straight back.
    for (const Vec3& ahead : {at.Forward(), DirectionOfLane(road, car)}) {
        const Vec3 back = ahead * -Sight;
        VisitCarsOn(road.AllCars, {rear + back * 0.5f, Cross(Up, ahead) * (size.x / 2), back * 0.5f}, [&](const auto& other) {
            if (other.Entity == car) return false;
            const auto* speed = road.Entities.TryGet<const SpeedComponent>(other.Entity);
            // Somebody who has set out may still be standing, but he will need the ground in a
            // moment.
            const bool hasSetOut = road.Entities.IsOn<TrafficChangingLaneEventTag>(other.Entity);
            found.IsSomebodyMoving |= hasSetOut || (speed && !HasStopped(speed->Value));
            const float gap = Dot(rear - other.Position, ahead) - other.BoundsSize.z / 2;
            // A car may be found in both directions; the smaller gap counts.
            if (gap < found.Gap) found.Gap = gap, found.Next = &other;
            return false;
        });
    }
    return found;
}

// True only if this car itself was sent back. False can also mean that the one behind was asked to
// make room first, so the caller has to try again later.
bool BackUp(const WayRoundRoad& road, Entity car, float metres) {
    constexpr float Arrived = 0.3f, Longest = 6;  // metres, seconds
    constexpr float Farthest = 4.5f;              // metres at a time
    constexpr float LeastGap = 1.2f;              // behind it
    metres = std::min(metres, Farthest);
    EntityManager& entities = road.Entities;
    if (!MaySetOut(entities, car) || !entities.Has<TrafficAvoidanceComponent>(car) || !road.HasStopped(car)) return false;
    const RoadBehind roadBehind = FindRoadBehind(road, car);
    const auto [behind, gap, isSomebodyMoving] = FindCarsOnWayBack(road, car);
    // Nothing has been changed up to here, so giving up leaves the car as it was.
    if (roadBehind.Metres < metres || isSomebodyMoving) return false;
    if (behind) {
        // In a larger gap, the one behind would move up again.
        const float length = behind->BoundsSize.z;
        // With a usual gap of 3 m, that leaves 3 - 1.2 - 0.3 = 1.5 m; with a very small one, still
        // Arrived.
        const float usualGap = StandingDistance(road.Config, length) - length / 2;
        metres = std::min(metres, std::max(usualGap - LeastGap - Arrived, Arrived));
    }
    if (behind && gap <= metres + LeastGap) {
        const auto* theirs = entities.TryGet<const TrafficPathComponent>(behind->Entity);
        // The one behind may be on another piece than this car, or in the crossing, and still be
        // in the same line. A car from elsewhere, or without a driver, isn't asked, and this one
        // stays.
        const bool isInQueue = theirs && std::ranges::count(roadBehind.Paths, theirs->CurrentGlobalPathIndex) > 0;
        if (isInQueue && entities.Has<HasDriverTag>(behind->Entity))
            BackUp(road, behind->Entity, metres + LeastGap + Arrived - gap);
        return false;
    }
    entities.Edit<TrafficObstacleComponent>(car).IgnoreType = IgnoreType::Avoidance;
    entities.Edit<TrafficAvoidanceComponent>(car).State = AvoidanceState::WaitingForBackwardDestination;
    const LocalTransform at = entities.Get<const LocalTransform>(car);
    const Vec3 rear = at.Position - at.Forward() * (road.SizeOf(car).z / 2);
    const auto pieceAt = [&](const Vec3& place) {
        return roadBehind.Way ? *roadBehind.Way : FindPieceAt(road.Graph, roadBehind.Paths, place);
    };
    // Whoever stands a little aslant would come out of his lane if he drove straight back.
    const Vec3 straightBack = rear - at.Forward() * (metres + Arrived);
    const Vec3 inLane = road.Graph.GetClosestPoint(pieceAt(straightBack), straightBack);
    // It is the rear that has to get there, which is why the destination was reckoned from the
    // rear and not from the middle.
    entities.Add(car, TrafficCustomDestinationComponent{.Destination = inLane,
                                                        .AchieveDistance = Arrived,
                                                        .CustomDuration = Longest,
                                                        .VehicleBoundsPoint = VehicleBoundsPoint::BackwardPoint});
    const Vec3 place = at.Position - at.Forward() * metres;
    // Those behind look for it on the piece where it stands.
    const int piece = pieceAt(place);
    // The pieces that the car leaves by backing up. With pieces 7, 5 and 3, ending on 5 gives only
    // 7, and staying on 7 gives none, so nothing has to be changed. With a way over a crossing,
    // other ways may be among them, but such a car has TrafficDefaultTag and the list isn't used
    // further.
    const std::span<const int> passed(roadBehind.Paths.begin(), std::ranges::find(roadBehind.Paths, piece));
    // Any other car follows a route, which has to be taken back by the same pieces first. If that
    // fails, it keeps its path, though it still backs up.
    if (!passed.empty() && (entities.Has<TrafficDefaultTag>(car) || TrafficPathEntry::GoBackOnRoute(entities, car, passed)))
        TrafficChangeLaneUtils::PutOnto(entities, car, piece, place);
    return true;
}

}  // namespace city
