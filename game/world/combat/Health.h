#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

namespace game {

// How a character fares. Nothing hurts yet.
class Health final : public NetworkComponent {
public:
    SyncVar<int32_t> currentHealth = 100;
    SyncVar<bool> isDeath;
    Ref<SceneObject> HealthCanvas;  // floats above the character, if it has one
};

}  // namespace game
