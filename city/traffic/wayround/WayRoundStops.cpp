/*
 * Works out where cars that wait behind a left one should stand, as metres along a StreetAhead,
 * and holds them there by a limit in their TrafficObstacleComponent, noted under the left car. The
 * stretches that others need in the oncoming lane are gathered farthest first, and a wished place
 * is moved back out of them one after another. KeepRoomToTurnOut does this for the first one of a
 * queue, KeepWaysClear for the row behind the left car, where the rear of one limits the next.
 */
#include "city/traffic/wayround/WayRoundStops.h"

#include "city/core/Components.h"
#include "city/traffic/obstacles/TrafficCrossroads.h"
#include "city/traffic/obstacles/TrafficObstacleUtils.h"
#include "city/traffic/wayround/WayRoundMoves.h"
#include "city/traffic/wayround/WayRoundQueues.h"

#include <ranges>

namespace city {

using TrafficObstacleUtils::StandingDistance;

// --- places ---

// Before that, a car of this size would stand in the crossing.
static float FirstPlaceIn(const StreetAhead& street, const Vec3& size) {
    constexpr float Slack = 0.3f;
    // A place is that of the car's middle, so half the length is added: 4 m long in a street that
    // begins at 0, it stands at 2.3 at the nearest.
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
        if (!IsInOncomingLane(street, size, theirs)) continue;
        needed.push_back(FindStretchNeeded(other.SizeOfFirst, theirs));
        needed.back().HasQueue = other.HasQueue;
    }
    // FindPlaceToStop relies on this order: it moves back past one stretch after another and does
    // not look again at those farther on.
    std::ranges::sort(needed, std::greater(), &StretchNeeded::From);
    return needed;
}

// Whoever would stop in one of them stops before that.
static float FindPlaceToStop(const StreetAhead& street, const Vec3& size, std::span<const StretchNeeded> needed, float place) {
    constexpr float Berth = 3.5f, Narrow = 4;  // metres; the others can do without the latter
    const float half = size.z / 2, first = FirstPlaceIn(street, size);
    float clear = place;
    // With a car of 4 m, a place of 30 and a stretch from 28 to 40, the front with its berth is at
    // 35.5 and the rear at 28, so the place goes back to 22.5. A next stretch from 10 to 20 ends
    // before the rear at 20.5 and changes nothing.
    for (const StretchNeeded& stretch : needed)
        if (clear + half + Berth > stretch.From && clear - half < stretch.To) clear = stretch.From - Berth - half;
    // A place too near the crossing is moved up to the first one, if less than 4 m are missing.
    // Otherwise the wished place stands, and the stretch is not kept clear. Either way the result
    // is never beyond the wished place.
    if (clear >= first) return clear;
    return clear > first - Narrow ? std::min(first, place) : place;
}

float FindPlaceToWait(const WayRoundRoad& road, const StreetAhead& street, const Vec3& size, const StretchTaken& taken) {
    return FindPlaceToStop(street, size, FindStretchesNeeded(road, street, size, taken), FindLastPlaceToTurnOut(size, taken));
}

// Just the car's length and the stretch to pass count here, not what others need in the oncoming
// lane.
bool HasPlaceToWait(const StreetAhead& street, const Vec3& size, const StretchTaken& taken) {
    return FindLastPlaceToTurnOut(size, taken) >= FirstPlaceIn(street, size);
}

// Above 0 it has to back up by that much, below 0 it still has room ahead: at 21, with 20 as the
// last place, it gives 1.
float MetresTooNearToTurnOut(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    const Vec3 size = road.SizeOf(queue.First);
    return road.PlaceOf(street, queue.First) - FindLastPlaceToTurnOut(size, road.StretchToPass(street, queue.Left, size));
}

// Never less than MetresTooNearToTurnOut, since the place to wait is at most the last place to
// turn out.
float MetresPastPlaceToWait(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    const Vec3 size = road.SizeOf(queue.First);
    return road.PlaceOf(street, queue.First) -
           FindPlaceToWait(road, street, size, road.StretchToPass(street, queue.Left, size));
}

// --- stopping ---

static void KeepBeforeLeft(const WayRoundRoad& road, const WayRoundQueue& queue, Entity car, float room) {
    TrafficObstacleUtils::KeepBefore({queue.Left, ObstacleType::DefaultPath}, room,
                                     road.Entities.Edit<TrafficObstacleComponent>(car));
}

void KeepRoomToTurnOut(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue) {
    // A barred one is held at the line first. Before the crossing that is enough, else the place
    // to turn out limits it as well.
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
    // Whoever is more than 5.7 m past the last place is no longer held for it: if that is 20, one
    // at 25 still is, one at 26 is not.
    if (last - Slack - along < TooLate || (last < FirstPlaceIn(street, size) && !isThere)) return;
    KeepBeforeLeft(road, queue, queue.First, FindPlaceToWait(road, street, size, taken) - Slack - along);
}

// Of a way over a crossing, the piece of street that leads to it; else the path itself.
static int FindLastPiece(const PathGraph& graph, int path) {
    const bool isInCrossing = graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad);
    return isInCrossing ? graph.FindPieceBefore(path).value_or(path) : path;
}

// Those who stand behind a car that was left, or come up to it, the first one first.
static std::vector<const CarHashData*> FindCarsBehind(const WayRoundRoad& road, const StreetAhead& street, float place) {
    // The pointers lead into the car lists, so they hold just as long as those stay unchanged.
    std::vector<const CarHashData*> found;
    for (const StreetAhead::Piece& piece : street.Pieces() | std::views::reverse) {
        const float end = piece.Start + road.Graph.GetPathData(piece.Path).PathLength;
        for (const CarHashData& car : road.Obstacles.Cars->On(piece.Path)) {
            const bool isElsewhere = car.HasState(CarHashData::ChangingLane) || road.IsOnWay(car.Entity);
            // DistanceToEnd counts backwards, so it is taken from the end of the piece: a start of
            // 50, a length of 30 and 12 to go give 68.
            if (end - car.DistanceToEnd < place && !isElsewhere && !road.FindLeft(car.Entity)) found.push_back(&car);
        }
    }
    return found;
}

// Whether a car was left in the lane between that place and a car that has got past it.
static bool HasPassedLeft(const WayRoundRoad& road, const StreetAhead& street, const Vec3& size, float place, float along) {
    return std::ranges::any_of(road.Left, [&](const LeftCar& left) {
        const StretchTaken taken = FindStretchOf(street, left);
        // The stretch has to overlap the span from place to along, since backing up over that span
        // would lead into the left car.
        return IsInLane(taken, size) && taken.From < along && taken.To > place;
    });
}

void KeepWaysClear(const WayRoundRoad& road, WayRoundQueue& queue) {
    constexpr float Slack = 0.3f, LeastGap = 2;  // metres
    // Found afresh in each call. IsHeldByLeft takes it as a reason why a first one that stopped
    // farther back still counts as waiting.
    queue.KeepsWayClear = false;
    const int last = FindLastPiece(road.Graph, queue.Path);
    const StreetAhead street(road.Graph, FindStreetBefore(road.Graph, last, 0, EndlessRoom));
    const StretchTaken taken = road.StretchToPass(street, queue.Left, road.SizeOf(queue.First));
    const auto needed = FindStretchesNeeded(road, street, road.SizeOf(queue.First), taken);
    if (needed.empty()) return;
    bool isFirst = true;
    float rear = EndlessRoom;  // of the one ahead
    for (const CarHashData* car : FindCarsBehind(road, street, taken.From)) {
        const Vec3 size = road.SizeOf(car->Entity);
        if (isFirst && !IsInLane(taken, size)) continue;  // it gets by in its lane, before a wider one that has to wait
        const float along = road.PlaceOf(street, car->Entity), last = FindLastPlaceToTurnOut(size, taken);
        // Where it would stand without regard to the other side: at the last place to turn out, or
        // behind the one ahead if that is farther back. For the first one, rear is still
        // EndlessRoom, so the former decides.
        const float usual = std::min(last, rear - StandingDistance(road.Config, size.z));
        isFirst = false;
        // Taken from where the car is now, not from where it will be held.
        rear = along - size.z / 2;
        const float place = FindPlaceToStop(street, size, needed, usual);
        if (place >= usual) continue;
        KeepBeforeLeft(road, queue, car->Entity, place - Slack - along);
        queue.KeepsWayClear |= car->Entity == queue.First;
        // Being held is enough unless a queue needs the stretch. Then a nose less than 2 m before
        // it already counts as in the way.
        const bool isInWay = std::ranges::any_of(needed, [&](const StretchNeeded& stretch) {
            return stretch.HasQueue && along + size.z / 2 + LeastGap > stretch.From && rear < stretch.To;
        });
        if (isInWay && along > place + TurnOutTolerance && !HasPassedLeft(road, street, size, place, along))
            BackUp(road, car->Entity, along - place);
    }
}

}  // namespace city
