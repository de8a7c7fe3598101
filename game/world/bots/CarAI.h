#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// The driver of a car that no player steers. It does not drive yet.
class CarAI final : public Component {
public:
    Ref<SceneObject> currentWaypoint;
};

}  // namespace game
