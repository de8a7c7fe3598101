/*
 * Follows streets that go on as one another without a junction until the first one is reached
 * again, and treats such a ring as a whole. RestOfRing does the walking, and the other functions
 * take an empty result from it as no ring. On a ring they hand lane groups round, shift the seams
 * between its streets to make room, or set which way the streets lead.
 */
#include "city/editor/roads/DrawnRing.h"

#include "city/editor/roads/StreetEnds.h"
#include "city/road/LaneRules.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/Roundabouts.h"
#include "city/road/StreetSeam.h"

namespace city {

// Walks from the second end of the street to the neighbour, across to its far end, and on. An open
// end or anything that is no drawn street gives an empty list, and so does a street that closes on
// itself, as it has no others. The limit ends a walk that never comes back.
std::vector<DrawnEnd> RestOfRing(const RoadSegmentCreator& street) {
    constexpr size_t Most = 100;
    std::vector<DrawnEnd> rest;
    const TrafficNode* end = street.drawnStreet.CustomPath() ? street.TryToGetNode(1) : nullptr;
    while (end && rest.size() < Most) {
        const std::optional<DrawnEnd> next = DrawnEnd::WithoutPlaces(NeighbourOf(*end));
        if (!next) return {};
        if (&next->Street() == &street) return rest;
        rest.push_back(*next);
        end = &next->Far().Node();
    }
    return {};
}

static void GiveGroupsToRing(RoadSegmentCreator& street, std::vector<DrawnEnd> ring) {
    ring.insert(ring.begin(), DrawnEnd::BothOf(street)[0]);
    std::vector<const TrafficNode*> nodes;
    for (const DrawnEnd& part : ring) nodes.insert(nodes.end(), {&part.Node(), &part.Far().Node()});
    // The first node again, so that the seam which closes the ring is covered too: three streets
    // give seven nodes.
    nodes.push_back(nodes.front());
    LaneRules(*nodes[0], *nodes[1]).GiveGroupsTo(nodes);
}

void GiveGroupsOn(RoadSegmentCreator& street) {
    if (const std::vector<DrawnEnd> rest = RestOfRing(street); !rest.empty()) return GiveGroupsToRing(street, rest);
    GiveRulesToGaps(street);
}

// The place where a street goes on as the next one moves so many metres into that, if it is no stop.
static void MoveSeamOn(TrafficNode& end, float metres) {
    // The end must have a neighbour.
    const TrafficNode& next = *NeighbourOf(end);
    std::optional<StreetSeam> seam = IsStop(&end) || IsStop(&next) ? std::nullopt : StreetSeam::At(end);
    if (seam) seam->MoveTo(PathHelper::PointAlong(DrawnEnd::Of(&next)->LineFrom(), metres));
}

void MakeRoomInRing(RoadSegmentCreator& street, const Vec3& place) {
    constexpr float Room = 25, ShortestRest = 20;  // metres
    constexpr float Step = 10, Farthest = 100;     // metres farther on, since no street ends in a bend
    if (RestOfRing(street).empty()) return;
    for (const DrawnEnd& end : DrawnEnd::BothOf(street)) {
        // Measured anew at each call, since the seams move in between. A place 10 metres from the
        // end lacks 15.
        const auto lack = [&] { return Room - PathHelper::MetresAlong(end.LineFrom(), place); };
        if (lack() <= 0) continue;
        // What lies behind may be so short that it has to grow first.
        const DrawnEnd behind = DrawnEnd::Of(NeighbourOf(end.Node()))->Far();
        // The street behind must keep 20 metres after giving up to 25, so one of 30 metres first
        // has to grow by 15.
        const auto lackBehind = [&] { return Room + ShortestRest - PathHelper::LengthOf(behind.LineTo()); };
        for (float more = 0; more <= Farthest && lackBehind() > 0; more += Step) MoveSeamOn(behind.Node(), lackBehind() + more);
        for (float more = 0; more <= Farthest && lack() > 0; more += Step) MoveSeamOn(end.Node(), lack() + more);
    }
}

bool TurnAgainstClock(RoadSegmentCreator& street) {
    std::vector<DrawnEnd> ring = RestOfRing(street);
    if (ring.empty()) return false;
    ring.insert(ring.begin(), DrawnEnd::BothOf(street)[0]);
    std::vector<Vec3> line;
    for (const DrawnEnd& part : ring) std::ranges::copy(part.LineFrom(), std::back_inserter(line));
    const auto [length, area] = SizeOfRing(line);
    if (length > LongestRoundabout) return false;
    // Worked out before the loop below overwrites the direction of this street. The sign of the
    // area tells which way round the walk went.
    const bool leadsWrong = street.drawnStreet.oneWay && street.shouldRevertDirection != (area < 0);
    for (const DrawnEnd& part : ring) {
        // A part that the walk enters by its other end gets the opposite value, so that all these
        // lead the same way round. Other streets that are one-way already keep theirs.
        if (!part.Street().drawnStreet.oneWay || &part.Street() == &street)
            part.Street().shouldRevertDirection = (area < 0) == part.IsFirst();
    }
    return leadsWrong;
}

}  // namespace city
