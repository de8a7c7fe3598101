#pragma once

#include "engine/scene/SceneObject.h"
#include "engine/scene/Tween.h"
#include "game/Game.h"

namespace game {

class MPHealth;

// Harms the player who is played here for as long as it stands in the trigger beside it. Each player's own peer looks after it.
class MPDamageZone final : public Component {
public:
    float initialDamageDelay = 0.5f;  // s
    float damageAmount = 10;
    float damageInterval = 0.2f;  // s

    void OnDisable() override { LetGo(); }
    void OnTriggerEnter(Collider& other) override;
    void OnTriggerExit(Collider& other) override;

private:
    void Harm();
    void LetGo();

    Ref<MPHealth> victim_;
    Tween next_;
};

}  // namespace game
