/*
 * Moves what lies between the ends of a street when an end is pulled, or when the streets behind a
 * raised segment have to follow in height. MoveInside does the work for the inner path points and
 * the corner pedestrian nodes, and its callers hand it a rule that maps an old place to a new one.
 * The end nodes are moved separately through MoveTrafficNode. Distances and lengths therefore have
 * to be taken from the places before a move, or the rule would measure from a line that has
 * already shifted.
 */
#include "city/editor/roads/PulledStreets.h"

#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/scene/SceneObject.h"

#include <set>

namespace city {

// Everything between its ends.
template <typename Place>
static void MoveInside(RoadSegmentCreator& street, const Place& placeOf) {
    for (Path* path : street.Owner().GetAllInChildren<Path>(/*includeInactive=*/true)) {
        std::vector<Vec3> points = PathHelper::ControlPoints(*path);
        const bool isOfStreet = !path->IsExternal() || path == street.drawnStreet.CustomPath();  // which is in no lane
        // With fewer than three points nothing lies between the ends. Curves of other types are
        // left as they are.
        if (points.size() < 3 || path->pathCurveType != PathCurveType::StraightLine || !isOfStreet) continue;
        // The first and last points are left out, as they belong to the traffic nodes at the ends.
        std::transform(points.begin() + 1, points.end() - 1, points.begin() + 1, placeOf);
        path->SetShape(points);
    }
    for (const Ref<PedestrianNode>& node : street.crosswalks.cornerPedestrianNodes) {
        if (node) node->Owner().SetPosition(placeOf(node->Owner().Position()));
    }
}

static void PullStreetAlong(RoadSegmentCreator& street, const TrafficNode& end, const Vec3& offset) {
    constexpr float LongestPull = 80, AroundOthers = 15, Pavement = 4;
    constexpr float LastStretch = 4;  // of a street that is cut: it gives the direction, and has to come along
    constexpr float Slack = 0.1f;
    const Vec3 from = end.Owner().Position();
    const float whole = static_cast<float>(end.laneCount) * end.laneWidth + end.dividerWidth / 2 + Pavement;
    // A reach of 0 leads to the branch for short streets below, where just the last stretch moves.
    // Otherwise the nearest other node shortens the reach, so that the pull has faded out 15 m
    // before it.
    float reach = street.HasParkingPlaces() ? 0 : LongestPull;  // with a bend, lanes would come near the places
    int ends = 0;
    for (const Ref<TrafficNode>& other : street.createdTrafficNodes) {
        if (!other) continue;
        // The end itself is counted too, so 2 means this end and one opposite. Junctions and dead
        // ends are not pulled along.
        ends += !street.IsParkingPlace(*other);
        if (other != &end) reach = std::min(reach, Distance(other->Owner().Position(), from) - AroundOthers);
    }
    if (ends != 2 || street.IsParkingPlace(end) || !street.IsCustom(/*includeStraight=*/true)) return;

    // The points of the outer lanes lie far to the side of the end. One beyond it stays, so that a lane which folds there
    // unfolds once the end has come past that.
    const auto isOfLastStretch = [&](const Vec3& point) {
        // Forward points out of the street, so this is positive for points inside it. The slack
        // still takes in points level with the end.
        const float inwards = -Dot(point - from, end.Owner().Forward());
        return inwards > -Slack && inwards < LastStretch && Distance(point, from) < whole + LastStretch;
    };
    MoveInside(street, [&](const Vec3& point) {
        const float distance = Distance(point, from);
        // Here the divisor below would be zero or negative, so the last stretch moves rigidly and
        // the rest stays.
        if (reach <= whole) return isOfLastStretch(point) ? point + offset : point;
        // With whole = 11 and reach = 25, points up to 11 m away move fully, one at 18 m by (25 -
        // 18) / 14 = half, and those from 25 m on stay.
        return point + offset * std::clamp((reach - distance) / (reach - whole), 0.0f, 1.0f);
    });
}

static void RiseEvenly(RoadSegmentCreator& street) {
    const std::vector<Vec3> line = street.drawnStreet.Line();
    const float length = PathHelper::LengthOf(line);
    MoveInside(street, [&](const Vec3& point) {
        const float height = Lerp(line.front().y, line.back().y, PathHelper::MetresAlong(line, point) / length);
        return Vec3(point.x, height, point.z);
    });
}

void PullEndTo(RoadSegmentCreator& street, TrafficNode& end, const Vec3& place) {
    const std::vector<Vec3> before = street.drawnStreet.Line();
    const bool risesEvenly = !before.empty() && !street.HasParkingPlaces() && PathHelper::RisesEvenly(before);
    // This needs the end at its old place, for both the offset and the distances, so it comes
    // before MoveTrafficNode.
    PullStreetAlong(street, end, place - end.Owner().Position());
    street.MoveTrafficNode(end, place, end.Owner().Rotation());
    // The falloff would leave a hump in an even slope, so the height is spread again along the new
    // line. A street whose ends were level keeps the falloff.
    if (risesEvenly && before.front().y != before.back().y) RiseEvenly(street);
}

void MoveWhole(RoadSegmentCreator& segment, const Vec3& offset) {
    segment.Owner().SetPosition(segment.Owner().Position() + offset);
    for (TrafficNode* node : segment.Owner().GetAllInChildren<TrafficNode>()) segment.UpdatePaths(*node);
}

static bool LeadsTo(const RoadSegmentCreator* segment, const DrawnEnd& street) {
    const TrafficNode* next = segment ? NeighbourOf(street.Far().Node()) : nullptr;
    return next && next->Owner().IsBelow(segment->Owner());
}

// The ends by which one comes to the streets that go on from the end that is raised, up to the segment that was raised itself.
static std::vector<DrawnEnd> StreetsBehind(const TrafficNode& raised, const RoadSegmentCreator* segment) {
    std::vector<DrawnEnd> streets;
    for (auto end = DrawnEnd::Of(&raised); end; end = DrawnEnd::Of(NeighbourOf(end->Far().Node()))) {
        const auto isSame = [&](const DrawnEnd& one) { return &one.Street() == &end->Street(); };
        if (std::ranges::any_of(streets, isSame)) break;
        streets.push_back(*end);
        // Returns before the cut at parking places below, because such a loop is lifted as a
        // whole.
        if (LeadsTo(segment, *end)) return streets;
    }
    const auto hasPlaces = [](const DrawnEnd& one) { return one.Street().HasParkingPlaces(); };
    // Cuts from the first street with places onwards. If that is the very first one, nothing is
    // left to lift.
    streets.erase(std::ranges::find_if(streets, hasPlaces), streets.end());
    return streets;
}

void LiftStreets(const std::vector<TrafficNode*>& ends, float metres, const RoadSegmentCreator* segment) {
    if (metres == 0) return;
    std::set<const TrafficNode*> lifted;
    for (TrafficNode* end : ends) {
        // A way whose far end was reached from its other side is not lifted a second time.
        const std::vector<DrawnEnd> streets = lifted.contains(end) ? std::vector<DrawnEnd>() : StreetsBehind(*end, segment);
        if (streets.empty()) continue;
        lifted.insert(&streets.back().Far().Node());
        if (LeadsTo(segment, streets.back())) {
            for (const DrawnEnd& first : streets) MoveWhole(first.Street(), Up * metres);
            continue;
        }
        float whole = 0, way = 0;
        for (const DrawnEnd& first : streets) whole += PathHelper::LengthOf(first.LineFrom());
        for (const DrawnEnd& first : streets) {
            const std::vector<Vec3> line = first.LineFrom();
            const auto raised = [&](const Vec3& point) {
                // Over streets of 60 and 40 m, a lift of 5 m leaves 5 * (1 - 60 / 100) = 2 m where
                // they meet, from both sides, and 0 at the far end.
                return point + Up * (metres * (1 - (way + PathHelper::MetresAlong(line, point)) / whole));
            };
            const Vec3 start = raised(line.front()), stop = raised(line.back());
            MoveInside(first.Street(), raised);
            for (const auto& [node, place] : {std::pair(&first.Node(), start), {&first.Far().Node(), stop}})
                first.Street().MoveTrafficNode(*node, place, node->Owner().Rotation());
            // The rule reads this by reference, so it may grow only after both ends of this street
            // have been placed.
            way += PathHelper::LengthOf(line);
        }
    }
}

}  // namespace city
