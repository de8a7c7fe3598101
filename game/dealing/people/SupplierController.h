#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// A supplier who has come for one player. He goes when that one has walked away, or sells.
class SupplierController final : public Component {
public:
    Ref<SceneObject> Player;
    int32_t distanceToDestroy = 25;  // m; he appears 15 m away

    void OnStart() override;

private:
    Routine WaitForPlayer();
};

}  // namespace game
