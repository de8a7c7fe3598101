#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// Counts the death of its object, if that is a player of the street, and credits the one who caused it. Beside an MPHealth.
class DeadScript final : public Component {
public:
    void OnDeath(SceneObject* attacker, bool isHeadshot = false);

    void OnCreate() override;

private:
    void TellAll(const SceneObject& attacker) const;  // a player was killed by another one
};

}  // namespace game
