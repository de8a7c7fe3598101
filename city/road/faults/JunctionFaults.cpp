#include "city/road/faults/Faults.h"

#include "city/road/Bus.h"
#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/PathLines.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/Roundabouts.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

#include <unordered_set>

namespace city {

static void WarnOfNarrowLanes(const RoadSegmentCreator& segment) {
    const std::vector<TrafficNode*> arms = segment.Arms();
    const auto narrow = std::ranges::find_if(arms, [](const TrafficNode* arm) { return arm->laneWidth < BusWidth; });
    if (narrow == arms.end()) return;
    Log::Warning("{} has lanes of {:.1f} m, in which cars touch. Give them {} m or more.", PathInScene(**narrow),
                 (*narrow)->laneWidth, BusWidth);
}

// Its crosswalks and turning lanes lie upon each other.
static bool WarnOfSmallJunction(const RoadSegmentCreator& segment) {
    constexpr float Most = 2, MostInBend = 4.5f;  // metres; in a bend, crosswalks keep clear of the lanes up to there
    const std::vector<TrafficNode*> arms = segment.Arms();
    const auto lacksRoom = [&](const TrafficNode* arm) {
        return segment.RoomThatLacksAt(*arm, /*inBend=*/false) > Most || segment.RoomThatLacksAt(*arm) > MostInBend;
    };
    if (arms.size() < 3 || std::ranges::none_of(arms, lacksRoom)) return false;
    const Vec3 place = segment.Owner().Position();
    Log::Warning(
        "{} is too small for its lanes at {:.0f}, {:.0f}, and cars get stuck there. Pick it, and \"Make room for lanes\".",
        PathInScene(segment), place.x, place.z);
    return true;
}

// People wait on top of each other in the corner between its arms, and the ways of its streets run side by side.
static void WarnOfSharpCorner(const RoadSegmentCreator& segment) {
    constexpr float Least = 15;  // degrees
    const std::vector<TrafficNode*> arms = segment.Arms();
    if (arms.size() < 3) return;
    float degrees = 180;
    for (size_t i = 1; i < arms.size(); ++i) {
        for (size_t j = 0; j < i; ++j) {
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

// An end that was dragged into a corner leaves its lanes no room to turn. Drawn streets have a rule of their own, and of
// junctions it was said already that they are too small.
static void WarnOfTightCorner(const RoadSegmentCreator& corner) {
    constexpr float LeastRadius = 3.5f;  // metres, of a lane
    const std::vector<TrafficNode*> arms = corner.Arms();
    if (arms.size() != 2 || corner.drawnStreet.CustomPath() || corner.HasParkingPlaces()) return;
    const Path* sharp = nullptr;
    const auto look = [&](const Path& lane) {
        if (HasKink(lane) || TightestRadius(lane.WaypointPositions()) < LeastRadius) sharp = &lane;
    };
    for (const TrafficNode* arm : arms) TrafficNodeExtension::IteratePaths(*arm, /*external=*/false, look);
    if (!sharp) return;
    const Vec3 place = sharp->GetMiddlePosition();
    Log::Warning("{} turns too sharply at {:.0f}, {:.0f}, and cars touch there. Pick it, and \"Make room for lanes\".",
                 PathInScene(corner), place.x, place.z);
}

// Named once for a segment, whose crosswalks are usually alike.
static void WarnOfPeopleOnLanes(const RoadSegmentCreator& segment) {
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

// A street that folds before the next segment may lie over the crosswalks of its junction, which are as they should be.
static const char* AdviceOnLaneOverCrosswalk(const RoadSegmentCreator& junction, const PathLine& lane) {
    if (lane.Source->IsExternal()) return "Drag the junction farther away from where that lane leads.";
    return junction.IsCustom(/*includeStraight=*/false) ? "Pick the junction, and \"Make paths anew\"."
                                                        : "Pick the junction, and \"Recalculate\".";
}

// In earlier versions of the editing view, a crosswalk beside a close arm ended on the lanes of that.
static void WarnOfPeopleOnNextArm(const RoadSegmentCreator& junction) {
    constexpr float Nearest = 1.5f;  // metres from the middle of a lane
    const std::vector<TrafficNode*> arms = junction.Arms();
    const auto* segment = junction.Owner().Get<RoadSegment>();
    if (arms.size() < 3 || !segment) return;
    const std::vector<PathLine> lanes = PathLinesOf(*segment);
    for (const TrafficNode* arm : arms) {
        const TrafficNodeCrosswalk* crosswalk = arm->trafficNodeCrosswalk.Get();
        if (!crosswalk || !crosswalk->NodesEnabled()) continue;
        for (const auto& end : {crosswalk->pedestrianNode1, crosswalk->pedestrianNode2}) {
            const Vec3 place = end->Owner().Position();
            const auto isHere = [&](const PathLine& lane) {
                return lane.IsNear(place, Nearest) && PathHelper::DistanceTo(lane.Points, place) < Nearest;
            };
            const auto lane = std::ranges::find_if(lanes, isHere);
            if (lane == lanes.end()) continue;
            Log::Warning("People who want to cross at {} wait in a lane at {:.0f}, {:.0f}, and cars get stuck there. {}",
                         PathInScene(*arm), place.x, place.z, AdviceOnLaneOverCrosswalk(junction, *lane));
            return;
        }
    }
}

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
    const bool isSmall = WarnOfSmallJunction(segment);
    WarnOfSharpCorner(segment);
    WarnOfTightCorner(segment);
    WarnOfPausesInJunction(segment);
    WarnOfPeopleOnLanes(segment);
    if (!isSmall) WarnOfPeopleOnNextArm(segment);  // with more room, they wait beside its lanes
}

// Who comes from a street of several lanes may get onto the inner lane of a ring, and finds no room to leave that.
static bool FillsInnerLane(const RoadSegmentCreator& junction, const RoundaboutRing& ring) {
    return ring.Entry->laneCount > 1 && std::ranges::any_of(junction.Arms(), [&](const TrafficNode* arm) {
               const bool leadsIn = !arm->isOneWay || !arm->isEndOfOneWay;
               return arm != ring.Entry && arm != ring.Exit && arm->laneCount > 1 && leadsIn;
           });
}

void WarnOfFullRoundabouts(const RoadParent& roads) {
    std::unordered_set<const RoadSegmentCreator*> named;
    for (const auto* junction : roads.Owner().GetAllInChildren<RoadSegmentCreator>()) {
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
