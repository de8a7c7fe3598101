#include "city/traffic/obstacles/CrossroadTouch.h"

#include "city/vehicles/ObstacleLayout.h"

namespace city::CrossroadTouch {

constexpr float SpaceBetweenCars = 0.7f;
constexpr float SpaceBesideStraight = 0.3f;  // who drives straight on needs less

// Half the swept width of a car in a turn: it grows with the square of the length.
static float ReachInTurn(const PathGraph& graph, const CarHashData& car, int path) {
    const float width = Distance(graph.GetStartPosition(path), graph.GetEndPosition(path));
    return car.Width * 0.5f + car.Length * car.Length / (4 * std::max(width, car.Length));
}

bool Bends(const PathGraph& graph, int path) {
    constexpr float Straight = 0.95f;  // a cosine
    if (graph.GetPathData(path).PathRoadType == PathRoadType::TurnRoad) return true;
    const auto nodes = graph.GetRouteNodes(path);
    if (nodes.size() < 3 || !graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad)) return false;
    const Vec3 in = nodes[1].Position - nodes[0].Position, out = nodes.back().Position - nodes[nodes.size() - 2].Position;
    return Dot(NormalizedSafe(in), NormalizedSafe(out)) < Straight;
}

static float ReachOn(const PathGraph& graph, const CarHashData& car, int path) {
    return Bends(graph, path) ? ReachInTurn(graph, car, path) : car.Width * 0.5f;
}

static bool IsNear(const PathGraph& graph, const CarHashData& other, int path, float reach) {
    return std::ranges::any_of(std::array{other.ForwardPoint(), other.Position, other.BackwardPoint()},
                               [&](const Vec3& point) { return Distance(point, graph.GetClosestPoint(path, point)) < reach; });
}

bool StandsOnWayOf(const PathGraph& graph, const CarHashData& other, const CarHashData& car) {
    const float reach = ReachInTurn(graph, car, car.NextPathIndex) + other.Width * 0.5f + SpaceBetweenCars;
    return IsNear(graph, other, car.NextPathIndex, reach);
}

// In the bend of a street, the ends of a long car swing to the outer side only.
static bool IsInsideBend(const PathGraph& graph, const CarHashData& stray, int path) {
    const PathData& bend = graph.GetPathData(path);
    if (!bend.HasOncomingLane() || bend.PathRoadType != PathRoadType::TurnRoad) return false;
    const Vec3 beside = graph.GetClosestPoint(path, stray.Position);
    return Dot((graph.GetStartPosition(bend) + graph.GetEndPosition(bend)) * 0.5f - beside, stray.Position - beside) > 0;
}

// Whether the corners of a car that follows a path come over the ground of one that stands there.
static bool SweepsOver(const PathGraph& graph, const CarHashData& stray, const CarHashData& car, int path) {
    constexpr float Step = 1;  // metres
    const auto groundOf = [](const CarHashData& one, const Vec3& position, const Vec3& forward, float space) {
        const Vec3 half(one.Width * 0.5f, 1, one.Length * 0.5f);
        return ObstacleLayout(position, LookRotation(Flat(forward)), half, space);
    };
    const ObstacleLayout ground = groundOf(stray, stray.Position, stray.Forward, SpaceBesideStraight);
    const float length = graph.GetPathData(path).PathLength;
    for (float along = 0; along < length; along += Step) {
        const PositionOnRoad at = graph.GetPositionOnRoad(path, along);
        if (ground.Intersects(groundOf(car, at.Position, at.Direction, 0))) return true;
    }
    return false;
}

bool StraysOntoWayOf(const PathGraph& graph, const CarHashData& stray, const CarHashData& car) {
    constexpr float CutsIn = 0.4f;
    const int path = car.NextPathIndex;
    const float widths = (car.Width + stray.Width) * 0.5f;
    if (graph.GetPathData(path).PathRoadType != PathRoadType::TurnRoad)
        return IsNear(graph, stray, path, widths + SpaceBesideStraight);
    if (IsInsideBend(graph, stray, path)) return IsNear(graph, stray, path, widths + CutsIn + SpaceBesideStraight);
    return IsNear(graph, stray, path, widths + SpaceBetweenCars) || SweepsOver(graph, stray, car, path);
}

bool WaitsAsideOf(const Road& road, const CarHashData& other, const CarHashData& car) {
    return std::ranges::count(road.WaitAside, other.Entity, &Road::Aside::Car) > 0 && !StraysOntoWayOf(road.Graph, other, car);
}

// It was admitted, but somebody held it up before the line until its light was red. Or it was shoved over that.
static bool HasLostGreen(const PathGraph& graph, const CarHashData& car, int path) {
    constexpr float Shoved = 6;  // metres
    return Stands(car) && car.HasState(CarHashData::IsIdle) && car.HasState(CarHashData::StopsAtLight) &&
           Dot(car.Position - graph.GetStartPosition(path), car.Forward) < Shoved;
}

bool Blocks(const Road& road, const CarHashData& other, const IntersectPathInfo& crossing, const CarHashData& car) {
    const float reach = (other.Length + car.Width) * 0.5f + road.Config.SizeOffsetToIntersectPoint;
    const Vec3& point = crossing.IntersectPosition;
    if (WaitsAsideOf(road, other, car)) return false;
    const bool takesPoint =
        other.HasState(CarHashData::IsAbandoned)
            ? Distance(other.Position, point) < reach
            : !HasLostGreen(road.Graph, other, crossing.IntersectedPathIndex) &&
                  other.DistanceToEnd + reach > road.Graph.GetDistanceToEnd(crossing.IntersectedPathIndex, point);
    return takesPoint || StandsOnWayOf(road.Graph, other, car);
}

bool SweepsStartOf(const PathGraph& graph, const CarHashData& car, int lane, const CarHashData& other) {
    return ReachOn(graph, car, car.NextPathIndex) + other.Width * 0.5f + SpaceBetweenCars >
           Distance(graph.GetStartPosition(lane), graph.GetEndPosition(car.NextPathIndex));
}

bool WouldTouch(const PathGraph& graph, const CarHashData& car, int path, const CarHashData& other, int otherPath,
                float distance) {
    const float space = Bends(graph, path) && Bends(graph, otherPath) ? SpaceBetweenCars : SpaceBesideStraight;
    return ReachOn(graph, car, path) + ReachOn(graph, other, otherPath) + space > distance;
}

}  // namespace city::CrossroadTouch
