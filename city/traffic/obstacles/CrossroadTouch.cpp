#include "city/traffic/obstacles/CrossroadTouch.h"

namespace city::CrossroadTouch {

constexpr float SpaceBetweenCars = 0.7f;

// Half the swept width of a car in a turn: it grows with the square of the length.
static float ReachInTurn(const PathGraph& graph, const CarHashData& car, int path) {
    const float width = Distance(graph.GetStartPosition(path), graph.GetEndPosition(path));
    return car.Width * 0.5f + car.Length * car.Length / (4 * std::max(width, car.Length));
}

bool StandsOnWayOf(const PathGraph& graph, const CarHashData& other, const CarHashData& car) {
    const float reach = ReachInTurn(graph, car, car.NextPathIndex) + other.Width * 0.5f + SpaceBetweenCars;
    return std::ranges::any_of(std::array{other.ForwardPoint(), other.Position, other.BackwardPoint()}, [&](const Vec3& point) {
        return Distance(point, graph.GetClosestPoint(car.NextPathIndex, point)) < reach;
    });
}

bool IsBeforeLine(const PathGraph& graph, const CarHashData& car, int path) {
    return Dot(graph.GetStartPosition(path) - car.Position, car.Forward) > 0;
}

// It was admitted, but somebody held it up before the line until its light was red.
static bool HasLostGreen(const PathGraph& graph, const CarHashData& car, int path) {
    return Stands(car) && car.HasState(CarHashData::IsIdle) && car.HasState(CarHashData::StopsAtLight) &&
           IsBeforeLine(graph, car, path);
}

bool Blocks(const Road& road, const CarHashData& other, const IntersectPathInfo& crossing, const CarHashData& car) {
    const float reach = (other.Length + car.Width) * 0.5f + road.Config.SizeOffsetToIntersectPoint;
    const Vec3& point = crossing.IntersectPosition;
    const bool takesPoint =
        other.HasState(CarHashData::IsAbandoned)
            ? Distance(other.Position, point) < reach
            : !HasLostGreen(road.Graph, other, crossing.IntersectedPathIndex) &&
                  other.DistanceToEnd + reach > road.Graph.GetDistanceToEnd(crossing.IntersectedPathIndex, point);
    return takesPoint || StandsOnWayOf(road.Graph, other, car);
}

bool SweepsStartOf(const PathGraph& graph, const CarHashData& car, int lane, const CarHashData& other) {
    return ReachInTurn(graph, car, car.NextPathIndex) + other.Width * 0.5f + SpaceBetweenCars >
           Distance(graph.GetStartPosition(lane), graph.GetEndPosition(car.NextPathIndex));
}

bool WouldTouch(const PathGraph& graph, const CarHashData& car, int path, const CarHashData& other, int otherPath,
                float distance) {
    constexpr float SpaceBesideStraight = 0.3f;  // who drives straight on needs less
    const auto turns = [&](int way) { return graph.GetPathData(way).PathRoadType == PathRoadType::TurnRoad; };
    const auto reach = [&](const CarHashData& who, int way) {
        return turns(way) ? ReachInTurn(graph, who, way) : who.Width * 0.5f;
    };
    const float space = turns(path) && turns(otherPath) ? SpaceBetweenCars : SpaceBesideStraight;
    return reach(car, path) + reach(other, otherPath) + space > distance;
}

}  // namespace city::CrossroadTouch
