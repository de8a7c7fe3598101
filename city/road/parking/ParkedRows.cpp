/*
 * Keeps rows of parking places while the lanes beside them change. TakeFrom lifts the rows off a
 * street and holds them in rows_ in world coordinates. PutBeside later looks for the lane that now
 * runs beside each row, fits the ways in to that lane and has its street create the row again. The
 * two must run in this order, with the new lanes in place before PutBeside. The free functions at
 * the top measure and adjust single ways along a lane.
 */
#include "city/road/parking/ParkedRows.h"

#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/scene/SceneObject.h"

namespace city {

std::vector<Vec3> PlacesOf(const RoadSegmentCreator& street) {
    std::vector<Vec3> places;
    for (const Ref<TrafficNode>& node : street.createdTrafficNodes)
        if (node && street.IsParkingPlace(*node)) places.push_back(node->Owner().Position());
    return places;
}

// Takes the place as the corner of a right-angled triangle: 5 metres from the point and 3 aside
// from the line make 4 along it. The maximum with 0 keeps rounding from putting a negative number
// under the root.
float MetresToPlace(std::span<const Vec3> line, const Vec3& point, const Vec3& place) {
    const float aside = PathHelper::DistanceTo(line, place), distance = Distance(point, place);
    return std::sqrt(std::max(distance * distance - aside * aside, 0.0f));
}

// Returns the points of the lane up to the stretch on which the way swings in, and may push
// swingsIn forward. The lane needs at least two points.
std::vector<Vec3> LaneBefore(std::span<const Vec3> lane, Vec3& swingsIn, const Vec3& next) {
    constexpr float Shortest = 0.5f;  // metres between two points
    // Looks a quarter of the way towards the next point, so the stretch ahead is chosen when
    // swingsIn lies near a joint.
    const int stretch = PathHelper::NearestStretch(lane, Lerp(swingsIn, next, 0.25f));
    const Vec3 along = Normalized(lane[stretch + 1] - lane[stretch]);
    // If swingsIn lies 0.2 past the start of the stretch, 0.3 is lacking and it moves on by that
    // much. On the first stretch it stays where it is.
    const float lack = Shortest - Dot(swingsIn - lane[stretch], along);
    if (stretch > 0 && lack > 0) swingsIn += along * lack;
    return {lane.begin(), lane.begin() + stretch + 1};
}

void TakeSpeedOfLane(const Path& wayIn, const Path& lane, int shared) {
    const int last = std::min<int>(shared, std::min(std::ssize(wayIn.wayPoints), std::ssize(lane.wayPoints)));
    for (int i = 0; i < last; ++i) wayIn.wayPoints[i]->speedLimit = lane.wayPoints[i]->speedLimit;
}

static void MovePoints(ParkingLineData& row, const auto& move) {
    row.ParkingLineSettings.lineStartPointLocal = move(row.ParkingLineSettings.lineStartPointLocal);
    for (TempParkingPathData* path : {&row.SavedEnterPath, &row.SavedExitPath})
        for (TempParkingPathNodeData& node : path->Nodes) node.LocalPosition = move(node.LocalPosition);
}

void ParkedRows::TakeFrom(RoadSegmentCreator& street) {
    auto* parking = street.Owner().Get<ParkingLineBuilder>();
    if (!parking) return;
    // An edit still under way is settled first, by putting its line back or, failing that, by
    // dropping the draft.
    if (parking->parkingBuilderMode && !parking->PutLineBack()) parking->DiscardDraft();
    while (!parking->lineDatas.empty()) {
        parking->EditParkingLine(0);
        // The row is copied out of editedLine before DiscardDraft ends the edit. Each round has to
        // shorten lineDatas, or the loop would not end.
        ParkingLineData& row = rows_.emplace_back(parking->editedLine.front());
        // World coordinates, because the row may return to another street with other local ones.
        MovePoints(row, [&](const Vec3& point) { return street.Owner().ToWorld(point); });
        parking->DiscardDraft();
    }
    street.drawnStreet.TakeUpAgain();
}

static Path* NearestLane(const RoadSegmentCreator& street, const TrafficNode& node, const Vec3& point) {
    Path* nearest = nullptr;
    float least = INFINITY;
    TrafficNodeExtension::IteratePaths(node, /*external=*/false, [&](Path& lane) {
        const TrafficNode* end = lane.connectedTrafficNode.Get();
        const float distance = PathHelper::DistanceTo(lane.WaypointPositions(), point);
        // Ways that end in a parking place do not count as lanes here, nor do those without an end
        // node.
        if (!end || street.IsParkingPlace(*end) || distance >= least) return;
        least = distance;
        nearest = &lane;
    });
    return nearest;
}

// The lane onto which the cars of a row come back. Before a bend, several lanes move so far aside that another lane may lie
// where this one was. But no lane lies between it and the row.
static Path* LaneBeside(const ParkingLineData& row, std::span<RoadSegmentCreator* const> streets) {
    // The last point of the way out, on the lane, decides the street and the arm. Within that arm,
    // the first point of the way out then picks the lane. The saved way out must not be empty.
    const std::vector<TempParkingPathNodeData>& wayOut = row.SavedExitPath.Nodes;
    Path* beside = nullptr;
    float least = INFINITY;
    for (const RoadSegmentCreator* street : streets) {
        for (const TrafficNode* node : street->Arms()) {
            const Path* lane = NearestLane(*street, *node, wayOut.back().LocalPosition);
            const float distance =
                lane ? PathHelper::DistanceTo(lane->WaypointPositions(), wayOut.back().LocalPosition) : INFINITY;
            // An arm without a lane has an infinite distance and is skipped here, even while
            // nothing has been found yet.
            if (distance >= least) continue;
            least = distance;
            beside = NearestLane(*street, *node, wayOut.front().LocalPosition);
        }
    }
    return beside;
}

// The ways into the places run along the lane until they swing in, and that begins elsewhere now.
static void FollowLane(ParkingLineData& row, const Path& lane) {
    // The first nodeCloneCount nodes repeat points of the lane, and they are exchanged for those
    // of the new one. If 3 were shared and the lane now gives 5, the node at index 3 moves to 5
    // and the count becomes 5.
    std::vector<TempParkingPathNodeData>& nodes = row.SavedEnterPath.Nodes;
    int& shared = row.ParkingLineSettings.nodeCloneCount;
    // There must be a node that swings in and another after it, as both are read below.
    if (shared < 1 || shared + 1 >= std::ssize(nodes)) return;
    const std::vector<Vec3> before =
        LaneBefore(lane.WaypointPositions(), nodes[shared].LocalPosition, nodes[shared + 1].LocalPosition);
    // Copies of the first node, so that its other values carry over. Only position and speed limit
    // are set anew.
    std::vector<TempParkingPathNodeData> lead(before.size(), nodes.front());
    for (size_t i = 0; i < before.size(); ++i) {
        lead[i].LocalPosition = before[i];
        lead[i].SpeedLimit = lane.wayPoints[i]->speedLimit;
    }
    // The offsets match the nodes by index, so they are shifted in the same way, with zeros for
    // the new nodes. A list with nothing beyond the shared part ends up empty.
    for (auto& [offsets, turn] : row.EnterPathOffsets) {
        offsets.erase(offsets.begin(), offsets.begin() + std::min<std::ptrdiff_t>(shared, std::ssize(offsets)));
        if (!offsets.empty()) offsets.insert(offsets.begin(), lead.size(), Zero);
    }
    // Only now, since lead was copied from the first node. The swing-in node that LaneBefore may
    // have moved is kept.
    nodes.erase(nodes.begin(), nodes.begin() + shared);
    nodes.insert(nodes.begin(), lead.begin(), lead.end());
    shared = static_cast<int>(lead.size());
}

// Where the cars of a row came back onto the lane beside which it was made. That may lie elsewhere now.
static std::vector<Vec3> PlacesOnLane(const ParkingLineData& row) {
    const ParkingLineSettings& settings = row.ParkingLineSettings;
    // The saved way out belongs to the first place, and each further one lies a step along the
    // row. With a step of 3 metres they lie 0, 3 and 6 metres on.
    std::vector<Vec3> places(settings.placeCount, row.SavedExitPath.Nodes.back().LocalPosition);
    for (int i = 0; i < settings.placeCount; ++i)
        places[i] += Normalized(settings.lineDirection) * (static_cast<float>(i) * settings.Step());
    return places;
}

// The places lie on the right of their lane.
static bool LiesNearerToRow(const Path& lane, std::span<const Vec3> placesOnLane) {
    constexpr float Slack = 0.1f;  // metres
    const std::vector<Vec3> road = lane.WaypointPositions();
    return std::ranges::any_of(placesOnLane, [&](const Vec3& place) {
        const int stretch = PathHelper::NearestStretch(road, place);
        const Vec3 right = Normalized(Cross(Up, road[stretch + 1] - road[stretch]));
        // Positive if the lane now lies to the right of where the cars came back, thus towards the
        // row. A shift of 0.5 counts, one of 0.05 is within the slack. One such place is enough.
        return Dot(road[stretch] - place, right) > Slack;
    });
}

void ParkedRows::PutBeside(std::span<RoadSegmentCreator* const> streets) {
    // Before the first row is back, since the lanes of a street with places stay as they are.
    for (const ParkingLineData& row : rows_) {
        const Path* lane = LaneBeside(row, streets);
        if (lane && LiesNearerToRow(*lane, PlacesOnLane(row)))
            lane->Owner().GetInParents<RoadSegmentCreator>()->drawnStreet.CloseLanesUp();
    }
    for (ParkingLineData& row : std::exchange(rows_, {})) {
        // Searched again, because closing lanes up in the loop above may have changed which lane
        // is nearest.
        Path* lane = LaneBeside(row, streets);
        // rows_ is already empty, so a row without a lane beside it is dropped for good.
        if (!lane) continue;
        // Has to come before MovePoints, while the row and the lane are both in world coordinates.
        FollowLane(row, *lane);
        row.SourcePath = lane;
        auto& street = *lane->Owner().GetInParents<RoadSegmentCreator>();
        MovePoints(row, [&](const Vec3& point) { return street.Owner().ToLocal(point); });
        street.Parking().CreateFrom(row);
    }
}

}  // namespace city
