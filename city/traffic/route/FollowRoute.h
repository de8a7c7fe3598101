#pragma once

#include "city/graph/PathGraph.h"
#include "city/traffic/Components.h"
#include "engine/entities/Transforms.h"

#include <algorithm>
#include <span>

namespace city {

// Whether the car will go on along its path from its waypoint.
inline bool KeepsToPath(const LocalTransform& at, const TrafficPathComponent& path, const TrafficBackwardMovementTag* backward,
                        const TrafficChangingLaneEventTag* changesLane) {
    return !backward && !changesLane && Dot(path.DestinationWayPoint - at.Position, at.Forward()) > 0;
}

// The distance of a place from a lane, or from where the lane would go on straight.
inline float MetresBeside(const PathGraph& graph, int lane, const Vec3& place) {
    const float along = graph.GetDistanceAlong(lane, place);
    const PositionOnRoad nearest = graph.GetPositionOnRoad(lane, along);
    const Vec3 way = Flat(place - nearest.Position), ahead = Flat(nearest.Direction);
    const float metres = Length(way - ahead * Dot(way, ahead));
    // A car takes its path some metres before that begins, and may still be in a bend there.
    const std::optional<int> before = Dot(way, ahead) < 0 ? graph.FindPieceBefore(lane) : std::nullopt;
    return before ? std::min(metres, Length(Flat(place - graph.GetClosestPoint(*before, place)))) : metres;
}
// Whether somebody has shoved the car out of its lane.
inline bool IsBesideLane(const PathGraph& graph, int lane, const Vec3& place) {
    constexpr float Aside = 1.2f;  // metres
    return graph.Exist(lane) && MetresBeside(graph, lane, place) >= Aside;
}
// Whether the car's nose or its tail is that far out of its lane.
inline bool ReachesIntoNextLane(const PathGraph& graph, int lane, const LocalTransform& at, float length) {
    const Vec3 toNose = at.Forward() * (length / 2);
    return IsBesideLane(graph, lane, at.Position + toNose) || IsBesideLane(graph, lane, at.Position - toNose);
}
// Whether the car was turned by a blow, so that its tail sticks out of a straight lane, and may bar the next one.
inline bool IsAslant(const PathGraph& graph, int lane, const Vec3& place, const Vec3& tail) {
    constexpr float Straight = 0.99f;
    if (!graph.Exist(lane) || !IsBesideLane(graph, lane, tail)) return false;
    const float rear = graph.GetDistanceAlong(lane, place) - Distance(place, tail);
    const auto direction = [&](float metres) { return graph.GetPositionOnRoad(lane, metres).Direction; };
    return rear >= 0 && Dot(direction(rear), direction(rear + Distance(place, tail))) > Straight;
}

// Leads along a path from one of its nodes, until `extend` has had enough and returns false.
bool FollowPath(const PathGraph& graph, int path, int firstNode, auto&& extend) {
    if (!graph.Exist(path)) return false;
    const std::span<const RouteNodeData> nodes = graph.GetRouteNodes(path);
    return std::ranges::all_of(nodes.subspan(std::min<size_t>(firstNode, nodes.size())),
                               [&](const RouteNodeData& node) { return extend(node.Position); });
}

// Leads a car's way from its waypoint along its path and into the next one.
void FollowRoute(const PathGraph& graph, const TrafficPathComponent& path, const TrafficDestinationComponent& to,
                 auto&& extend) {
    if (FollowPath(graph, path.CurrentGlobalPathIndex, path.LocalPathNodeIndex + 1, extend) &&
        to.PathConnectionType == PathConnectionType::TrafficNode)
        FollowPath(graph, to.NextGlobalPathIndex, 1, extend);
}

// Leads the way of a car that drives round another one on from its next point.
void FollowWayRound(const TrafficWayRoundComponent& round, auto&& extend) {
    for (const Vec3& point : std::span(round.Points).subspan(std::min(round.Next + 1, round.Legs)))
        if (!extend(point)) return;
}

}  // namespace city
