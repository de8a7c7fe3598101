#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// A corner at which somebody sells. Its object is tagged "SellPoint" and has a box trigger, a DrugBuyerSpawn, a first child
// that marks it as free, and a child "SellPlayerPosition" where the seller leans.
class SellPoint final : public Component {
public:
    bool inUse = false;  // by a player or by somebody who works for one

    void SetInUse(bool isInUse);  // its trigger is on while it is free
    void ActivateTrigger();
    void DeactivateTrigger();
};

}  // namespace game
