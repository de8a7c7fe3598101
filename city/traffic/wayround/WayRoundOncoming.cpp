#include "city/traffic/wayround/WayRoundOncoming.h"

#include "city/traffic/obstacles/TrafficObstacleUtils.h"

namespace city {

namespace {

// A car that comes towards the queue, and the metres from its middle to the stretch that the queue needs.
struct OncomingCar {
    const CarHashData& Car;
    float Metres;
    bool IsInCrossing = false;
};

}  // namespace

// Metres before the stretch where oncoming cars are to stand, and where they may.
constexpr float Berth = 3, Nearest = 1;

// Who comes back in the crossing needs all of the oncoming lane from there on, and those on their way into it.
static float LastPlaceNeeded(const StreetAhead& street, float clear) {
    constexpr float Crossing = 40;
    return clear > street.End() ? street.End() + Crossing : clear;
}

// The oncoming lane's metres from a place in the street to the street's start: in a bend, one lane is longer.
static float OncomingMetres(const WayRoundRoad& road, const StreetAhead& street, float along) {
    float metres = std::max(along - street.End(), 0.0f);
    for (const StreetAhead::Piece& piece : street.Pieces()) {
        const PathData& path = road.Graph.GetPathData(piece.Path);
        const bool isLast = along <= piece.Start + path.PathLength;
        if (!path.HasOncomingLane()) metres += isLast ? along - piece.Start : path.PathLength;
        else if (isLast) metres += road.Graph.GetDistanceToEnd(path.OncomingLane, street.At(along).Position);
        else metres += road.Graph.GetPathData(path.OncomingLane).PathLength;
        if (isLast) break;
    }
    return metres;
}

// Calls visit for each car that comes towards a place in the street, and for those between there and `begin`.
static void ForOncoming(const WayRoundRoad& road, const StreetAhead& street, float begin, float end, auto&& visit) {
    constexpr float Sight = 100;
    const float toPlace = OncomingMetres(road, street, end);
    float fromEnd = 0, oncoming = 0;  // metres of this lane and of the oncoming one, from the street's start
    std::vector<int> lanes;
    for (const StreetAhead::Piece& piece : street.Pieces()) {
        const int lane = road.Graph.GetPathData(piece.Path).OncomingLane;
        const float length = road.Graph.GetPathData(piece.Path).PathLength, before = oncoming;
        oncoming += lane < 0 ? length : road.Graph.GetPathData(lane).PathLength;
        if (lane < 0) continue;
        if (piece.Start + length < begin) continue;
        if (piece.Start > end + Sight) break;
        for (const CarHashData& other : road.Obstacles.Cars->On(lane)) {
            const auto* way = road.Entities.TryGet<const TrafficWayRoundComponent>(other.Entity);
            const bool goesThisWay = other.HasState(CarHashData::ChangingLane) && way && !way->KeepsLane;
            if (goesThisWay || road.FindLeft(other.Entity)) continue;
            const float toEnd = road.Graph.GetDistanceToEnd(lane, other.Position);
            // It counts as being on its next path a little before that begins. In a street that turns round, the start may also
            // lie ahead of cars that are far beyond it.
            const bool isAtStart = toEnd >= oncoming - before - 0.1f;
            const Vec3 toStart = road.Graph.GetStartPosition(lane) - other.Position;
            const float toLane = isAtStart ? std::max(Dot(toStart, other.Forward), 0.0f) : 0;
            const float metres = before + toLane + toEnd - toPlace;
            visit(OncomingCar{other, metres > 0 ? metres : street.Find(other.Position).Along - end});
        }
        lanes.push_back(lane);
        fromEnd = piece.Start + length;
    }
    if (lanes.empty() || fromEnd > end + Sight) return;
    for (const int before : road.Graph.GetConnectedByPaths(lanes.back())) {
        for (const CarHashData& other : road.Obstacles.Cars->On(before)) {
            if (!other.HasState(CarHashData::ChangingLane))
                visit(OncomingCar{other, oncoming + other.DistanceToEnd - toPlace, /*IsInCrossing=*/true});
        }
    }
}

bool IsWayFree(const WayRoundRoad& road, const StreetAhead& street, const Passer& passer, const WayRound& way, float seconds) {
    const float end = LastPlaceNeeded(street, way.Clear);
    const float length = road.SizeOf(passer.Car).z, begin = way.Begin - length / 2;
    bool isFree = true;
    ForOncoming(road, street, begin, end, [&](const OncomingCar& other) {
        const float front = other.Metres - other.Car.Length / 2, rear = other.Metres + other.Car.Length / 2;
        const bool isOnWay = road.IsOnWay(other.Car.Entity);
        if (way.Squeezes && !isOnWay && std::abs(other.Car.Speed) < Creeping) return;  // it may stand beside the way
        if (rear < (isOnWay ? begin : way.Out) - end) return;  // it is past this car, or past where that turns out
        if (const auto* theirs = road.Entities.TryGet<const TrafficWayRoundComponent>(other.Car.Entity)) {
            const float back = street.Find(theirs->Points[TrafficWayRoundComponent::Legs - 1]).Along;
            isFree &= back - other.Car.Length / 2 > way.End + length / 2 + Berth;  // until then it comes in this car's lane
        }
        const float speed = std::max(other.Car.Speed, 0.0f);
        const float brakes = road.Entities.Get<const TrafficSettingsComponent>(other.Car.Entity).BrakePower;
        isFree &= front > Nearest + std::max(Braking(brakes, road.Frame).StoppingDistance(speed), speed * seconds);
    });
    if (!isFree) return false;
    for (const CarHashData& stranger : *road.Obstacles.Strangers) {
        const StreetAhead::Place place = street.Find(stranger.Position);
        const Vec3 ahead = street.At(place.Along).Ahead;
        constexpr float Wide = 8, Far = 15, Usual = 8;
        if (std::abs(place.Aside) > Wide || place.Along < begin - Far) continue;
        const float closing = Dot(stranger.Forward, ahead) < 0 ? std::max(stranger.Speed, Usual) : 0;
        if (place.Along < way.End + Far + closing * (way.End - way.Begin) / WayRoundPace) return false;
    }
    return !FindInWay(road, passer).Car;
}

bool SomebodyWaitsOpposite(const WayRoundRoad& road, const StreetAhead& street, const WayRound& way) {
    constexpr float Near = 30;
    const float end = LastPlaceNeeded(street, way.Clear);
    bool found = false;
    ForOncoming(road, street, way.Begin, end, [&](const OncomingCar& other) {
        found |= other.Metres < Near && other.Metres + other.Car.Length / 2 > way.Begin - end;
    });
    return found;
}

Held HoldOncoming(const WayRoundRoad& road, const StreetAhead& street, Entity car, float clear) {
    const float end = LastPlaceNeeded(street, clear);
    const bool isOnWay = road.IsOnWay(car);  // then whoever has begun to brake must not change his mind
    Held held = Held::Nobody;
    ForOncoming(road, street, end, end, [&](const OncomingCar& other) {
        if (road.IsOnWay(other.Car.Entity)) return;  // it would stand in everybody's way
        const float front = other.Metres - other.Car.Length / 2;
        const float brakes = road.Entities.Get<const TrafficSettingsComponent>(other.Car.Entity).BrakePower;
        const float needed = isOnWay ? 0 : Nearest + Braking(brakes, road.Frame).ShortestStop(other.Car.Speed);
        if (front < needed) return;
        TrafficObstacleUtils::KeepBefore({car, ObstacleType::JamCase_1}, front - Berth,
                                         road.Entities.Edit<TrafficObstacleComponent>(other.Car.Entity));
        if (other.Car.Speed < 1) held = std::max(held, other.IsInCrossing ? Held::SomebodyInCrossing : Held::Somebody);
    });
    return held;
}

}  // namespace city
