#include "city/editor/roads/DrawnRing.h"

#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/Roundabouts.h"
#include "city/road/StreetSeam.h"

namespace city {

std::vector<RingPart> RestOfRing(const RoadSegmentCreator& street) {
    constexpr size_t Most = 100;
    std::vector<RingPart> rest;
    const TrafficNode* end = street.drawnStreet.CustomPath() ? street.TryToGetNode(1) : nullptr;
    while (end && rest.size() < Most) {
        const TrafficNode* next = NeighbourOf(*end);
        auto* part = next ? next->Owner().GetInParents<RoadSegmentCreator>(/*includeInactive=*/true) : nullptr;
        if (part == &street) return rest;
        if (!part || part->HasParkingPlaces() || !part->drawnStreet.CustomPath()) return {};
        const bool runsAlike = next == part->TryToGetNode(0);
        rest.push_back({part, runsAlike});
        end = part->TryToGetNode(runsAlike ? 1 : 0);
    }
    return {};
}

// The place where a street goes on as the next one moves so many metres into that, if it is no stop.
static void MoveSeamOn(TrafficNode& end, float metres) {
    const auto isStop = [](const TrafficNode& node) { return node.trafficNodeType == TrafficNodeType::TrafficPublicStop; };
    const TrafficNode& next = *NeighbourOf(end);
    std::optional<StreetSeam> seam = isStop(end) || isStop(next) ? std::nullopt : StreetSeam::At(end);
    if (!seam) return;
    const auto& other = *next.Owner().GetInParents<RoadSegmentCreator>();
    std::vector<Vec3> line = other.drawnStreet.Line();
    if (other.GetNodeIndex(next) != 0) std::ranges::reverse(line);
    seam->MoveTo(PathHelper::PointAlong(line, metres));
}

void MakeRoomInRing(RoadSegmentCreator& street, const Vec3& place) {
    constexpr float Room = 25, ShortestRest = 20;  // metres
    constexpr float Step = 10, Farthest = 100;     // metres farther on, since no street ends in a bend
    if (RestOfRing(street).empty()) return;
    for (const int index : {0, 1}) {
        TrafficNode& end = *street.TryToGetNode(index);
        // Both ends may lie close together.
        const auto lack = [&] {
            const std::vector<Vec3> line = street.drawnStreet.Line();
            const float way = PathHelper::MetresAlong(line, place);
            return Room - (index == 0 ? way : PathHelper::LengthOf(line) - way);
        };
        if (lack() <= 0) continue;
        // What lies behind may be so short that it has to grow first.
        const TrafficNode& next = *NeighbourOf(end);
        const auto& other = *next.Owner().GetInParents<RoadSegmentCreator>();
        TrafficNode& farEnd = *other.TryToGetNode(other.GetNodeIndex(next) == 0 ? 1 : 0);
        const auto lackBehind = [&] { return Room + ShortestRest - PathHelper::LengthOf(other.drawnStreet.Line()); };
        for (float more = 0; more <= Farthest && lackBehind() > 0; more += Step) MoveSeamOn(farEnd, lackBehind() + more);
        for (float more = 0; more <= Farthest && lack() > 0; more += Step) MoveSeamOn(end, lack() + more);
    }
}

bool TurnAgainstClock(RoadSegmentCreator& street) {
    std::vector<RingPart> ring = RestOfRing(street);
    if (ring.empty()) return false;
    ring.insert(ring.begin(), {&street, /*RunsAlike=*/true});
    std::vector<Vec3> line;
    for (const auto& [part, runsAlike] : ring) {
        std::vector<Vec3> points = PathHelper::ControlPoints(*part->drawnStreet.CustomPath());
        if (!runsAlike) std::ranges::reverse(points);
        std::ranges::copy(points, std::back_inserter(line));
    }
    const auto [length, area] = SizeOfRing(line);
    if (length > LongestRoundabout) return false;
    const bool leadsWrong = street.drawnStreet.oneWay && street.shouldRevertDirection != (area < 0);
    for (const auto& [part, runsAlike] : ring)
        if (!part->drawnStreet.oneWay || part == &street) part->shouldRevertDirection = (area < 0) == runsAlike;
    return leadsWrong;
}

}  // namespace city
