#pragma once

#include "city/graph/Components.h"
#include "city/graph/Configs.h"

namespace engine {
class CommandBuffer;
class EntityManager;
}  // namespace engine

// Places at traffic nodes: parking, stops and the like hold one car each. A changed record is written back to its node.
namespace city::TrafficNodeCapacityUtils {

inline bool AlreadyLinked(const TrafficNodeCapacityComponent& node, Entity car) { return node.CarEntity == car; }
inline bool CanLinkNode(const TrafficNodeCapacityComponent& node, Entity car) {
    return (node.Capacity > 0 && !node.HasCar()) || AlreadyLinked(node, car);
}
// Gives whether the car holds the place now.
bool LinkNode(TrafficNodeCapacityComponent& node, Entity car);
// Gives whether there was a car to release.
bool UnlinkNode(TrafficNodeCapacityComponent& node);
// The same for a parked car, which will want somebody to drive it away.
bool UnlinkNodeAndReqDriver(TrafficNodeCapacityComponent& node, CommandBuffer& commands);

// A car has arrived at a node. Gives whether it holds a place there now; false at nodes that have none to hold.
bool TryToLinkNode(EntityManager& entities, CommandBuffer& commands, const TrafficRoadConfig& config, Entity car, Entity node);

}  // namespace city::TrafficNodeCapacityUtils
