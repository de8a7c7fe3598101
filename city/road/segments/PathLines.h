#pragma once

#include "city/road/Path.h"

#include <optional>

namespace city {

// The course of a path, for finding where it crosses others.
struct PathLine {
    Path* Source;
    const TrafficNode* Node;  // and the lane that it leaves
    int Lane;
    std::vector<Vec3> Points;
    Vec3 Min, Max;

    bool IsNear(const PathLine& other, float distance) const;
};

// Of all paths that leave the segment's nodes.
std::vector<PathLine> PathLinesOf(const RoadSegment& segment);

// Where two stretches cross at about the same height. None below a bridge.
std::optional<Vec3> FindMeeting(const Vec3& a1, const Vec3& a2, const Vec3& b1, const Vec3& b2);

// Where a line lies across paths of these segments at its height.
std::vector<Vec3> FindPathsAcross(std::vector<Vec3> line, const std::vector<RoadSegment*>& segments);

// Where a junction was removed, its neighbours see each other across the gap. Of two streets that would cross there, only the
// shorter one stays.
void RemoveStreetsThatCross(const std::vector<RoadSegment*>& segments);

// A street may have been drawn across another one. Cars then slow down for each other, and a warning names the place.
void BakeStreetCrossings(const std::vector<RoadSegment*>& segments);

}  // namespace city
