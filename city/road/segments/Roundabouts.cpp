#include "city/road/Roundabouts.h"

#include "city/road/NeighbourStreets.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/scene/SceneObject.h"

namespace city {

// Where the ring comes to a junction, and where it goes on.
struct RingArms {
    TrafficNode *Entry, *Exit;
};

// Where the one-way street that comes in at a node goes on: straight ahead, or nearly so. Round a block of houses, it turns.
static TrafficNode* WayOn(const RoadSegmentCreator& segment, const TrafficNode& entry) {
    constexpr float SharpestTurn = -0.34f;  // the cosine between both arms: 70 degrees
    std::vector<TrafficNode*> exits = segment.Arms();
    std::erase_if(exits, [&](const TrafficNode* arm) { return !arm->isOneWay || !arm->isEndOfOneWay; });
    const auto turn = [&](const TrafficNode* arm) { return Dot(arm->Owner().Forward(), entry.Owner().Forward()); };
    std::erase_if(exits, [&](const TrafficNode* arm) { return segment.Arms().size() > 2 && turn(arm) > SharpestTurn; });
    return exits.empty() ? nullptr : std::ranges::min(exits, {}, turn);
}

// Follows a one-way street until it comes back to the junction.
static std::optional<RingArms> FollowRing(const RoadSegmentCreator& junction, TrafficNode& exit) {
    constexpr float Longest = 400;  // metres round it
    constexpr int MostSegments = 50;
    float length = 0;
    const TrafficNode* from = &exit;
    for (int i = 0; i < MostSegments; ++i) {
        TrafficNode* entry = EndOfStreet(*from);
        const auto* segment = entry && entry->isOneWay ? entry->Owner().GetInParents<RoadSegmentCreator>() : nullptr;
        if (!segment) return std::nullopt;
        length += from->GetAnyPath(/*external=*/true)->GetPathLength();
        from = WayOn(*segment, *entry);
        const Path* lane = from ? TrafficNodeExtension::GetOutermostPathTo(*entry, *from) : nullptr;
        if (!lane || (length += lane->GetPathLength()) > Longest) return std::nullopt;
        if (segment == &junction) return from == &exit ? std::optional(RingArms{entry, &exit}) : std::nullopt;
    }
    return std::nullopt;
}

static std::optional<RingArms> FindRing(const RoadSegmentCreator& junction) {
    const std::vector<TrafficNode*> arms = junction.Arms();
    for (TrafficNode* arm : arms) {
        const auto ring = arms.size() > 2 && arm->isOneWay && arm->isEndOfOneWay ? FollowRing(junction, *arm) : std::nullopt;
        if (ring) return ring;
    }
    return std::nullopt;
}

// Where a ring is small, its way over a junction counts as a turn, like those of its side street.
static void GoFirst(const RoadSegmentCreator& junction, const RingArms& ring) {
    TrafficNodeExtension::IteratePaths(*ring.Entry, /*external=*/false, [&](Path& path) {
        if (path.connectedTrafficNode == ring.Exit) path.priority = std::max(path.priority, junction.straightRoadPriority);
    });
}

void UpdateRoundabouts(const RoadParent& roads) {
    for (auto* junction : roads.Owner().GetAllInChildren<RoadSegmentCreator>()) {
        const std::optional<RingArms> ring = FindRing(*junction);
        if (ring) GoFirst(*junction, *ring);
        if (std::exchange(junction->isOnRoundabout, ring.has_value()) == ring.has_value()) continue;
        if (TrafficLightCrossroad* crossroad = junction->FindCrossroad()) crossroad->hasLights = !ring;
        SegmentCrosswalks& crosswalks = junction->crosswalks;
        crosswalks.customCrossWalk = ring.has_value();
        crosswalks.SetCrosswalkEnabledState(-1, true);
        if (ring) {
            for (const TrafficNode* arm : {ring->Entry, ring->Exit})
                crosswalks.SetCrosswalkEnabledState(arm->tempCreatorLocalIndex, false);
        }
        for (TrafficNode* arm : junction->Arms()) crosswalks.InitializeTrafficNodeCrosswalk(*arm);
        crosswalks.UpdateCrosswalk();
        junction->lights.TryToAddLights();
    }
}

}  // namespace city
