/*
 * Registers the component, which has no described fields.
 */
#include "game/world/items/PlayerInventoryModule.h"

#include "engine/scene/Describe.h"

namespace game {

COMPONENT(PlayerInventoryModule) {}

}  // namespace game
