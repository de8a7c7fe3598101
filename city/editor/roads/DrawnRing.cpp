#include "city/editor/roads/DrawnRing.h"

#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/Roundabouts.h"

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
