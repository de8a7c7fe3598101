#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine::ui {
class Label;
}

namespace game {

class Health;

// Shows the local player how he lies there, and when he gets up again. A VirtualCamera lies beside it. It is gone with the
// countdown, or as soon as the player stands.
class DeathScreen final : public Component {
public:
    int32_t timer = 9;  // s
    Ref<ui::Label> killerText, timerText;

    void SetUpDeathScreen(Health& player, const std::string& killerUsername);

private:
    void CountDown();
};

}  // namespace game
