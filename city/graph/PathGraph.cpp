#include "city/graph/PathGraph.h"

#include "city/utility/VectorExtensions.h"
#include "engine/base/Memory.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

namespace city {
namespace {

uint16_t CountOf(size_t count) {
    if (count > std::numeric_limits<uint16_t>::max()) throw std::length_error("a path of the graph has too long a list");
    return static_cast<uint16_t>(count);
}

}  // namespace

PathData::PathData(const PathBlobData& path, size_t connectedByCount)
    : PathSettings(path),
      NodeCount(CountOf(path.RouteNodes.size())),
      ConnectedPathDataCount(CountOf(path.NextConnectedPathsIndexes.size())),
      ConnectedPathDataByCount(CountOf(connectedByCount)),
      IntersectedCount(CountOf(path.IntersectedPaths.size())),
      NeighbourCount(CountOf(path.NeighbourPathsIndexes.size())),
      ParallelCount(CountOf(path.ParallelPathsIndexes.size())) {}

PathGraph::PathGraph(std::span<const PathBlobData> paths) : count_(static_cast<int>(paths.size())) {
    std::vector<std::vector<int>> connectedBy(paths.size());
    for (int i = 0; i < count_; ++i)
        for (const int next : paths[i].NextConnectedPathsIndexes) connectedBy.at(next).push_back(i);

    const auto memory = std::make_shared<Memory>();
    memory->Starts.reserve(paths.size());
    size_t lines = 0;
    for (int i = 0; i < count_; ++i) {
        memory->Starts.push_back(static_cast<uint32_t>(lines));
        lines += (PathData(paths[i], connectedBy[i].size()).End() + sizeof(Line) - 1) / sizeof(Line);
    }
    MakeRoom(memory->Lines, lines);
    for (int i = 0; i < count_; ++i) {
        const PathBlobData& path = paths[i];
        std::byte* block = memory->Lines[memory->Starts[i]].Bytes;
        const PathData& head = *new (block) PathData(path, connectedBy[i].size());
        const auto write = [&]<typename T>(size_t at, const std::vector<T>& list) {
            std::uninitialized_copy(list.begin(), list.end(), reinterpret_cast<T*>(block + at));
        };
        write(head.ConnectedStart(), path.NextConnectedPathsIndexes);
        write(head.NodeStart(), path.RouteNodes);
        write(head.IntersectedStart(), path.IntersectedPaths);
        write(head.NeighbourStart(), path.NeighbourPathsIndexes);
        write(head.ParallelStart(), path.ParallelPathsIndexes);
        write(head.ConnectedByStart(), connectedBy[i]);
    }
    starts_ = memory->Starts.data();
    lines_ = memory->Lines.data();
    memory_ = memory;
}

bool PathGraph::HasRelatedPath(int sourcePath, int relatedPath, RelationType relation) const {
    const PathData& path = GetPathData(sourcePath);
    const auto has = [relatedPath](std::span<const int> list) { return std::ranges::find(list, relatedPath) != list.end(); };
    switch (relation) {
        case RelationType::Neighbour:
            return has(GetNeighbourPaths(path));
        case RelationType::Connected:
            return has(GetConnectedPaths(path));
        case RelationType::ConnectedBy:
            return has(GetConnectedByPaths(path));
        case RelationType::Parallel:
            return has(GetParallelPaths(path));
        case RelationType::Intersected:
            return std::ranges::any_of(GetIntersectedPaths(path),
                                       [&](const IntersectPathInfo& at) { return at.IntersectedPathIndex == relatedPath; });
    }
    return false;
}

std::optional<int> PathGraph::FindPiece(std::span<const int> paths) const {
    const auto found = std::ranges::find_if(paths, [&](int path) { return GetPathData(path).IsPieceOfStreet(); });
    return found == paths.end() ? std::nullopt : std::optional(*found);
}

bool PathGraph::Merge(int path, int other) const { return Distance(GetEndPosition(path), GetEndPosition(other)) < 0.1f; }

PositionOnRoad PathGraph::GetPositionOnRoad(int path, float distance) const {
    const std::span<const RouteNodeData> nodes = GetRouteNodes(path);
    PositionOnRoad end;
    for (int i = 0; i + 1 < static_cast<int>(nodes.size()); ++i) {
        const Vec3 way = nodes[i + 1].Position - nodes[i].Position;
        const float length = Length(way);
        if (length == 0) continue;  // has no direction
        const Vec3 direction = way / length;
        if (distance <= length) return {nodes[i].Position + direction * distance, direction, i};
        distance -= length;
        end = {nodes[i + 1].Position, direction, static_cast<int>(nodes.size()) - 1};
    }
    return end;
}

int PathGraph::GetTargetWaypointIndexByPoint(int path, const Vec3& place) const {
    std::vector<Vec3> points;
    for (const RouteNodeData& node : GetRouteNodes(path)) points.push_back(node.Position);
    return VectorExtensions::FindPointAhead(points, place);
}

// The point of a path that is closest to a place, and the route node after it.
struct PathGraph::Foot {
    Vec3 Position;
    int Next;
};

PathGraph::Foot PathGraph::FindFoot(int path, const Vec3& place) const {
    const std::span<const RouteNodeData> nodes = GetRouteNodes(path);
    Foot closest{nodes.front().Position, 0};
    for (int i = 0; i + 1 < static_cast<int>(nodes.size()); ++i) {
        const Vec3 way = nodes[i + 1].Position - nodes[i].Position;
        const float lengthSquared = LengthSquared(way);
        if (lengthSquared == 0) continue;
        const float share = std::clamp(Dot(place - nodes[i].Position, way) / lengthSquared, 0.0f, 1.0f);
        const Vec3 point = nodes[i].Position + way * share;
        if (DistanceSquared(point, place) < DistanceSquared(closest.Position, place)) closest = {point, i + 1};
    }
    return closest;
}

Vec3 PathGraph::GetClosestPoint(int path, const Vec3& place) const { return FindFoot(path, place).Position; }

float PathGraph::GetDistanceToEnd(int path, const Vec3& place) const {
    const Foot foot = FindFoot(path, place);
    return GetDistanceToEnd(path, foot.Next, foot.Position);
}

float PathGraph::GetLengthFrom(int path, int node) const {
    const std::span<const RouteNodeData> nodes = GetRouteNodes(path);
    float length = 0;
    for (size_t i = node; i + 1 < nodes.size(); ++i) length += Distance(nodes[i].Position, nodes[i + 1].Position);
    return length;
}

}  // namespace city
