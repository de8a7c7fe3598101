#include "city/graph/PathGraph.h"

#include <algorithm>

namespace city {

namespace {

bool LeadsBackOnto(const PathBlobData& out, const PathBlobData& lane, int laneIndex) {
    if (out.PathConnectionType == PathConnectionType::PathPoint) return out.ConnectedPathIndex == laneIndex;
    return DistanceSquared(out.RouteNodes.back().Position, lane.RouteNodes.back().Position) < 0.01f;
}

// A longer way around is a street of its own.
bool EndsBeside(const PathBlobData& in, const PathBlobData& lane) {
    constexpr float Widest = 12;
    const Vec3 place = in.RouteNodes.back().Position;
    return std::ranges::adjacent_find(lane.RouteNodes, [&](const RouteNodeData& from, const RouteNodeData& to) {
               const Vec3 way = to.Position - from.Position, along = NormalizedSafe(way), offset = place - from.Position;
               return Distance(offset, along * std::clamp(Dot(offset, along), 0.0f, Length(way))) < Widest;
           }) != lane.RouteNodes.end();
}

void MarkBay(std::span<PathBlobData> paths, PathBlobData& in) {
    if (in.NextConnectedPathsIndexes.size() != 1 || in.HasOption(PathOptions::EnterOfCrossroad)) return;
    PathBlobData& out = paths[in.NextConnectedPathsIndexes.front()];
    const auto lane = std::ranges::find_if(in.NeighbourPathsIndexes, [&](int index) {
        return LeadsBackOnto(out, paths[index], index) && EndsBeside(in, paths[index]);
    });
    if (lane == in.NeighbourPathsIndexes.end()) return;
    in.BayLane = out.BayLane = *lane;
    out.Options |= PathOptions::LeavesBay;
    paths[*lane].Options |= PathOptions::HasBays;
}

}  // namespace

void FindBays(std::span<PathBlobData> paths) {
    for (PathBlobData& path : paths) MarkBay(paths, path);

    const auto laneOf = [&](int path) { return paths[path].BayLane < 0 ? path : paths[path].BayLane; };
    for (int index = 0; index < std::ssize(paths); ++index) {
        PathBlobData& path = paths[index];
        std::erase_if(path.IntersectedPaths, [&](const IntersectPathInfo& crossing) {
            return laneOf(crossing.IntersectedPathIndex) == laneOf(index);
        });
        std::erase_if(path.ParallelPathsIndexes, [&](int other) { return path.BayLane >= 0 || paths[other].BayLane >= 0; });
    }
}

}  // namespace city
