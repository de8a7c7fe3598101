#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// A supplier whom a player asks for more.
class SupplierGlobalController final : public Component {
public:
    Ref<SceneObject> player;       // who asked last
    Ref<SceneObject> TalkTrigger;  // through which a player speaks to him
    float cost = 20;

    void AskForStock(SceneObject& player);
};

}  // namespace game
