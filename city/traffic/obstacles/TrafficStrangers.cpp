#include "city/traffic/obstacles/TrafficStrangers.h"

#include "city/traffic/Braking.h"

namespace city::TrafficStrangers {

static const Braking Brakes(/*brakePower=*/8, /*frameSeconds=*/1 / 60.0f);  // as other cars

static bool IsOn(const PathGraph& graph, const CarHashData& stranger, int path) {
    constexpr float HalfLane = 1.9f, SameWay = 0.5f;
    if (Distance(graph.GetClosestPoint(path, stranger.Position), stranger.Position) > HalfLane) return false;
    const float here = std::max(graph.GetDistanceAlong(path, stranger.Position), 0.0f);
    return Dot(graph.GetPositionOnRoad(path, here).Direction, stranger.Forward) > SameWay;
}

static bool GoesStraightOn(const PathGraph& graph, int path) {
    const auto isStraight = [&](int way) { return graph.GetPathData(way).PathRoadType == PathRoadType::StraightRoad; };
    return isStraight(path) || std::ranges::none_of(graph.GetNeighbourPaths(path), isStraight);
}

static std::optional<float> MetresTo(const PathGraph& graph, const RedLights& hasRed, const CarHashData& stranger, int path,
                                     float fromStart, int depth) {
    constexpr int Deepest = 6;
    if (IsOn(graph, stranger, path)) {
        const float metres = fromStart - graph.GetDistanceAlong(path, stranger.Position);
        return metres > 0 ? std::optional(metres) : std::nullopt;
    }
    if (depth == Deepest || fromStart > Sight || !GoesStraightOn(graph, path)) return std::nullopt;
    for (const int before : graph.GetConnectedByPaths(path)) {
        const float length = graph.GetPathData(before).PathLength;
        const auto metres = MetresTo(graph, hasRed, stranger, before, fromStart + length, depth + 1);
        if (!metres) continue;
        const bool stopsAtLine = hasRed(path) && *metres - fromStart > Brakes.ShortestStop(stranger.Speed);
        return stopsAtLine ? std::nullopt : metres;
    }
    return std::nullopt;
}

std::optional<float> MetresTo(const PathGraph& graph, const RedLights& hasRed, const CarHashData& stranger, int path,
                              float fromStart) {
    return MetresTo(graph, hasRed, stranger, path, fromStart, 0);
}

const CarHashData* FindNear(const PathGraph& graph, std::span<const CarHashData> strangers, int lane, const Vec3& place,
                            float gap) {
    const auto isNear = [&](const CarHashData& stranger) {
        const float around = gap + stranger.Length / 2, toStop = around + Brakes.Horizon(stranger.Speed);
        if (Distance(stranger.Position, place) > toStop) return false;
        const auto metres = MetresTo(
            graph, [](int) { return false; }, stranger, lane, graph.GetDistanceAlong(lane, place) + around);
        return metres && *metres < toStop + around;
    };
    const auto found = std::ranges::find_if(strangers, isNear);
    return found == strangers.end() ? nullptr : &*found;
}

}  // namespace city::TrafficStrangers
