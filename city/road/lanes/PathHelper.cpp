/*
 * Turns the nodes of a path into waypoints along straight lines or Bezier curves, builds the
 * straight path that joins two traffic nodes, and finds where two lines of points cross or come
 * close. Functions that change a Path move or add its nodes first and call CreatePath last, so
 * that the waypoints follow the nodes. The measuring and cutting functions work on plain points:
 * one group looks up the nearest stretch and goes on from there, the other walks a number of
 * metres along the line. Removing a path also removes the paths that end on it.
 */
#include "city/road/PathHelper.h"

#include "city/road/TrafficNodeExtension.h"
#include "city/utility/Bezier.h"
#include "city/utility/Math3d.h"
#include "city/utility/VectorExtensions.h"
#include "engine/scene/Stage.h"

namespace city {

// Each stretch between two nodes gets count - 1 waypoints, because i begins at 1: the start of a
// stretch is the end of the one before. The position of the very first node is not added here, and
// index is the place of the first waypoint that is. Three nodes with a count of 3 give four
// waypoints, at the half and the end of both stretches. With a count of 1 the inner loop doesn't
// run, so count - 1 never divides by zero.
void PathHelper::CreateStraightPath(Path& path, bool createNewWaypoints, int index) {
    const int count = path.wayPointsCountPerCurve;
    for (size_t node = 1; node < path.nodes.size(); ++node) {
        const Vec3 start = path.nodes[node - 1]->Position();
        const Vec3 end = path.nodes[node]->Position();
        for (int i = 1; i < count; ++i) {
            path.AddWayPoint(Lerp(start, end, static_cast<float>(i) / (count - 1)), createNewWaypoints, index++);
        }
    }
}

// Cuts the nodes into curve sections of three or four nodes, where the last node of one section is
// the first of the next. Five nodes of type BezierCube make (5 - 1) / 2 = 2 sections, which begin
// at nodes 0 and 2.
void PathHelper::CreateCurvedPath(Path& path, bool createNewWaypoints, int targetWaypointCount) {
    const int nodesOfSection = path.pathCurveType == PathCurveType::BezierCube ? 3 : 4;
    const int nodeCount = static_cast<int>(path.nodes.size());
    const int sections = std::max(0, (nodeCount - 1) / (nodesOfSection - 1));
    const int count = path.wayPointsCountPerCurve;
    const auto at = [&](int node) { return path.nodes[node]->Position(); };

    int index = 0;
    for (int section = 0; section < sections; ++section) {
        const int first = section * (nodesOfSection - 1);  // neighbours share a node
        // Unlike on the straight path, i begins at 0, so a node shared by two sections gets two
        // waypoints in the same place: the end of one curve and the start of the next.
        for (int i = 0; i < count; ++i) {
            const float t = static_cast<float>(i) / (count - 1);
            const Vec3 point =
                nodesOfSection == 3
                    ? Bezier::CalculateCubeBezierPoint(t, at(first), at(first + 1), at(first + 2))
                    : Bezier::CalculateQuadBezierPoint(t, at(first), at(first + 1), at(first + 2), at(first + 3));
            path.AddWayPoint(point, createNewWaypoints, index++);
        }
    }
    // Too few nodes for a section, such as two, leave index at 0, and the node positions
    // themselves become the waypoints, up to targetWaypointCount.
    for (int node = sections * nodesOfSection; index < targetWaypointCount && node < nodeCount; ++node) {
        path.AddWayPoint(at(node), createNewWaypoints, index++);
    }
    // Nodes may be left over, but the path leads to the last one.
    if (index > 0) path.AddWayPoint(at(nodeCount - 1), /*createNew=*/false, index - 1);
}

// Lays a path with an end on a lane of each traffic node. A lane index of -1 leaves that end where
// AddNode puts it, and for the source it also means that the path joins no lane. A
// wayPointStepOffset of 0 or less gives a path of just two nodes.
Path& PathHelper::CreateConnectedStraightPath(Path& path, TrafficNode& source, TrafficNode& target, int sourceLaneIndex,
                                              int connectedLaneIndex, float wayPointStepOffset) {
    path.sourceTrafficNode = source;
    path.connectedTrafficNode = target;
    path.connectedLaneIndex = connectedLaneIndex;
    path.wayPointsCountPerCurve = 2;
    path.pathCurveType = PathCurveType::StraightLine;
    path.pathRoadType = PathRoadType::StraightRoad;

    if (sourceLaneIndex != -1) {
        source.AddPath(path, sourceLaneIndex, /*reparent=*/true, /*external=*/true);
        // The local position counts from the parent, so it is set after AddPath has given the path
        // its new one.
        path.Owner().SetLocalPosition(Zero);
    }
    SceneObject& first = path.AddNode();
    if (sourceLaneIndex != -1)
        first.SetPosition(TrafficNodeExtension::GetLanePosition(source, sourceLaneIndex, /*leftLane=*/true));
    SceneObject& last = path.AddNode();
    if (connectedLaneIndex != -1)
        last.SetPosition(TrafficNodeExtension::GetLanePosition(target, connectedLaneIndex, /*leftLane=*/false));

    if (wayPointStepOffset > 0) {
        // Nodes are put in between at even steps. Over 25 m with a step of 10, count is 2 and they
        // stand at 10 and 20. Over 23 m the one at 20 is dropped, because the 3 m that remain are
        // less than half a step; the last stretch is then 13 m long.
        const Vec3 start = first.Position();
        const Vec3 way = last.Position() - start;
        const float length = Length(way);
        const Quat rotation = LookRotation(way);
        // A wrong number in the content can put a lane's end absurdly far away.
        constexpr float MostWayPoints = 1000;
        const float step = std::max(wayPointStepOffset, length / MostWayPoints);
        // Casting an infinite number or NaN to int is undefined, so such a length gets no nodes in
        // between. A length of 0 gives a count of 0 too, which keeps distance / length below from
        // dividing by zero.
        const int count = std::isfinite(length) ? static_cast<int>(length / step) : 0;
        for (int i = 1; i <= count; ++i) {
            const float distance = step * i;
            if (i == count && length - distance < step * 0.5f) break;
            path.InsertNode(i).SetPositionAndRotation(start + way * (distance / length), rotation);
        }
        path.RenameNodes();
    }
    // Comes last, when the nodes are in their final places and order.
    path.CreatePath(/*createNewWaypoints=*/true);
    return path;
}

static bool IsClose(const Vec3& point, const Vec3& lineStart, const Vec3& lineEnd, float distance) {
    return Distance(point, Math3d::ProjectPointOnLineSegment(lineStart, lineEnd, point)) < distance;
}

// Whether two stretches are so far apart on the ground that they can neither cross nor be close.
static bool AreApart(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& d, float distance) {
    // Compares the extents of both stretches along one axis. Height is not asked here, so
    // stretches above one another go on to the exact tests.
    const auto apart = [distance](float a, float b, float c, float d) {
        return std::min(a, b) > std::max(c, d) + distance || std::min(c, d) > std::max(a, b) + distance;
    };
    return apart(a.x, b.x, c.x, d.x) || apart(a.z, b.z, c.z, d.z);
}

// Returns the first place found going along points1, with the index of the stretch on either line;
// it need not be the closest one. For a pair of stretches a real crossing goes before an end that
// comes within maxProjectDistance. Lines that touch at their ends are compared by their first
// stretches alone, and closeness doesn't count for them, as they are close by nature.
std::optional<PathHelper::PathIntersection> PathHelper::GetPathIntersection(std::span<const Vec3> points1,
                                                                            std::span<const Vec3> points2,
                                                                            float maxProjectDistance) {
    if (points1.size() < 2 || points2.size() < 2) return std::nullopt;
    // The limit is a squared distance, so points up to about 0.32 m apart count as touching.
    const auto touch = [](const Vec3& a, const Vec3& b) { return DistanceSquared(a, b) < 0.1f; };
    // Two lines that share just their last point are not counted as touching, so the place where
    // they merge can still be returned.
    const bool endsTouch = touch(points1.front(), points2.front()) || touch(points1.front(), points2.back()) ||
                           touch(points1.back(), points2.front());

    // Rounding may let the end of one reach over the start of the next. A car would wait there for itself.
    const auto isWhereOneFollows = [&](const Vec3& point) {
        return (touch(points1.back(), points2.front()) && touch(point, points1.back())) ||
               (touch(points1.front(), points2.back()) && touch(point, points1.front()));
    };
    for (int i = 0; i + 1 < static_cast<int>(points1.size()); ++i) {
        const Vec3 &a = points1[i], &b = points1[i + 1];
        for (int j = 0; j + 1 < static_cast<int>(points2.size()); ++j) {
            const Vec3 &c = points2[j], &d = points2[j + 1];
            if (!AreApart(a, b, c, d, maxProjectDistance)) {
                const auto crossing = VectorExtensions::FindSegmentCrossing(a, b, c, d, /*flat=*/false);
                if (crossing && !isWhereOneFollows(*crossing)) return PathIntersection{*crossing, i, j};
                if (endsTouch) return std::nullopt;
                // The start of a later stretch was already tested as the end b of the one before,
                // so a is needed for the first stretch alone.
                if (i == 0 && IsClose(a, c, d, maxProjectDistance)) return PathIntersection{a, i, j};
                if (IsClose(b, c, d, maxProjectDistance)) return PathIntersection{b, i, j};
                if (IsClose(c, a, b, maxProjectDistance)) return PathIntersection{c, i, j};
                if (IsClose(d, a, b, maxProjectDistance)) return PathIntersection{d, i, j};
            }
            if (endsTouch) return std::nullopt;
        }
    }
    return std::nullopt;
}

// Searches again and again in what is left of points1 behind the last place found, and adds the
// points already passed to Index1 so that it counts from the start of points1. Suppose a place is
// found on stretch 2 and the next waypoint is 4 m on: that waypoint is passed, and the rest begins
// 2 m behind it. A find on the first stretch of the rest then has index 3.
std::vector<PathHelper::PathIntersection> PathHelper::GetPathIntersections(std::span<const Vec3> points1,
                                                                           std::span<const Vec3> points2,
                                                                           float maxProjectDistance) {
    constexpr float Apart = 6;  // metres; what lies nearer to the last place belongs to that
    std::vector<PathIntersection> found;
    std::vector<Vec3> rest(points1.begin(), points1.end());
    int passed = 0;  // waypoints before the first one of the rest
    while (const auto next = GetPathIntersection(rest, points2, maxProjectDistance)) {
        found.push_back({next->Point, passed + next->Index1, next->Index2});
        rest.erase(rest.begin(), rest.begin() + next->Index1);
        passed += next->Index1;
        // The metres to skip are counted from the place found, not from the waypoint before it.
        rest.front() = next->Point;
        float metres = Apart;
        while (rest.size() > 1 && Distance(rest[0], rest[1]) <= metres) {
            metres -= Distance(rest[0], rest[1]);
            rest.erase(rest.begin());
            ++passed;
        }
        // The line ended within the skipped metres; the next statement needs a second point for
        // the direction.
        if (rest.size() < 2) break;
        rest.front() += Normalized(rest[1] - rest[0]) * metres;
    }
    return found;
}

// The nearest foot of a perpendicular on the stretches of the path. When the position lies beside
// none of them, just the first and the last waypoint are considered. A path without waypoints
// gives Zero.
Vec3 PathHelper::GetAttachPoint(const Path& targetPath, const Vec3& sourcePosition) {
    const std::vector<Vec3> points = targetPath.WaypointPositions();
    if (points.empty()) return Zero;

    std::optional<Vec3> nearest;
    const auto isNearer = [&](const Vec3& point) {
        return !nearest || DistanceSquared(point, sourcePosition) < DistanceSquared(*nearest, sourcePosition);
    };
    for (size_t i = 1; i < points.size(); ++i) {
        const Vec3 line = points[i] - points[i - 1];
        const float t = Dot(sourcePosition - points[i - 1], line) / LengthSquared(line);
        // A stretch without length makes t NaN, which fails both comparisons. The negated form
        // therefore skips it, while t < 0 || t > 1 would let it through.
        if (!(t >= 0 && t <= 1)) continue;  // also for a line without length
        const Vec3 point = points[i - 1] + line * t;
        if (isNearer(point)) nearest = point;
    }
    return nearest ? *nearest : VectorExtensions::FindClosestTarget(sourcePosition, points.front(), points.back());
}

// Moves both ends sideways by whole lanes, to the right as seen along the way. For a way along +z,
// an offset of 3 and lane 2, both move by 6 along +x. Lane 0 is where the ends already lie, so
// nothing happens below 1.
void PathHelper::GetShiftedPositionByLane(Vec3& source, Vec3& target, float laneOffset, int laneIndex) {
    if (laneIndex < 1) return;
    const Vec3 way = Normalized(target - source);
    const Vec3 shift = Vec3{way.z, way.y, -way.x} * (laneOffset * laneIndex);
    source += shift;
    target += shift;
}

// The clamp keeps the point between the two ends. A stretch without length is answered first,
// because it would divide by zero.
Vec3 PathHelper::NearestPoint(const Vec3& from, const Vec3& to, const Vec3& position) {
    const Vec3 line = to - from;
    return line == Zero ? from : from + line * std::clamp(Dot(position - from, line) / LengthSquared(line), 0.0f, 1.0f);
}

// The index of the point at which the nearest stretch begins; of equally near ones the first wins.
// Fewer than two points give 0 although there is no stretch, so callers that go on to read the
// next point must pass at least two.
int PathHelper::NearestStretch(std::span<const Vec3> points, const Vec3& position) {
    int nearest = 0;
    float least = INFINITY;
    for (int i = 0; i + 1 < std::ssize(points); ++i) {
        const float distance = DistanceSquared(NearestPoint(points[i], points[i + 1], position), position);
        if (distance >= least) continue;
        least = distance;
        nearest = i;
    }
    return nearest;
}

float PathHelper::LengthOf(std::span<const Vec3> points) {
    float length = 0;
    for (size_t i = 1; i < points.size(); ++i) length += Distance(points[i - 1], points[i]);
    return length;
}

float PathHelper::DistanceTo(std::span<const Vec3> points, const Vec3& position) {
    const int stretch = NearestStretch(points, position);
    return Distance(NearestPoint(points[stretch], points[stretch + 1], position), position);
}

// Adds up the whole stretches before the nearest one and then the part of that one. With points at
// 0, 10 and 20 m and a position beside 13 m, the stretch is 1, first(2) is 10 m long and 3 m are
// added.
float PathHelper::MetresAlong(std::span<const Vec3> points, const Vec3& position) {
    const int stretch = NearestStretch(points, position);
    return LengthOf(points.first(stretch + 1)) +
           Distance(points[stretch], NearestPoint(points[stretch], points[stretch + 1], position));
}

// Metres beyond the end give the last point, so the line must not be empty. The comparison is
// strict, so for metres from 0 on a stretch without length is passed over and not divided by.
Vec3 PathHelper::PointAlong(std::span<const Vec3> line, float metres) {
    for (size_t i = 1; i < line.size(); ++i) {
        const float length = Distance(line[i - 1], line[i]);
        if (metres < length) return Lerp(line[i - 1], line[i], metres / length);
        metres -= length;
    }
    return line.back();
}

// The result has at least two points, the exact places at from and to. With points at 0, 5 and 10
// m and a part from 4.95 to 10, the point at 5 is left out, since it would make a stretch of 5 cm.
std::vector<Vec3> PathHelper::PartOf(std::span<const Vec3> line, float from, float to) {
    constexpr float Near = 0.1f;  // metres to an end of the part, where it needs no point of the line
    std::vector<Vec3> part{PointAlong(line, from)};
    float way = 0;
    for (size_t i = 1; i < line.size(); ++i) {
        way += Distance(line[i - 1], line[i]);
        if (way > from + Near && way < to - Near) part.push_back(line[i]);
    }
    part.push_back(PointAlong(line, to));
    return part;
}

// The height that each point would have on one steady slope from the first point to the last, by
// distance on the ground. With points at 0, 10 and 40 m and a rise from 2 to 6, the middle one
// gets 3. At least one point is needed.
static std::vector<float> EvenHeights(std::span<const Vec3> points) {
    std::vector<float> heights{0};  // at first, the metres up to each point
    for (size_t i = 1; i < points.size(); ++i) heights.push_back(heights.back() + Length(Flat(points[i] - points[i - 1])));
    // Points that lie above one another have no length on the ground; the lower limit prevents a
    // division by zero.
    const float length = std::max(heights.back(), 0.001f);
    for (float& height : heights) height = Lerp(points.front().y, points.back().y, height / length);
    return heights;
}

bool PathHelper::RisesEvenly(std::span<const Vec3> points) {
    constexpr float Same = 0.3f;  // metres
    const std::vector<float> heights = EvenHeights(points);
    for (size_t i = 0; i < points.size(); ++i)
        if (std::abs(points[i].y - heights[i]) > Same) return false;
    return true;
}

void PathHelper::RiseEvenly(std::span<Vec3> points) {
    const std::vector<float> heights = EvenHeights(points);
    for (size_t i = 0; i < points.size(); ++i) points[i].y = heights[i];
}

// Takes metres off the end of the line and returns what is left, the place of the cut and the
// direction there. With points at 0, 10 and 12 m and 5 m to cut, the last stretch of 2 m goes, 3 m
// remain, and the cut is at 7. Left then holds just the point at 0, without the cut itself. The
// loop stops at two points so that a direction remains; the line must have that many from the
// start.
PathHelper::CutLine PathHelper::CutBefore(std::vector<Vec3> line, float metres, float leastStretch) {
    const auto lastStretch = [&] { return line.back() - line[line.size() - 2]; };
    while (line.size() > 2 && Length(lastStretch()) < metres + leastStretch) {
        metres -= Length(lastStretch());
        line.pop_back();
    }
    // Both values are taken from the last stretch before its end point is dropped.
    const Vec3 along = Normalized(lastStretch()), point = line.back() - along * metres;
    line.pop_back();
    return {std::move(line), point, along};
}

std::vector<Vec3> PathHelper::Shortened(std::vector<Vec3> line, float metres) {
    CutLine cut = CutBefore(std::move(line), metres);
    cut.Left.push_back(cut.Point);
    return cut.Left;
}

// Moves the ends back to where the lanes now are, for instance after a node was changed. An end
// without a lane index, or without the thing it connects to, stays where it is.
void PathHelper::PutEndsOnLanes(Path& path) {
    if (path.nodes.size() < 2 || !path.nodes.front() || !path.nodes.back()) return;
    if (const int lane = path.SourceLaneIndex(); lane >= 0) {
        path.nodes.front()->SetPosition(
            TrafficNodeExtension::GetLanePosition(*path.sourceTrafficNode, lane, path.IsExternal()));
    }
    if (path.pathConnectionType == PathConnectionType::PathPoint) {
        if (path.connectedPath) path.nodes.back()->SetPosition(GetAttachPoint(*path.connectedPath, path.EndPosition()));
    } else if (path.connectedTrafficNode && path.connectedLaneIndex >= 0) {
        path.nodes.back()->SetPosition(TrafficNodeExtension::GetLanePosition(
            *path.connectedTrafficNode, path.connectedLaneIndex, /*leftLane=*/path.EndsInExternalLane()));
    }
    // The nodes have moved, so the present waypoints are laid along them again.
    path.CreatePath(/*createNewWaypoints=*/false);
}

std::vector<Vec3> PathHelper::ControlPoints(const Path& path) {
    std::vector<Vec3> points;
    for (const Ref<SceneObject>& node : path.nodes) {
        if (node) points.push_back(node->Position());
    }
    return points;
}

void PathHelper::DestroyPath(Path* path) {
    if (path) DestroyNow(&path->Owner());
}

// Removes the path together with those that end on it, and in turn those that end on them, since
// they would lead nowhere.
void PathHelper::RemovePath(Path& path) {
    // Gathered before the path is destroyed, while connectedPath can still be compared with it.
    // They are held as Ref and tested again below, because one may be gone when its turn comes.
    std::vector<Ref<Path>> joining;
    for (Path* other : path.GetStage().FindAll<Path>()) {
        if (other->pathConnectionType == PathConnectionType::PathPoint && other->connectedPath == &path)
            joining.push_back(other);
    }
    path.TryToRemoveCustomLight(/*destroyHandler=*/true);
    // The path leaves its lane before it is destroyed, so that no dead entry stays in the node.
    if (path.sourceTrafficNode) path.sourceTrafficNode->TryToRemovePath(path);
    DestroyPath(&path);
    for (const Ref<Path>& other : joining) {
        if (other) RemovePath(*other);
    }
}

}  // namespace city
