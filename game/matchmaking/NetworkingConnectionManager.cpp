/*
 * Declares NetworkingConnectionManager as a component, with no fields described.
 */
#include "game/matchmaking/NetworkingConnectionManager.h"

#include "engine/scene/Describe.h"

namespace game {

COMPONENT(NetworkingConnectionManager) {}

}  // namespace game
