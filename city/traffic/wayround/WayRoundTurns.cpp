#include "city/traffic/wayround/WayRoundTurns.h"

#include "city/core/Components.h"
#include "city/graph/RouteComponents.h"
#include "city/traffic/obstacles/TrafficObstacleUtils.h"
#include "city/traffic/route/TrafficNodeChoice.h"
#include "city/traffic/wayround/WayRoundCrossings.h"
#include "city/traffic/wayround/WayRoundDetours.h"
#include "city/traffic/wayround/WayRoundLanes.h"
#include "city/traffic/wayround/WayRoundMoves.h"
#include "city/traffic/wayround/WayRoundOncoming.h"
#include "city/traffic/wayround/WayRoundQueues.h"
#include "city/traffic/wayround/WayRoundStops.h"

namespace city {

using TrafficObstacleUtils::StandingDistance;

// --- the car ---

// The way over the next crossing that a car will take when it comes to the end of this path. -1: none.
static int FindWayOverCrossing(const WayRoundRoad& road, Entity car, int path) {
    if (const auto* bus = road.Entities.TryGet<const TrafficFixedRouteComponent>(car)) {
        const auto ways = road.Graph.GetConnectedPaths(path);
        const auto route = road.Entities.TryGet<FixedRouteNodeElement>(bus->RouteEntity);
        for (size_t ahead = 0; ahead < route.size(); ++ahead) {
            const int way = route[(bus->RouteNodeIndex + ahead) % route.size()].PathKey;
            if (std::ranges::count(ways, way) > 0) return way;
        }
        return -1;
    }
    const NodeChooser chooser{car.Index, road.Now(), road.GroupOf(car)};
    const auto* way = ChooseNextNode(road.Entities, road.Graph, road.Lanes.TryToGetConnectedNode(path), chooser);
    return way ? way->GlobalPathIndex : -1;
}

StreetAhead StreetOf(const WayRoundRoad& road, const WayRoundQueue& queue) {
    const int next = road.Entities.Get<const TrafficDestinationComponent>(queue.First).NextGlobalPathIndex;
    if (next == queue.Street) return {road.Graph, queue.Street};
    const StreetAhead street(road.Graph, queue.Street, next);
    if (street.GoesOn() || !street.HasOncomingLane()) return street;
    // The street is laid in pieces, and the car is not on the last one yet.
    return {road.Graph, queue.Street, FindWayOverCrossing(road, queue.First, street.Pieces().back().Path)};
}

// Whether the first one waits for the car that was left, or for those who come round that: then it may stand a little farther
// back. It may also wait at the line, for a car beyond.
static bool IsHeldByLeft(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    constexpr float Slack = 5, FromLine = 8;  // metres
    const auto* cast = road.Entities.TryGet<const TrafficRaycastObstacleComponent>(queue.First);
    if (cast && cast->HasObstacle) return true;
    const Entity obstacle = road.Entities.Get<const TrafficObstacleComponent>(queue.First).ObstacleEntity;
    const float toLine = street.End() - road.PlaceOf(street, queue.First) - road.SizeOf(queue.First).z / 2;
    // One that backs up still waits.
    const bool isWaiting = road.HasStopped(queue.First) || road.Entities.Get<const SpeedComponent>(queue.First).Value < 0;
    return road.FindLeft(obstacle) || road.IsOnWay(obstacle) ||
           (!obstacle && isWaiting &&
            (queue.KeepsWayClear || MetresPastPlaceToWait(road, street, queue) > -Slack || toLine < FromLine));
}

// Whether it is led to a path that it would come to anyhow, without another lane in between.
static bool KeepsRoute(const WayRoundRoad& road, Entity car, int path) {
    const auto* bus = road.Entities.TryGet<const TrafficFixedRouteComponent>(car);
    if (!bus || path == road.PathOf(car)) return true;
    const auto route = road.Entities.TryGet<FixedRouteNodeElement>(bus->RouteEntity);
    for (size_t ahead = 0; ahead < route.size(); ++ahead) {
        const FixedRouteNodeElement& element = route[(bus->RouteNodeIndex + ahead) % route.size()];
        if (element.IsChangeLaneNode == 1 || element.PathKey == path) return element.IsChangeLaneNode != 1;
    }
    return false;
}

// Whoever has set out from the lane beside comes in before this one's nose.
static bool IsSomebodyComingOver(const WayRoundRoad& road, const WayRoundQueue& queue) {
    return std::ranges::any_of(road.OnWay, [&](Entity car) {
        const auto& way = road.Entities.Get<const TrafficWayRoundComponent>(car);
        return way.Left == queue.Left && way.Lane == queue.Path && way.Next <= 1 && road.IsOnLaneBeside(car);
    });
}

// Somebody who comes out of a bay, or wants to park, may stand in between. Before a crossing, the gate knows who is first.
static bool IsFirst(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    constexpr float Gap = 0.3f, Leg = 3;  // metres
    if (IsBeforeCrossing(road, queue)) return true;
    if (IsSomebodyComingOver(road, queue)) return false;
    const float before = road.StretchOf(street, queue.Left).From - Gap;
    std::vector<Vec3> lane;
    for (float along = road.PlaceOf(street, queue.First) + Leg; along < before; along += Leg)
        lane.push_back(street.At(along).Position);
    lane.push_back(street.At(before).Position);
    return !FindInWay(road, {.Car = queue.First, .Points = lane, .Left = queue.Left}).Car;
}

// Whether the one before has just set out.
static bool IsSomebodyAhead(const WayRoundRoad& road, const WayRoundQueue& queue) {
    return std::ranges::any_of(road.OnWay, [&](Entity car) {
        const auto& way = road.Entities.Get<const TrafficWayRoundComponent>(car);
        return way.Left == queue.Left && way.Lane == queue.Path;
    });
}

// --- its way ---

std::optional<WayRound> FindWayPast(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    const LocalTransform& at = road.At(queue.First);
    const Vec3 position = at.Position - at.Forward() * std::max(MetresTooNearToTurnOut(road, street, queue), 0.0f);
    const Vec3 size = road.SizeOf(queue.First);
    std::optional<WayRound> way = FindWayRound(street, position, size, road.StretchToPass(street, queue.Left, size));
    if (way && queue.IsOnLaneBeside) way->First = std::max(way->First, 1);
    return way;
}

// Where a car in its lane has to turn out again for one that keeps to no path, or for a driver who stands there and faces it.
static float FindNextStanding(const WayRoundRoad& road, const StreetAhead& street, const Vec3& size, float from) {
    constexpr float Sight = 60;
    const Vec3 ahead = street.At(from).Ahead;
    float next = EndlessRoom;
    road.AllCars.Near(street.At(from).Position, Sight, [&](const CarHashEntityComponent& other) {
        const bool keepsToPath = road.Entities.Has<TrafficTag>(other.Entity) && road.Entities.IsOn<AliveTag>(other.Entity);
        if (keepsToPath && (!road.HasStopped(other.Entity) || Dot(other.Rotation * Forward, ahead) > 0)) return false;
        const StretchTaken taken = FindStretchOf(street, other.Position, other.Rotation, other.BoundsSize);
        if (IsInLane(taken, size) && taken.To > from) next = std::min(next, FindLastPlaceToStop(size, taken));
        return false;
    });
    return next;
}

// Where the next one ahead of a place may have to stand: before a crossing, or a bend.
static float FindNextStop(const WayRoundRoad& road, const StreetAhead& street, float along) {
    for (const StreetAhead::Piece& piece : street.Pieces()) {
        const float end = piece.Start + road.Graph.GetPathData(piece.Path).PathLength;
        if (end > along && road.Obstacles.Crossroads->GateOf(piece.Path)) return end - road.Config.StopDistanceBeforeCrossroad;
    }
    return street.End();
}

static bool ComesBackInCrossing(const WayRoundRoad& road, Entity onWay) {
    const int onto = road.Entities.Get<const TrafficWayRoundComponent>(onWay).EndPath;
    return road.IsInCrossing(onto);
}

// Whether it can come back into its lane behind the cars there, also if these don't move on.
static bool HasRoomBehind(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue,
                          const WayRound& way) {
    const float passed = street.Find(road.FindLeft(queue.Left)->Position).Along;
    const Vec3 size = road.SizeOf(queue.First);
    float needed = 0, last = EndlessRoom;  // where its middle can come; a gate looks after the room behind a crossing
    if (way.End <= street.End()) last = std::min(street.End() - size.z / 2, FindNextStanding(road, street, size, way.End));
    for (const StreetAhead::Piece& piece : street.Pieces()) {
        const float end = piece.Start + road.Graph.GetPathData(piece.Path).PathLength;
        for (const CarHashData& other : road.Obstacles.Cars->On(piece.Path)) {
            if (other.Entity == queue.First || other.HasState(CarHashData::ChangingLane) || road.FindLeft(other.Entity))
                continue;
            const float along = end - other.DistanceToEnd;
            if (road.IsOnWay(other.Entity)) {
                if (along <= way.Begin) continue;
                // That one may stop at the line, where the gate would keep it while this one goes first.
                if (way.End > street.End() && !ComesBackInCrossing(road, other.Entity)) return false;
                needed += other.Length / 2 + StandingDistance(road.Config, other.Length);
            } else if (along > passed) {
                const float rear = along + std::max(other.Speed, 0.0f) - other.Length / 2;
                last = std::min(last, rear - StandingDistance(road.Config, size.z));
            }
        }
    }
    // Long ones stop before a bend for oncoming cars, which may already stand for the next one on his way.
    if (needed > 0 && way.End <= street.End()) last = std::min(last, FindNextStop(road, street, way.End) - size.z / 2);
    return last - needed >= way.End;
}

// Nobody is let into the lane beside then.
static bool AskForAdmission(const WayRoundRoad& road, const WayRoundQueue& queue, int path, int onto) {
    const Vec3 exit = road.Graph.GetStartPosition(road.Graph.GetPathData(path).OncomingLane);
    return AskForAdmission(road, queue.First, queue.Left, {.Exit = exit, .Gate = path, .Way = onto});
}

// Who comes back in the crossing asks for that when his light is about to let him go, and will do so for long enough.
static bool IsLetIntoCrossing(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue,
                              const WayRound& way) {
    constexpr float ToClear = 2, ToStart = 2.5f;  // seconds
    if (way.End <= street.End()) return true;
    const int onto = street.At(way.End).Path, last = street.Pieces().back().Path;
    const auto [state, seconds] = ReadLight(road, onto);
    const bool isGreen = state == LightState::Uninitialized ||
                         (state == LightState::Green && seconds > ToStart + (street.End() - way.Begin) / WayRoundPace);
    const bool isSoonGreen = (state == LightState::Red || state == LightState::RedYellow) && seconds < ToClear;
    if (!isGreen && !isSoonGreen) return false;
    const bool isOpen = AskForAdmission(road, queue, last, onto);
    // In the crossing, the two would stand face to face.
    const bool isInCrossing = road.StretchOf(street, queue.Left).To > street.End();
    if (isInCrossing && IsSomebodyLetInto(road, road.Graph.GetPathData(last).OncomingLane)) return false;
    return isGreen && isOpen;
}

// The street may lead into a bend before the car is back in its lane. On its way it would not stop for others there.
static bool IsLetIntoBend(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue,
                          const WayRound& way) {
    const float front = way.End + road.SizeOf(queue.First).z / 2;
    const auto pieces = street.Pieces();
    auto piece = std::ranges::find(pieces, road.InnerLaneOf(queue.First), &StreetAhead::Piece::Path);
    for (; piece != pieces.end() && piece + 1 != pieces.end() && piece[1].Start < front; ++piece) {
        if (road.Obstacles.Crossroads->GateOf(piece->Path)) return AskForAdmission(road, queue, piece->Path, piece[1].Path);
    }
    return true;
}

// Who waits before the crossing asks for that. He goes at once when he is let in, and needs green until he is over the line.
static bool IsLetOverLine(const WayRoundRoad& road, const WayRoundQueue& queue) {
    if (!IsBeforeCrossing(road, queue)) return true;
    if (!HasGreenToCross(road, queue.Street)) return false;
    road.Entities.Add(queue.First, TrafficGetsRoundComponent{queue.Left});
    return FindOpenGate(road, queue.First, road.PathOf(queue.First));
}

// --- its turn ---

static bool IsHolding(const WayRoundRoad& road, const WayRoundQueue& queue) { return road.Now() - queue.HeldLast < 1; }

void NoteHeld(const WayRoundRoad& road, WayRoundQueue& queue, Held held) {
    if (held == Held::Nobody) return;
    if (!IsHolding(road, queue)) queue.HeldSince = road.Now(), queue.HoldsCrossing = false;
    queue.HoldsCrossing |= held == Held::SomebodyInCrossing;
    queue.HeldLast = road.Now();
}

// Of two queues that need the same place, each behind a car in its own lane, the one that has waited longer goes first.
static bool IsTurnOfOtherQueue(const WayRoundRoad& road, const StreetAhead& street, std::span<const WayRoundQueue> queues,
                               const WayRoundQueue& queue) {
    constexpr float Near = 40;              // metres between the two cars
    constexpr float Goes = 14, InAll = 50;  // seconds: it yields only in spells, since the other one may never find a gap
    const StretchTaken own = road.StretchOf(street, queue.Left);
    return std::ranges::any_of(queues, [&](const WayRoundQueue& other) {
        const float waited = road.Now() - other.Since;
        if (other.Left == queue.Left || other.Since >= queue.Since || road.Now() - other.AskedLast > 1) return false;
        if (std::fmod(waited, InAll) < Goes) return false;
        const StretchTaken theirs = road.StretchOf(street, other.Left);
        return own.From - theirs.To < Near && theirs.From - own.To < Near &&
               IsInOncomingLane(street, road.SizeOf(queue.First), theirs);
    });
}

static bool ComesTowards(const WayRoundRoad& road, const StreetAhead& street, Entity car, Entity other) {
    constexpr float Wide = 8, Sight = 100;  // metres; some pass several trams in one go
    const LocalTransform& at = road.At(other);
    const StreetAhead::Place place = street.Find(at.Position);
    const float ahead = place.Along - road.PlaceOf(street, car);
    return ahead > 0 && ahead < Sight && std::abs(place.Aside) < Wide && Dot(at.Forward(), street.At(place.Along).Ahead) < 0;
}

// Who could pass within his lane waits while others come round a car in that, unless he already stands in their way.
static bool IsSomebodyLetThrough(const WayRoundRoad& road, const StreetAhead& street, std::span<const WayRoundQueue> queues,
                                 const WayRoundQueue& queue) {
    const auto comes = [&](Entity car) {
        const auto* way = road.Entities.TryGet<const TrafficWayRoundComponent>(car);
        return way && way->Lane != queue.Path && !way->KeepsLane &&
               (way->Left == queue.Left || ComesTowards(road, street, queue.First, car));
    };
    if (std::ranges::any_of(road.OnWay, comes)) return true;
    return MetresPastPlaceToWait(road, street, queue) < TurnOutTolerance &&
           std::ranges::any_of(queues, [&](const WayRoundQueue& other) {
               // They may get round another one on the same way, such as a tram that waits behind this one.
               const bool isOpposite = other.Path != queue.Path &&
                                       (other.Left == queue.Left || ComesTowards(road, street, queue.First, other.First));
               return isOpposite && (IsHolding(road, other) || comes(other.First));  // it may have set out just now
           });
}

static bool IsWaiting(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    constexpr float Slow = 4;  // m/s; from more than that nobody turns out
    return road.Entities.Get<const SpeedComponent>(queue.First).Value <= Slow &&
           (queue.IsBarred || IsHeldByLeft(road, street, queue)) && MaySetOut(road.Entities, queue.First);
}

// None while it backs up to where its way begins, or has to take another one over the crossing.
static std::optional<WayRound> FindWayFromHere(const WayRoundRoad& road, const StreetAhead& street,
                                               const WayRoundQueue& queue) {
    constexpr float Patience = 8;  // seconds in a crossing, until he would rather go elsewhere
    const std::optional<WayRound> way = FindWayPast(road, street, queue);
    const float tooNear = MetresTooNearToTurnOut(road, street, queue);
    const bool isThere = way && tooNear <= TurnOutTolerance;
    if (road.StandsInCrossing(queue.First)) {
        const bool isPatient = isThere && road.Now() - queue.Since < Patience;
        if (!isPatient && TakeOtherWayInCrossing(road, queue.First)) return {};
    } else if (!way) {
        TakeOtherWay(road, queue);
    } else if (!isThere) {
        BackUp(road, queue.First, tooNear);
    }
    return isThere ? way : std::nullopt;
}

// Whoever comes from the outer one of two lanes has to cross the inner one first.
static bool IsLetOverLaneBeside(const WayRoundRoad& road, const WayRoundQueue& queue, const WayRound& way) {
    if (!queue.IsOnLaneBeside) return true;
    const int lane = road.InnerLaneOf(queue.First);
    const Vec3 halfway = (road.At(queue.First).Position + PointsToDriveTo(way).front()) * 0.5f;
    AskForGap(road, queue.Left, queue.First, lane);  // also while it waits for something else, or the gap would close again
    return IsLaneFree(road, queue.First, lane, road.Graph.GetClosestPoint(lane, halfway));
}

// The others let this side pass for a while, and then it lets them pass. Before that, it only goes into a gap of theirs.
static bool MayGo(const WayRoundRoad& road, const StreetAhead& street, WayRoundQueue& queue, const WayRound& way,
                  bool isSomebodyAhead) {
    constexpr float Patience = 6;                                                                // seconds until they do
    constexpr float LongestTurn = 14, LongestHold = 45, LongestInCrossing = 8, OthersTurn = 12;  // seconds
    const float now = road.Now();
    // Who stands in a crossing holds up all its streets. Those at the line beside him leave with their green, and nobody may
    // take their place before he has gone.
    constexpr float ToClearCrossing = 120;  // seconds
    const float longestHold = road.StandsInCrossing(queue.First) ? ToClearCrossing : LongestHold;
    const float longest = queue.HoldsCrossing ? LongestInCrossing : isSomebodyAhead ? LongestTurn : longestHold;
    const bool isOthersTurn = now < queue.LetsPassUntil;
    // It begins when the last one of this side is back in his lane.
    if ((IsHolding(road, queue) && now - queue.HeldSince > longest) || (isOthersTurn && isSomebodyAhead))
        queue.LetsPassUntil = now + OthersTurn;
    if (isOthersTurn && SomebodyWaitsOpposite(road, street, way)) return false;
    if (!IsLetIntoBend(road, street, queue, way)) return false;
    const bool mayHold = (now - queue.Since > Patience || isSomebodyAhead) && now > queue.LetsPassUntil;
    const float seconds = mayHold ? 0 : (way.End - way.Begin) / WayRoundPace + 1;
    const auto points = PointsToDriveTo(way);
    if (way.KeepsLane)
        return !FindInWay(road, {.Car = queue.First, .Points = points, .Left = queue.Left}).Car && IsLetOverLine(road, queue);
    if (IsWayFree(road, street, {queue.First, points, queue.Left, queue.Path}, way, seconds) &&
        !IsSomebodyOnWayInCrossing(road, queue.First, points) && IsLetOverLine(road, queue))
        return true;
    if (mayHold) NoteHeld(road, queue, HoldOncoming(road, street, queue.First, way.Clear));
    return false;
}

std::optional<WayRound> FindTurn(const WayRoundRoad& road, std::span<const WayRoundQueue> queues, WayRoundQueue& queue) {
    constexpr float ToLook = 2;  // seconds until the first one looks for a way
    const StreetAhead street = StreetOf(road, queue);
    if (!road.IsBoundForBay(queue.First)) KeepRoomToTurnOut(road, street, queue);
    if (!IsWaiting(road, street, queue)) {
        queue.Since = road.Now();
        return {};
    }
    const bool isSomebodyAhead = IsSomebodyAhead(road, queue);
    if (road.Now() - queue.Since < ToLook && !isSomebodyAhead) return {};
    const std::optional<WayRound> way = FindWayFromHere(road, street, queue);
    if (!way || !KeepsRoute(road, queue.First, street.At(way->End).Path)) return {};
    const bool isLetOver = IsLetOverLaneBeside(road, queue, *way);
    if (!HasRoomBehind(road, street, queue, *way)) return {};
    queue.AskedLast = road.Now();
    const bool isOtherQueueNext =
        way->KeepsLane ? IsSomebodyLetThrough(road, street, queues, queue) : IsTurnOfOtherQueue(road, street, queues, queue);
    if (!isLetOver || !IsFirst(road, street, queue) || isOtherQueueNext || !IsLetIntoCrossing(road, street, queue, *way))
        return {};
    return MayGo(road, street, queue, *way, isSomebodyAhead) ? way : std::nullopt;
}

}  // namespace city
