/*
 * Picks another path over a crossing for a car held up by one that was left. Before the crossing,
 * a car that keeps to a route is handed to TrafficDiversions, and one that chooses freely gets a
 * new next path. In the crossing, the car itself is put onto another path from the same street,
 * after backing up to the fork if it is past it.
 */
#include "city/traffic/wayround/WayRoundDetours.h"

#include "city/core/Components.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/route/TrafficDiversions.h"
#include "city/traffic/route/TrafficNodeChoice.h"
#include "city/traffic/route/TrafficPathEntry.h"
#include "city/traffic/wayround/WayRoundCrossings.h"
#include "city/traffic/wayround/WayRoundMoves.h"
#include "city/traffic/wayround/WayRoundQueues.h"
#include "city/traffic/wayround/WayRoundTurns.h"

namespace city {

void TakeOtherWay(const WayRoundRoad& road, const WayRoundQueue& queue) {
    const Entity car = queue.First;
    const int own = road.PathOf(car);
    const int wanted = road.Entities.Get<const TrafficDestinationComponent>(car).NextGlobalPathIndex;
    const auto ways = road.Graph.GetConnectedPaths(own);
    const int start = IsBeforeCrossing(road, queue) ? road.StreetBehind(car) : queue.Street;
    const auto isRound = [&](int way) {
        const StreetAhead street(road.Graph, start, way);
        return street.GoesOn() && FindWayPast(road, street, queue);
    };
    if (!road.ChoosesItsWay(car)) {
        TrafficDiversions::Take(road.Entities, car, TrafficDiversions::Blocked::WayOn, [&](int path) {
            // The wanted path is refused even if it is clear. A blocked one has to lead on from
            // the car's own path, as isRound joins it to `start`.
            return path != wanted && (!IsBlocked(road, path) || (std::ranges::count(ways, path) > 0 && isRound(path)));
        });
        return;
    }
    const NodeChooser chooser{car.Index, road.Now(), road.GroupOf(car)};
    const auto isOpen = [&](const PathConnectionElement& way) {
        return !IsBlocked(road, way.GlobalPathIndex) || isRound(way.GlobalPathIndex);
    };
    // The present next path is not ruled out here. If no way is found, it stays as it was.
    if (const auto* way = ChooseNextNode(road.Entities, road.Graph, road.Lanes.TryToGetConnectedNode(own), chooser, isOpen))
        TrafficPathEntry::SetNext(road.Entities, car, way->ConnectedNodeEntity, way->GlobalPathIndex);
}

// How far a car has to go back on its way over a crossing, to where another one begins to lead elsewhere.
static float MetresPastFork(const PathGraph& graph, int own, int other, const Vec3& place) {
    constexpr float Apart = 0.6f, Step = 0.5f;  // metres
    const float along = graph.GetDistanceAlong(own, place);
    float back = 0;
    // At 6 m along, with the paths 0.6 m or more apart beyond 4.2 m, this tries 6, 5.5, 5, 4.5 and
    // 4 m and gives 2. If they never come near, it gives at least the whole distance along.
    for (; back < along; back += Step) {
        const Vec3 point = graph.GetPositionOnRoad(own, along - back).Position;
        if (Distance(graph.GetClosestPoint(other, point), point) < Apart) break;
    }
    return back;
}

bool TakeOtherWayInCrossing(const WayRoundRoad& road, Entity car) {
    constexpr float Farthest = 9;  // metres back
    const int own = road.PathOf(car);
    const auto streets = road.Graph.GetConnectedByPaths(own);
    if (!road.StandsInCrossing(car) || streets.empty() || !road.ChoosesItsWay(car)) return false;
    const LocalTransform at = road.At(car);
    for (const int way : road.Graph.GetConnectedPaths(streets.front())) {
        const float back = MetresPastFork(road.Graph, own, way, at.Position);
        if (way == own || back > Farthest || !road.MayUse(way, car) || IsBlocked(road, way) || IsCrossed(road, way) ||
            !HasRoomOn(road, way, car))
            continue;
        // A failed attempt to back up ends the search, and the car keeps its path.
        if (back > 0 && !BackUp(road, car, back)) return false;
        // `at` was copied before backing up, so `back` is taken off the old position.
        TrafficChangeLaneUtils::PutOnto(road.Entities, car, way, at.Position - at.Forward() * back);
        return true;
    }
    return false;
}

}  // namespace city
