#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// Shows the local player's experience. It has no bar yet.
class ExperienceManager final : public Component {
public:
    Ref<SceneObject> ExperienceUI;  // inactive until its player is the local one
};

}  // namespace game
