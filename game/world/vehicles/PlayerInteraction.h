#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

namespace game {

// A player's side of getting into vehicles and out of them. There are none yet.
class PlayerInteraction final : public NetworkComponent {
public:
    Event<PlayerInteraction&> PlayerEvent_OnPlayerDisconnects;  // on the server, while the player's objects are still there
};

}  // namespace game
