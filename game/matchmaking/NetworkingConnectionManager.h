#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

namespace game {

// The player's side of match-making, to which the scene "MainMenu" hands over. It does nothing yet.
class NetworkingConnectionManager : public Component {};

}  // namespace game
