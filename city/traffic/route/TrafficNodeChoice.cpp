#include "city/traffic/route/TrafficNodeChoice.h"

#include "city/transport/Components.h"
#include "engine/base/Random.h"

namespace city {
namespace {

constexpr int MaxSearchAttemptCount = 17;
constexpr uint32_t SeedStep = 1337;

// What a car does about a street that leads to an area, such as a car park, whose queue is full.
enum class FullQueue : int { Avoid, Join };

bool IsOpen(const EntityManager& entities, const PathGraph& graph, const PathConnectionElement& exit,
            const NodeChooser& chooser, FullQueue queue) {
    const auto* capacity = entities.TryGet<const TrafficNodeCapacityComponent>(exit.ConnectedNodeEntity);
    const auto* settings = entities.TryGet<const TrafficNodeSettingsComponent>(exit.ConnectedNodeEntity);
    if (!capacity || !settings) return false;
    const bool isLocked = entities.Has<TrafficAreaLockedLane>(exit.ConnectedNodeEntity);
    const bool isFull = isLocked ? queue == FullQueue::Avoid : !capacity->HasSlots();
    // A stop lies on the lane. Cars do not want its place, and queue behind the bus that has it.
    if (isFull && settings->TrafficNodeType != TrafficNodeType::TrafficPublicStop) return false;
    if (settings->TrafficNodeType == TrafficNodeType::Parking) {
        const auto* available = entities.TryGet<const TrafficNodeAvailableComponent>(exit.ConnectedNodeEntity);
        if (!chooser.MayPark || !available || !available->IsAvailable) return false;
    }
    return graph.GetPathData(exit.GlobalPathIndex).IsAvailable(chooser.Group) && !IsCutOff(entities, graph, exit);
}

}  // namespace

bool IsCutOff(const EntityManager& entities, const PathGraph& graph, const PathConnectionElement& exit) {
    if (!graph.GetPathData(exit.GlobalPathIndex).HasOption(PathOptions::EnterOfCrossroad)) return false;
    const auto* end = entities.TryGet<TrafficNodeSettingsComponent>(exit.ConnectedNodeEntity);
    const auto streets = entities.TryGet<PathConnectionElement>(exit.ConnectedNodeEntity);
    return end && end->TrafficNodeType != TrafficNodeType::DestroyVehicle &&
           std::ranges::none_of(streets, [](auto& street) { return bool(street.ConnectedNodeEntity); });
}

const PathConnectionElement* ChooseNextNode(const EntityManager& entities, const PathGraph& graph, Entity node,
                                            const NodeChooser& chooser,
                                            const std::function<bool(const PathConnectionElement&)>& admits) {
    struct Candidate {
        const PathConnectionElement* Exit;
        float UpTo;  // the sum of the weights, this one's included
    };
    static thread_local std::vector<Candidate> candidates;
    candidates.clear();
    float sum = 0;
    // Most cars only drive through there. A car without another way would stand at a green light, with a queue behind it.
    for (const FullQueue queue : {FullQueue::Avoid, FullQueue::Join}) {
        if (!candidates.empty()) break;
        for (const PathConnectionElement& exit : entities.TryGet<PathConnectionElement>(node)) {
            if (!IsOpen(entities, graph, exit, chooser, queue) || (admits && !admits(exit))) continue;
            // Cars that drive round and round fill a loop until nobody gets out.
            const bool leadsRound = graph.GetPathData(exit.GlobalPathIndex).HasOption(PathOptions::BackIntoLoop);
            sum += leadsRound ? 0 : entities.Get<TrafficNodeSettingsComponent>(exit.ConnectedNodeEntity).Weight;
            candidates.push_back({&exit, sum});
        }
    }
    if (candidates.empty()) return nullptr;
    if (sum <= 0) {  // a weight of 0 keeps cars out only where they have a choice
        for (Candidate& candidate : candidates) candidate.UpTo = ++sum;
    }

    const uint32_t seed = GetSeed(chooser.Time, chooser.EntityIndex);
    for (uint32_t attempt = 0; attempt < MaxSearchAttemptCount; ++attempt) {
        RandomGenerator random(seed + SeedStep * attempt);
        random.NextUInt();
        const float drawn = random.NextFloat() * sum;
        if (drawn > 0) return std::ranges::lower_bound(candidates, drawn, {}, &Candidate::UpTo)->Exit;
    }
    return nullptr;
}

}  // namespace city
