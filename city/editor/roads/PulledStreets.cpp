#include "city/editor/roads/PulledStreets.h"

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
        if (points.size() < 3 || path->pathCurveType != PathCurveType::StraightLine || !isOfStreet) continue;
        std::transform(points.begin() + 1, points.end() - 1, points.begin() + 1, placeOf);
        path->SetShape(points);
    }
    for (const Ref<PedestrianNode>& node : street.crosswalks.cornerPedestrianNodes) {
        if (node) node->Owner().SetPosition(placeOf(node->Owner().Position()));
    }
}

void PullStreetAlong(RoadSegmentCreator& street, const TrafficNode& end, const Vec3& offset) {
    constexpr float LongestPull = 80, AroundOthers = 15, Pavement = 4;
    constexpr float LastStretch = 4;  // of a street that is cut: it gives the direction, and has to come along
    const Vec3 from = end.Owner().Position();
    const float whole = static_cast<float>(end.laneCount) * end.laneWidth + end.dividerWidth / 2 + Pavement;
    float reach = street.HasParkingPlaces() ? 0 : LongestPull;  // with a bend, lanes would come near the places
    int ends = 0;
    for (const Ref<TrafficNode>& other : street.createdTrafficNodes) {
        if (!other) continue;
        ends += !street.IsParkingPlace(*other);
        if (other != &end) reach = std::min(reach, Distance(other->Owner().Position(), from) - AroundOthers);
    }
    if (ends != 2 || street.IsParkingPlace(end) || !street.IsCustom(/*includeStraight=*/true)) return;

    MoveInside(street, [&](const Vec3& point) {
        const float distance = Distance(point, from);
        if (reach <= whole) return distance < LastStretch ? point + offset : point;
        return point + offset * std::clamp((reach - distance) / (reach - whole), 0.0f, 1.0f);
    });
}

namespace {

// A street as one comes to it from the end that is raised.
struct StreetBehind {
    RoadSegmentCreator* Street;
    TrafficNode *First, *Last;
    std::vector<Vec3> Line;  // from the first one to the last
};

std::vector<StreetBehind> StreetsBehind(TrafficNode& end) {
    std::vector<StreetBehind> streets;
    for (TrafficNode* first = &end; first; first = NeighbourOf(*streets.back().Last)) {
        auto* street = first->Owner().GetInParents<RoadSegmentCreator>();
        const Path* line = street ? street->drawnStreet.CustomPath() : nullptr;
        const bool isKnown = std::ranges::any_of(streets, [&](const StreetBehind& one) { return one.Street == street; });
        if (!line || isKnown || street->HasParkingPlaces()) break;
        std::vector<Vec3> points = PathHelper::ControlPoints(*line);
        const bool isTurned = street->GetNodeIndex(*first) != 0;
        if (isTurned) std::ranges::reverse(points);
        streets.push_back({street, first, street->TryToGetNode(isTurned ? 0 : 1), std::move(points)});
    }
    return streets;
}

}  // namespace

void LiftStreets(const std::vector<TrafficNode*>& ends, float metres) {
    if (metres == 0) return;
    std::set<const TrafficNode*> lifted;
    for (TrafficNode* end : ends) {
        const std::vector<StreetBehind> streets = lifted.contains(end) ? std::vector<StreetBehind>() : StreetsBehind(*end);
        if (streets.empty()) continue;
        const bool isLoop = std::ranges::find(ends, streets.back().Last) != ends.end();
        float whole = 0, way = 0;
        for (const StreetBehind& street : streets) whole += PathHelper::LengthOf(street.Line);
        for (const auto& [street, first, last, line] : streets) {
            const auto raised = [&](const Vec3& point) {
                const float left = isLoop ? 1 : 1 - (way + PathHelper::MetresAlong(line, point)) / whole;
                return point + Up * (metres * left);
            };
            const Vec3 start = raised(line.front()), stop = raised(line.back());
            MoveInside(*street, raised);
            street->MoveTrafficNode(*first, start, first->Owner().Rotation());
            street->MoveTrafficNode(*last, stop, last->Owner().Rotation());
            way += PathHelper::LengthOf(line);
        }
        lifted.insert(streets.back().Last);
    }
}

}  // namespace city
