#pragma once

#include "city/graph/PathGraph.h"
#include "city/graph/TrafficNodes.h"
#include "city/road/PathHelper.h"
#include "engine/entities/Transforms.h"

#include <algorithm>

namespace city {

// Roads drawn by hand, for tests of who drives on them. Paths that begin in one place leave one lane, and a path goes on
// with those that begin where it ends.
//
//     SmallRoads roads(world.Entities());
//     const int street = roads.Path({{0, 0, 0}, {100, 0, 0}});
//     const int left = roads.Path({{100, 0, 0}, {150, 0, 50}}), right = roads.Path({{100, 0, 0}, {150, 0, -50}});
//     roads.Build();
class SmallRoads {
public:
    explicit SmallRoads(EntityManager& entities) : entities_(entities) {}

    // Gives its GlobalPathIndex. The limit is in metres a second.
    int Path(const std::vector<Vec3>& points, float speedLimit = 60 / 3.6f) {
        PathBlobData path;
        for (const Vec3& point : points) path.RouteNodes.push_back({.Position = point, .SpeedLimit = speedLimit});
        paths_.push_back(std::move(path));
        return static_cast<int>(paths_.size()) - 1;
    }
    // Straight paths in a circle around the origin, one behind the other. Gives the first.
    int Ring(int count, float length, float speedLimit = 60 / 3.6f) {
        const float turn = 2 * Pi / static_cast<float>(count), radius = length / (2 * std::sin(turn / 2));
        const auto corner = [&](int i) {
            const float angle = turn * static_cast<float>(i % count);
            return Vec3(radius * std::sin(angle), 0, radius * std::cos(angle));
        };
        for (int i = 0; i < count; ++i) Path({corner(i), corner(i + 1)}, speedLimit);
        return static_cast<int>(paths_.size()) - count;
    }
    // What else there is to say about a path, before the roads are built.
    PathBlobData& operator[](int path) { return paths_[path]; }
    // The two are lanes of one road.
    void Parallel(int path, int other) {
        paths_[path].ParallelPathsIndexes.push_back(other);
        paths_[other].ParallelPathsIndexes.push_back(path);
    }

    // The path ends in the middle of the other one.
    void Join(int path, int other) {
        paths_[path].PathConnectionType = PathConnectionType::PathPoint;
        paths_[path].ConnectedPathIndex = other;
    }

    // Makes the lanes, the graph and the map of lanes. Crossings are found by themselves.
    void Build() {
        for (const PathBlobData& path : paths_) LaneAt(path.RouteNodes[0].Position, path.RouteNodes[1].Position);
        RuntimePathDataRef loaded{std::make_shared<std::vector<RuntimePathData>>()};
        for (int i = 0; i < Count(); ++i) {
            const std::vector<RouteNodeData>& nodes = paths_[i].RouteNodes;
            const Entity start = LaneAt(nodes[0].Position, nodes[1].Position);
            const Vec3 end = nodes.back().Position;
            const int joined = paths_[i].ConnectedPathIndex;
            const Entity target = joined >= 0 ? Lane(joined) : LaneAt(end, end + (end - nodes[nodes.size() - 2].Position));
            entities_.Buffer<PathConnectionElement>(start).Add({.GlobalPathIndex = i, .ConnectedNodeEntity = target});
            loaded.PathDataHashMap->push_back({.SourceNode = start, .ConnectedNode = target});
        }
        for (int i = 0; i < Count(); ++i) Relate(i, *loaded.PathDataHashMap);
        FindBays(paths_);
        FindOncomingLanes(paths_);
        entities_.Create(PathGraph(paths_));
        entities_.Create(loaded);
    }

    // Where a path begins and ends. An end that nothing leaves is a lane, too.
    Entity Lane(int path) { return LaneOf(paths_[path].RouteNodes.front().Position); }
    Entity EndLane(int path) { return LaneOf(paths_[path].RouteNodes.back().Position); }
    // Gives the lane where the path begins a light that stays as it is.
    Entity Light(int path, LightState state) {
        const Entity light = entities_.Create(LightHandlerComponent{.State = state}, LightHandlerOverrideStateTag());
        entities_.Edit<TrafficNodeComponent>(Lane(path)) = {.CrossRoadIndex = 0, .LightEntity = light};
        return light;
    }
    // Makes the lane one that holds one car at a time, and gives it.
    Entity Place(Entity lane, TrafficNodeType type) {
        entities_.Edit<TrafficNodeSettingsComponent>(lane).TrafficNodeType = type;
        entities_.Edit<TrafficNodeCapacityComponent>(lane).Capacity = 1;
        entities_.Add<TrafficNodeAvailableComponent>(lane);
        return lane;
    }

private:
    struct PlacedLane {
        Vec3 Position;
        Entity Self;
    };

    int Count() const { return static_cast<int>(paths_.size()); }
    Entity LaneOf(const Vec3& place) const {
        for (const PlacedLane& lane : lanes_)
            if (DistanceSquared(lane.Position, place) < 0.01f) return lane.Self;
        return {};
    }
    Entity LaneAt(const Vec3& place, const Vec3& ahead) {
        if (const Entity there = LaneOf(place)) return there;
        const Entity lane = TrafficNodes::Create(entities_, place, LookRotation(ahead - place));
        lanes_.push_back({place, lane});
        return lane;
    }

    void Relate(int index, const std::vector<RuntimePathData>& ends) {
        PathBlobData& path = paths_[index];
        std::vector<Vec3> line;
        for (const RouteNodeData& node : path.RouteNodes) line.push_back(node.Position);
        path.PathLength = 0;
        for (size_t i = 1; i < line.size(); ++i) path.PathLength += Distance(line[i - 1], line[i]);
        for (int i = 0; i < Count(); ++i) {
            if (ends[i].SourceNode == ends[index].ConnectedNode && path.ConnectedPathIndex < 0)
                path.NextConnectedPathsIndexes.push_back(i);
            if (i == index) continue;
            if (ends[i].SourceNode == ends[index].SourceNode) {
                path.NeighbourPathsIndexes.push_back(i);
                continue;
            }
            std::vector<Vec3> other;
            for (const RouteNodeData& node : paths_[i].RouteNodes) other.push_back(node.Position);
            for (const auto& crossing : PathHelper::GetPathIntersections(line, other, 0.2f))
                path.IntersectedPaths.push_back({i, crossing.Point, static_cast<uint8_t>(crossing.Index1)});
        }
    }

    EntityManager& entities_;
    std::vector<PathBlobData> paths_;
    std::vector<PlacedLane> lanes_;
};

}  // namespace city
