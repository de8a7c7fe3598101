#include "city/road/Bus.h"
#include "city/traffic/obstacles/CrossroadTouch.h"
#include "city/traffic/obstacles/TrafficCrossroads.h"
#include "engine/base/Workers.h"

#include <numeric>

// Which paths make one crossing, and which lanes lead onto it.
namespace city {

namespace {

using CrossroadTouch::Bends;

constexpr float MostBeside = 6;  // metres between the centre lines of two ways beside each other

struct Way {
    int Path;
    Vec3 Min, Max;
};

// Those over crossings and all turns, from west to east.
std::vector<Way> FindWays(const PathGraph& graph) {
    std::vector<Way> ways;
    for (int path = 0; path < graph.Count(); ++path) {
        const PathData& data = graph.GetPathData(path);
        if ((!Bends(graph, path) && !data.HasOption(PathOptions::EnterOfCrossroad)) || data.BayLane >= 0) continue;
        Way& way = ways.emplace_back(path, graph.GetStartPosition(path), graph.GetStartPosition(path));
        for (const RouteNodeData& node : graph.GetRouteNodes(path)) {
            way.Min = glm::min(way.Min, node.Position);
            way.Max = glm::max(way.Max, node.Position);
        }
    }
    std::ranges::sort(ways, {}, [](const Way& way) { return std::pair(way.Min.x, way.Path); });
    return ways;
}

// Other rules keep the cars on these apart.
bool AreApart(const PathGraph& graph, int path, int other) {
    constexpr RelationType relations[] = {RelationType::Intersected, RelationType::Connected, RelationType::ConnectedBy};
    return graph.GetStartPosition(path) == graph.GetStartPosition(other) ||
           std::ranges::any_of(relations, [&](RelationType relation) { return graph.HasRelatedPath(path, other, relation); });
}

// At most MostBeside.
float DistanceBetween(const PathGraph& graph, int path, int other) {
    float distance = MostBeside;
    for (const auto& [from, to] : {std::pair(path, other), std::pair(other, path)}) {
        for (const RouteNodeData& node : graph.GetRouteNodes(from))
            distance = std::min(distance, Distance(node.Position, graph.GetClosestPoint(to, node.Position)));
    }
    return distance;
}

// Where a vehicle comes out of a turn, its front swings over the lane on which others drive into the crossing, and over the one
// beside its own: it may have had to stop there for people, until others have green.
bool EndsBeside(const PathGraph& graph, int turn, int straight) {
    const Vec3 end = graph.GetEndPosition(turn);
    return Bends(graph, turn) && (Distance(end, graph.GetStartPosition(straight)) < MostBeside ||
                                  Distance(end, graph.GetEndPosition(straight)) < MostBeside);
}

bool TurnsBack(const PathGraph& graph, int turn) {
    constexpr float Sharp = -0.5f;  // a cosine
    const auto nodes = graph.GetRouteNodes(turn);
    if (nodes.size() < 2) return false;
    const Vec3 in = nodes[1].Position - nodes[0].Position, out = nodes.back().Position - nodes[nodes.size() - 2].Position;
    return Dot(NormalizedSafe(in), NormalizedSafe(out)) < Sharp;
}

// Beside a bend, a turn may begin with a swerve towards the oncoming cars, and its tail then reaches over their lane. So does
// that of a bus that turns sharply.
bool SwingsTowards(const PathGraph& graph, int turn, int straight, float distance) {
    constexpr float Swerve = 0.3f;
    const float atStart = Distance(graph.GetStartPosition(turn), graph.GetEndPosition(straight));
    return Bends(graph, turn) && atStart < MostBeside && (distance < atStart - Swerve || TurnsBack(graph, turn));
}

// Where streets cross at a flat angle, a turn may come near a straight way in its middle, and the ends of a bus then reach over
// that.
bool TurnsPast(const PathGraph& graph, int turn, int straight, float distance) {
    constexpr float Nearer = 0.3f;  // than where it begins and ends
    const auto isFarther = [&](const Vec3& end) {
        return Distance(end, graph.GetClosestPoint(straight, end)) > distance + Nearer;
    };
    return Bends(graph, turn) && isFarther(graph.GetStartPosition(turn)) && isFarther(graph.GetEndPosition(turn));
}

bool CouldTouch(const PathGraph& graph, int path, int other, float distance) {
    constexpr float Swing = 0.3f;  // metres: how far the corner of a car in a turn reaches aside
    return distance < BusWidth + Swing || (Bends(graph, path) && Bends(graph, other)) || EndsBeside(graph, path, other) ||
           EndsBeside(graph, other, path) || SwingsTowards(graph, path, other, distance) ||
           SwingsTowards(graph, other, path, distance) || TurnsPast(graph, path, other, distance) ||
           TurnsPast(graph, other, path, distance);
}

// The ways that lead over a crossing to a bend right behind it.
std::vector<int> FindWaysOntoBend(const PathGraph& graph, int bend) {
    std::vector<int> ways;
    if (!graph.GetPathData(bend).IsPieceOfStreet()) return ways;
    for (const int gap : graph.GetConnectedByPaths(bend)) {
        if (!graph.GetPathData(gap).HoldsQueue() || !CrossroadTouch::IsTooShortFor(BusLength, graph.GetPathData(gap))) continue;
        for (const int way : graph.GetConnectedByPaths(gap))
            if (graph.GetPathData(way).HasOption(PathOptions::EnterOfCrossroad)) ways.push_back(way);
    }
    return ways;
}

}  // namespace

// Finds the pairs of ways that do not cross, but come so close that cars could touch there, such as those of streets that cross
// at a flat angle, or a long vehicle in a turn. A sweep along x.
void TrafficCrossroads::FindWaysBeside(const PathGraph& graph) {
    const std::vector<Way> ways = FindWays(graph);
    std::vector<std::vector<Beside>> found(ways.size());
    Workers::Shared().Run(static_cast<int>(ways.size()), [&](int number) {
        const auto i = static_cast<size_t>(number);
        const Way& way = ways[i];
        for (size_t j = i + 1; j < ways.size() && ways[j].Min.x < way.Max.x + MostBeside; ++j) {
            const Way& other = ways[j];
            const bool isFar = other.Min.z > way.Max.z + MostBeside || way.Min.z > other.Max.z + MostBeside;
            if (isFar || AreApart(graph, way.Path, other.Path)) continue;
            const float distance = DistanceBetween(graph, way.Path, other.Path);
            if (distance == MostBeside || !CouldTouch(graph, way.Path, other.Path, distance)) continue;
            found[i].push_back({way.Path, other.Path, distance, way.Path});
            found[i].push_back({other.Path, way.Path, distance, other.Path});
        }
    });
    // A bus has no room to wait between the crossing and the bend. So it waits before both for whom it would meet in the bend.
    std::vector<Beside> beforeBends;
    for (const std::vector<Beside>& some : found) {
        for (const Beside& bend : some) {
            if (!graph.GetPathData(bend.Other).IsPieceOfStreet()) continue;
            for (const int way : FindWaysOntoBend(graph, bend.Path)) {
                beforeBends.push_back({way, bend.Other, bend.Distance, bend.Path});
                beforeBends.push_back({bend.Other, way, bend.Distance, bend.Other});
            }
        }
    }
    found.push_back(std::move(beforeBends));
    beside_.clear();
    for (const std::vector<Beside>& some : found) beside_.insert(beside_.end(), some.begin(), some.end());
    std::ranges::sort(beside_, {}, [](const Beside& way) { return std::pair(way.Path, way.Other); });
}

std::span<const TrafficCrossroads::Beside> TrafficCrossroads::WaysBeside(int path) const {
    const auto ways = std::ranges::equal_range(beside_, path, {}, &Beside::Path);
    return {ways.begin(), ways.end()};
}

// Where a street narrows, two lanes side by side become one. Their cars would touch long before the point where the paths
// meet, so they take turns as at a crossing.
static bool IsMerging(const PathGraph& graph, int path) {
    constexpr float WidestLane = 6;
    return std::ranges::any_of(graph.GetIntersectedPaths(path), [&](const IntersectPathInfo& crossing) {
        const int other = crossing.IntersectedPathIndex;
        if (graph.GetPathData(path).IsClosed() || graph.GetPathData(other).IsClosed()) return false;
        return graph.Merge(path, other) && Distance(graph.GetStartPosition(path), graph.GetStartPosition(other)) < WidestLane;
    });
}

void TrafficCrossroads::Build(const PathGraph& graph) {
    FindWaysBeside(graph);
    const auto crosses = [&](int path) {
        return graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad) || !WaysBeside(path).empty() ||
               IsMerging(graph, path);
    };

    // Union-find over paths: two paths belong to one crossing if they intersect, leave the same lane or lie side by side.
    std::vector<int> other(graph.Count());
    std::iota(other.begin(), other.end(), 0);
    const auto firstOf = [&](int path) {
        while (other[path] != path) path = other[path] = other[other[path]];
        return path;
    };
    const auto join = [&](int a, int b) {
        const auto [less, more] = std::minmax({firstOf(a), firstOf(b)});
        other[more] = less;
    };
    for (int path = 0; path < graph.Count(); ++path) {
        if (!crosses(path)) continue;
        for (const IntersectPathInfo& crossing : graph.GetIntersectedPaths(path))
            if (crosses(crossing.IntersectedPathIndex)) join(path, crossing.IntersectedPathIndex);
        for (const int neighbour : graph.GetNeighbourPaths(path)) join(path, neighbour);
        for (const Beside& way : WaysBeside(path)) join(path, way.Other);
    }

    std::vector<std::pair<int, int>> entries, exits;  // crossing, path that leads to it or away from it
    for (int path = 0; path < graph.Count(); ++path) {
        const auto next = graph.GetConnectedPaths(path), before = graph.GetConnectedByPaths(path);
        if (const auto from = std::ranges::find_if(before, crosses); from != before.end() && !crosses(path))
            exits.emplace_back(firstOf(*from), path);
        if (const auto onto = std::ranges::find_if(next, crosses); onto != next.end())
            entries.emplace_back(firstOf(*onto), path);
    }
    std::ranges::sort(entries);
    std::ranges::sort(exits);

    gates_.clear();
    bends_.clear();
    firstGates_.clear();
    gateOfPath_.assign(graph.Count(), -1);
    for (size_t i = 0; i < entries.size(); ++i) {
        const auto [crossing, entry] = entries[i];
        if (i == 0 || crossing != entries[i - 1].first) firstGates_.push_back(static_cast<int>(i));
        gateOfPath_[entry] = static_cast<int>(i);
        gates_.push_back({.Path = entry});
        for (const auto& exit : std::ranges::equal_range(exits, crossing, {}, &std::pair<int, int>::first)) {
            if (const auto bend = BendAtCrossroad::Find(graph, entry, exit.second)) {
                bends_.push_back(*bend);
                bends_.back().Crossing = static_cast<int>(firstGates_.size()) - 1;
            }
        }
    }
    firstGates_.push_back(static_cast<int>(entries.size()));
}

}  // namespace city
