#include "city/graph/TrafficNodes.h"

#include "city/core/CullComponents.h"
#include "city/graph/BakingRecords.h"
#include "city/road/TrafficNode.h"
#include "engine/baking/Baker.h"
#include "engine/base/Log.h"
#include "engine/entities/Transforms.h"

namespace city {

Entity TrafficNodes::Create(EntityManager& entities, const Vec3& position, const Quat& rotation,
                            const TrafficNodeSettingsComponent& settings) {
    // All at once: a city has a hundred thousand of them.
    static const ComponentSet components = [] {
        ComponentSet set = CullComponentsExtension::GetComponentSet();
        const ComponentSet own = ComponentSet::Of<TrafficNodeComponent, TrafficNodeSettingsComponent,
                                                  TrafficNodeCapacityComponent, TrafficNodeAvailableTag, PathConnectionElement,
                                                  TrafficNodeCrossroadRef, LocalTransform, LocalToWorld>();
        for (const ComponentType* type : own.Types()) set.Add(*type);
        return set;
    }();
    const Entity node = entities.Create(components);
    if (settings.TrafficNodeType != TrafficNodeType::Default) entities.Add<TrafficNodeAvailableComponent>(node);
    entities.Set(node, settings);
    entities.Set(node, LocalTransform{.Position = position, .Rotation = rotation});
    entities.Set(node, LocalToWorld{.Position = position, .Rotation = rotation});
    return node;
}

void TrafficNodes::Watch(Baker& baker, const TrafficNode& node, Lane lane) {
    if (lane.Index < 0 || lane.Index >= node.GetLaneCount(lane.IsExternal)) {
        Log::Error("Traffic node '{}' of '{}' has no {} lane {} that could be watched", node.Name(), node.CrossroadName(),
                   lane.IsExternal ? "external" : "own", lane.Index);
        return;
    }
    const Entity scope = baker.Of(&node, Place::None);
    if (!scope) return;
    if (!baker.Entities().Has<WatchedLanesBakingData>(scope)) baker.Add<WatchedLanesBakingData>(scope);
    auto& watched = baker.Entities().Edit<WatchedLanesBakingData>(scope);
    (lane.IsExternal ? watched.LeftLanes : watched.RightLanes).push_back(lane.Index);
}

}  // namespace city
