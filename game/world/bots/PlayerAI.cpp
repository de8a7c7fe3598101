/*
 * Registers the component and the two flags that it shares over the network.
 */
#include "game/world/bots/PlayerAI.h"

#include "engine/net/Networked.h"

namespace game {

COMPONENT(PlayerAI) {}
NETWORKED(PlayerAI, "PlayerAI") {
    net.Variable(&PlayerAI::isStopped);
    net.Variable(&PlayerAI::isSetAsAi);
}

}  // namespace game
