/*
 * Describes the settings of a waypoint, gives spawn nodes their id and copies settings between
 * waypoints.
 */
#include "city/road/PathNode.h"

#include "city/road/UniqueIdUtils.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PathNode) {
    field("speedLimit", &PathNode::speedLimit).Range(0, 500).Unit("km/h");
    field("backwardDirection", &PathNode::backwardDirection);
    field("customGroup", &PathNode::customGroup);
    field("trafficGroupMask", &PathNode::trafficGroupMask).ShowIf("customGroup");
    field("spawnNode", &PathNode::spawnNode);
    field("uniqueId", &PathNode::uniqueId).Hidden();
}

// An id of 0 means none yet; a present one stays, so baking again doesn't change it.
void PathNode::GenerateId() {
    if (spawnNode && uniqueId == 0) uniqueId = UniqueIdUtils::GetUniqueID(*this, Owner().Position());
}

// The id is left out, or two waypoints would share it.
void PathNode::Copy(const PathNode& source) {
    speedLimit = source.speedLimit;
    backwardDirection = source.backwardDirection;
    trafficGroupMask = source.trafficGroupMask;
    spawnNode = source.spawnNode;
}

}  // namespace city
