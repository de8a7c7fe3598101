#include "city/core/BakerExtension.h"
#include "city/graph/BakingRecords.h"
#include "city/graph/Components.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficNode.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

namespace city {

BAKER(TrafficLightCrossroad) {
    CrossroadBakingData data;
    data.Position = authoring.Owner().Position();
    if (authoring.trafficNodes.empty()) {
        Log::Information(
            "TrafficLightCrossroadBaker. Crossroad {0} doesn't have any traffic node. Make sure they are assigned to "
            "TrafficLightCrossroad",
            PathInScene(authoring));
    }
    for (const Ref<TrafficNode>& node : authoring.trafficNodes) {
        if (!node) {
            Log::Information("{0}. Traffic node is null.", PathInScene(authoring));
            continue;
        }
        data.TrafficNodeScopes.push_back(baker.Of(node, Place::None));
        data.HasInnerSubNodes |= HasAny(node->subNodeType, TrafficNodeSubNodeType::Inner);
    }
    if (authoring.HasLights() && authoring.HasNullTrafficLightHandler())
        Log::Information("Crossroad '{0}' has null TrafficLightHandler.", PathInScene(authoring));
    const Entity crossroad = BakerExtension::CreateAdditionalEntityWithBakerRef(baker, Place::None);
    baker.Add(crossroad, ComponentSet::Of<SegmentInitTag, SegmentTrafficNodeData, SegmentPedestrianNodeData>());
    baker.Add(crossroad, data);
}

}  // namespace city
