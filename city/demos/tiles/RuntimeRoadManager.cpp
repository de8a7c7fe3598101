/*
 * Registers the component without fields, as it offers only its events.
 */
#include "city/demos/tiles/RuntimeRoadManager.h"

#include "engine/scene/Describe.h"

namespace city::tiles {

COMPONENT(RuntimeRoadManager) {}

}  // namespace city::tiles
