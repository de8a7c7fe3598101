#pragma once

#include "city/road/Path.h"

#include <optional>
#include <set>

namespace city {

class RoadSegmentCreator;

// The course of a path, for finding where it crosses others.
struct PathLine {
    Path* Source;
    TrafficNode* Node;  // and the lane that it leaves
    int Lane;
    std::vector<Vec3> Points;
    Vec3 Min, Max;

    void FindBounds();
    bool IsNear(const PathLine& other, float distance) const;
    bool IsNear(const Vec3& point, float distance) const;
};

// Of all paths that leave the segment's nodes.
std::vector<PathLine> PathLinesOf(const RoadSegment& segment);

inline constexpr float Headroom = 4.5f;     // metres below a bridge. Trams are 3.8 m high
inline constexpr float HeadroomOnFoot = 3;  // beside the lanes, where a bridge may come down

// Where two stretches cross with no headroom between them, as a point of the second. None below a bridge.
std::optional<Vec3> FindMeeting(const Vec3& a1, const Vec3& a2, const Vec3& b1, const Vec3& b2);

// A piece of another segment's path, within the lanes and footpaths of a drawn street at its height.
struct PathWithin {
    const Path* Source;
    Vec3 First, Last;
    bool Crosses = false;  // the street's middle
    float Height = 0;      // metres above or below the street

    Vec3 Middle() const { return (First + Last) * 0.5f; }
};
// The piece from c to d within the rectangle around the line from a to b, without a source.
std::optional<PathWithin> FindPieceWithin(const Vec3& a, const Vec3& b, float halfWidth, float headroom, const Vec3& c,
                                          const Vec3& d);

// Of the paths of one segment that cars may follow.
struct SegmentLines {
    const RoadSegment* Segment;
    std::vector<PathLine> Lines;
    Vec3 Min{INFINITY}, Max{-INFINITY};
};
std::vector<SegmentLines> SegmentLinesOf(const std::vector<RoadSegment*>& segments);  // in their order along x

// What lies ahead of the street's ends is none.
std::vector<PathWithin> FindPathsWithin(const RoadSegmentCreator& street, const std::vector<SegmentLines>& segments);

// Of two paths of different segments.
struct StreetCrossing {
    PathLine *One, *Other;
    Vec3 Point;
    int Waypoint, OtherWaypoint;  // that begin the crossing stretches
};
std::vector<StreetCrossing> FindStreetCrossings(std::vector<SegmentLines>& segments);

using JoinedNodes = std::set<std::pair<const TrafficNode*, const TrafficNode*>>;  // from each one to the end of its street

// Where a junction was removed, its neighbours see each other across the gap. Of two streets that would cross there, only one
// stays: that which was there before, or else the shorter one. The other one isn't laid by itself later either, or it would
// appear when that is deleted. Open ends of drawn streets do not join across a third one at all.
void RemoveStreetsThatCross(const std::vector<RoadSegment*>& segments, const JoinedNodes& before);

// A street may have been drawn across another one. Cars then slow down for each other, and a warning names the place.
void BakeStreetCrossings(const std::vector<RoadSegment*>& segments);

}  // namespace city
