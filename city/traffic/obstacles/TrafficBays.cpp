#include "city/traffic/obstacles/TrafficBays.h"

#include "city/traffic/Braking.h"
#include "engine/base/Random.h"

namespace city::TrafficBays {

using namespace TrafficObstacleUtils;

namespace {

bool ReachesInto(const PathGraph& graph, int lane, const Car& car) {
    constexpr float HalfLane = 1.55f;  // that the widest vehicle needs
    return std::ranges::any_of(std::array{0.5f, -0.5f}, [&](float share) {
        const Vec3 end = car.At.Position + car.At.Forward() * (car.Size.z * share);
        return Length(Flat(end - graph.GetClosestPoint(lane, end))) < HalfLane + car.Size.x / 2;
    });
}

// Where a car that backs out of its bay will stop and go forwards. None: it does so already.
std::optional<Vec3> FindTurningPoint(const PathGraph& graph, int path, int waypoint) {
    const std::span<const RouteNodeData> nodes = graph.GetRouteNodes(path);
    std::optional<Vec3> found;
    for (size_t i = std::max(waypoint, 1); i < nodes.size(); ++i)
        if (!nodes[i - 1].ForwardNodeDirection) found = nodes[i].Position;
    return found;
}

// It claims the lane from there.
Vec3 FindClaim(const PathGraph& graph, int path, int waypoint, const Vec3& position) {
    return FindTurningPoint(graph, path, waypoint).value_or(position);
}

PlaceOnLane Project(const PathGraph& graph, int lane, const Vec3& position) {
    const std::span<const RouteNodeData> nodes = graph.GetRouteNodes(lane);
    const auto heading = [&](size_t to) { return NormalizedSafe(nodes[to].Position - nodes[to - 1].Position); };
    const Vec3 foot = graph.GetClosestPoint(lane, position);
    const auto isOn = [&](size_t to) {
        const Vec3 &from = nodes[to - 1].Position, &end = nodes[to].Position;
        return Distance(from, foot) + Distance(foot, end) < Distance(from, end) + 0.01f;
    };
    size_t next = 1;
    while (next + 1 < nodes.size() && !isOn(next)) ++next;
    // Before the lane begins, the foot would lie ahead of the car.
    const Vec3 beside = foot + heading(next) * Dot(position - foot, heading(next));
    return {lane, beside, heading(next), static_cast<int>(next), graph.GetDistanceToEnd(lane, static_cast<int>(next), beside)};
}

PlaceOnLane PlaceWanted(const PathGraph& graph, const CarHashData& leaving, int path) {
    return Project(graph, graph.GetPathData(path).BayLane,
                   FindClaim(graph, path, leaving.LocalPathNodeIndex, leaving.Position));
}

bool CanStopBefore(const Road& road, const CarHashData& car, const CarHashData& leaving, const PlaceOnLane& place) {
    constexpr float Gap = 2;
    return Distance(car.Position, place.Position) >= (car.Length + leaving.Length) / 2 + Gap + road.Cars.DetailsOf(car).Horizon;
}

// The first car there for which `matches(car)` holds. Cars in bays are not on the road.
const CarHashData* FindOnNextPaths(const Road& road, int lane, auto&& matches) {
    for (const int next : road.Graph.GetConnectedPaths(lane)) {
        if (road.Graph.GetPathData(next).BayLane >= 0) continue;
        const auto cars = road.Cars.On(next);
        const auto found = std::ranges::find_if(cars, matches);
        if (found != cars.end()) return &*found;
    }
    return nullptr;
}

// On the lane or just beyond its end.
const CarHashData* FindOnLane(const Road& road, int lane, Entity car) {
    const CarHashData* found = road.Cars.Find(lane, car);
    return found ? found : FindOnNextPaths(road, lane, [&](const CarHashData& other) { return other.Entity == car; });
}

bool IsQueuing(const CarHashData* car) {
    constexpr float QueueSpeed = 7;
    return car && car->Speed <= QueueSpeed;
}

// A gap is of no use to a car that cannot pull out for somebody who stands ahead. In a ring of full streets it may be the only
// one: if nobody moved up into it, nobody in the ring would ever move. So each driver keeps it open in spells, and not all give
// up at once: when one has moved up, the next car may come out behind it. Beside a long row nobody lets out all of its cars.
bool KeepsGap(const Road& road, const CarHashData& car, const CarHashData* ahead) {
    constexpr float Keeps = 60, MovesUp = 10;  // seconds, in turn
    const float offset = static_cast<float>(car.Entity.Index % 7) * MovesUp;
    return (ahead && !HasStopped(ahead->Speed)) || std::fmod(road.Time + offset, Keeps + MovesUp) < Keeps;
}

// A steady stream may have no gap for hours. So now and then somebody there lets a car out, too.
bool LetsOutOfStream(const Road& road, const CarHashData& leaving) {
    constexpr float Every = 60, For = 6;  // seconds
    const float offset = static_cast<float>(leaving.Entity.Index % 10) * For;
    return std::fmod(road.Time + offset, Every) < For;
}

// Whether the end of another car, which lies at this point, is in the way into a place.
bool WouldTouch(const Road& road, const CarHashData& car, int wayIn, const CarHashData& other, const Vec3& end) {
    constexpr float Gap = 0.7f;  // cars cut their bends a little
    const Vec3 right{other.Forward.z, 0, -other.Forward.x};
    return std::ranges::any_of(std::array{0.5f, -0.5f}, [&](float side) {
        const Vec3 corner = end + right * (side * other.Width);
        return Length(Flat(corner - road.Graph.GetClosestPoint(wayIn, corner))) < car.Width / 2 + Gap;
    });
}

// A bus may wait beyond the end of the lane, with its tail where the way into a place leaves that.
ObstacleResult CheckTailAhead(const Road& road, const CarHashData& car, int lane, int wayIn, ApproachData& approach) {
    const CarHashData* bus = FindOnNextPaths(
        road, lane, [&](const CarHashData& other) { return WouldTouch(road, car, wayIn, other, other.BackwardPoint()); });
    if (!bus) return {};
    const float room = Distance(car.Position, bus->BackwardPoint()) - StandingDistance(road.Config, car.Length);
    approach.LimitRoom(room);
    return room < 0 ? ObstacleResult{bus->Entity, ObstacleType::JamCase_1} : ObstacleResult();
}

// Of several that wait for one gap, each goes first for a moment. Else all would set out when it comes, none seeing the others.
// The order is drawn anew each time: one who always came after a neighbour would wait for as long as that one finds no gap.
bool GoesBefore(const Road& road, const CarHashData& one, const CarHashData& other) {
    constexpr float Moment = 0.25f;  // seconds
    const auto rank = [turn = static_cast<uint32_t>(road.Time / Moment)](const CarHashData& car) {
        const auto index = static_cast<uint32_t>(car.Entity.Index);
        return std::pair(RandomGenerator::FromIndex(turn * 65537 + index).NextUInt(), index);
    };
    return rank(one) < rank(other);
}

// Calls visit(car, path) for the cars that have a driver and leave the bays of the lane, until it returns true.
bool VisitLeaving(const Road& road, const PathData& lane, int index, auto&& visit) {
    for (const int in : road.Graph.GetNeighbourPaths(lane)) {
        if (road.Graph.GetPathData(in).BayLane != index) continue;
        const int out = road.Graph.GetConnectedPaths(in).front();
        for (const CarHashData& leaving : road.Cars.On(out))
            if (!leaving.HasState(CarHashData::IsIdle) && visit(leaving, out)) return true;
    }
    return false;
}

// Whether two cars on their way out would touch. One that backs out sweeps the lane from beside its bay to its claim.
bool ShareGround(const CarHashData& one, const PlaceOnLane& place, const CarHashData& other, const PlaceOnLane& otherPlace) {
    const auto middle = [&](const CarHashData& car, const PlaceOnLane& claim) {
        return Dot(car.Position + claim.Position, place.Forward) / 2;
    };
    const auto reach = [&](const CarHashData& car, const PlaceOnLane& claim) {
        return (std::abs(Dot(car.Position - claim.Position, place.Forward)) + car.Length) / 2;
    };
    return std::abs(middle(one, place) - middle(other, otherPlace)) < reach(one, place) + reach(other, otherPlace);
}

// Who wants out where this car does, and goes before it or is on its way.
const CarHashData* FindRival(const Road& road, const CarHashData& car, const PlaceOnLane& place) {
    constexpr float Gap = 2;
    const CarHashData* rival = nullptr;
    VisitLeaving(road, road.Graph.GetPathData(place.Lane), place.Lane, [&](const CarHashData& other, int path) {
        if (other.Entity == car.Entity) return false;
        const PlaceOnLane wanted = PlaceWanted(road.Graph, other, path);
        const bool sharesGround = ShareGround(car, place, other, wanted);
        const bool isNear = Distance(wanted.Position, place.Position) < (car.Length + other.Length) / 2 + Gap;
        if ((sharesGround && road.Cars.Find(place.Lane, other.Entity)) ||
            ((sharesGround || isNear) && GoesBefore(road, other, car)))
            rival = &other;
        return rival != nullptr;
    });
    return rival;
}

// From the place to the rear of the car ahead. One that backs out is still beside that, and needs the ground there.
float RoomToComeOut(const Road& road, const CarHashData& car, const PlaceOnLane& place) {
    constexpr float Gap = 2;
    const float alongside = Dot(car.Position - place.Position, place.Forward) + car.Width / 2 + Gap;
    return std::max(StandingDistance(road.Config.MaxDistanceToObstacleChangeLane, car.Length), alongside);
}

// Somebody ahead of the place who leaves too little room. A long vehicle may be on the next path, and its tail still here.
const CarHashData* FindCarAhead(const Road& road, const CarHashData& car, const PlaceOnLane& place) {
    const float room = RoomToComeOut(road, car, place);
    const auto isNear = [&](const CarHashData& other) {
        return Distance(other.Position, place.Position) < other.Length / 2 + room;
    };
    for (const CarHashData& other : road.Cars.On(place.Lane))
        if (other.DistanceToEnd < place.DistanceToEnd && isNear(other)) return &other;
    return FindOnNextPaths(road, place.Lane, isNear);
}

// Somebody on the path, or on the `depth` paths before it, who is too near behind the place or too fast to stop before it.
const CarHashData* FindCarBehind(const Road& road, const CarHashData& car, const PlaceOnLane& place, int path, int depth) {
    for (const CarHashData& other : road.Cars.On(path)) {
        const bool isAhead = path == place.Lane && other.DistanceToEnd < place.DistanceToEnd;
        if (!isAhead && !CanStopBefore(road, other, car, place)) return &other;
    }
    if (depth == 0) return nullptr;
    for (const int before : road.Graph.GetConnectedByPaths(path))
        if (const CarHashData* other = FindCarBehind(road, car, place, before, depth - 1)) return other;
    return nullptr;
}

const CarHashData* FindStranger(const Road& road, const CarHashData& car, const PlaceOnLane& place) {
    constexpr float Gap = 2;
    return TrafficStrangers::FindNear(road.Graph, road.Strangers, place.Lane, place.Position, car.Length / 2 + Gap);
}

}  // namespace

std::optional<PlaceOnLane> FindPlaceOnLane(const PathGraph& graph, const Car& car) {
    const int path = car.Path.CurrentGlobalPathIndex;
    const PathData& bay = graph.GetPathData(path);
    const bool leaves = bay.HasOption(PathOptions::LeavesBay);
    if (!(leaves && car.IsUnderWay) && !ReachesInto(graph, bay.BayLane, car)) return std::nullopt;
    return Project(graph, bay.BayLane, FindClaim(graph, path, car.Path.LocalPathNodeIndex, car.At.Position));
}

ObstacleResult CheckFromBay(const Road& road, const CarHashData& car, int path, ApproachData& approach) {
    constexpr int PathsBefore = 2;
    const PathData& bay = road.Graph.GetPathData(path);
    const bool leaves = bay.HasOption(PathOptions::LeavesBay);
    ObstacleResult found = CheckPathForObstacle(road, car, path, approach);
    if (!found.HasObstacle() && !leaves) found = CheckLastCar(road, car, road.Graph.GetConnectedPaths(bay).front(), approach);
    if (found.HasObstacle()) return found;

    if (const CarHashData* onLane = road.Cars.Find(bay.BayLane, car.Entity)) {
        found = CheckPathForObstacle(road, *onLane, bay.BayLane, approach);
        // Who stopped halfway across the lane would let nobody out.
        const bool backsOut = leaves && FindTurningPoint(road.Graph, path, car.LocalPathNodeIndex);
        if (!found.HasObstacle() && !leaves) found = CheckTailAhead(road, *onLane, bay.BayLane, path, approach);
        if (!found.HasObstacle() && !backsOut) found = LetOut(road, *onLane, bay.BayLane, approach, leaves ? -1 : path);
        return found.HasObstacle() || !leaves ? found : CheckNextPaths(road, *onLane, bay.BayLane, approach);
    }
    if (!leaves) return {};
    const PlaceOnLane place = PlaceWanted(road.Graph, car, path);
    const CarHashData* other = FindCarAhead(road, car, place);
    if (!other) other = FindCarBehind(road, car, place, bay.BayLane, PathsBefore);
    if (!other) other = FindStranger(road, car, place);
    if (!other) other = FindRival(road, car, place);
    return other ? ObstacleResult{other->Entity, ObstacleType::JamCase_1} : ObstacleResult();
}

ObstacleResult LetOut(const Road& road, const CarHashData& car, int lane, ApproachData& approach, int wayIn) {
    const PathData& data = road.Graph.GetPathData(lane);
    if (!data.HasOption(PathOptions::HasBays)) return {};
    ObstacleResult found;
    VisitLeaving(road, data, lane, [&](const CarHashData& leaving, int out) {
        if (!leaving.ObstacleEntity || leaving.Entity == car.Entity) return false;
        const CarHashData* ahead = FindOnLane(road, lane, leaving.ObstacleEntity);
        const bool isQueue = IsQueuing(&car) || IsQueuing(ahead);
        const bool letsOut = isQueue ? KeepsGap(road, car, ahead) : LetsOutOfStream(road, leaving);
        if (!letsOut && !(wayIn >= 0 && WouldTouch(road, car, wayIn, leaving, leaving.ForwardPoint()))) return false;
        const PlaceOnLane place = PlaceWanted(road.Graph, leaving, out);
        if (place.DistanceToEnd > car.DistanceToEnd || !CanStopBefore(road, car, leaving, place)) return false;
        const float room =
            Distance(car.Position, place.Position) - leaving.Length / 2 - StandingDistance(road.Config, car.Length);
        approach.LimitRoom(room);
        if (room < 0) found = {leaving.Entity, ObstacleType::JamCase_1};
        return found.HasObstacle();
    });
    return found;
}

}  // namespace city::TrafficBays
