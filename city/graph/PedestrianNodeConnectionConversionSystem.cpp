#include "city/core/BakerExtension.h"
#include "city/core/HashMapHelper.h"
#include "city/graph/BakingRecords.h"
#include "city/graph/Components.h"
#include "city/graph/Configs.h"
#include "engine/baking/Baking.h"
#include "engine/entities/System.h"

#include <unordered_set>

namespace city {

struct TrafficSectionConversionSystem;

// A reference from one section into another does not hold. So both ends of such a walkway get a key, by which RoadLinks joins
// them whenever both are loaded. It runs after all that adds pedestrian nodes or connections.
struct PedestrianNodeConnectionConversionSystem : System {
    Query<const PedestrianNodeBakingData, const NodeConnectionDataElement, const SceneSection> nodes_{Required};
    Setting<RoadStreamingConfigReference> config_;
    std::unordered_set<int> keys_;

    void OnCreate() override { RequireSingleton<RoadSceneData>(); }
    void OnUpdate() override {
        if (config_->KeepsAll()) return;
        keys_.clear();
        for (const Entity node : nodes_.Snapshot()) LinkByKeys(node);
    }

    void LinkByKeys(Entity node) {
        std::vector<Entity> others;
        for (const NodeConnectionDataElement& connection : Entities().TryGet<NodeConnectionDataElement>(node))
            others.push_back(BakerExtension::GetEntity(Entities(), connection.ConnectedEntity));
        const auto isElsewhere = [&](Entity other) {
            return Entities().Has<PedestrianNodeBakingData>(other) && SectionOf(other) != SectionOf(node);
        };
        if (std::ranges::none_of(others, isElsewhere)) return;

        KeyOf(node);
        Entities().Add(node, ComponentSet::Of<NodeSectionConnectionDataElement>());
        for (const Entity other : others) {
            const int key = isElsewhere(other) ? KeyOf(other) : -1;
            Entities().Buffer<NodeSectionConnectionDataElement>(node).Add({.ConnectedHash = key});
        }
    }

    int SectionOf(Entity node) {
        const SceneSection* section = Entities().TryGet<SceneSection>(node);
        return section ? section->Section : 0;
    }

    // The key of the node's cell in the world, or the next free one when another node has that. The first call makes the node
    // known to its segment: the far end of a one-way walkway needs a key, too.
    int KeyOf(Entity node) {
        if (const auto* known = Entities().TryGet<PedestrianSectionData>(node)) return known->NodeHash;
        const PedestrianNodeBakingData data = Entities().Get<PedestrianNodeBakingData>(node);
        int key = HashMapHelper::GetHashMapPosition(data.Position, config_->NodeCellSize);
        while (key == -1 || !keys_.insert(key).second) key = static_cast<int>(static_cast<uint32_t>(key) + 1);
        Entities().Add(node, PedestrianSectionData{.NodeHash = key});
        if (Entities().Has<SegmentPedestrianNodeData>(data.CrossroadEntity))
            Entities().Buffer<SegmentPedestrianNodeData>(data.CrossroadEntity).Add({.Entity = node});
        return key;
    }
};
SYSTEM(PedestrianNodeConnectionConversionSystem).In<BakingGroup>().After<TrafficSectionConversionSystem>().Last().WithWorld();

}  // namespace city
