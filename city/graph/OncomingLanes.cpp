#include "city/graph/PathGraph.h"

#include <algorithm>

namespace city {

// Rails for trams lie flush in many streets. Others are a track.
static bool IsTrack(const PathBlobData& path) {
    using enum TrafficGroupType;
    return path.HasOption(PathOptions::Rail) && (path.IsRailFor(Default) || !HasAny(path.TrafficGroup, Default));
}

// Whether cars may use the lane beside such a path to get round somebody.
static bool IsLane(const PathBlobData& path) {
    return path.PathConnectionType == PathConnectionType::TrafficNode && path.BayLane < 0 &&
           !path.HasOption(PathOptions::EnterOfCrossroad) && !IsTrack(path) && !path.IsClosed();
}

void FindOncomingLanes(std::span<PathBlobData> paths) {
    constexpr float Beside = 4.5f;  // metres between the lines of two lanes; with more, a divider lies between them
    const auto startOf = [&](int path) { return paths[path].RouteNodes.front().Position; };
    const auto endOf = [&](int path) { return paths[path].RouteNodes.back().Position; };
    std::vector<int> lanes;
    for (int path = 0; path < std::ssize(paths); ++path)
        if (IsLane(paths[path])) lanes.push_back(path);
    const auto x = [&](int path) { return startOf(path).x; };
    std::ranges::sort(lanes, {}, x);
    for (const int path : lanes) {
        const auto first = std::ranges::lower_bound(lanes, endOf(path).x - Beside, {}, x);
        const auto last = std::ranges::upper_bound(lanes, endOf(path).x + Beside, {}, x);
        const auto found = std::find_if(first, last, [&](int other) {
            return other != path && Distance(startOf(other), endOf(path)) < Beside &&
                   Distance(endOf(other), startOf(path)) < Beside;
        });
        if (found != last) paths[path].OncomingLane = *found;
    }
}

}  // namespace city
