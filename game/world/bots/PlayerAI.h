#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

namespace game {

// Tells a bot from a player: both are made from one template. Nothing steers a bot yet.
class PlayerAI final : public NetworkComponent {
public:
    SyncVar<bool> isStopped = true;
    SyncVar<bool> isSetAsAi;
};

}  // namespace game
