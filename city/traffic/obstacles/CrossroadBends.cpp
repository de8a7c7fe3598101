#include "city/traffic/obstacles/CrossroadBends.h"

#include "city/road/Bus.h"
#include "city/road/PathHelper.h"

namespace city {

namespace {

constexpr float Space = 0.3f;
constexpr float Reach = BendAtCrossroad::Reach;

// The way that goes straight on behind a path, or that comes straight to it, also over a crossing. Cars that meet in a bend
// have a rule of their own, see FindWaysBeside.
std::optional<int> StraightOn(const PathGraph& graph, int path, bool ahead) {
    const auto next = ahead ? graph.GetConnectedPaths(path) : graph.GetConnectedByPaths(path);
    const auto way = std::ranges::find_if(next, [&](int other) {
        const PathData& data = graph.GetPathData(other);
        return data.BayLane < 0 && data.PathRoadType == PathRoadType::StraightRoad && data.NodeCount > 1;
    });
    return way == next.end() ? std::nullopt : std::optional(*way);
}

// As far as a bus looks in one direction.
std::vector<Vec3> Follow(const PathGraph& graph, std::optional<int> path, bool ahead) {
    std::vector<Vec3> line;
    for (float metres = 0; path && metres < Reach + BusLength; path = StraightOn(graph, *path, ahead)) {
        const auto nodes = graph.GetRouteNodes(*path);
        for (size_t i = line.empty() ? 0 : 1; i < nodes.size(); ++i) {
            line.push_back(nodes[ahead ? i : nodes.size() - 1 - i].Position);
            if (line.size() > 1) metres += Distance(line.back(), line[line.size() - 2]);
        }
    }
    return line;
}

// A lane on both sides of the place where it meets the crossing.
struct Lane {
    std::vector<Vec3> Line;
    float Middle;  // metres along the line to that place
};

Lane LaneThrough(const PathGraph& graph, int path, bool leadsAway) {
    std::vector<Vec3> line = Follow(graph, StraightOn(graph, path, !leadsAway), !leadsAway);
    const std::vector<Vec3> street = Follow(graph, path, leadsAway);
    if (line.empty() && street.size() > 1) line = {street[0], street[0] + NormalizedSafe(street[0] - street[1]) * BusLength};
    std::ranges::reverse(line);
    const float middle = PathHelper::LengthOf(line);
    line.insert(line.end(), street.begin() + 1, street.end());
    return {std::move(line), middle};
}

// How near the ends of a bus come to the lane beside its own.
float NearestToLane(const Lane& lane, const Lane& beside) {
    constexpr float Step = 1, Rounds = 2;  // metres; so many before a corner, a driver begins to turn
    float nearest = INFINITY;
    for (float along = lane.Middle - Reach; along <= lane.Middle + Reach; along += Step) {
        const Vec3 middle = PathHelper::PointAlong(lane.Line, along);
        const Vec3 heading = NormalizedSafe(PathHelper::PointAlong(lane.Line, along + Rounds) -
                                            PathHelper::PointAlong(lane.Line, along - Rounds));
        for (const float end : {-BusLength / 2, BusLength / 2})
            nearest = std::min(nearest, PathHelper::DistanceTo(beside.Line, middle + heading * end));
    }
    return nearest;
}

// It grows with the square of the length.
float SwingOf(const CarHashData& car, float swingOfBus) {
    return swingOfBus * car.Length * car.Length / (BusLength * BusLength);
}

}  // namespace

std::optional<BendAtCrossroad> BendAtCrossroad::Find(const PathGraph& graph, int entry, int exit) {
    constexpr float MostBeside = 6, LeastSwing = 0.5f;  // metres
    const float distance = city::Distance(graph.GetEndPosition(entry), graph.GetStartPosition(exit));
    if (distance > MostBeside) return std::nullopt;
    const Lane coming = LaneThrough(graph, entry, /*leadsAway=*/false), leaving = LaneThrough(graph, exit, /*leadsAway=*/true);
    const BendAtCrossroad bend{.Entry = entry,
                               .Exit = exit,
                               .Distance = distance,
                               .EntrySwing = std::max(distance - NearestToLane(coming, leaving), 0.0f),
                               .ExitSwing = std::max(distance - NearestToLane(leaving, coming), 0.0f)};
    const float swing = bend.EntrySwing + bend.ExitSwing;
    return swing < LeastSwing || distance - swing > BusWidth + Space ? std::nullopt : std::optional(bend);
}

bool BendAtCrossroad::WouldTouch(const CarHashData& coming, const CarHashData& leaving) const {
    return (coming.Width + leaving.Width) / 2 + Space + SwingOf(coming, EntrySwing) + SwingOf(leaving, ExitSwing) > Distance;
}

}  // namespace city
