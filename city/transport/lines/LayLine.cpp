#include "city/road/PathHelper.h"
#include "city/road/TrafficNode.h"
#include "city/transport/TrafficRoute.h"
#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

#include <unordered_map>

namespace city {

namespace {

// The paths that leave the lane at which this one ends.
std::span<const Ref<Path>> WaysOn(const Path& path) {
    const TrafficNode* end = path.connectedTrafficNode.Get();
    if (!end || path.pathConnectionType != PathConnectionType::TrafficNode) return {};
    const bool isExternal = end->isOneWay ? end->isEndOfOneWay : path.IsExternal() == path.ReversedConnectionSide();
    const LaneArray* lane = end->TryToGetLaneData(path.connectedLaneIndex, isExternal);
    return lane ? std::span(lane->paths) : std::span<const Ref<Path>>();
}

bool IsThroughRoad(const Path& path) {
    const TrafficNode* end = path.connectedTrafficNode.Get();
    return path.TrafficGroup() != TrafficGroupType{} && end && end->trafficNodeType != TrafficNodeType::Parking;
}

// The paths between the two. A breadth-first search.
std::optional<std::vector<Path*>> FindWay(Path& from, const Path& to) {
    std::vector<Path*> reached{&from};
    std::unordered_map<const Path*, Path*> before{{&from, nullptr}};
    for (size_t i = 0; i < reached.size(); ++i) {
        for (const Ref<Path>& next : WaysOn(*reached[i])) {
            if (next == &to) {
                std::vector<Path*> way;
                for (Path* path = reached[i]; path != &from; path = before[path]) way.insert(way.begin(), path);
                return way;
            }
            if (next && IsThroughRoad(*next) && before.emplace(next.Get(), reached[i]).second) reached.push_back(next.Get());
        }
    }
    return std::nullopt;
}

// The nearest open path that runs its way, or null.
Path* PathAt(const Stage& stage, const TrafficRoute::Waymark& mark) {
    constexpr float LeastCosine = 0.7f;
    float reach = 8;  // metres: a street that was widened has moved its lanes
    Path* nearest = nullptr;
    for (Path* path : stage.FindAll<Path>()) {
        const std::vector<Vec3> points = path->WaypointPositions();
        if (points.size() < 2 || path->SourceLaneIndex() < 0 || !IsThroughRoad(*path)) continue;
        const int stretch = PathHelper::NearestStretch(points, mark.Position);
        const Vec3 &from = points[stretch], &to = points[stretch + 1];
        const float distance = Distance(PathHelper::NearestPoint(from, to, mark.Position), mark.Position);
        if (distance >= reach || Dot(Normalized(to - from), mark.Direction) < LeastCosine) continue;
        reach = distance;
        nearest = path;
    }
    return nearest;
}

bool AreSideBySide(const Path& one, const Path& other) {
    return one.sourceTrafficNode == other.sourceTrafficNode && one.IsExternal() == other.IsExternal() &&
           std::abs(one.SourceLaneIndex() - other.SourceLaneIndex()) == 1;
}

// Back to the lane beside, where crossings lead each lane only into its like: round the block, with a lane change on the way.
std::optional<std::vector<Path*>> FindWayRound(Path& from, const Path& to) {
    constexpr float LeastLength = 60;  // of a street with a lane change
    const auto round = FindWay(from, from);
    if (!round) return std::nullopt;
    std::vector<Path*> way;
    for (Path* street : *round) {
        way.push_back(street);
        if (street->EnterOfCrossroad() || street->GetPathLength() < LeastLength) continue;
        for (const LaneArray& lane : street->sourceTrafficNode->Lanes(street->IsExternal())) {
            for (const Ref<Path>& beside : lane.paths) {
                if (!beside || !AreSideBySide(*street, *beside) || !IsThroughRoad(*beside)) continue;
                const auto rest = FindWay(*beside, to);
                if (!rest) continue;
                way.push_back(beside.Get());
                way.insert(way.end(), rest->begin(), rest->end());
                return way;
            }
        }
    }
    return std::nullopt;
}

// A bus that has to wait for a gap must be clear of the crossing behind it, and of a stop. Over a shorter way its rear would
// swing into the next lane.
void AddLaneChange(TrafficRoute& route, Path& source, Path& target, const Path& before) {
    constexpr float BehindCrossing = 20, BehindNode = 3.5f, Way = 19;
    route.sourceOffset = before.EnterOfCrossroad() ? BehindCrossing : BehindNode;
    route.targetOffset = route.sourceOffset + Way;
    route.AddRouteTransition(source, target);
}

}  // namespace

bool LayLine(TrafficRoute& route, std::span<Path* const> streets) {
    const auto refuse = [&](std::string_view reason, const Path& path) {
        const Vec3 place = path.StartPosition();
        Log::Warning("{} can't run like this: {} the lane from {:.0f}, {:.0f}. Its streets have to form a ring.", route.Name(),
                     reason, place.x, place.z);
        route.ClearRoute();
        return false;
    };
    route.ClearRoute();
    route.distanceBeetweenParallelNodes = 0;  // it could not tell the lane beside from the one that comes the other way

    std::vector<Path*> paths;
    bool hasLeft = false;  // the street in which it begins: a line that only changes lanes there still has to go round
    for (size_t i = 0; i < streets.size(); ++i) {
        Path &street = *streets[i], &next = *streets[(i + 1) % streets.size()];
        const bool closes = i + 1 == streets.size();
        paths.push_back(&street);
        if (AreSideBySide(street, next) && (hasLeft || !closes)) continue;
        hasLeft = true;
        auto way = FindWay(street, next);
        if (!way && AreSideBySide(street, next)) way = FindWayRound(street, next);
        if (!way) {
            return refuse(closes ? "its streets are no ring. No way leads back to" : "no way leads to", next);
        }
        paths.insert(paths.end(), way->begin(), way->end());
    }
    for (size_t i = 0; i < paths.size(); ++i) {
        Path &path = *paths[i], &next = *paths[(i + 1) % paths.size()];
        if (!route.AddPath(&path)) return refuse("it would twice take", path);
        if (AreSideBySide(path, next)) AddLaneChange(route, path, next, *paths[(i + paths.size() - 1) % paths.size()]);
    }
    return true;
}

bool LayLine(TrafficRoute& route) {
    std::vector<Path*> streets;
    for (const TrafficRoute::Waymark& mark : route.waymarks) {
        Path* street = PathAt(route.GetStage(), mark);
        if (!street) {
            Log::Warning("{} stands still: no street is left at {:.0f}, {:.0f}. Lay one there, or begin the line anew.",
                         route.Name(), mark.Position.x, mark.Position.z);
            route.ClearRoute();
            return false;
        }
        if (streets.empty() || streets.back() != street) streets.push_back(street);
    }
    return !streets.empty() && LayLine(route, streets);
}

}  // namespace city
