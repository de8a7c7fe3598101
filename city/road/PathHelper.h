#pragma once

#include "city/road/Path.h"

#include <optional>
#include <span>

// The geometry of paths.
namespace city::PathHelper {

// Waypoints on the straight sections between control nodes, the first excepted.
void CreateStraightPath(Path& path, bool createNewWaypoints, int index);
// Waypoints on the curves. What `targetWaypointCount` asks for beyond them lies on the control nodes left over.
void CreateCurvedPath(Path& path, bool createNewWaypoints, int targetWaypointCount);
// Makes an empty path a straight line from an external lane of one node to an own lane of another, with a control node
// every `wayPointStepOffset` metres. A lane index of -1 leaves that end alone.
Path& CreateConnectedStraightPath(Path& path, TrafficNode& source, TrafficNode& target, int sourceLaneIndex,
                                  int connectedLaneIndex, float wayPointStepOffset);

struct PathIntersection {
    Vec3 Point;
    int Index1;  // the waypoint that begins the crossing part of each line
    int Index2;
};
// Where two lines cross, or come within `maxProjectDistance` of each other. Lines that touch at their ends, as paths
// do that start or end at one lane, count only when they really cross.
std::optional<PathIntersection> GetPathIntersection(std::span<const Vec3> points1, std::span<const Vec3> points2,
                                                    float maxProjectDistance);
// All such places along the first line. Two ways over a wide junction may cross, and then lead into the same lane.
std::vector<PathIntersection> GetPathIntersections(std::span<const Vec3> points1, std::span<const Vec3> points2,
                                                   float maxProjectDistance);

// The point of the path where something at this position joins it.
Vec3 GetAttachPoint(const Path& targetPath, const Vec3& sourcePosition);
Vec3 NearestPoint(const Vec3& from, const Vec3& to, const Vec3& position);  // between the two
// The index of the point that begins the stretch of the line which passes nearest to the position.
int NearestStretch(std::span<const Vec3> points, const Vec3& position);
// In metres: of the whole line, from the position to the line, and along the line up to where it passes nearest.
float LengthOf(std::span<const Vec3> points);
float DistanceTo(std::span<const Vec3> points, const Vec3& position);
float MetresAlong(std::span<const Vec3> points, const Vec3& position);
Vec3 PointAlong(std::span<const Vec3> points, float metres);
std::vector<Vec3> PartOf(std::span<const Vec3> line, float from, float to);  // in metres along it
// A street that is level at its ends would be much steeper between them.
bool RisesEvenly(std::span<const Vec3> points);  // also where it is level, or falls
void RiseEvenly(std::span<Vec3> points);
// What is left of a line that is cut so many metres before its end, or beyond it if they are negative.
struct CutLine {
    std::vector<Vec3> Left;
    Vec3 Point, Along;  // the cut, which lies in no `Left`, and the direction in which the line comes to it
};
CutLine CutBefore(std::vector<Vec3> line, float metres, float leastStretch = 1);  // `leastStretch` metres lead to the cut
std::vector<Vec3> Shortened(std::vector<Vec3> line, float metres);
// Moves the first control node to the lane that the path leaves, and the last to the lane or the path that it leads to.
void PutEndsOnLanes(Path& path);
// Moves a line sideways, to the right, by whole lanes.
void GetShiftedPositionByLane(Vec3& source, Vec3& target, float laneOffset, int laneIndex);
std::vector<Vec3> ControlPoints(const Path& path);  // of the nodes that exist
void DestroyPath(Path* path);
// Destroys it with its arrow and the paths that end on it, and takes them out of their lanes.
void RemovePath(Path& path);

}  // namespace city::PathHelper
