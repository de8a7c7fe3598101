#include "city/road/segments/PathLines.h"

#include "city/road/PathHelper.h"
#include "city/road/RoadSegment.h"
#include "city/road/TrafficNode.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Log.h"
#include "engine/base/Workers.h"
#include "engine/scene/PathInScene.h"

#include <functional>
#include <unordered_set>

namespace city {

bool PathLine::IsNear(const PathLine& other, float distance) const {
    return Min.x <= other.Max.x + distance && other.Min.x <= Max.x + distance &&  //
           Min.z <= other.Max.z + distance && other.Min.z <= Max.z + distance;
}

static void AddLines(const TrafficNode& node, bool external, std::vector<PathLine>& lines) {
    const auto& lanes = node.Lanes(external);
    for (size_t lane = 0; lane < lanes.size(); ++lane) {
        for (size_t i = 0; i < lanes[lane].paths.size(); ++i) {
            Path* path = lanes[lane].paths[i].Get();
            if (!path) continue;
            PathLine line{path, &node, static_cast<int>(lane), path->WaypointPositions(), {}, {}};
            if (line.Points.size() < 2) continue;
            line.Min = line.Max = line.Points[0];
            for (const Vec3& point : line.Points) {
                line.Min = glm::min(line.Min, point);
                line.Max = glm::max(line.Max, point);
            }
            lines.push_back(std::move(line));
        }
    }
}

std::vector<PathLine> PathLinesOf(const RoadSegment& segment) {
    std::vector<PathLine> lines;
    const auto nodes = segment.Owner().GetAllInChildren<TrafficNode>();
    for (const bool external : {false, true}) {
        for (const TrafficNode* node : nodes) AddLines(*node, external, lines);
    }
    return lines;
}

std::optional<Vec3> FindMeeting(const Vec3& a1, const Vec3& a2, const Vec3& b1, const Vec3& b2) {
    constexpr float Clearance = 3;  // metres
    const auto point = VectorExtensions::FindSegmentCrossing(a1, a2, b1, b2, /*flat=*/false);
    const auto below = point ? VectorExtensions::FindSegmentCrossing(b1, b2, a1, a2, /*flat=*/false) : std::nullopt;
    return below && std::abs(point->y - below->y) < Clearance ? point : std::nullopt;
}

namespace {

struct StreetCrossing {
    PathLine *One, *Other;
    Vec3 Point;
    int Waypoint, OtherWaypoint;  // that begin the crossing stretches
};

// Not where a street ends at the next segment, and not below a bridge.
std::optional<StreetCrossing> FindStreetCrossing(PathLine& one, PathLine& other) {
    constexpr float NearEnd = 3, OnTop = 1;  // metres
    const auto isAtEnd = [](const PathLine& line, const Vec3& point) {
        return Distance(line.Points.front(), point) < NearEnd || Distance(line.Points.back(), point) < NearEnd;
    };
    for (int i = 0; i + 1 < std::ssize(one.Points); ++i) {
        for (int j = 0; j + 1 < std::ssize(other.Points); ++j) {
            const Vec3 &a = one.Points[i], &b = one.Points[i + 1], &c = other.Points[j], &d = other.Points[j + 1];
            if (std::min(a.x, b.x) > std::max(c.x, d.x) + OnTop || std::min(c.x, d.x) > std::max(a.x, b.x) + OnTop ||
                std::min(a.z, b.z) > std::max(c.z, d.z) + OnTop || std::min(c.z, d.z) > std::max(a.z, b.z) + OnTop)
                continue;
            const std::optional<Vec3> point = FindMeeting(a, b, c, d);
            if (point && !isAtEnd(one, *point) && !isAtEnd(other, *point)) return StreetCrossing{&one, &other, *point, i, j};
            // One lies upon the other.
            const Vec3 middle = (a + b) * 0.5f;
            if (Distance(PathHelper::NearestPoint(c, d, middle), middle) < OnTop && !isAtEnd(one, middle) &&
                !isAtEnd(other, middle))
                return StreetCrossing{&one, &other, middle, i, j};
        }
    }
    return std::nullopt;
}

// Only a line leads over it, like a lay-by.
bool IsClosed(const PathLine& line) {
    const TrafficGroupMask& mask = line.Source->trafficGroupMask;
    return mask.TrafficMaskGroup == TrafficGroupMask::MaskType::Allowed && mask.TrafficGroupAllowed == TrafficGroupType{};
}

struct Streets {
    std::vector<PathLine> Lines;
    Vec3 Min{INFINITY}, Max{-INFINITY};
};

// In the order of the segments along x.
std::vector<Streets> StreetsOf(const std::vector<RoadSegment*>& segments) {
    std::vector<Streets> streets(segments.size());
    Workers::Shared().Run(static_cast<int>(segments.size()), [&](int i) {
        Streets& of = streets[static_cast<size_t>(i)];
        of.Lines = PathLinesOf(*segments[static_cast<size_t>(i)]);
        std::erase_if(of.Lines, IsClosed);
        for (const PathLine& line : of.Lines) {
            of.Min = glm::min(of.Min, line.Min);
            of.Max = glm::max(of.Max, line.Max);
        }
    });
    std::ranges::stable_sort(streets, {}, [](const Streets& of) { return of.Min.x; });
    return streets;
}

// Of different segments. A sweep along x.
std::vector<StreetCrossing> FindStreetCrossings(std::vector<Streets>& streets) {
    std::vector<std::vector<StreetCrossing>> found(streets.size());
    Workers::Shared().Run(static_cast<int>(streets.size()), [&](int number) {
        const auto i = static_cast<size_t>(number);
        for (size_t j = i + 1; j < streets.size() && streets[j].Min.x < streets[i].Max.x; ++j) {
            if (streets[j].Min.z > streets[i].Max.z || streets[i].Min.z > streets[j].Max.z) continue;
            for (PathLine& one : streets[i].Lines) {
                for (PathLine& other : streets[j].Lines) {
                    if (!one.IsNear(other, 0)) continue;
                    if (const auto crossing = FindStreetCrossing(one, other)) found[i].push_back(*crossing);
                }
            }
        }
    });
    std::vector<StreetCrossing> all;
    for (const std::vector<StreetCrossing>& some : found) all.insert(all.end(), some.begin(), some.end());
    return all;
}

bool IsAutomatic(const PathLine& line) { return line.Source->IsExternal() && !line.Node->lockPathAutoCreation; }

}  // namespace

std::vector<Vec3> FindPathsAcross(std::vector<Vec3> points, const std::vector<RoadSegment*>& segments) {
    PathLine line{.Points = std::move(points), .Min = Vec3(INFINITY), .Max = Vec3(-INFINITY)};
    for (const Vec3& point : line.Points) {
        line.Min = glm::min(line.Min, point);
        line.Max = glm::max(line.Max, point);
    }
    std::vector<Vec3> places;
    for (Streets& of : StreetsOf(segments)) {
        for (PathLine& other : of.Lines) {
            const auto crossing = line.IsNear(other, 0) ? FindStreetCrossing(line, other) : std::nullopt;
            if (crossing) places.push_back(crossing->Point);
        }
    }
    return places;
}

void BakeStreetCrossings(const std::vector<RoadSegment*>& segments) {
    std::vector<Streets> streets = StreetsOf(segments);
    std::vector<Vec3> named;
    for (const StreetCrossing& crossing : FindStreetCrossings(streets)) {
        crossing.One->Source->intersects.push_back({crossing.Other->Source, crossing.Point, crossing.Waypoint, false});
        crossing.Other->Source->intersects.push_back({crossing.One->Source, crossing.Point, crossing.OtherWaypoint, false});
        crossing.One->Source->SortIntersectsByDistance();
        crossing.Other->Source->SortIntersectsByDistance();
        constexpr float WidestRoad = 25;
        const auto isThere = [&](const Vec3& place) { return Distance(place, crossing.Point) < WidestRoad; };
        if (std::ranges::any_of(named, isThere)) continue;
        named.push_back(crossing.Point);
        Log::Warning(
            "Two streets cross at {:.0f}, {:.0f} without a junction: {} and {}. Cars only slow down for each other there, and may "
            "touch or get stuck. Put a junction there, or lead one of them elsewhere.",
            crossing.Point.x, crossing.Point.z, PathInScene(*crossing.One->Source), PathInScene(*crossing.Other->Source));
    }
}

void RemoveStreetsThatCross(const std::vector<RoadSegment*>& segments) {
    std::vector<Streets> streets = StreetsOf(segments);
    for (Streets& of : streets) std::erase_if(of.Lines, std::not_fn(IsAutomatic));
    std::unordered_set<const TrafficNode*> left;
    for (const StreetCrossing& crossing : FindStreetCrossings(streets)) {
        if (left.contains(crossing.One->Node) || left.contains(crossing.Other->Node)) continue;
        const auto lengthOf = [](const PathLine& line) { return Distance(line.Points.front(), line.Points.back()); };
        const bool keepsOne = lengthOf(*crossing.One) < lengthOf(*crossing.Other) + 1;
        auto& node = const_cast<TrafficNode&>(*(keepsOne ? crossing.Other : crossing.One)->Node);
        TrafficNode* end = (keepsOne ? crossing.Other : crossing.One)->Source->connectedTrafficNode.Get();
        Log::Warning("No street joins {} to {}, since it would cross another one at {:.0f}, {:.0f}. Put a junction there.",
                     PathInScene(node), end ? PathInScene(*end) : "", crossing.Point.x, crossing.Point.z);
        left.insert({&node, end});
        node.LeaveNeighbour();
    }
}

}  // namespace city
