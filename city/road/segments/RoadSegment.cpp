/*
 * Handles the nodes, paths and ids of a single road segment on behalf of the road parent. Its main
 * work is finding where the segment's paths cross: old entries are cleared, each pair of paths is
 * compared once, a crossing is written into both paths, and the lists are sorted at the end.
 * Running it again therefore gives the same entries instead of doubling them.
 */
#include "city/road/RoadSegment.h"

#include "city/road/Bus.h"
#include "city/road/PathHelper.h"
#include "city/road/PathLines.h"
#include "city/road/PedestrianNode.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/UniqueIdUtils.h"
#include "city/road/footpaths/PedestrianNodeUtils.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"

namespace city {

COMPONENT(RoadSegment) { field("shortTitleName", &RoadSegment::shortTitleName); }

void RoadSegment::ResetNodes() {
    for (TrafficNode* node : Owner().GetAllInChildren<TrafficNode>()) node->ResetNode();
}

void RoadSegment::ConnectNodes(const AutoConnectionSettings& settings) {
    for (TrafficNode* node : Owner().GetAllInChildren<TrafficNode>()) {
        node->CheckExternalConnection();
        node->ConnectSegments(settings);
    }
}

void RoadSegment::BakeObjects() {
    for (IBakeRoad* object : Owner().GetAllInChildren<IBakeRoad>()) object->Bake();
}

// A lane slot without a path is logged and skipped, so one lost path does not stop the baking of
// the others.
static void ForgetIntersections(const TrafficNode& node, bool external) {
    const auto& lanes = node.Lanes(external);
    for (size_t lane = 0; lane < lanes.size(); ++lane) {
        for (size_t i = 0; i < lanes[lane].paths.size(); ++i) {
            if (Path* path = lanes[lane].paths[i].Get()) path->intersects.clear();
            else Log::Information("TrafficNode. {0} lane {1} local index {2} path is null", PathInScene(node), lane, i);
        }
    }
}

// Two ways that leave one lane are together at first. The waypoint of the first from which on a car has room beside it.
static size_t FindWhereTheyPart(const PathLine& way, const PathLine& other) {
    // If the ways never part, the result is the number of points. The stretch left to search is
    // then empty and the pair gets no crossing.
    const auto isApart = [&](const Vec3& point) { return PathHelper::DistanceTo(other.Points, point) > BusWidth; };
    return static_cast<size_t>(std::ranges::find_if(way.Points, isApart) - way.Points.begin());
}

void RoadSegment::BakeIntersections() {
    constexpr float Reach = 0.2f;  // paths that come as near as this cross

    for (const TrafficNode* node : Owner().GetAllInChildren<TrafficNode>()) {
        for (const bool external : {false, true}) ForgetIntersections(*node, external);
    }
    const std::vector<PathLine> lines = PathLinesOf(*this);
    const auto add = [this](Path& path, Path& other, const Vec3& point, int waypoint) {
        // Readers turn a local point back with the path's crossroad.
        const TrafficLightCrossroad* crossroad = path.GetParent();
        // A point goes into local space only if the path's crossroad sits on this very object,
        // because only then does the reader's transform undo ToLocal. Otherwise it stays in world
        // space, and the flag stored with it says so.
        const bool local = crossroad && &crossroad->Owner() == &Owner();
        path.intersects.push_back({&other, local ? Owner().ToLocal(point) : point, waypoint, local});
    };
    for (size_t i = 0; i < lines.size(); ++i) {
        for (size_t j = i + 1; j < lines.size(); ++j) {
            if (!lines[i].IsNear(lines[j], Reach)) continue;
            const bool leaveOneLane = lines[i].Node == lines[j].Node && lines[i].Lane == lines[j].Lane;
            // A straight way has no waypoint between its ends from which to follow it.
            const bool isReversed = leaveOneLane && lines[i].Points.size() < lines[j].Points.size();
            // The way that is followed becomes a. If line i has 2 points and line j has 12, both
            // from one lane, a is line j.
            const PathLine &a = lines[isReversed ? j : i], &b = lines[isReversed ? i : j];
            const size_t first = leaveOneLane ? FindWhereTheyPart(a, b) : 0;
            const std::span way = std::span(a.Points).subspan(first);
            for (const auto& crossing : PathHelper::GetPathIntersections(way, b.Points, Reach)) {
                // Index1 counts from the start of the shortened stretch, so the skipped waypoints
                // are added back: with first 4 and Index1 2 the waypoint is 6. Index2 already
                // counts along the whole of b.
                add(*a.Source, *b.Source, crossing.Point, static_cast<int>(first) + crossing.Index1);
                add(*b.Source, *a.Source, crossing.Point, crossing.Index2);
            }
        }
    }
    // Entries arrive in the order of the pairs, not along the path, so sorting has to wait until
    // the last pair is done.
    for (const PathLine& line : lines) line.Source->SortIntersectsByDistance();
}

// RoadParent::BakePathData repeats this until the crossroad's id is free, so each call has to give
// the crossroad another id or that loop would not end.
void RoadSegment::RegenerateIds() {
    constexpr bool includeInactive = true;
    if (auto* crossroad = Owner().Get<TrafficLightCrossroad>()) crossroad->TryToGenerateID(true);
    for (TrafficNode* node : Owner().GetAllInChildren<TrafficNode>(includeInactive)) {
        for (const bool external : {false, true}) {
            for (LaneArray& lane : node->Lanes(external)) lane.UniqueID = UniqueIdUtils::GetRandomID(*node);
        }
    }
    for (PathNode* waypoint : Owner().GetAllInChildren<PathNode>(includeInactive)) {
        // Waypoints that are not spawn nodes keep the id they have.
        if (waypoint->spawnNode) waypoint->uniqueId = UniqueIdUtils::GetRandomID(*waypoint);
    }
    PedestrianNodeUtils::RegenerateIds(Owner().GetAllInChildren<PedestrianNode>(includeInactive));
}

}  // namespace city
