#include "city/graph/TrafficNodeCapacityUtils.h"

#include "engine/entities/CommandBuffer.h"
#include "engine/entities/EntityManager.h"

namespace city::TrafficNodeCapacityUtils {

bool LinkNode(TrafficNodeCapacityComponent& node, Entity car) {
    if (AlreadyLinked(node, car)) return true;
    if (node.Capacity < 1) return false;
    --node.Capacity;
    node.CarEntity = car;
    return true;
}

bool UnlinkNode(TrafficNodeCapacityComponent& node) {
    if (!node.HasCar()) return false;
    if (node.Capacity >= 0) ++node.Capacity;
    node.CarEntity = {};
    return true;
}

bool UnlinkNodeAndReqDriver(TrafficNodeCapacityComponent& node, CommandBuffer& commands) {
    if (node.HasCar()) commands.Add<ParkingDriverRequestTag>(node.CarEntity);
    return UnlinkNode(node);
}

bool TryToLinkNode(EntityManager& entities, CommandBuffer& commands, const TrafficRoadConfig& config, Entity car, Entity node) {
    if (!(entities.Get<TrafficNodeSettingsComponent>(node).TrafficNodeTypeFlag() & config.LinkedNodeFlags)) return false;
    if (AlreadyLinked(entities.Get<TrafficNodeCapacityComponent>(node), car)) return true;
    if (!LinkNode(entities.Edit<TrafficNodeCapacityComponent>(node), car)) return false;
    commands.Add(car, TrafficNodeLinkedComponent{.LinkedPlace = node});
    return true;
}

}  // namespace city::TrafficNodeCapacityUtils
