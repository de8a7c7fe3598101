#include "city/traffic/wayround/WayRoundPeople.h"

#include "city/core/Components.h"
#include "city/traffic/wayround/WayRoundCrossings.h"
#include "city/traffic/wayround/WayRoundLanes.h"
#include "city/traffic/wayround/WayRoundMoves.h"
#include "city/traffic/wayround/WayRoundOncoming.h"

namespace city {

namespace {

float MetresFromSide(const LocalTransform& car, const Vec3& size, const Vec3& person) {
    const Vec3 place = glm::abs(Flat(Conjugate(car.Rotation) * (person - car.Position)));
    return Length(glm::max(place - Vec3(size.x / 2, 0, size.z / 2), Zero));
}

// How near a car comes to somebody when its middle keeps to the way, and its tail follows.
float MetresPast(LocalTransform car, const Vec3& size, std::span<const Vec3> points, const Vec3& person) {
    constexpr float Step = 0.25f, Follower = 1.5f;  // metres, see TrafficMovement
    float least = INFINITY;
    for (const Vec3& point : points) {
        for (float left = Distance(Flat(point), Flat(car.Position)); left > Step; left -= Step) {
            const Vec3 rolled = NormalizedSafe(Flat(point - car.Position)) * Step;
            car.Position += rolled;
            car.Rotation = LookRotation(Flat(car.Forward()) * Follower + rolled);
            least = std::min(least, MetresFromSide(car, size, person));
        }
    }
    return least;
}

// Whether some ground is on the car's route, on the oncoming lane, or on another way over the crossing. Who stands in that sees
// those who come into the lanes beside his own, too.
bool IsOpenGround(const PathGraph& graph, const StreetAhead& route, const Vec3& place) {
    constexpr float HalfLane = 2.2f;  // metres, up to the kerb
    const bool isInCrossing = graph.GetPathData(route.Pieces().front().Path).HasOption(PathOptions::EnterOfCrossroad);
    const auto isOn = [&](int path) { return Distance(Flat(graph.GetClosestPoint(path, place)), Flat(place)) < HalfLane; };
    const auto isOnOrBeside = [&](int path) { return isOn(path) || std::ranges::any_of(graph.GetNeighbourPaths(path), isOn); };
    const auto isOnLane = [&](int lane) { return isOn(lane) || std::ranges::any_of(graph.GetConnectedByPaths(lane), isOn); };
    return std::ranges::any_of(route.Pieces(), [&](const StreetAhead::Piece& piece) {
        const int oncoming = graph.GetPathData(piece.Path).OncomingLane;
        const bool isOnOncoming =
            oncoming >= 0 && (isOn(oncoming) || std::ranges::any_of(graph.GetConnectedPaths(oncoming), isOn));
        return isOnOrBeside(piece.Path) || isOnOncoming ||
               (isInCrossing && std::ranges::any_of(graph.GetParallelPaths(piece.Path), isOnLane)) ||
               std::ranges::any_of(graph.GetIntersectedPaths(piece.Path), [&](const IntersectPathInfo& crossed) {
                   return isOnOrBeside(crossed.IntersectedPathIndex);  // those who come straight towards the car cross nothing
               });
    });
}

bool KeepsToOpenGround(const PathGraph& graph, const StreetAhead& route, const WayRound& way, float width) {
    return std::ranges::all_of(PointsToDriveTo(way), [&](const Vec3& point) {
        const Vec3 side = route.At(route.Find(point).Along).Aside * (width / 2);
        return IsOpenGround(graph, route, point + side) && IsOpenGround(graph, route, point - side);
    });
}

// The ways past somebody, the one that leads least aside first.
std::vector<WayRound> FindWaysPast(const StreetAhead& route, const Vec3& from, const Vec3& size, const StretchTaken& taken) {
    constexpr float Clear = 0.6f;  // metres from his middle
    const float middle = (taken.Left + taken.Right) / 2, reach = size.x / 2 + Clear;
    std::vector<float> asides;
    constexpr float Most = 1.5f, Step = 0.1f;  // metres farther: in a bend, the middle of a long vehicle cuts the corner
    for (float farther = 0; farther <= Most; farther += Step)
        for (const float side : {-1.0f, 1.0f}) asides.push_back(middle + side * (reach + farther));
    std::ranges::sort(asides, {}, [](float aside) { return std::abs(aside); });
    constexpr float Closer = 0.1f;  // metres, where nothing else is free
    for (const float side : {-1.0f, 1.0f}) asides.push_back(middle + side * (reach - Closer));
    std::vector<WayRound> ways;
    for (const float aside : asides) ways.push_back(FindWayAside(route, from, size, taken, aside));
    return ways;
}

}  // namespace

static bool IsFree(const WayRoundRoad& road, Entity car, const WayRound& way) {
    constexpr float Gap = 1.5f;  // metres
    const auto points = PointsToDriveTo(way);
    const Vec3 last = points.back(), ahead = NormalizedSafe(Flat(way.Points.back() - last));
    std::vector<Vec3> ground(points.begin(), points.end());
    ground.push_back(last + ahead * (road.SizeOf(car).z / 2 + Gap));  // its middle stops before that
    const Passer passer{.Car = car, .Points = ground};
    const bool isFree =
        way.KeepsLane ? !FindInWay(road, passer).Car : IsWayFree(road, {road.Graph, road.PathOf(car)}, passer, way, 0);
    return isFree && !IsSomebodyOnWayInCrossing(road, car, points);
}

static void CreepPast(const WayRoundRoad& road, Entity car, Entity person) {
    constexpr std::array MetresBack{0.0f, 1.5f, 3.0f, 4.5f};
    constexpr float Closest = 0.42f, Leeway = 0.05f;  // metres
    const int own = road.PathOf(car), next = road.Entities.Get<const TrafficDestinationComponent>(car).NextGlobalPathIndex;
    const StreetAhead route = StreetAhead::OfRoute(road.Graph, own, next);
    const Vec3 size = road.SizeOf(car);
    const LocalToWorld& place = road.Entities.Get<const LocalToWorld>(person);
    const StretchTaken taken = FindStretchOf(route, place.Position, place.Rotation, SizeOnFoot);
    for (const float back : MetresBack) {
        LocalTransform at = road.At(car);
        at.Position -= at.Forward() * back;
        const float closest = std::min(Closest, MetresFromSide(at, size, place.Position) - Leeway);  // he may touch it already
        for (const WayRound& way : FindWaysPast(route, at.Position, size, taken)) {
            if (MetresPast(at, size, PointsToDriveTo(way), place.Position) < closest ||
                !KeepsToOpenGround(road.Graph, route, way, size.x) || !IsFree(road, car, way))
                continue;
            if (back > 0) {
                BackUp(road, car, back);
                return;
            }
            TrafficWayRoundComponent past = FollowWay(route, way);
            past.Left = person;
            past.Lane = past.Street = own;
            SendRound(road, car, past);
            return;
        }
    }
    // There is too little room in its lane.
    const LeftCar* left = road.FindLeft(person);
    if (left && MaySetOut(road.Entities, car) && !road.StandsInCrossing(car)) ChangeLanesBehind(road, *left, car);
}

void CreepPast(const WayRoundRoad& road, Entity person) {
    constexpr float Near = 14, Patience = 3;  // metres, seconds
    constexpr double Pause = 1;               // seconds between two looks
    if (std::fmod(road.Elapsed, Pause) >= road.Frame) return;
    std::vector<Entity> held;
    road.AllCars.Near(road.Entities.Get<const LocalToWorld>(person).Position, Near, [&](const CarHashEntityComponent& car) {
        const auto* stuck = road.Entities.TryGet<const TrafficStuckInfoComponent>(car.Entity);
        const auto* people = road.Entities.TryGet<const TrafficNpcObstacleComponent>(car.Entity);
        if (stuck && stuck->HeldSeconds > Patience && people && people->HasObstacle && people->Nearest == person &&
            road.HasStopped(car.Entity) && road.Graph.Exist(road.PathOf(car.Entity)) &&
            (road.Entities.IsOn<TrafficChangingLaneEventTag>(car.Entity) || MaySetOut(road.Entities, car.Entity)))
            held.push_back(car.Entity);
        return false;
    });
    constexpr float Back = 3;  // metres
    for (const Entity car : held) {
        // Back in his lane, whoever was about to leave it finds a way as others do.
        const bool changesLanes = road.Entities.IsOn<TrafficChangingLaneEventTag>(car) && !road.IsOnWay(car);
        if (!changesLanes || !BackOut(road, car, Back)) CreepPast(road, car, person);
    }
}

}  // namespace city
