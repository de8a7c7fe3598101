#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// Credits the death of its object to the player of the street who caused it. Beside an MPHealth.
class DeadScript final : public Component {
public:
    void OnDeath(SceneObject* attacker);

    void OnCreate() override;
};

}  // namespace game
