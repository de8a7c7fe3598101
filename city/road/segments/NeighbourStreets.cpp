#include "city/road/NeighbourStreets.h"

#include "city/road/PathHelper.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "city/road/segments/StreetBend.h"
#include "city/road/segments/StreetCourses.h"
#include "engine/scene/SceneObject.h"
#include "engine/scene/Stage.h"

namespace city {

static constexpr float BendStep = 4;    // metres between the control nodes of a street that was bent
static constexpr float SpawnStep = 20;  // ... and between those at which cars appear

SceneObject* SegmentOf(const TrafficNode& node) {
    auto* segment = node.Owner().GetInParents<RoadSegment>();
    return segment ? &segment->Owner() : &node.Owner();
}

TrafficNode* EndOfStreet(const TrafficNode& node) {
    const Path* street = node.GetAnyPath(/*external=*/true);
    return street ? street->connectedTrafficNode.Get() : nullptr;
}

TrafficNode* NeighbourOf(const TrafficNode& node) {
    if (TrafficNode* end = EndOfStreet(node)) return end;
    for (const Path* path : node.GetStage().FindAll<Path>()) {
        if (path->connectedTrafficNode == &node && path->IsExternal()) return path->sourceTrafficNode.Get();
    }
    return nullptr;
}

bool IsWithoutStreets(const RoadSegmentCreator& junction) {
    return std::ranges::none_of(junction.Arms(), [](const TrafficNode* arm) { return NeighbourOf(*arm); });
}

TrafficNode* OpposedEnd(const TrafficNode& node) {
    const auto* roads = node.isOneWay && !IsParkingPlace(&node) ? node.Owner().GetInParents<RoadParent>() : nullptr;
    TrafficNode* next = roads ? NextTo(node, *roads) : nullptr;
    const bool isOpposed = next && next->isOneWay && next->isEndOfOneWay == node.isEndOfOneWay;
    return isOpposed && !IsParkingPlace(next) ? next : nullptr;
}

// The arm of the same junction to which the street of an arm leads round, without another junction on its way. Null: it does
// not.
static const TrafficNode* OtherEndOfLoop(const TrafficNode& arm) {
    constexpr int MostPieces = 100;
    const auto* junction = arm.Owner().GetInParents<RoadSegmentCreator>();
    const TrafficNode* from = &arm;
    for (int count = 0; count < MostPieces; ++count) {
        const TrafficNode* end = EndOfStreet(*from);
        const auto* segment = end ? end->Owner().GetInParents<RoadSegmentCreator>() : nullptr;
        if (segment && segment == junction) return end;
        const std::vector<TrafficNode*> arms = segment ? segment->Arms() : std::vector<TrafficNode*>();
        if (arms.size() != 2) return nullptr;
        from = arms[arms[0] == end ? 1 : 0];
    }
    return nullptr;
}

bool LeadsBackIntoLoop(const Path& way) {
    return way.EnterOfCrossroad() && way.pathRoadType == PathRoadType::TurnRoad && way.connectedTrafficNode &&
           OtherEndOfLoop(*way.connectedTrafficNode) == way.sourceTrafficNode;
}

// The cosine of the sharpest turn of a way that leaves its first point along `out`, and its last one along `on`.
static float SharpestTurn(const Vec3& out, std::span<const Vec3> points, const Vec3& on) {
    Vec3 before = Normalized(Flat(out));
    float sharpest = 1;
    const auto turnTo = [&](const Vec3& way) {
        sharpest = std::min(sharpest, Dot(before, way));
        before = way;
    };
    for (size_t i = 1; i < points.size(); ++i) {
        const Vec3 way = Flat(points[i] - points[i - 1]);
        if (Length(way) > 0.1f) turnTo(Normalized(way));
    }
    turnTo(Normalized(Flat(on)));
    return sharpest;
}

static bool JoinsNodes(const Path& street) {
    return street.pathConnectionType == PathConnectionType::TrafficNode && street.sourceTrafficNode &&
           street.connectedTrafficNode && street.nodes.size() >= 2;
}

bool HasKink(const Path& way) {
    constexpr float LeastCosine = 0.8f;
    if (!JoinsNodes(way)) return false;
    const Vec3 out = TrafficNodeExtension::GetNodeForward(*way.sourceTrafficNode, way.IsExternal() ? -1 : 1);
    const Vec3 on = TrafficNodeExtension::GetNodeForward(*way.connectedTrafficNode, way.EndsInExternalLane() ? -1 : 1);
    return SharpestTurn(out, way.WaypointPositions(), on) < LeastCosine;
}

bool AreInLine(const TrafficNode& from, const TrafficNode& to) {
    constexpr float LeastCosine = 0.99f;
    const std::array line{from.Owner().Position(), to.Owner().Position()};
    return SharpestTurn(from.Owner().Forward(), line, -to.Owner().Forward()) > LeastCosine;
}

std::vector<Vec3> LineBetween(const TrafficNode& from, const TrafficNode& to, float behind, float before) {
    const bool isStraight = AreInLine(from, to);
    const Vec3 along = Normalized(to.Owner().Position() - from.Owner().Position());
    const Vec3 out = isStraight ? along : from.Owner().Forward(), in = isStraight ? -along : to.Owner().Forward();
    const Vec3 first = from.Owner().Position() + out * behind, last = to.Owner().Position() + in * before;
    return isStraight ? std::vector{first, last} : BendBetween(first, out, last, in);
}

// A conic that leaves `from` towards `corner` and comes to `to` from there: an arc of a circle, if both are as far from it.
static Vec3 PointOnConic(float t, const Vec3& from, const Vec3& corner, const Vec3& to) {
    const float cosine = Dot(NormalizedSafe(corner - from), NormalizedSafe(to - corner));
    const float weight = 2 * t * (1 - t) * std::sqrt(std::max((1 + cosine) / 2, 0.0f));
    const float first = (1 - t) * (1 - t), last = t * t;
    return (from * first + corner * weight + to * last) / (first + weight + last);
}

// A biarc: two arcs that meet without a corner. No other line bends as gently as its tighter one where both ends are parallel.
std::vector<Vec3> BendBetween(const Vec3& first, const Vec3& out, const Vec3& last, const Vec3& in) {
    constexpr float LongestLeg = 0.5f;  // of the distance: beyond, it would swing far out where one end lies beside the other
    const Vec3 way = last - first;
    const float length = Length(way), ahead = Dot(way, out - in), turn = 1 + Dot(out, in);
    const float room = ahead + std::sqrt(ahead * ahead + 2 * turn * length * length);
    const float leg = std::min(length / std::max(room, 0.01f), LongestLeg) * length;  // from each end to the corner of its arc
    const Vec3 corner = first + out * leg, nextCorner = last + in * leg, middle = (corner + nextCorner) * 0.5f;
    int steps = static_cast<int>(std::ceil(length / BendStep));
    if (steps == 2) steps = 3;  // BendToNeighbour() knows no bend of a single point, and would leave it in a straight street
    std::vector<Vec3> line{first};
    for (int i = 1; i < steps; ++i) {
        const float t = 2 * static_cast<float>(i) / static_cast<float>(steps);
        line.push_back(t < 1 ? PointOnConic(t, first, corner, middle) : PointOnConic(t - 1, middle, nextCorner, last));
    }
    line.push_back(last);
    PathHelper::RiseEvenly(line);
    return line;
}

float TightestRadius(std::span<const Vec3> line) {
    float tightest = std::numeric_limits<float>::max();
    for (size_t i = 1; i + 1 < line.size(); ++i) tightest = std::min(tightest, StreetBend::RadiusAt(line, i));
    return tightest;
}

// In a bend, lanes move apart for the tails of long vehicles. Metres that one moves to the right, if it lies so far there.
static float WayOutInBend(const TrafficNode& node, float toRight, float room) {
    const float gaps = static_cast<float>(node.laneCount * (node.isOneWay ? 1 : 2) - 1);
    const float outermost = (gaps * node.laneWidth + (node.isOneWay ? 0 : node.DividerWidth())) / 2;
    return outermost > 0 ? gaps / 2 * room * std::clamp(toRight / outermost, -1.0f, 1.0f) : 0;
}

void Reshape(Path& lane, const std::vector<Vec3>& line) {
    const bool spawnsCars = std::ranges::any_of(lane.wayPoints, [](const auto& point) { return point && point->spawnNode; });
    lane.SetShape(line);
    if (spawnsCars) RoadSegmentCreator::SetSpawnNodes(lane, SpawnStep);
    lane.ResetSpeedLimit();
    StreetBend::SlowDown(lane);
}

void BendToNeighbour(Path& street, std::span<const Vec3> before) {
    constexpr float Aside = 0.5f;    // metres up to which a street still counts as straight
    constexpr float Wrinkle = 0.1f;  // metres: more than that is seen in its lines once its ends are in line again
    constexpr float Open = 8;        // metres, since it bends at once, and its outer lanes would get a kink
    if (!JoinsNodes(street) || street.pathCurveType != PathCurveType::StraightLine) return;
    const TrafficNode &from = *street.sourceTrafficNode, &to = *street.connectedTrafficNode;
    const float count = static_cast<float>(before.size());
    const bool wasBent = count > 3 && Distance(before.front(), before.back()) < 1.5f * BendStep * count;
    const auto wasWithin = [&](float metres) {
        return std::ranges::all_of(before, [&](const Vec3& point) {
            return Distance(PathHelper::NearestPoint(before.front(), before.back(), point), point) < metres;
        });
    };
    // All lanes of both directions alike, or they would cross.
    if (AreInLine(from, to) ? !wasBent || wasWithin(Wrinkle) : !wasBent && !wasWithin(Aside)) return;

    // The lane runs beside the middle of the street.
    const std::vector<Vec3> middle = LineBetween(from, to);
    const Vec3 start = street.StartPosition(), end = street.EndPosition();
    const float toRight = Dot(start - middle.front(), Cross(Up, from.Owner().Forward()));
    const float toRightAtEnd = Dot(end - middle.back(), Cross(Up, -to.Owner().Forward()));
    std::vector<Vec3> line{start};
    for (size_t i = 1; i + 1 < middle.size(); ++i) {
        const Vec3 right = Normalized(Cross(Up, middle[i + 1] - middle[i - 1]));
        const float share = static_cast<float>(i) / static_cast<float>(middle.size() - 1);
        const float aside = Lerp(toRight, toRightAtEnd, share);
        const float room = StreetBend::At(middle, i, from.laneWidth, Open).Room;
        line.push_back(middle[i] + right * (aside + WayOutInBend(from, aside, room)));
    }
    line.push_back(end);
    Reshape(street, line);
}

std::vector<MissingStreet> RemoveStreetsToTakenNodes(const std::vector<TrafficNode*>& nodes) {
    std::vector<MissingStreet> removed;
    for (TrafficNode* node : nodes) {
        const TrafficNode* end = node->lockPathAutoCreation ? nullptr : EndOfStreet(*node);
        const TrafficNode* other = end ? EndOfStreet(*end) : nullptr;
        if (!other || other == node || EndOfStreet(*other) != end) continue;
        // One that only points there by chance was never meant to be joined.
        if (AreInLine(*node, *end))
            removed.push_back({SegmentOf(*node), SegmentOf(*end), SegmentOf(*other), node->Owner().Position()});
        node->hasLostStreet = true;
        node->LeaveNeighbour();
    }
    return removed;
}

}  // namespace city
