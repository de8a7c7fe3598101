#include "city/traffic/wayround/WayRoundLanes.h"

#include "city/core/Components.h"
#include "city/npc/Components.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/obstacles/TrafficObstacleUtils.h"
#include "city/traffic/route/TrafficDiversions.h"
#include "city/traffic/route/TrafficPathEntry.h"
#include "city/traffic/wayround/WayRoundCrossings.h"
#include "city/traffic/wayround/WayRoundDetours.h"
#include "city/traffic/wayround/WayRoundMoves.h"
#include "city/traffic/wayround/WayRoundQueues.h"

namespace city {

// Whether a car stands behind one that was left on its route, and has enough of its street before it to change lanes there.
// Only at a line it can't back up for that.
static bool StandsBehind(const WayRoundRoad& road, const LeftCar& left, const CarHashEntityComponent& car) {
    constexpr float Farthest = 14;  // metres
    const auto* path = road.Entities.TryGet<const TrafficPathComponent>(car.Entity);
    if (!path || !road.Graph.Exist(path->CurrentGlobalPathIndex) || !road.HasStopped(car.Entity) ||
        !MaySetOut(road.Entities, car.Entity))
        return false;
    const int own = path->CurrentGlobalPathIndex;
    if (road.Obstacles.Crossroads->GateOf(own) &&
        road.Graph.GetDistanceToEnd(own, car.Position) <= TrafficChangeLaneUtils::WayByLength * car.BoundsSize.z)
        return false;
    const int next = road.Entities.Get<const TrafficDestinationComponent>(car.Entity).NextGlobalPathIndex;
    const StreetAhead route = StreetAhead::OfRoute(road.Graph, own, next);
    const StretchTaken taken = FindStretchOf(route, left);
    const float front = route.Find(car.Position).Along + car.BoundsSize.z / 2;
    return taken.To > front && taken.From < front + Farthest &&
           (IsInLane(taken, car.BoundsSize) || IsHeldBy(road, left.Self, car.Entity));
}

// How a car gets onto a lane beside its own, which may begin behind a line ahead, and past one that was left. If that one
// stands astride the line between the two, it is passed on the far side of the lane.
struct LaneBeside {
    float ToStart;  // metres, if it begins ahead
    Vec3 Side;      // towards it
    float Across;   // metres between the two
    float Aside;    // metres beyond its middle
};
// None: there is too little room.
static std::optional<LaneBeside> FindLaneBeside(const WayRoundRoad& road, const LeftCar& left, Entity car, int lane) {
    constexpr float FromEdge = 0.1f;  // metres
    const LocalTransform& at = road.At(car);
    const Vec3 size = road.SizeOf(car);
    const float toStart = std::max(Dot(road.Graph.GetStartPosition(lane) - at.Position, at.Forward()), 0.0f);
    const Vec3 beside = at.Position + at.Forward() * toStart;
    const Vec3 across = Flat(road.Graph.GetClosestPoint(lane, beside) - beside), side = NormalizedSafe(across);
    const float aside = std::max(FindMetresBeside(left, size, at.Position + across, side), 0.0f);
    if (aside > (Length(across) - size.x) / 2 - FromEdge) return std::nullopt;
    return LaneBeside{toStart, side, Length(across), aside};
}

// The way past one that was left, on such a lane. The car may have to back up first.
static std::optional<TrafficWayRoundComponent> FindWayBeside(const WayRoundRoad& road, const LeftCar& left, Entity car,
                                                             int lane) {
    constexpr float Before = 0.5f, Back = 3, Beyond = 8;  // metres
    const PathGraph& graph = road.Graph;
    const auto next = graph.GetConnectedPaths(lane);
    const std::optional<LaneBeside> beside = FindLaneBeside(road, left, car, lane);
    if (next.empty() || !beside) return std::nullopt;
    const auto [toStart, side, across, aside] = *beside;
    const LocalTransform& at = road.At(car);
    const Vec3 size = road.SizeOf(car), ahead = at.Forward();
    const float length = graph.GetPathData(lane).PathLength;
    const float from = length - graph.GetDistanceToEnd(lane, at.Position + ahead * toStart) - toStart;
    const float toLeft = Dot(left.Position - at.Position, ahead), half = (left.Size.z + size.z) / 2;
    const float begin = from + toLeft - half - Before, end = from + toLeft + half, last = end + Back;
    if (last > length && graph.GetPathData(next.front()).HasOption(PathOptions::EnterOfCrossroad)) return std::nullopt;
    const float tooNear = from + FindMetresToTurnOut(size, across + aside) - begin;
    if (tooNear > TurnOutTolerance) {
        BackUp(road, car, tooNear);
        return std::nullopt;
    }
    const auto point = [&](float along, float share = 1) {
        const bool isOver = along > length;
        const Vec3 onLane = graph.GetPositionOnRoad(isOver ? next.front() : lane, along - (isOver ? length : 0)).Position;
        return onLane + side * (aside * share);
    };
    const float part = (end - begin) / 5;
    return TrafficWayRoundComponent{
        .Points = {at.Position, point(begin), point(begin + part), point(begin + 2 * part), point(begin + 3 * part),
                   point(begin + 4 * part), point(end), point(last, 0), point(last, 0) + ahead * Beyond},
        .Next = 1,
        .Left = left.Self,
        .Lane = lane,
        .EndPath = last > length ? next.front() : lane,
        .Street = lane,
        .KeepsLane = true};
}

bool IsLaneFree(const WayRoundRoad& road, Entity car, int lane, const Vec3& point) {
    const float laneSpeed = road.Entities.Single<TrafficCommonSettingsConfigBlobReference>().Reference->DefaultLaneSpeed;
    const TrafficChangeLaneConfig config =
        TrafficChangeLaneUtils::Hurried(*road.Entities.Single<TrafficChangeLaneConfigReference>().Config);
    return TrafficChangeLaneUtils::IsFree(road.Graph, road.Obstacles, config, laneSpeed, car, lane, point);
}

// So that the car does not move up again.
static void StayBehind(const WayRoundRoad& road, Entity left, Entity car) {
    constexpr float NoRoom = -0.1f;  // metres
    TrafficObstacleUtils::KeepBefore({left, ObstacleType::DefaultPath}, NoRoom,
                                     road.Entities.Edit<TrafficObstacleComponent>(car));
}

void AskForGap(const WayRoundRoad& road, Entity left, Entity car, int lane) {
    constexpr float Lasts = 0.5f;  // seconds
    auto& change = road.Entities.Edit<TrafficChangeLaneComponent>(car);
    change.TargetPathGlobalIndex = lane;
    change.CheckTimeStamp = road.Now() + Lasts;
    road.Entities.Switch<TrafficWantsGapTag>(car, true);
    StayBehind(road, left, car);
}

// `own`: the car's path, or its way over the crossing.
static bool TakeWayBeside(const WayRoundRoad& road, const LeftCar& left, Entity car, int own) {
    EntityManager& entities = road.Entities;
    for (const int lane : road.Graph.GetParallelPaths(own)) {
        const PathData& data = road.Graph.GetPathData(lane);
        const bool isFull = data.HasOption(PathOptions::EnterOfCrossroad) &&  // in a street, others make room
                            !HasRoomOn(road, lane, car);
        if (!road.MayUse(lane, car) || IsCrossed(road, lane) || isFull || IsLaneTaken(road, left, lane, car)) continue;
        const auto way = FindWayBeside(road, left, car, lane);
        if (!way) continue;
        // Back on his way over a crossing, he would not stop for somebody who stands aslant on another one.
        const size_t last = data.HasOption(PathOptions::EnterOfCrossroad) ? way->Points.size() : TrafficWayRoundComponent::Legs;
        const auto points = std::span(way->Points).first(last).subspan(way->Next);
        const Entity inWay = FindInWay(road, {.Car = car, .Points = points}).Car;
        if (road.FindLeft(inWay)) continue;
        if (inWay || !IsLaneFree(road, car, lane, points.front())) {
            AskForGap(road, left.Self, car, lane);
            continue;
        }
        const Vec3& first = way->Points[way->Next];
        SendRound(road, car, *way, TrafficChangeLaneUtils::SideOf(entities.Get<const LocalTransform>(car), first));
        auto& change = entities.Edit<TrafficChangeLaneComponent>(car);
        change.TargetPathGlobalIndex = lane;
        change.TargetLocalNodeIndex = TrafficChangeLaneUtils::GetNodeAhead(road.Graph, lane, first);
        return true;
    }
    return false;
}

// How much farther back a car has to stand to change lanes before its piece of the street ends.
static float MetresTooNearToEnd(const WayRoundRoad& road, Entity car) {
    constexpr float Slack = 0.5f;  // metres
    const float shortest = road.Entities.Single<TrafficChangeLaneConfigReference>().Config->MinChangeLaneOffset;
    const Vec3& position = road.At(car).Position;
    return std::max(road.SizeOf(car).z * TrafficChangeLaneUtils::WayByLength, shortest) + Slack -
           road.Graph.GetDistanceToEnd(road.PathOf(car), position);
}

// It may take several goes, and the car does not move up again in between.
static void BackUpFrom(const WayRoundRoad& road, const LeftCar& left, Entity car, float metres) {
    TrafficObstacleUtils::KeepBefore({left.Self, ObstacleType::DefaultPath}, -metres,
                                     road.Entities.Edit<TrafficObstacleComponent>(car));
    BackUp(road, car, metres);
}

// Who has no way on but the one on which a car was left backs up until he can change lanes before the line.
static void ChangeLanesBeforeLine(const WayRoundRoad& road, const LeftCar& left, Entity car) {
    const int own = road.PathOf(car);
    const auto lanes = road.Graph.GetParallelPaths(own);
    const auto lane = std::ranges::find_if(lanes, [&](int beside) {
        const auto* gate = road.Obstacles.Crossroads->GateOf(beside);
        return road.MayUse(beside, car) && !(gate && gate->IsBarred);
    });
    if (lane == lanes.end()) return;
    // He comes there with his nose over the line.
    const bool hasGreen = HasGreenToCross(road, road.Graph.GetConnectedPaths(*lane).front());
    if (const float tooNear = MetresTooNearToEnd(road, car); tooNear > 0) BackUpFrom(road, left, car, tooNear);
    else if (hasGreen) TrafficChangeLaneUtils::SendOnto(road.Entities, car, *lane);
    else StayBehind(road, left.Self, car);
}

// Whether a car that was left has kept the first one before a line for long. He may have backed up since then, and is
// about to move up again.
static bool IsBarredForLong(const WayRoundRoad& road, Entity car, float patience) {
    const auto* path = road.Entities.TryGet<const TrafficPathComponent>(car);
    if (!path || !road.Graph.Exist(path->CurrentGlobalPathIndex)) return false;
    if (std::abs(road.Entities.Get<const SpeedComponent>(car).Value) > Creeping) return false;
    const auto* gate = road.Obstacles.Crossroads->GateOf(path->CurrentGlobalPathIndex);
    return gate && gate->Car == car && gate->IsBarred && road.Now() - gate->ClosedSince > patience;
}

// On a lane beside one of his ways over the crossing.
static bool TakeLaneOverCrossing(const WayRoundRoad& road, const LeftCar& left, Entity car, int way) {
    if (!TakeWayBeside(road, left, car, way)) return false;
    TrafficPathEntry::SetNext(road.Entities, car, road.Lanes.TryToGetConnectedNode(way), way);
    return true;
}

// Whether he has backed up to turn out onto a lane beside one of his ways, and would only come to the line again.
static bool StandsBack(const WayRoundRoad& road, Entity car, std::span<const int> ways) {
    constexpr float Back = 2;  // metres
    const float toEnd = road.Graph.GetDistanceToEnd(road.PathOf(car), road.At(car).Position);
    return toEnd - road.SizeOf(car).z / 2 - road.Config.StopDistanceBeforeCrossroad > Back &&
           std::ranges::all_of(ways, [&](int way) { return IsBlocked(road, way); }) &&
           std::ranges::any_of(ways, [&](int way) { return !road.Graph.GetParallelPaths(way).empty(); });
}

// The first one at the line may have no room to change lanes before it, so he does that in the crossing, if he has green and
// only the car that was left keeps him out. He asks for each of his ways in turn.
static void ChangeLanesFromLine(const WayRoundRoad& road, const LeftCar& left, Entity car) {
    if (!road.ChoosesItsWay(car) || !road.Graph.Exist(road.PathOf(car)) || !MaySetOut(road.Entities, car)) return;
    const auto* gate = road.Obstacles.Crossroads->GateOf(road.PathOf(car));
    if (!gate || gate->Car != car) return;
    const auto ways = road.Graph.GetConnectedPaths(gate->Path);
    const auto leadsPast = [&](int lane) { return FindLaneBeside(road, left, car, lane).has_value(); };
    if (gate->IsBarred && ways.size() == 1 && std::ranges::none_of(road.Graph.GetParallelPaths(ways.front()), leadsPast))
        return ChangeLanesBeforeLine(road, left, car);
    if (gate->Obstacle.ObstacleEntity == left.Self) {
        TakeLaneOverCrossing(road, left, car, gate->NextPath);
    } else if (gate->IsBarred && StandsBack(road, car, ways)) {
        // His gate judges nobody who stands so far from the line.
        const auto sendsHim = [&](int way) {
            return StandsOn(road.Graph, left, way) && HasGreenToCross(road, way) && TakeLaneOverCrossing(road, left, car, way);
        };
        if (std::ranges::none_of(ways, sendsHim)) StayBehind(road, left.Self, car);
    }
}

// Others mostly do so by themselves.
static bool ChangesLanesOnOrder(const WayRoundRoad& road, const Vec3& size) {
    return size.z > road.Entities.Single<TrafficChangeLaneConfigReference>().Config->MaxLength;
}

static bool StandsForPerson(const WayRoundRoad& road, Entity car, Entity person) {
    const auto* people = road.Entities.TryGet<const TrafficNpcObstacleComponent>(car);
    return people && people->HasObstacle && people->Nearest == person;
}

// How much farther back a car has to stand to turn out. Nearer than that, its casts would stop it as soon as it has begun to,
// and behind a tram or a wreck, a long one would find no straight way past its corner.
static float MetresTooNearToChange(const WayRoundRoad& road, const LeftCar& left, Entity car) {
    constexpr float Nearest = 4.3f, ByLength = 0.57f;  // metres between the two
    const auto* people = road.Entities.TryGet<const TrafficNpcObstacleComponent>(car);
    const bool hasToSwingOut = ChangesLanesOnOrder(road, road.SizeOf(car)) && StandsForPerson(road, car, left.Self);
    if (people && people->HasObstacle && !hasToSwingOut) return 0;  // it stands for somebody, maybe at that one
    const LocalTransform& at = road.At(car);
    const float length = road.SizeOf(car).z, ahead = Dot(left.Position - at.Position, at.Forward());
    const float nearest = road.Entities.Has<TrafficTag>(left.Self) ? std::max(ByLength * length, Nearest) : Nearest;
    return nearest - ahead + (left.Size.z + length) / 2;
}

static void LeaveCrossing(const WayRoundRoad& road, const LeftCar& left, Entity car) {
    const bool keepsRoute = !road.ChoosesItsWay(car);
    if (keepsRoute || !TakeWayBeside(road, left, car, road.PathOf(car))) TakeOtherWayInCrossing(road, car);
}

// There are lanes beside his own one, but not beside the way to a parking place.
static void GiveUpBay(const WayRoundRoad& road, Entity car) {
    const int lane = road.Graph.GetPathData(road.PathOf(car)).BayLane;
    TrafficChangeLaneUtils::PutOnto(road.Entities, car, lane, road.At(car).Position);
}

// In a street. Cars that are not long have found too little room to change over by themselves.
void ChangeLanesBehind(const WayRoundRoad& road, const LeftCar& left, Entity car) {
    constexpr float Aside = 2.5f, Slack = 0.4f;  // metres
    const Vec3 size = road.SizeOf(car);
    const bool keepsRoute = !road.ChoosesItsWay(car);
    if (!keepsRoute && road.IsBoundForBay(car)) return GiveUpBay(road, car);
    const float mostAside = !ChangesLanesOnOrder(road, size) ? -Slack : keepsRoute ? INFINITY : 0;
    const auto isFree = [&](int lane) {
        if (FindMetresBeside(road.Graph, left, size, lane) > mostAside) return false;
        return std::ranges::none_of(road.Left, [&](const LeftCar& other) {
            return Distance(road.Graph.GetClosestPoint(lane, other.Position), other.Position) < Aside;
        });
    };
    const int own = road.PathOf(car);
    std::vector<int> lanes;
    std::ranges::copy_if(road.Graph.GetParallelPaths(own), std::back_inserter(lanes),
                         [&](int beside) { return road.MayUse(beside, car) && isFree(beside); });
    // The other one may stand nearer to one of them, and the car would turn towards it.
    const auto lane =
        std::ranges::min_element(lanes, {}, [&](int beside) { return FindMetresBeside(road.Graph, left, size, beside); });
    if (lane != lanes.end()) {
        const bool endsAtLine = road.Obstacles.Crossroads->GateOf(own);
        const float tooNear = std::max(MetresTooNearToChange(road, left, car), endsAtLine ? 0 : MetresTooNearToEnd(road, car));
        if (tooNear > 0) return BackUpFrom(road, left, car, tooNear);
        const bool isSent = keepsRoute ? TrafficDiversions::Take(road.Entities, car, TrafficDiversions::Blocked::Lane, isFree)
                                       : TrafficChangeLaneUtils::SendOnto(road.Entities, car, *lane);
        if (isSent) return;
    }
    if (keepsRoute || !TakeWayBeside(road, left, car, own)) ChangeLanesFromLine(road, left, car);
}

// The next driver goes first. He may have to back up for that, and whoever changes lanes behind him would make no room, but
// stand beside him.
static bool IsBehindAnotherDriver(const WayRoundRoad& road, Entity car) {
    constexpr float Ahead = 18;  // metres
    const LocalTransform& at = road.At(car);
    const std::array ahead{at.Position + at.Forward() * Ahead};
    const Entity other = FindInWay(road, {.Car = car, .Points = ahead}).Car;
    return road.IsDriver(other) && !road.FindLeft(other);
}

void SendToLaneBeside(const WayRoundRoad& road, const LeftCar& left) {
    constexpr float Patience = 8, BehindPerson = 3;  // seconds until anybody gives his way up, or his lane
    const bool isOnFoot = road.Entities.Has<NpcTag>(left.Self);
    std::vector<Entity> waiting, atLine;
    road.AllCars.Near(left.Position, FarthestInQueue, [&](const CarHashEntityComponent& car) {
        const auto* stuck = road.Entities.TryGet<const TrafficStuckInfoComponent>(car.Entity);
        const bool isStuck = (stuck && stuck->HeldSeconds > Patience) || IsBarredForLong(road, car.Entity, Patience);
        if (StandsBehind(road, left, car)) {
            const bool mayChangeLanes =
                ChangesLanesOnOrder(road, car.BoundsSize) || (isOnFoot && stuck && stuck->HeldSeconds > BehindPerson);
            if (isStuck || (mayChangeLanes && !road.StandsInCrossing(car.Entity))) waiting.push_back(car.Entity);
        } else if (isStuck) {
            atLine.push_back(car.Entity);
        }
        return false;
    });
    for (const Entity car : atLine) ChangeLanesFromLine(road, left, car);
    for (const Entity car : waiting) {
        if (IsBehindAnotherDriver(road, car)) continue;
        if (road.StandsInCrossing(car)) LeaveCrossing(road, left, car);
        else if (!StandsForPerson(road, car, left.Self)) ChangeLanesBehind(road, left, car);  // else see WayRoundPeople.cpp
    }
}

}  // namespace city
