// The lanes of a drawn street, and the footpaths beside them.
#include "city/road/DrawnStreet.h"
#include "city/road/LaneRules.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "city/road/segments/StreetBend.h"
#include "city/road/segments/StreetCourses.h"

namespace city {

// action(int position) for each of the two nodes from which cars drive into the street.
template <typename Action>
void DrawnStreet::IterateOffsetLanes(Action&& action) {
    for (const int position : {0, 1}) {
        if (!oneWay || position == static_cast<int>(segment_.shouldRevertDirection)) action(position);
    }
}

void DrawnStreet::CreateOffsetPaths() {
    if (!CustomPath()) return;
    const TrafficNode &from = *segment_.TryToGetNode(0), &to = *segment_.TryToGetNode(1);
    const LaneRules rules = LaneRules(from, to).ForLanes(segment_.laneCount);
    ClearOffsetPaths();
    segment_.crosswalks.ClearCornerNodes();
    IterateOffsetLanes([this](int position) { CreateLanes(position); });
    rules.GiveTo({&from, &to});
    if (generateSpawnNodes) segment_.GeneratePathSpawnNodes();
    CreateOffsetPedestrianNodes();
}

void DrawnStreet::ClearOffsetPaths() {
    segment_.ClearAutoPaths();
    for (const auto& node : segment_.createdTrafficNodes) {
        if (node) node->lanes.clear();
    }
}

void DrawnStreet::CreateLanes(int position) {
    const std::vector<StreetBend> bends = Bends();
    TrafficNode& node = *segment_.TryToGetNode(position);
    for (int laneIndex = 0; laneIndex < segment_.laneCount; ++laneIndex) {
        Path* lane =
            segment_.CreatePath(RoadSegmentCreator::PathDirectionType::Forward, node, *segment_.TryToGetNode(1 - position));
        if (!lane) return;
        lane->Owner().SetName(fmt::format("Path_{0}", laneIndex));
        lane->pathSpeedLimit = segment_.straightRoadPathSpeedLimit;
        lane->connectedLaneIndex = laneIndex;
        while (lane->nodes.size() < bends.size()) lane->AddNode();
        for (size_t i = 0; i < bends.size(); ++i) SetPathNodeOffset(position, laneIndex, *lane, static_cast<int>(i), bends[i]);
        lane->CreatePath(/*createNewWaypoints=*/true);
        StreetBend::SlowDown(*lane);
        node.lanes.push_back({.paths = {lane}});
    }
}

// How the lanes bend at each control node. At the ends of the street they don't: there they meet the lanes of the next one. A
// street that joins lanes bends at once, and its outer ones would get a kink if they moved apart as late as behind a straight
// piece.
std::vector<StreetBend> DrawnStreet::Bends() const {
    const float open = joinsLanes ? 8 : 4;  // metres
    const std::vector<Vec3> line = PathHelper::ControlPoints(*CustomPath());
    std::vector<StreetBend> bends(line.size());
    for (size_t i = 1; i + 1 < line.size(); ++i) bends[i] = StreetBend::At(line, i, segment_.customLaneWidth, open);
    return bends;
}

// Metres to the left, of what would lie so far there in a straight street. In a bend the lanes move apart.
float DrawnStreet::WayFromMiddle(float toLeft, const StreetBend& bend) const {
    const float gaps = static_cast<float>(segment_.laneCount * (oneWay ? 1 : 2) - 1);
    const float outermost = (gaps * segment_.customLaneWidth + (oneWay ? 0 : segment_.dividerWidth)) / 2;
    if (outermost > 0) toLeft += gaps / 2 * bend.Room * std::clamp(toLeft / outermost, -1.0f, 1.0f);
    return toLeft * (toLeft > 0 ? bend.LeftMiter : bend.RightMiter);
}

// The place beside a control node of what would lie so far to the left of the line in a straight street.
Vec3 DrawnStreet::PlaceBeside(int localIndex, float toLeft, const StreetBend& bend) const {
    const SceneObject& control = *CustomPath()->nodes[localIndex];
    return control.Position() - control.Right() * WayFromMiddle(toLeft, bend);
}

static constexpr float Apart = 0.01f;  // metres between two lanes, from which on they have to close up again

void DrawnStreet::CloseLanesUp() {
    constexpr float Least = 1;  // metre between two control points
    if (!CustomPath()) return;
    const std::vector<Vec3> before = Line();
    const std::vector<StreetBend> bends = Bends();
    std::vector<Vec3> line{before.front()};
    for (size_t i = 1; i < before.size(); ++i) {
        const Vec3 &start = before[i - 1], &end = before[i], reach = Normalized(end - start) * StreetBend::Reach;
        const bool opensBehind = bends[i - 1].Room > Apart, opensAhead = bends[i].Room > Apart;
        const bool hasRoom = Distance(start, end) > static_cast<float>(opensBehind + opensAhead) * StreetBend::Reach + Least;
        if (hasRoom && opensBehind) line.push_back(start + reach);
        if (hasRoom && opensAhead) line.push_back(end - reach);
        line.push_back(end);
    }
    if (line.size() > before.size()) SetCustomPath(line);
}

// The middle between the lanes, if they lie beside it as those of a drawn street do.
std::vector<Vec3> DrawnStreet::LineOfLanes() const {
    constexpr float Tolerance = 0.5f;                          // metres
    const bool wasDrawn = addAlongLine || generateSpawnNodes;  // no other segment has these
    const TrafficNode *first = segment_.TryToGetNode(0), *last = segment_.TryToGetNode(1);
    if (!wasDrawn || segment_.roadSegmentType != RoadSegmentType::CustomSegment || !first || !last ||
        segment_.Arms().size() != 2)
        return {};
    struct Lane {
        std::vector<Vec3> Points;  // in the direction of the line
        float ToLeft;
    };
    std::vector<Lane> lanes;
    for (const TrafficNode* node : {first, last}) {
        const TrafficNode& end = node == first ? *last : *first;
        TrafficNodeExtension::IteratePaths(*node, /*external=*/false, [&](const Path& path, int index) {
            if (path.connectedTrafficNode != &end) return;
            const float toLeft = Dot(GetLaneOffset(index, node == first ? -1 : 1, Right), Right);
            lanes.push_back({PathHelper::ControlPoints(path), toLeft});
            if (node == last) std::ranges::reverse(lanes.back().Points);
        });
    }
    const size_t count = lanes.empty() ? 0 : lanes.front().Points.size();
    const bool areAlike = std::ranges::all_of(lanes, [&](const Lane& lane) { return lane.Points.size() == count; });
    if (count < 2 || !areAlike || std::ssize(lanes) != segment_.laneCount * (oneWay ? 1 : 2)) return {};

    std::vector<Vec3> line(count, Zero);
    for (size_t i = 0; i < count; ++i) {
        for (const Lane& lane : lanes) line[i] += lane.Points[i] / static_cast<float>(lanes.size());
    }
    line.front() = first->Owner().Position();
    line.back() = last->Owner().Position();
    for (size_t i = 1; i + 1 < count; ++i) {
        const StreetBend bend = StreetBend::At(line, i, segment_.customLaneWidth);
        const Vec3 along = Normalized(line[i] - line[i - 1]) + Normalized(line[i + 1] - line[i]);
        const Vec3 left = Normalized(Cross(along, Up));
        const auto liesAside = [&](const Lane& lane) {
            return Distance(lane.Points[i], line[i] + left * WayFromMiddle(lane.ToLeft, bend)) > Tolerance;
        };
        if (std::ranges::any_of(lanes, liesAside)) return {};
    }
    JoinStretches(line);  // takes out what CloseLanesUp() has added
    return line;
}

// The lanes of the second node run against the line.
void DrawnStreet::SetPathNodeOffset(int position, int laneIndex, Path& lane, int localIndex, const StreetBend& bend) const {
    const SceneObject& control = *CustomPath()->nodes[localIndex];
    const bool isOpposite = position != 0;
    const Vec3 left = Normalized(Cross(control.Forward(), Up));
    const Ref<SceneObject>& node = lane.nodes[isOpposite ? lane.nodes.size() - 1 - localIndex : localIndex];
    if (!node) return;
    const float toLeft = Dot(GetLaneOffset(laneIndex, isOpposite ? 1 : -1, left), left);
    node->SetPositionAndRotation(PlaceBeside(localIndex, toLeft, bend),
                                 isOpposite ? AngleAxis(180, Up) * control.Rotation() : control.Rotation());
}

Vec3 DrawnStreet::GetLaneOffset(int laneIndex, int side, const Vec3& cross) const {
    const Vec3 outwards = cross * static_cast<float>(side);
    if (oneWay)
        return outwards * TrafficNodeExtension::GetOneWaypointOffset(segment_.laneCount, laneIndex, segment_.customLaneWidth);
    return TrafficNodeExtension::GetLaneOffset(laneIndex, /*rightLane=*/false, outwards, segment_.customLaneWidth,
                                               segment_.dividerWidth);
}

// The control nodes beside the one that moved have turned, too. Nodes farther away stay, since a designer may have put them
// there.
void DrawnStreet::SetOffsetLanes(int localIndex) { FollowControlNodes(localIndex - 1, localIndex + 1); }

void DrawnStreet::RecalculateCustomPaths() { FollowControlNodes(0, std::numeric_limits<int>::max()); }

// The last point in this direction at which lanes still lie farther apart because of a bend at `from`.
static int EndOfReach(std::span<const Vec3> line, int from, int step) {
    float way = 0;
    for (int next = from + step; next >= 0 && next < std::ssize(line); next += step) {
        way += Distance(line[next - step], line[next]);
        if (way >= StreetBend::Reach) return next - step;
    }
    return step < 0 ? 0 : static_cast<int>(line.size()) - 1;
}

void DrawnStreet::FollowControlNodes(int first, int last) {
    const Path* line = CustomPath();
    if (!line) return;
    AlignCustomPath(/*recreatePath=*/false);
    const std::vector<StreetBend> bends = Bends();
    const std::vector<Vec3> points = PathHelper::ControlPoints(*line);
    const int firstOfLanes = EndOfReach(points, std::max(first, 0), -1);
    const int lastOfLanes = EndOfReach(points, std::min(last, static_cast<int>(points.size()) - 1), 1);

    IterateOffsetLanes([&](int position) {
        TrafficNodeExtension::IteratePaths(*segment_.TryToGetNode(position), /*external=*/false,
                                           [&](Path& lane, int laneIndex) {
                                               if (lane.nodes.size() != line->nodes.size()) return;  // it was shaped by hand
                                               const std::vector<float> limits = StreetBend::SpeedLimits(lane);
                                               for (int i = firstOfLanes; i <= lastOfLanes; ++i)
                                                   SetPathNodeOffset(position, laneIndex, lane, i, bends[i]);
                                               lane.CreatePath(/*createNewWaypoints=*/false);
                                               StreetBend::SlowDown(lane, limits);
                                           });
    });
    const auto& footpaths = segment_.crosswalks.cornerPedestrianNodes;
    const std::vector<int>& controls = segment_.crosswalks.cornerPedestrianNodesBinding;  // of one side
    for (const bool isRight : {false, true}) {
        const std::vector<Vec3> places = FootpathPlaces(isRight ? -1 : 1);
        for (size_t i = 0; i < controls.size(); ++i) {
            const size_t node = isRight ? i + controls.size() : i;
            if (node < footpaths.size() && footpaths[node] && controls[i] >= first && controls[i] <= last)
                footpaths[node]->Owner().SetPosition(places[controls[i]]);
        }
    }
}

// The footpaths.

// One for each control node, as far from the middle as the ends of the first crosswalk. Side 1 is the left of the line.
std::vector<Vec3> DrawnStreet::FootpathPlaces(int side) const {
    const TrafficNode& first = *segment_.TryToGetNode(0);
    const float toLeft = static_cast<float>(side) * lineNodeOffset -
                         (first.trafficNodeCrosswalk ? first.trafficNodeCrosswalk->GetOffset(first, -side).x : 0);
    const std::vector<StreetBend> bends = Bends();
    std::vector<Vec3> places;
    for (int i = 0; i < std::ssize(bends); ++i) places.push_back(PlaceBeside(i, toLeft, bends[i]));
    StreetBend::TakeOutLoops(places);
    return places;
}

void DrawnStreet::CreateOffsetPedestrianNodes() {
    const Path* line = CustomPath();
    if (!line || !addAlongLine || !segment_.crosswalks.addPedestrianNodes) return;
    for (const int side : {1, -1}) {
        PedestrianNode* previous = SegmentCrosswalks::CrosswalkEnd(segment_.TryToGetNode(0), side == 1 ? 2 : 1);
        if (!previous) return;
        const std::vector<Vec3> places = FootpathPlaces(side);
        const auto walkOn = [&](const PathNode&, int index) {
            PedestrianNode* node = CreateOffsetNode(places[index], *previous);
            segment_.crosswalks.cornerPedestrianNodes.push_back(node);
            if (side == 1) segment_.crosswalks.cornerPedestrianNodesBinding.push_back(index);
            if (node) previous = node;
        };
        line->IterateWaypoints(walkOn, nodeSpacing, /*reset=*/true);
        previous->AddConnection(SegmentCrosswalks::CrosswalkEnd(segment_.TryToGetNode(1), side == 1 ? 1 : 2));
    }
}

// Null where the one before lies: inside a sharp bend, several control nodes share a place.
PedestrianNode* DrawnStreet::CreateOffsetNode(const Vec3& place, PedestrianNode& previous) {
    constexpr float Shortest = 0.5f;
    if (Distance(place, previous.Owner().Position()) < Shortest) return nullptr;
    PedestrianNode* node = segment_.crosswalks.CreatePedestrianNode();
    if (!node) return nullptr;
    node->Owner().SetPositionAndRotation(place, Identity);
    previous.AddConnection(node);
    return node;
}

}  // namespace city
