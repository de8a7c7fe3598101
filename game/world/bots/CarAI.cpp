/*
 * Registers the component and describes its waypoint under the name "currentWaypoint".
 */
#include "game/world/bots/CarAI.h"

#include "engine/scene/Describe.h"

namespace game {

COMPONENT(CarAI) { field("currentWaypoint", &CarAI::currentWaypoint); }

}  // namespace game
