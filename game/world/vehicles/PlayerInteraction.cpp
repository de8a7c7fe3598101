#include "game/world/vehicles/PlayerInteraction.h"

#include "engine/scene/Describe.h"

namespace game {

COMPONENT(PlayerInteraction) {}

}  // namespace game
