#include "city/core/BakerExtension.h"
#include "city/graph/BakingRecords.h"
#include "city/graph/Components.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficNode.h"
#include "city/road/UniqueIdUtils.h"
#include "engine/base/Log.h"

namespace city {

BAKER(TrafficLightCrossroad) {
    const std::string& hint = TrafficObjectFinderMessage::GetMessage();
    CrossroadBakingData data;
    data.Position = authoring.Owner().Position();
    if (authoring.trafficNodes.empty())
        Log::Information(
            "TrafficLightCrossroadBaker. Crossroad InstanceId {0} doesn't have any traffic node. Make sure they are assigned to "
            "TrafficLightCrossroad{1}",
            authoring.InstanceId(), hint);
    for (const Ref<TrafficNode>& node : authoring.trafficNodes) {
        if (!node) {
            Log::Information(
                "{0} InstanceId {1}. Traffic node is null. Select this segment to automatically clean up null nodes. {2}",
                authoring.Name(), authoring.InstanceId(), hint);
            continue;
        }
        data.TrafficNodeScopes.push_back(baker.Of(node, Place::None));
        data.HasInnerSubNodes |= HasAny(node->subNodeType, TrafficNodeSubNodeType::Inner);
    }
    if (authoring.HasLights() && authoring.HasNullTrafficLightHandler())
        Log::Information("Crossroad '{0}' InstanceID {1} has null TrafficLightHandler.{2}", authoring.Name(),
                         authoring.InstanceId(), hint);
    const Entity crossroad = BakerExtension::CreateAdditionalEntityWithBakerRef(baker, Place::None);
    baker.Add(crossroad, ComponentSet::Of<SegmentInitTag, SegmentTrafficNodeData, SegmentPedestrianNodeData>());
    baker.Add(crossroad, data);
}

}  // namespace city
