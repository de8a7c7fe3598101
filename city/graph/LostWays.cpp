#include "city/graph/PathGraph.h"

namespace city {

// Also by a lane change behind its end, where there is room for that: the way beside the next one may be open.
static TrafficGroupType WhoGoesOn(std::span<const PathBlobData> paths, const PathBlobData& path) {
    constexpr float RoomForLaneChange = 30;  // metres
    TrafficGroupType open{};
    const auto add = [&](int way) { open |= paths[way].TrafficGroup & ~paths[way].LostBehind; };
    if (path.ConnectedPathIndex >= 0) add(path.ConnectedPathIndex);
    for (const int next : path.NextConnectedPathsIndexes) {
        add(next);
        if (paths[next].PathLength < RoomForLaneChange) continue;
        for (const int beside : paths[next].ParallelPathsIndexes) add(beside);
    }
    return open;
}

// Each round may close ways that lead only to those closed before. A city that is whole needs one.
bool FindLostWays(std::span<PathBlobData> paths, const std::vector<bool>& isExit) {
    for (bool hasChanged = true; hasChanged;) {
        hasChanged = false;
        for (size_t i = 0; i < paths.size(); ++i) {
            if (isExit[i]) continue;
            const TrafficGroupType lost = paths[i].TrafficGroup & ~WhoGoesOn(paths, paths[i]);
            hasChanged |= std::exchange(paths[i].LostBehind, lost) != lost;
        }
    }
    constexpr float Least = 0.25f;  // of all streets
    float length = 0, open = 0;
    for (const PathBlobData& path : paths) {
        length += path.PathLength;
        if ((path.TrafficGroup & ~path.LostBehind) != TrafficGroupType{}) open += path.PathLength;
    }
    if (open >= Least * length) return true;
    for (PathBlobData& path : paths) path.LostBehind = {};
    return false;
}

}  // namespace city
