/*
 * Logs what makes cars or people get stuck at junctions and roundabouts, with a place and advice.
 * WarnOfJunction runs five independent checks on one segment, which read its arms and change
 * nothing; three of them pass over segments of fewer than three arms. WarnOfFullRoundabouts goes
 * through the whole network instead: it looks up the ring on which a junction lies, and once it
 * has warned, it remembers all junctions of that ring, so that the ring is named once.
 */
#include "city/road/faults/Faults.h"

#include "city/road/Bus.h"
#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/PathLines.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/Roundabouts.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

#include <unordered_set>

namespace city {

// The first arm that is too narrow stands for all, so a segment gets one line at most. A lane
// exactly as wide as a bus passes.
static void WarnOfNarrowLanes(const RoadSegmentCreator& segment) {
    const std::vector<TrafficNode*> arms = segment.Arms();
    const auto narrow = std::ranges::find_if(arms, [](const TrafficNode* arm) { return arm->laneWidth < BusWidth; });
    if (narrow == arms.end()) return;
    Log::Warning("{} has lanes of {:.1f} m, in which cars touch. Give them {} m or more.", PathInScene(**narrow),
                 (*narrow)->laneWidth, BusWidth);
}

// Its crosswalks and turning lanes lie upon each other.
static void WarnOfSmallJunction(const RoadSegmentCreator& segment) {
    constexpr float Most = 2, MostInBend = 4.5f;  // metres; in a bend, crosswalks keep clear of the lanes up to there
    const std::vector<TrafficNode*> arms = segment.Arms();
    // Either limit is enough. An arm that lacks 3 m without the bend is named, even if it stays
    // below 4.5 m by the other measure.
    const auto lacksRoom = [&](const TrafficNode* arm) {
        return segment.RoomThatLacksAt(*arm, /*inBend=*/false) > Most || segment.RoomThatLacksAt(*arm) > MostInBend;
    };
    if (arms.size() < 3 || std::ranges::none_of(arms, lacksRoom)) return;
    const Vec3 place = segment.Owner().Position();
    Log::Warning(
        "{} is too small for its lanes at {:.0f}, {:.0f}, and cars get stuck there. Pick it, and \"Make room for lanes\".",
        PathInScene(segment), place.x, place.z);
}

// People wait on top of each other in the corner between its arms, and the ways of its streets run side by side.
static void WarnOfSharpCorner(const RoadSegmentCreator& segment) {
    constexpr float Least = 15;  // degrees
    const std::vector<TrafficNode*> arms = segment.Arms();
    if (arms.size() < 3) return;
    float degrees = 180;
    for (size_t i = 1; i < arms.size(); ++i) {
        for (size_t j = 0; j < i; ++j) {
            // Each pair of arms is compared once, and the smallest angle is kept. Rounding can
            // push the cosine of two equal directions just beyond 1, for which acos gives NaN,
            // hence the clamp. A cosine of 0.97 gives about 14 degrees and a warning, 0.96 gives
            // about 16 and none.
            const float cosine = Dot(arms[i]->Owner().Forward(), arms[j]->Owner().Forward());
            degrees = std::min(degrees, std::acos(std::clamp(cosine, -1.0f, 1.0f)) * RadiansToDegrees);
        }
    }
    if (degrees >= Least) return;
    const Vec3 place = segment.Owner().Position();
    Log::Warning(
        "Two streets meet at only {:.0f} degrees at {:.0f}, {:.0f}, and cars touch or get stuck there. Lead one of them there "
        "more steeply.",
        degrees, place.x, place.z);
}

// Named once for a segment, whose crosswalks are usually alike.
static void WarnOfPeopleOnLanes(const RoadSegmentCreator& segment) {
    // An arm without a crosswalk, or whose crosswalk has no pedestrianNode1, is passed over. An
    // offset of exactly 0 is not named.
    const auto endsOnLanes = [](const TrafficNode* arm) {
        const TrafficNodeCrosswalk* crosswalk = arm->trafficNodeCrosswalk.Get();
        return crosswalk && crosswalk->pedestrianNode1 && crosswalk->crossWalkOffset.x < 0;
    };
    const std::vector<TrafficNode*> arms = segment.Arms();
    const auto found = std::ranges::find_if(arms, endsOnLanes);
    if (found == arms.end()) return;
    const Vec3 place = (*found)->Owner().Position();
    Log::Warning(
        "A crosswalk of {} ends on the lanes at {:.0f}, {:.0f}, where people and cars get stuck. The first number of its \"Custom "
        "cross walk offset\" has to be 0 or more.",
        PathInScene(segment), place.x, place.z);
}

// Unlike in the other checks, each arm at fault gets its own line, since the type is set node by
// node.
static void WarnOfPausesInJunction(const RoadSegmentCreator& junction) {
    const std::vector<TrafficNode*> arms = junction.Arms();
    if (arms.size() < 3) return;
    for (const TrafficNode* arm : arms) {
        if (arm->trafficNodeType != TrafficNodeType::Idle) continue;
        const Vec3 place = arm->Owner().Position();
        Log::Warning("Cars that leave the junction pause at {} at {:.0f}, {:.0f}, and others touch them. Choose \"Default\"{}.",
                     PathInScene(*arm), place.x, place.z,
                     DrawnEnd::Of(NeighbourOf(*arm)) ? " there, and \"Idle\" for the end of the street behind it" : "");
    }
}

void WarnOfJunction(const RoadSegmentCreator& segment) {
    WarnOfNarrowLanes(segment);
    WarnOfSmallJunction(segment);
    WarnOfSharpCorner(segment);
    WarnOfPausesInJunction(segment);
    WarnOfPeopleOnLanes(segment);
}

// Who comes from a street of several lanes may get onto the inner lane of a ring, and finds no room to leave that.
static bool FillsInnerLane(const RoadSegmentCreator& junction, const RoundaboutRing& ring) {
    return ring.Entry->laneCount > 1 && std::ranges::any_of(junction.Arms(), [&](const TrafficNode* arm) {
               // A two-way arm leads into the ring, and a one-way arm does so unless it is the end
               // of its one-way street. Entry and Exit are left out, or a ring of two lanes would
               // count as feeding itself.
               const bool leadsIn = !arm->isOneWay || !arm->isEndOfOneWay;
               return arm != ring.Entry && arm != ring.Exit && arm->laneCount > 1 && leadsIn;
           });
}

void WarnOfFullRoundabouts(const RoadParent& roads) {
    std::unordered_set<const RoadSegmentCreator*> named;
    for (const auto* junction : roads.Owner().GetAllInChildren<RoadSegmentCreator>()) {
        // A ring is not remembered if this junction does no harm, since a wide street may join it
        // farther on. With such a street only at the second of three junctions, the first passes,
        // the second is named, and the third is skipped without a search.
        const auto ring = junction->isOnRoundabout && !named.contains(junction) ? FindRoundabout(*junction) : std::nullopt;
        if (!ring || !FillsInnerLane(*junction, *ring)) continue;
        named.insert(ring->Junctions.begin(), ring->Junctions.end());
        const Vec3 place = junction->Owner().Position();
        Log::Warning(
            "{} lies on a roundabout that fills up: nobody leaves its inner lane at {:.0f}, {:.0f}, and cars get stuck. Draw the "
            "ring with one lane.",
            PathInScene(*junction), place.x, place.z);
    }
}

}  // namespace city
