#pragma once

#include "city/road/RoadTypes.h"
#include "engine/base/Flags.h"
#include "engine/base/Maths.h"

#include <memory>
#include <optional>
#include <span>
#include <vector>

// The road network as lines to drive along. A path runs from a lane of one traffic node to a lane of another, or into the
// middle of another path. Everybody knows it by its GlobalPathIndex, which counts from 0.
namespace city {

// A set.
enum class PathOptions : int32_t {
    None = 0,
    EnterOfCrossroad = 1,  // leads over a crossing of more than two roads
    HasCustomNode = 2,     // some route nodes admit other vehicles than the path
    Rail = 4,
    HasBays = 8,         // see FindBays
    LeavesBay = 16,      // leads from a bay back onto its lane
    BehindBarrier = 32,  // begins where cars wait to be let into an area
    BackIntoLoop = 64,   // turns into the street from whose other end it comes
};
FLAGS(PathOptions);

// What other paths are to a path.
enum class RelationType : int32_t {
    Neighbour,    // leaves the same lane
    Connected,    // goes on where it ends
    ConnectedBy,  // ends where it begins
    Parallel,     // runs straight beside it, in the same direction
    Intersected,  // crosses it
};

// A waypoint. What it says holds from here to the next one.
struct RouteNodeData {
    Vec3 Position{0, 0, 0};
    float SpeedLimit = 0;                                       // metres a second; 0: none of its own
    bool ForwardNodeDirection = true;                           // false: cars drive backwards
    TrafficGroupType TrafficGroup = TrafficGroupType::Default;  // who may pass

    PathForwardType ForwardNodeDirectionType() const {
        return ForwardNodeDirection ? PathForwardType::Forward : PathForwardType::Backward;
    }
    bool IsAvailable(TrafficGroupType vehicle) const { return HasAny(TrafficGroup, vehicle); }
};

inline constexpr uint8_t NoRouteNode = 255;
struct IntersectPathInfo {
    int IntersectedPathIndex = -1;
    Vec3 IntersectPosition{0, 0, 0};
    uint8_t LocalNodeIndex = NoRouteNode;  // of this path: where the crossed part begins
};

// What a path is, apart from its lists.
struct PathSettings {
    float PathLength = 0;
    int ConnectedPathIndex = -1;  // the path that it joins; -1: it ends at a lane
    int BayLane = -1;             // of the way into a bay and the way out: the path beside which the bay lies
    int OncomingLane = -1;        // right beside it, see FindOncomingLanes
    int SourceLaneIndex = 0;      // on its side of the traffic node
    int Priority = 0;             // at crossings
    PathOptions Options = PathOptions::None;
    city::PathCurveType PathCurveType = PathCurveType::StraightLine;
    city::PathRoadType PathRoadType = PathRoadType::StraightRoad;
    city::PathConnectionType PathConnectionType = PathConnectionType::TrafficNode;
    TrafficGroupType TrafficGroup = TrafficGroupType::Default;  // who may use it
    TrafficGroupType LostBehind{};                              // who of them finds no way on at its end, see FindLostWays

    bool HasOption(PathOptions option) const { return HasAny(Options, option); }
    bool IsAvailable(TrafficGroupType vehicle) const { return HasAny(TrafficGroup & ~LostBehind, vehicle); }
    bool IsClosed() const { return TrafficGroup == TrafficGroupType{}; }  // only a route leads onto it
    bool HasOncomingLane() const { return OncomingLane >= 0; }
    // Rails for trams lie flush in a street, and cars steer over them as anywhere else.
    bool IsRailFor(TrafficGroupType vehicle) const {
        return HasOption(PathOptions::Rail) &&
               (!HasAny(TrafficGroup, TrafficGroupType::Tram) || HasAny(vehicle, TrafficGroupType::Tram));
    }
};

// A path while the graph is built.
struct PathBlobData : PathSettings {
    std::vector<RouteNodeData> RouteNodes;
    std::vector<int> NextConnectedPathsIndexes;
    std::vector<IntersectPathInfo> IntersectedPaths;
    std::vector<int> NeighbourPathsIndexes;
    std::vector<int> ParallelPathsIndexes;
};

// A bay, such as a parking place, lies beside a path: the way in leaves the same lane as that path, and the way out leads back
// onto it. Both share its asphalt for a while, so they are taken off its lists of crossing and parallel paths, and off each
// other's. Call it when all lists are complete.
void FindBays(std::span<PathBlobData> paths);

// Whoever drives round a car that leaves no lane free in his direction needs the nearest oncoming one. Call it after FindBays.
void FindOncomingLanes(std::span<PathBlobData> paths);

// A street may be closed to all but buses, or end at an arm without a street. Whoever would have to wait there for ever is not
// let into the ways that lead only there, however long they are. `isExit` names the paths at whose end cars vanish. Call it
// last.
// False where nearly all ways end so: then each stays open, and cars drive as far as they can.
bool FindLostWays(std::span<PathBlobData> paths, const std::vector<bool>& isExit);

// A path in the graph. Its lists lie behind it in memory, so keep it by reference and read them through the graph.
struct PathData : PathSettings {
    uint16_t NodeCount = 0;  // at least 1
    uint16_t ConnectedPathDataCount = 0;
    uint16_t ConnectedPathDataByCount = 0;
    uint16_t IntersectedCount = 0;
    uint16_t NeighbourCount = 0;
    uint16_t ParallelCount = 0;

    // A street is laid in pieces: a new one begins at each bend, stop and row of bays, and a drawn street ends in short ones.
    // Where lanes fork, and over a crossing, there is no street.
    bool IsPieceOfStreet() const {
        const bool forks = NeighbourCount > 0 && !HasOption(PathOptions::HasBays);
        return BayLane < 0 && !forks && !HasOption(PathOptions::EnterOfCrossroad);
    }
    // Cars may stand there one behind the other. They stop before a bend, where long ones need both lanes, and before whatever
    // crosses the street.
    bool HoldsQueue() const { return IsPieceOfStreet() && PathRoadType == PathRoadType::StraightRoad && IntersectedCount == 0; }

    PathData(const PathData&) = delete;

private:
    friend class PathGraph;
    explicit PathData(const PathBlobData& path, size_t connectedByCount);

    // Where each list begins, in bytes from here. Each car reads the first three in each frame, so they lie in the first lines.
    static constexpr size_t ConnectedStart() { return sizeof(PathData); }
    size_t NeighbourStart() const { return ConnectedStart() + ConnectedPathDataCount * sizeof(int); }
    size_t ParallelStart() const { return NeighbourStart() + NeighbourCount * sizeof(int); }
    size_t NodeStart() const { return ParallelStart() + ParallelCount * sizeof(int); }
    size_t IntersectedStart() const { return NodeStart() + NodeCount * sizeof(RouteNodeData); }
    size_t ConnectedByStart() const { return IntersectedStart() + IntersectedCount * sizeof(IntersectPathInfo); }
    size_t End() const { return ConnectedByStart() + ConnectedPathDataByCount * sizeof(int); }

    template <typename T>
    std::span<const T> List(size_t start, size_t count) const {
        return {reinterpret_cast<const T*>(reinterpret_cast<const std::byte*>(this) + start), count};
    }
};

struct PositionOnRoad {
    Vec3 Position{0, 0, 0};
    Vec3 Direction{0, 0, 0};  // of driving
    int PathNodeIndex = -1;   // the route node before it
};

// All paths: one component of the world, which nobody changes. Parallel loops may share it.
//
//     const PathGraph& graph = Entities().Single<PathGraph>();
//     const PathData& path = graph.GetPathData(car.CurrentGlobalPathIndex);
//     for (int next : graph.GetConnectedPaths(path)) ...
//
// Where a path is asked for, its index and its data both do. All that belongs to a path lies in one block of memory.
class PathGraph {
public:
    PathGraph() = default;
    // The place in the list becomes the path's index.
    explicit PathGraph(std::span<const PathBlobData> paths);

    int Count() const { return count_; }
    bool Exist(int pathIndex) const { return pathIndex >= 0 && pathIndex < count_; }
    const PathData& GetPathData(int pathIndex) const { return *reinterpret_cast<const PathData*>(lines_ + starts_[pathIndex]); }

    // Asks for the memory of a path that is read soon.
    void Await(int pathIndex) const {
        if (!Exist(pathIndex)) return;
        const Line* first = lines_ + starts_[pathIndex];
        __builtin_prefetch(first);
        __builtin_prefetch(first + 1);
    }

    // --- the lists of a path ---

    std::span<const RouteNodeData> GetRouteNodes(const PathData& path) const {
        return path.List<RouteNodeData>(path.NodeStart(), path.NodeCount);
    }
    std::span<const int> GetConnectedPaths(const PathData& path) const {
        return path.List<int>(path.ConnectedStart(), path.ConnectedPathDataCount);
    }
    std::span<const int> GetConnectedByPaths(const PathData& path) const {
        return path.List<int>(path.ConnectedByStart(), path.ConnectedPathDataByCount);
    }
    std::span<const IntersectPathInfo> GetIntersectedPaths(const PathData& path) const {
        return path.List<IntersectPathInfo>(path.IntersectedStart(), path.IntersectedCount);
    }
    std::span<const int> GetNeighbourPaths(const PathData& path) const {
        return path.List<int>(path.NeighbourStart(), path.NeighbourCount);
    }
    std::span<const int> GetParallelPaths(const PathData& path) const {
        return path.List<int>(path.ParallelStart(), path.ParallelCount);
    }
    std::span<const RouteNodeData> GetRouteNodes(int path) const { return GetRouteNodes(GetPathData(path)); }
    std::span<const int> GetConnectedPaths(int path) const { return GetConnectedPaths(GetPathData(path)); }
    std::span<const int> GetConnectedByPaths(int path) const { return GetConnectedByPaths(GetPathData(path)); }
    std::span<const IntersectPathInfo> GetIntersectedPaths(int path) const { return GetIntersectedPaths(GetPathData(path)); }
    std::span<const int> GetNeighbourPaths(int path) const { return GetNeighbourPaths(GetPathData(path)); }
    std::span<const int> GetParallelPaths(int path) const { return GetParallelPaths(GetPathData(path)); }

    // Whether the one path has the other in its list of that relation.
    bool HasRelatedPath(int sourcePath, int relatedPath, RelationType relation) const;

    // --- along a street ---

    // The piece of a street that a path leads to, and the one that leads to it. From a crossing, these are the streets around
    // it; on a street, the pieces of the same one.
    std::optional<int> FindNextPiece(int path) const { return FindPiece(GetConnectedPaths(path)); }
    std::optional<int> FindPieceBefore(int path) const { return FindPiece(GetConnectedByPaths(path)); }
    // Whether both end in the same lane.
    bool Merge(int path, int other) const;

    // --- along a path ---

    const RouteNodeData& GetPathNodeData(const PathData& path, int node) const { return GetRouteNodes(path)[node]; }
    const RouteNodeData& GetPathNodeData(int path, int node) const { return GetRouteNodes(path)[node]; }
    const Vec3& GetStartPosition(const PathData& path) const { return GetRouteNodes(path).front().Position; }
    const Vec3& GetStartPosition(int path) const { return GetRouteNodes(path).front().Position; }
    const Vec3& GetEndPosition(const PathData& path) const { return GetRouteNodes(path).back().Position; }
    const Vec3& GetEndPosition(int path) const { return GetRouteNodes(path).back().Position; }

    // The place at a distance from the start; beyond the end it is the end.
    PositionOnRoad GetPositionOnRoad(int path, float distance) const;
    // The route node that somebody at this place drives to; -1 when the place is beside the path. Heights don't matter.
    int GetTargetWaypointIndexByPoint(int path, const Vec3& place) const;
    Vec3 GetClosestPoint(int path, const Vec3& place) const;
    // Along the path, for somebody who drives to that route node. Streets bend back: in a straight line, a car on the far leg
    // may be nearer to the end than one ahead of it.
    float GetDistanceToEnd(int path, int node, const Vec3& place) const {
        return Distance(place, GetPathNodeData(path, node).Position) + GetLengthFrom(path, node);
    }
    // The same from the point that is closest to the place.
    float GetDistanceToEnd(int path, const Vec3& place) const;
    // From the start.
    float GetDistanceAlong(int path, const Vec3& place) const {
        return GetPathData(path).PathLength - GetDistanceToEnd(path, place);
    }
    // From a route node to the end.
    float GetLengthFrom(int path, int node) const;

private:
    std::optional<int> FindPiece(std::span<const int> paths) const;

    struct Foot;
    Foot FindFoot(int path, const Vec3& place) const;

    struct alignas(64) Line {
        std::byte Bytes[64];
    };
    struct Memory {
        std::vector<uint32_t> Starts;  // of each path's block
        std::vector<Line> Lines;
    };
    std::shared_ptr<const Memory> memory_;
    const uint32_t* starts_ = nullptr;
    const Line* lines_ = nullptr;
    int count_ = 0;
};

}  // namespace city
