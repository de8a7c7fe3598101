/*
 * Starts a car on a way round something, or rolls it back in its lane to make room. Setting out
 * writes the way's next point into the components that steer a lane change and then switches the
 * changing-lane tag on. Backing up first measures the road behind and looks for cars there, and if
 * one is too close it asks that one to back up instead and reports false. The caller has to ask
 * again later, since no request is remembered here. Backing out wraps this for a car that is
 * already changing lanes.
 */
#include "city/traffic/wayround/WayRoundMoves.h"

#include "city/core/Components.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/obstacles/TrafficObstacleUtils.h"
#include "city/traffic/route/TrafficPathEntry.h"
#include "city/vehicles/CarFootprint.h"

namespace city {

using TrafficObstacleUtils::StandingDistance;

// Somebody who carries the taken-for-left tag doesn't hold the car: otherwise it could not set out
// to get round him.
static bool IsHeldByPeople(const EntityManager& entities, Entity car) {
    const auto* people = entities.TryGet<const TrafficNpcObstacleComponent>(car);
    return people && people->HasObstacle && !entities.Has<TrafficTakenForLeftTag>(people->Nearest);
}

bool MaySetOut(const EntityManager& entities, Entity car) {
    return entities.IsOn<AliveTag>(car) && entities.Has<TrafficChangeLaneComponent>(car) &&
           !entities.IsOn<TrafficChangingLaneEventTag>(car) && !entities.IsOn<TrafficIdleTag>(car) &&
           !entities.Has<TrafficCustomDestinationComponent>(car) && !entities.Has<TrafficRailMovementTag>(car) &&
           !entities.Has<TrafficWaitForChangeLaneTag>(car) && !IsHeldByPeople(entities, car);
}

// Nothing is checked here, so the caller sees to it that the car may go. It needs the change-lane,
// path and target-direction components, and `way.Next` must be a valid index into the points.
void SendRound(const WayRoundRoad& road, Entity car, const TrafficWayRoundComponent& way, int side) {
    EntityManager& entities = road.Entities;
    entities.Add(car, way);
    auto& change = entities.Edit<TrafficChangeLaneComponent>(car);
    change.Destination = entities.Edit<TrafficPathComponent>(car).DestinationWayPoint = way.Points[way.Next];
    // The car may already be on another way, so what is left of that target is cleared before the
    // tag goes on.
    change.ReachedTarget = false;
    change.TargetPathGlobalIndex = -1;
    entities.Edit<TrafficTargetDirectionComponent>(car).Direction = side;
    entities.Switch<TrafficWantsGapTag>(car, false);
    entities.Switch<TrafficChangingLaneEventTag>(car, true);
}

// The piece of road that a car stands on, and those behind it, for so many metres if there are. Nobody backs up into a
// crossing, unless his rear is still in it, or has just left it.
struct RoadBehind {
    // The car's own piece comes first, so there is always at least one.
    std::vector<int> Paths;
    float Metres;            // from its rear
    std::optional<int> Way;  // over that crossing
};

// The one that a car has come over, as far as its place tells.
static std::optional<int> FindWayBehind(const PathGraph& graph, int street, const Vec3& rear) {
    std::optional<int> nearest;
    const auto distance = [&](int way) { return Distance(graph.GetClosestPoint(way, rear), rear); };
    for (const int way : graph.GetConnectedByPaths(street)) {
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
    // Negative while the rear is still in the crossing: a car 5 m long whose middle is 2 m along
    // its lane gets 2 - 2.5 = -0.5. With a way of 14 m behind it, that makes 13.5.
    RoadBehind behind{.Paths = {own}, .Metres = along - half};
    if (behind.Metres < JustOut && road.ChoosesItsWay(car))
        behind.Way = FindWayBehind(road.Graph, own, at.Position - at.Forward() * half);
    if (behind.Way) {
        behind.Metres += road.Graph.GetPathData(*behind.Way).PathLength;
        // All ways into this lane are added, not just its own, so that a car waiting on another of
        // them also counts as queueing behind.
        std::ranges::copy(road.Graph.GetConnectedByPaths(own), std::back_inserter(behind.Paths));
        return behind;
    }
    while (behind.Metres < RoomBehindCars && behind.Paths.size() < MostPieces) {
        const std::optional<int> before = road.Graph.FindPieceBefore(behind.Paths.back());
        if (!before) break;
        behind.Paths.push_back(*before);
        behind.Metres += road.Graph.GetPathData(*before).PathLength;
    }
    return behind;
}

static int FindPieceAt(const PathGraph& graph, std::span<const int> pieces, const Vec3& place) {
    // `pieces` must not be empty. On a tie the earlier one wins, which is the one nearer to the
    // car's own.
    return *std::ranges::min_element(pieces, {},
                                     [&](int piece) { return DistanceSquared(graph.GetClosestPoint(piece, place), place); });
}

static Vec3 DirectionOfLane(const WayRoundRoad& road, Entity car) {
    const int own = road.PathOf(car);
    return Flat(road.Graph.GetPositionOnRoad(own, road.Graph.GetDistanceAlong(own, road.At(car).Position)).Direction);
}

CarsOnWayBack FindCarsOnWayBack(const EntityManager& entities, const CarGrid& cars, Entity car, const Vec3& lane) {
    constexpr float Sight = 20;  // metres
    const auto& at = entities.Get<const LocalTransform>(car);
    const Vec3 size = entities.Get<const BoundsComponent>(car).Size, rear = at.Position - at.Forward() * (size.z / 2);
    CarsOnWayBack found;
    // Whoever stands aslant turns back into his lane, so it is not enough to look straight back.
    for (const Vec3& ahead : {at.Forward(), lane}) {
        const Vec3 back = ahead * -Sight;
        // Half the strip's length goes to either side of its centre, so it begins at the rear and
        // ends 20 m behind it, as wide as the car.
        VisitCarsOn(cars, {rear + back * 0.5f, Cross(Up, ahead) * (size.x / 2), back * 0.5f}, [&](const auto& other) {
            if (other.Entity == car) return false;
            const auto* speed = entities.TryGet<const SpeedComponent>(other.Entity);
            const bool hasSetOut = entities.IsOn<TrafficChangingLaneEventTag>(other.Entity);
            found.IsSomebodyMoving |= hasSetOut || (speed && !HasStopped(speed->Value));
            // From rear to front, along the strip: with the other's middle 5 m behind and a length
            // of 4 m, the gap is 3 m. A car in both strips keeps the smaller value.
            const float gap = Dot(rear - other.Position, ahead) - other.BoundsSize.z / 2;
            if (gap < found.Gap) found.Gap = gap, found.Next = &other;
            return false;
        });
    }
    return found;
}

// Until the car's own components are edited, each return leaves it as it was, though one behind
// may have begun to back up.
bool BackUp(const WayRoundRoad& road, Entity car, float metres) {
    constexpr float Arrived = 0.3f, Longest = 6;  // metres, seconds
    constexpr float Farthest = 4.5f;              // metres at a time
    constexpr float LeastGap = 1.2f;              // behind it
    metres = std::min(metres, Farthest);
    EntityManager& entities = road.Entities;
    if (!MaySetOut(entities, car) || !entities.Has<TrafficAvoidanceComponent>(car) || !road.HasStopped(car)) return false;
    const RoadBehind roadBehind = FindRoadBehind(road, car);
    const auto [behind, gap, isSomebodyMoving] = FindCarsOnWayBack(entities, road.AllCars, car, DirectionOfLane(road, car));
    if (roadBehind.Metres < metres || isSomebodyMoving) return false;
    if (behind) {
        // In a larger gap, the one behind would move up again.
        const float length = behind->BoundsSize.z;
        const float usualGap = StandingDistance(road.Config, length) - length / 2;
        // With a usual gap of 3 m, this allows 3 - 1.2 - 0.3 = 1.5 m. It never falls below 0.3 m,
        // however small that gap is.
        metres = std::min(metres, std::max(usualGap - LeastGap - Arrived, Arrived));
    }
    if (behind && gap <= metres + LeastGap) {
        const auto* theirs = entities.TryGet<const TrafficPathComponent>(behind->Entity);
        const bool isInQueue = theirs && std::ranges::count(roadBehind.Paths, theirs->CurrentGlobalPathIndex) > 0;
        // The request passes down the queue, each car asking the next, until one has room or can't
        // move. For 1.5 m and a gap of 2 m, the one behind is asked for 1.5 + 1.2 + 0.3 - 2 = 1 m.
        // The gap is then 3 m, more than the 2.7 m needed. Its answer isn't used, as this car has
        // to wait either way.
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
    entities.Add(car, TrafficCustomDestinationComponent{.Destination = inLane,
                                                        .AchieveDistance = Arrived,
                                                        .CustomDuration = Longest,
                                                        .VehicleBoundsPoint = VehicleBoundsPoint::BackwardPoint});
    const Vec3 place = at.Position - at.Forward() * metres;
    // Those behind look for it on the piece where it stands.
    const int piece = pieceAt(place);
    // The pieces that its middle leaves: with paths 7, 4, 2 and a place on 4, that is just 7. It
    // is empty if the middle stays on its own piece, and then its path needs no change.
    const std::span<const int> passed(roadBehind.Paths.begin(), std::ranges::find(roadBehind.Paths, piece));
    // If the route can't be taken back, the car still backs up, but stays assigned to its present
    // piece.
    if (!passed.empty() && (road.ChoosesItsWay(car) || TrafficPathEntry::GoBackOnRoute(entities, car, passed)))
        TrafficChangeLaneUtils::PutOnto(entities, car, piece, place);
    return true;
}

bool BackOut(const WayRoundRoad& road, Entity car, float metres) {
    EntityManager& entities = road.Entities;
    const bool isOnWay = entities.IsOn<TrafficChangingLaneEventTag>(car);
    // The tag has to go first, because `MaySetOut` refuses a car that has it. If backing up fails,
    // it is put back and the car carries on with its lane change.
    entities.Switch<TrafficChangingLaneEventTag>(car, false);
    const bool backsUp = BackUp(road, car, metres);
    if (isOnWay && backsUp) TrafficChangeLaneUtils::KeepToPath(entities, car);
    else entities.Switch<TrafficChangingLaneEventTag>(car, isOnWay);
    return backsUp;
}

}  // namespace city
