#include "city/road/Roundabouts.h"

#include "city/road/PedestrianNode.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "engine/scene/SceneObject.h"

#include <unordered_set>

namespace city {

// The shoelace formula.
RingSize SizeOfRing(std::span<const Vec3> line) {
    RingSize size;
    for (size_t i = 0; i < line.size(); ++i) {
        const Vec3 &from = line[i], &to = line[(i + 1) % line.size()];
        size.Area += (from.x * to.z - to.x * from.z) / 2;
        size.Length += Distance(from, to);
    }
    return size;
}

// The area of a ring as a share of that of a circle of the same length: 0.79 for a square, 0.84 for an oval twice as long as
// wide, 0.95 for an octagon.
static float Roundness(std::span<const Vec3> line) {
    const auto [length, area] = SizeOfRing(line);
    return 4 * Pi * std::abs(area) / (length * length);
}

// Follows one-way streets from one arm of a junction until they come back to it. A street round a block of houses turns at its
// junctions and is no ring, unless it is round.
class RingSearch {
public:
    explicit RingSearch(const RoadSegmentCreator& junction) : junction_(junction) {}

    std::optional<RoundaboutRing> From(TrafficNode& exit) {
        exit_ = &exit;
        if (!Returns(exit, /*length=*/0, /*turns=*/false)) return std::nullopt;
        RoundaboutRing ring{entry_, exit_, Line(), {}};
        for (const Path* lane : lanes_) ring.Junctions.push_back(lane->Owner().GetInParents<RoadSegmentCreator>());
        return ring;
    }

private:
    bool Returns(const TrafficNode& from, float length, bool turns) {
        constexpr size_t MostLanes = 100;
        constexpr float LeastRoundness = 0.82f;
        constexpr float SharpestTurn = -0.34f;  // the cosine between both arms: 70 degrees
        const Path* street = from.GetAnyPath(/*external=*/true);
        TrafficNode* entry = street ? street->connectedTrafficNode.Get() : nullptr;
        const auto* segment = entry && entry->isOneWay ? entry->Owner().GetInParents<RoadSegmentCreator>() : nullptr;
        if (!segment || lanes_.size() > MostLanes) return false;
        const bool isBack = segment == &junction_;
        const std::vector<TrafficNode*> arms = segment->Arms();
        for (const TrafficNode* exit : arms) {
            const bool leadsOn = exit->isOneWay && exit->isEndOfOneWay && (!isBack || exit == exit_);
            const Path* lane = leadsOn ? TrafficNodeExtension::GetOutermostPathTo(*entry, *exit) : nullptr;
            const float way = lane ? length + street->GetPathLength() + lane->GetPathLength() : LongestRoundabout;
            if (way >= LongestRoundabout) continue;
            const bool isSharp = Dot(exit->Owner().Forward(), entry->Owner().Forward()) > SharpestTurn;
            const bool hasTurned = turns || (arms.size() > 2 && isSharp);
            lanes_.insert(lanes_.end(), {street, lane});
            if (isBack) entry_ = entry;
            if (isBack ? !hasTurned || Roundness(Line()) > LeastRoundness : Returns(*exit, way, hasTurned)) return true;
            lanes_.resize(lanes_.size() - 2);
        }
        return false;
    }

    std::vector<Vec3> Line() const {
        std::vector<Vec3> line;
        for (const Path* lane : lanes_) std::ranges::copy(lane->WaypointPositions(), std::back_inserter(line));
        return line;
    }

    const RoadSegmentCreator& junction_;
    TrafficNode *entry_ = nullptr, *exit_ = nullptr;
    std::vector<const Path*> lanes_;
};

std::optional<RoundaboutRing> FindRoundabout(const RoadSegmentCreator& junction) {
    const std::vector<TrafficNode*> arms = junction.Arms();
    for (TrafficNode* arm : arms) {
        const bool mayBe = arms.size() > 2 && arm->isOneWay && arm->isEndOfOneWay;
        const auto ring = mayBe ? RingSearch(junction).From(*arm) : std::nullopt;
        if (ring) return ring;
    }
    return std::nullopt;
}

// Where a ring is small, its way over a junction counts as a turn, like those of its side street.
static void GoFirst(const RoadSegmentCreator& junction, const RoundaboutRing& ring) {
    TrafficNodeExtension::IteratePaths(*ring.Entry, /*external=*/false, [&](Path& path) {
        if (path.connectedTrafficNode == ring.Exit) path.priority = std::max(path.priority, junction.straightRoadPriority);
    });
}

void UpdateRoundabouts(const RoadParent& roads) {
    for (auto* junction : roads.Owner().GetAllInChildren<RoadSegmentCreator>()) {
        const std::optional<RoundaboutRing> ring = FindRoundabout(*junction);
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

std::vector<std::vector<Vec3>> FindRoundabouts(std::span<SceneObject* const> roots) {
    std::vector<std::vector<Vec3>> lines;
    for (const SceneObject* root : roots) {
        for (const auto* junction : root->GetAllInChildren<RoadSegmentCreator>()) {
            std::optional<RoundaboutRing> ring = junction->isOnRoundabout ? FindRoundabout(*junction) : std::nullopt;
            if (ring) lines.push_back(std::move(ring->Line));
        }
    }
    return lines;
}

// Over a crosswalk or through a door.
static bool LeadsAway(const PedestrianNode& node) {
    const TrafficNodeCrosswalk* crosswalk = node.GetCrosswalk();
    return node.pedestrianNodeType == PedestrianNodeType::House ||
           (crosswalk && crosswalk->NodesEnabled() && crosswalk->pedestrianNode1->ConnectedTo(*crosswalk->pedestrianNode2));
}

// All places that one can walk to, or none where there is a way out.
static std::vector<PedestrianNode*> FindIsland(PedestrianNode& start) {
    std::vector<PedestrianNode*> places{&start};
    std::unordered_set<const PedestrianNode*> known{&start};
    for (size_t i = 0; i < places.size(); ++i) {
        const float way = Distance(places[i]->Owner().Position(), start.Owner().Position());
        if (LeadsAway(*places[i]) || way > LongestRoundabout / 2) return {};
        places[i]->IterateConnectedNodes([&](PedestrianNode& next) {
            if (known.insert(&next).second) places.push_back(&next);
        });
    }
    return places;
}

void EmptyIslands(const RoadParent& roads) {
    for (auto* junction : roads.Owner().GetAllInChildren<RoadSegmentCreator>()) {
        for (const TrafficNode* arm : junction->isOnRoundabout ? junction->Arms() : std::vector<TrafficNode*>()) {
            for (const int side : {1, 2}) {
                PedestrianNode* shore = SegmentCrosswalks::CrosswalkEnd(arm, side);
                if (!shore || shore->chanceToSpawn == 0) continue;
                for (PedestrianNode* place : FindIsland(*shore)) place->chanceToSpawn = 0;
            }
        }
    }
}

}  // namespace city
